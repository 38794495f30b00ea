#include "archive/archivesettings.h"
#include "archive/filetree.h"
#include "archive/job.h"
#include "archive/statusreport.h"

#include "base/files.h"
#include "base/format.h"
#include "base/ip4.h"
#include "base/path.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "net/ftpcli.h"
#include "net/netmgr.h"
#include "net/socket.h"
#include "os/log.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

namespace {

constexpr int ATTEMPTS = 3; // to reach the server, and for a file whose connection breaks
constexpr int PAUSE = 10;   // seconds
constexpr const char* UNFINISHED = "/datadrive/unsent/upload.txt";

std::string server_text() {
    return strprintf("%s:%u %s\n", ftp_server.get().c_str(), ftp_srv_port.load(), ftp_username.get().c_str());
}

class ftp_folder : public archive_target {
  public:
    ftp_folder(const archive_job& job, archive_progress& progress)
        : events(job.items.size()), progress(progress) {}
    ~ftp_folder() override { ftpcli_quit(conn); }

    int open() override;
    int send_extras() override;
    int put(archive_source& source, std::string& path, const std::string& tag) override;
    int put_viewer(const std::string& folder) override {
        viewer = folder;
        return ARCHIVE_DONE;
    }
    int finish() override;
    bool has(const std::string& path) override;
    void remove(const std::string& path) override;
    std::string heading() const override { return "Server: " + ip4_text(address); }

  private:
    int wait_for_network();
    int find_server();
    int connect();
    int enter(const std::string& folder);
    int reconnect();
    int send(archive_source& source, const std::string& path);
    bool has_whole(const std::string& path, int64_t size);
    int why_not(int64_t sent, const std::string& reply);
    int why_no_file();
    int send_folder(const std::string& local, const std::string& remote, bool deletes);
    int send_local(const std::string& file, const std::string& path, bool deletes);
    file_sample look_into(const std::string& path) override;
    int list(const std::string& folder);
    void make_folder(const std::string& folder);
    bool is_connected() const { return conn.socket >= 0 && OS_SOCK_IS_CONNECTED(conn.socket); }
    // One for each unit
    std::string own_folder() const { return path_cat(ftp_directory.get(), archive_system_name()); }

    const size_t events;
    archive_progress& progress;
    const std::string server = server_text();
    std::string here;   // seen from where the log-in leads
    std::string viewer; // where its files are
    ftpcli_conn conn;
    uint32_t address = 0;
    std::map<std::string, std::set<std::string>> names; // in each folder
    bool is_too_slow = false;
};

std::string folder_of(const std::string& path) {
    const size_t slash = path.rfind('/');
    return slash == path.npos ? "" : path.substr(0, slash);
}

int ftp_folder::wait_for_network() {
    for (uint32_t waited = 0; net_device_ready("ethernet") != 1; ++waited) {
        log_printf(LOG_DEBUG, "DOWNLOAD: wait for Ethernet port\n");
        if (waited >= ftp_eth_timeout || !progress.rest(1)) {
            log_printf(LOG_DEBUG, "DOWNLOAD: timed out waiting for Ethernet port\n");
            return ARCHIVE_NO_SERVER;
        }
    }
    return ARCHIVE_DONE;
}

int ftp_folder::find_server() {
    const std::string name = ftp_server.get();
    if (name.empty()) {
        log_printf(LOG_DEBUG, "DOWNLOAD: find_ftp_server called for empty server name\n");
        return ARCHIVE_NO_SERVER;
    }
    for (uint32_t attempt = 1;; ++attempt) {
        if (net_resolve(name.c_str(), address) == resolve_status::found) {
            return ARCHIVE_DONE;
        }
        progress.trouble = ARCHIVE_UNKNOWN_SERVER;
        if (attempt >= ftp_addr_max_retry || !progress.rest(PAUSE)) {
            return ARCHIVE_UNKNOWN_SERVER;
        }
    }
}

int ftp_folder::connect() {
    ftpcli_quit(conn);
    conn.port = uint16_t(ftp_srv_port);
    if (ftpcli_connect(conn, address, ftp_username.get(), ftp_password.get()) != 0) {
        log_printf(LOG_DEBUG, "DOWNLOAD: Request connect error\r\n");
        return ARCHIVE_NO_SERVER;
    }
    if (ftpcli_type(conn, "I") != 0) {
        return ARCHIVE_NO_SERVER;
    }
    // A transfer that broke has left a part of a file, which would pass for the whole. Another server may
    // have the whole one under that name.
    if (std::string cut; read_whole_file(UNFINISHED, cut) && cut.starts_with(server)) {
        if (ftpcli_delete(conn, cut.substr(server.size())) == FTPCLI_LOST) {
            return ARCHIVE_NO_SERVER;
        }
        sys::unlink(UNFINISHED);
    }
    return ARCHIVE_DONE;
}

// Goes to a folder below the server's drive, and makes it if need be.
int ftp_folder::enter(const std::string& folder) {
    names.clear();
    const std::string drive = ftp_srv_drive.get();
    if (!drive.empty() && ftpcli_cwd(conn, drive) != 0) {
        log_printf(LOG_DEBUG, "DOWNLOAD: failed to change to FTP drive (%s) on remote system\n",
                   drive.c_str());
        return is_connected() ? ARCHIVE_NO_FOLDER : ARCHIVE_NO_SERVER;
    }
    if (ftpcli_mktree(conn, folder) != 0) {
        log_printf(LOG_DEBUG, "DOWNLOAD: make directory %s failed(1)\n", folder.c_str());
        return is_connected() ? why_no_file() : int(ARCHIVE_NO_SERVER);
    }
    here = drive + (drive.empty() || drive.ends_with('/') ? "" : "/") + folder + "/";
    return ARCHIVE_DONE;
}

int ftp_folder::reconnect() {
    const int result = connect();
    return progress.trouble = result ? result : enter(own_folder());
}

int ftp_folder::open() {
    int result = wait_for_network();
    result = result ? result : find_server();
    for (int attempt = 1; result == ARCHIVE_DONE; ++attempt) {
        log_printf(LOG_DEBUG, "DOWNLOAD: locate server (attempt %d/%d)\n", attempt, ATTEMPTS);
        result = reconnect();
        if (result != ARCHIVE_NO_SERVER || attempt == ATTEMPTS || !progress.rest(PAUSE)) {
            break;
        }
        result = ARCHIVE_DONE;
    }
    return progress.aborted ? int(ARCHIVE_ABORTED) : result;
}

int ftp_folder::list(const std::string& folder) {
    if (names.contains(folder)) {
        return ARCHIVE_DONE;
    }
    std::set<std::string> found;
    const int result = ftpcli_dir(conn, true, folder, [&](const std::string& line) {
        found.insert(str_copy_upper(path_file_part(line)));
    });
    if (result < 0 && result != FTPCLI_TRANSFER_REFUSED) {
        return result == FTPCLI_TOO_SLOW ? ARCHIVE_TOO_SLOW : ARCHIVE_NO_SERVER;
    }
    names[folder] = std::move(found);
    return ARCHIVE_DONE;
}

// Another unit of the same name may have put a file there since the folder was listed. Old servers only list.
bool ftp_folder::has(const std::string& path) {
    const std::string folder = folder_of(path);
    return ftpcli_size(conn, path) >= 0 ||
           (list(folder) == ARCHIVE_DONE && names[folder].contains(str_copy_upper(path_file_part(path))));
}

archive_target::file_sample ftp_folder::look_into(const std::string& path) {
    file_sample sample;
    sample.size = ftpcli_size(conn, path);
    if (!is_connected() && reconnect() == ARCHIVE_DONE) { // some servers hang up on whoever breaks off a file
        sample.size = ftpcli_size(conn, path);
    }
    ftpcli_xfer(conn, path, false, [&](const char* data, size_t size) {
        sample.begin.assign(data, std::min(size, SAMPLE));
        return ssize_t(-1); // no more of it
    });
    return sample;
}

void ftp_folder::remove(const std::string& path) {
    ftpcli_delete(conn, path);
}

void ftp_folder::make_folder(const std::string& folder) {
    for (size_t end = 0; end != folder.npos;) {
        end = folder.find('/', end + 1);
        ftpcli_mkdir(conn, folder.substr(0, end));
    }
}

int ftp_folder::send(archive_source& source, const std::string& path) {
    if (!source.open()) {
        return ARCHIVE_INCOMPLETE;
    }
    write_whole_file(UNFINISHED, server + here + path);
    const int64_t sent =
        ftpcli_xfer(conn, path, true, [&](char* buffer, size_t size) { return source.read(buffer, size); });
    const bool was_taken = sent == source.size() && source.is_whole();
    if (was_taken && has_whole(path, sent)) {
        sys::unlink(UNFINISHED);
        return ARCHIVE_DONE;
    }
    const std::string reply = conn.reply;
    log_printf(LOG_DEBUG, "DOWNLOAD: sending %s failed (%lld), %s\n", path.c_str(),
               static_cast<long long>(sent), reply.c_str());
    // A refused file has left nothing: what has its name there is an earlier one.
    if (sent == FTPCLI_TRANSFER_REFUSED || ftpcli_delete(conn, path) != FTPCLI_LOST) {
        sys::unlink(UNFINISHED);
    }
    return source.is_aborted() ? ARCHIVE_ABORTED : was_taken ? ARCHIVE_CUT : why_not(sent, reply);
}

// Where a proxy or tunnel has lost the end of a file, servers take the rest for the whole. Old ones tell no
// size.
bool ftp_folder::has_whole(const std::string& path, int64_t size) {
    const int64_t there = ftpcli_size(conn, path);
    return there >= size || there == FTPCLI_REFUSED;
}

int ftp_folder::why_not(int64_t sent, const std::string& reply) {
    const bool is_refused = reply.starts_with("45") || reply.starts_with("5");
    if (sent == FTPCLI_UNREADABLE) {
        return ARCHIVE_INCOMPLETE;
    }
    if (sent == FTPCLI_TOO_SLOW || !is_refused) {
        return sent == FTPCLI_TOO_SLOW ? ARCHIVE_TOO_SLOW : ARCHIVE_NO_SERVER;
    }
    const bool says_full = reply.starts_with("452") || reply.starts_with("552");
    return says_full || sent != FTPCLI_TRANSFER_REFUSED ? int(ARCHIVE_FULL) : why_no_file();
}

// A full server can't make folders either, and then refuses what belongs into them. It still begins a file,
// and can't write it.
int ftp_folder::why_no_file() {
    constexpr const char* NAME = "room.tmp";
    size_t left = SAMPLE;
    const int64_t sent = ftpcli_xfer(conn, NAME, true, [&](char* buffer, size_t size) {
        const size_t piece = std::min(std::exchange(left, 0), size);
        std::fill_n(buffer, piece, ' ');
        return ssize_t(piece);
    });
    if (sent != FTPCLI_TRANSFER_REFUSED) {
        ftpcli_delete(conn, NAME);
    }
    return sent == FTPCLI_NOT_TAKEN ? ARCHIVE_FULL : is_connected() ? ARCHIVE_NO_FOLDER : ARCHIVE_NO_SERVER;
}

int ftp_folder::put(archive_source& source, std::string& path, const std::string& tag) {
    const std::string wanted = path;
    const std::string folder = folder_of(wanted);
    int result = is_too_slow ? ARCHIVE_TOO_SLOW : ARCHIVE_NO_SERVER;
    const auto may_go_better = [&] { return result == ARCHIVE_NO_SERVER || result == ARCHIVE_CUT; };
    for (int attempt = 1; attempt <= ATTEMPTS && may_go_better(); ++attempt) {
        result = is_connected() ? int(ARCHIVE_DONE) : reconnect();
        if (result == ARCHIVE_DONE && !names.contains(folder)) {
            make_folder(folder);
            result = list(folder);
        }
        if (result == ARCHIVE_DONE) {
            path = free_path(wanted, tag);
            result = send(source, path);
        }
    }
    is_too_slow = result == ARCHIVE_TOO_SLOW;
    if (result == ARCHIVE_DONE) {
        names[folder].insert(str_copy_upper(path_file_part(path)));
    }
    return result;
}

// A file that stays here replaces its earlier copy; one that is deleted here takes nothing's place there.
int ftp_folder::send_folder(const std::string& local, const std::string& remote, bool deletes) {
    int result = enter(remote);
    result = result ? result : list("");
    if (result != ARCHIVE_DONE) {
        return result;
    }
    const std::string now = local_time_text(time_current_secs(), "%Y%m%d_%H%M%S");
    std::vector<std::string> files;
    file_op_walk_tree(local, 1, [&](const std::string& file, const FS_DSTAT& found) {
        if (found.status.size > 0) {
            files.push_back(found.name);
        } else {
            log_printf(LOG_DEBUG, "DOWNLOAD: Removed 0 length %s\n", file.c_str());
            sys::unlink(file.c_str());
        }
    });
    for (const std::string& name : files) {
        const int sent = send_local(path_cat(local, name), deletes ? free_path(name, now) : name, deletes);
        result = sent ? sent : result;
        if (!is_connected() || sent == ARCHIVE_TOO_SLOW) { // the part of a file that it has is deleted first
            break;
        }
    }
    return result;
}

int ftp_folder::send_local(const std::string& file, const std::string& path, bool deletes) {
    int64_t size;
    {
        archive_source source(file, progress);
        if (const int result = send(source, path); result != ARCHIVE_DONE) {
            return result;
        }
        size = source.size();
    }
    // What was written to it while the server answered goes with the next archive.
    sys::file_status status;
    if (deletes && sys::stat(file.c_str(), &status) == 0 && status.size == size) {
        sys::unlink(file.c_str());
    }
    return ARCHIVE_DONE;
}

// The viewer comes last, and a copy counts without it.
int ftp_folder::finish() {
    if (viewer.empty() || is_too_slow) {
        return ARCHIVE_DONE;
    }
    file_op_walk_tree(viewer, 1, [&](const std::string& file, const FS_DSTAT& page) {
        if (ftpcli_size(conn, page.name) != page.status.size && is_connected()) {
            send_local(file, page.name, false);
        }
    });
    return ARCHIVE_DONE;
}

int ftp_folder::send_extras() {
    int result = ARCHIVE_DONE;
    const uint32_t options = ftp_data_options;
    if (options & FTP_SEND_DATA) {
        result = send_folder("/datadrive/DATA", "DATA", options & FTP_DELETE_DATA);
    }
    if (const std::string local = ftp_user_local_folder.get();
        options & FTP_SEND_USER_FOLDER && !local.empty()) {
        const int sent = send_folder(local, ftp_user_remote_folder.get(), options & FTP_DELETE_USER_FOLDER);
        result = result ? result : sent;
    }
    if (!send_status_report(address, events)) {
        return ARCHIVE_NO_SERVER;
    }
    if (options & (FTP_SEND_DATA | FTP_SEND_USER_FOLDER) && enter(own_folder()) != ARCHIVE_DONE) {
        ftpcli_quit(conn); // the next connection begins there
    }
    return result;
}

} // namespace

std::unique_ptr<archive_target> ftp_target(const archive_job& job, archive_progress& progress) {
    return std::make_unique<ftp_folder>(job, progress);
}
