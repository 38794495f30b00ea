#include "services/ftpserver.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/format.h"
#include "base/ip4.h"
#include "base/number.h"
#include "base/text.h"
#include "drives/drives.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "fs/wholefile.h"
#include "hub/config.h"
#include "hub/login.h"
#include "hub/userlog.h"
#include "net/daemon.h"
#include "net/ftp.h"
#include "net/socket.h"
#include "os/clock.h"
#include "os/log.h"
#include "services/ownersfiles.h"
#include "sysvars/engmode.h"
#include "unit/unitclock.h"
#include "websrv/accounts.h"
#include "websrv/ftprealm.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr size_t LONGEST_LINE = 512;
constexpr size_t BUFFER_SIZE = 256 * 1024;
constexpr uint16_t USUAL_DATA_PORT = 20;
constexpr int MOST_PASSWORDS = 3;
constexpr int64_t AT_END = -1;
constexpr auto LOGIN_TIME = std::chrono::seconds(60);

constexpr const char* READY = "220  KWV FTP SERVER READY TYPE HELP FOR HELP \r\n";
constexpr const char* HELP = "214- THE KWV FTP SERVER SUPPORTS THE FOLLOWING COMMANDS\r\n"
                             "    CWD  DELE HELP LIST MKD MODE NLST NOOP PASS PORT PWD\r\n"
                             "    QUIT RETR RMD RNFR RNTO STOR TYPE USER XMKD XPWD XRMD \r\n"
                             "    .....................................................\r\n"
                             "    USE CWD Z: to USE the virtual file system\r\n"
                             "214 ......................................................\r\n";
constexpr const char* DATA_FOLLOWS = "150 File status okay; about to open data connection.\r\n";
constexpr const char* OKAY = "200 Command okay.\r\n";
constexpr const char* SUPERFLUOUS = "202 Command not implemented, superfluous at this site.\r\n";
constexpr const char* SYSTEM_TYPE = "215 KWV Type: 2.11 \r\n";
constexpr const char* GOODBYE = "221 Service closing control connection. Bye...\r\n";
constexpr const char* TRANSFERRED = "226 Closing data connection. Transfer succeeded\r\n";
constexpr const char* LOGGED_IN = "230 User logged in, proceed.\r\n";
constexpr const char* DONE = "250 Requested file action okay, completed.\r\n";
constexpr const char* NEEDS_PASSWORD = "331 User name okay, need password.\r\n";
constexpr const char* NEEDS_MORE = "350 Requested file action pending further information.\r\n";
constexpr const char* NO_DATA_CONNECTION = "425 Can't open data connection.\r\n";
constexpr const char* MALFORMED = "500 Syntax error, command unrecognized or malformed\r\n";
constexpr const char* BAD_ARGUMENT = "501 Syntax error in parameters or arguments.\r\n";
constexpr const char* NOT_IMPLEMENTED = "502 Command not implemented.\r\n";
constexpr const char* BAD_SEQUENCE = "503 Bad sequence of commands.\r\n";
constexpr const char* BAD_PARAMETER = "504 Command not implemented for that parameter.\r\n";
constexpr const char* NOT_LOGGED_IN = "530 Not logged in.\r\n";
constexpr const char* OPEN_ERROR = "550 Requested action not taken. Open error\r\n";
constexpr const char* IO_ERROR = "550 Requested action not taken. IO error\r\n";
constexpr const char* DENIED = "550 Requested action not taken - permission denied\r\n";
constexpr const char* ABORTED = "552 Requested file action aborted. IO Error\r\n";
constexpr const char* NOT_TAKEN = "553 Requested action not taken.\r\n";

constexpr int TO_LEAVE_MS = 300; // for a client that has closed its data connection

class data_socket {
  public:
    explicit data_socket(int socket) : socket(socket) {}
    ~data_socket() { close(); }
    data_socket(const data_socket&) = delete;
    data_socket& operator=(const data_socket&) = delete;

    void close() { socket_close(std::exchange(socket, -1)); }
    operator int() const { return socket; }

  private:
    int socket;
};

class ftp_session {
  public:
    explicit ftp_session(const daemon_connection& connection)
        : control(connection.socket), peer(connection.peer) {}
    ~ftp_session() { socket_close(passive); }

    void run();

  private:
    enum : uint32_t { NEEDS_ARGUMENT = 1, UPPER_CASE = 2, BEFORE_LOGIN = 4, MAY_HOLD_BLANKS = 8 };
    static constexpr uint32_t A_PATH =
        NEEDS_ARGUMENT | MAY_HOLD_BLANKS; // else "DELE my file" would remove "my"
    struct command {
        std::string_view name;
        void (ftp_session::*run)(const std::string& argument); // null: not implemented
        uint32_t flags = 0;
    };
    static const command commands[];

    bool read_line(std::string& line);
    void execute(const std::string& line);
    void reply(std::string_view text) { lost |= ftp_put_line(control, text) != 0; }

    std::string on_own_drive(const std::string& path) const;
    bool find(const std::string& argument, ftp_mode mode, std::string& path);
    bool go_to(const std::string& path);
    std::string root() const { return "/" + ftp_drive.get(); }
    int open_data();
    void tell_user_log(const char* what, const std::string& argument, const char* done) const;

    void help(const std::string&) { reply(HELP); }
    void no_operation(const std::string&) { reply(OKAY); }
    void superfluous(const std::string&) { reply(SUPERFLUOUS); }
    void quit(const std::string&);
    void user_name(const std::string& argument);
    void password(const std::string& argument);
    void system_type(const std::string&) { reply(SYSTEM_TYPE); }
    void mode(const std::string& argument) { reply(argument[0] == 'S' ? OKAY : BAD_PARAMETER); }
    void type(const std::string& argument);
    void port(const std::string& argument);
    void passive_mode(const std::string&);

    void change_folder(const std::string& argument);
    void parent_folder(const std::string&) { change_folder(".."); }
    void print_folder(const std::string&) { reply("257 \"" + folder + "\".\r\n"); }
    void make_folder(const std::string& argument);
    void remove_folder(const std::string& argument);
    void remove_file(const std::string& argument);
    void rename_from(const std::string& argument);
    void rename_to(const std::string& argument);
    void size(const std::string& argument);

    void list(const std::string& argument) { send_listing(argument, false); }
    void list_names(const std::string& argument) { send_listing(argument, true); }
    std::string listed_folder(const std::string& argument) const;
    void send_listing(const std::string& argument, bool names_only);
    void retrieve(const std::string& argument);
    void restart_at(const std::string& argument);
    void store(const std::string& argument) { receive(argument, std::exchange(restart, 0)); }
    void append(const std::string& argument) { receive(argument, AT_END); }
    void receive(const std::string& argument, int64_t start);

    const int control;
    const ip_endpoint peer;
    browser_sign browser;
    enum { NOBODY, NAMED, KNOWN } state = NOBODY;
    os_clock::time_point login_end = os_clock::now() + LOGIN_TIME;
    bool lost = false; // or finished
    std::string user;
    std::string realm;         // that he has logged in to
    std::string folder = "/";  // canonical, as all paths
    std::string rename_source; // with the words that named it
    std::string rename_argument;
    int wrong_passwords = 0;
    int64_t restart = 0; // where the next transfer begins
    uint16_t data_port = USUAL_DATA_PORT;
    int passive = -1; // a data connection that the client has opened already
};

const ftp_session::command ftp_session::commands[] = {
    {"ABOR", nullptr},
    {"ACCT", &ftp_session::superfluous, BEFORE_LOGIN},
    {"ALLO", nullptr},
    {"APPE", &ftp_session::append, A_PATH},
    {"CDUP", &ftp_session::parent_folder},
    {"CWD ", &ftp_session::change_folder, MAY_HOLD_BLANKS},
    {"DELE", &ftp_session::remove_file, A_PATH},
    {"HELP", &ftp_session::help, BEFORE_LOGIN},
    {"LIST", &ftp_session::list, MAY_HOLD_BLANKS},
    {"MKD ", &ftp_session::make_folder, A_PATH},
    {"MODE", &ftp_session::mode, NEEDS_ARGUMENT | UPPER_CASE},
    {"NLST", &ftp_session::list_names, MAY_HOLD_BLANKS},
    {"NOOP", &ftp_session::no_operation, BEFORE_LOGIN},
    {"PASS", &ftp_session::password, BEFORE_LOGIN | MAY_HOLD_BLANKS},
    {"PASV", &ftp_session::passive_mode},
    {"PORT", &ftp_session::port, NEEDS_ARGUMENT},
    {"PWD ", &ftp_session::print_folder},
    {"QUIT", &ftp_session::quit, BEFORE_LOGIN},
    {"REIN", nullptr},
    {"REST", &ftp_session::restart_at, NEEDS_ARGUMENT},
    {"RETR", &ftp_session::retrieve, A_PATH},
    {"RMD ", &ftp_session::remove_folder, A_PATH},
    {"RNFR", &ftp_session::rename_from, A_PATH},
    {"RNTO", &ftp_session::rename_to, A_PATH},
    {"SITE", nullptr},
    {"SIZE", &ftp_session::size, A_PATH},
    {"SMNT", nullptr},
    {"STAT", nullptr},
    {"STOR", &ftp_session::store, A_PATH},
    {"STOU", nullptr},
    {"STRU", nullptr},
    {"SYST", &ftp_session::system_type},
    {"TYPE", &ftp_session::type, NEEDS_ARGUMENT | UPPER_CASE},
    {"USER", &ftp_session::user_name, NEEDS_ARGUMENT | BEFORE_LOGIN | MAY_HOLD_BLANKS},
    {"XMKD", &ftp_session::make_folder, A_PATH},
    {"XPWD", &ftp_session::print_folder},
    {"XRMD", &ftp_session::remove_folder, A_PATH},
};

// The control connection

void ftp_session::run() {
    socket_keep_alive(control);
    go_to(root());
    reply(READY);
    std::string line;
    while (!lost && read_line(line)) {
        if (passive >= 0 && !OS_SOCK_IS_CONNECTED(passive)) {
            socket_close(std::exchange(passive, -1));
        }
        execute(line);
    }
}

// Whoever has logged in may stay silent as long as he likes.
bool ftp_session::read_line(std::string& line) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(login_end - os_clock::now()).count();
    const int result = ftp_get_line(control, line, LONGEST_LINE,
                                    state == KNOWN ? -1 : int(std::max<int64_t>(left, 0)), &browser);
    if (result == -2) {
        reply(GOODBYE);
    }
    return result >= 0;
}

void ftp_session::execute(const std::string& line) {
    if (line.empty()) {
        return reply(MALFORMED);
    }
    std::string key = str_copy_upper(line.substr(0, 4));
    key.resize(4, ' ');
    std::string_view rest = line;
    rest.remove_prefix(std::min(line.find(' '), line.size()));
    rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
    const std::string_view whole = rest;
    std::string argument(str_take_word(rest));
    const auto row = std::ranges::find(commands, std::string_view(key), &command::name);
    if (row == std::end(commands) || !row->run) {
        return reply(NOT_IMPLEMENTED);
    }
    if (row->flags & NEEDS_ARGUMENT && argument.empty()) {
        return reply(BAD_ARGUMENT);
    }
    if (state != KNOWN && !(row->flags & BEFORE_LOGIN)) {
        return reply(NOT_LOGGED_IN);
    }
    if (!(row->flags & BEFORE_LOGIN) && user_log_holds_up(user)) {
        return reply(strprintf("450 %s\r\n", HELD_UP));
    }
    if (row->flags & UPPER_CASE) {
        argument = str_copy_upper(argument);
    } else if (row->flags & MAY_HOLD_BLANKS) {
        argument = whole;
    }
    (this->*row->run)(argument);
}

void ftp_session::quit(const std::string&) {
    reply(GOODBYE);
    lost = true;
}

void ftp_session::user_name(const std::string& argument) {
    if (state == KNOWN) {
        login_end = os_clock::now() + LOGIN_TIME;
    }
    state = NAMED;
    user = argument.substr(0, 31);
    realm.clear();
    reply(NEEDS_PASSWORD);
}

void ftp_session::password(const std::string& argument) {
    if (std::exchange(state, NOBODY) != NAMED) {
        return reply(BAD_SEQUENCE);
    }
    const bool good = validate_username(login_kind::ftp, user) &&
                      validate_user(login_kind::ftp, user, argument, control, realm);
    login_record({login_kind::ftp, user.c_str(), argument.c_str(), control, good});
    if (!good) {
        user.clear();
        reply(NOT_LOGGED_IN);
        if (++wrong_passwords >= MOST_PASSWORDS) {
            quit("");
        }
        return;
    }
    state = KNOWN;
    std::string home;
    if (!go_to(useracc_ftp_root(realm, home) ? home : root())) {
        log_printf(LOG_DEBUG, "FTPSUFN: failed to change to ftp default directory %s\n", home.c_str());
    }
    reply(LOGGED_IN);
}

void ftp_session::type(const std::string& argument) { // files are never converted
    reply(argument[0] == 'A' || argument[0] == 'I' ? OKAY : BAD_PARAMETER);
}

// Folders

// "CWD /" leads to the drive's root, and some clients then go on to "TEXT". So "/TEXT" is the same folder.
std::string ftp_session::on_own_drive(const std::string& path) const {
    const std::string first = root() + path.substr(0, path.find('/', 1));
    std::string_view rest;
    sys::file_status status;
    const bool is_there = !fs_find_mount(path, rest) && sys::stat(first.c_str(), &status) == 0;
    return is_there ? root() + path : path;
}

// The canonical path that an argument means. False, and a refusal, where the user has no right.
bool ftp_session::find(const std::string& argument, ftp_mode mode, std::string& path) {
    const std::string whole = argument.starts_with('/') ? argument : folder + "/" + argument;
    int error = fs_canonical_path(whole.c_str(), path);
    while (!error && (path == "/.." || path.starts_with("/../"))) { // what follows may be a logical name
        error = fs_canonical_path(("/" + path.substr(3)).c_str(), path);
    }
    if (error) {
        reply(NOT_TAKEN);
        return false;
    }
    path = on_own_drive(path);
    const bool opens_the_unit = mode == ftp_mode::write && accounts_exist() &&
                                (holds_secrets(path) || (realm != "Admin FTP" && belongs_to_owner(path)));
    if (opens_the_unit || !useracc_ftp_access(realm, path.c_str(), mode)) {
        reply(DENIED);
        return false;
    }
    return true;
}

bool ftp_session::go_to(const std::string& path) {
    sys::file_status status;
    if (path != "/" && (sys::stat(path.c_str(), &status) != 0 || !(status.mode & sys::mode_directory))) {
        return false;
    }
    folder = path;
    return true;
}

void ftp_session::change_folder(const std::string& argument) {
    std::string path;
    if (!find(argument.empty() || argument == "/" ? root() : argument, ftp_mode::read, path)) {
        return;
    }
    reply(go_to(path) ? DONE : strprintf("550 %s: No such file or directory\r\n", argument.c_str()));
}

void ftp_session::make_folder(const std::string& argument) {
    std::string path;
    if (find(argument, ftp_mode::write, path)) {
        reply(!has_no_room_for_others(path) && sys::mkdir(path.c_str(), sys::mode_all_permissions) == 0
                  ? "257 \"" + argument + "\" created.\r\n"
                  : IO_ERROR);
    }
}

void ftp_session::tell_user_log(const char* what, const std::string& argument, const char* done) const {
    user_log(user_log_category::ftp_access, user.c_str(), "%s %s/%s %s %s", what, folder.c_str(),
             argument.c_str(), done, ip4_text(peer.address).c_str());
}

void ftp_session::remove_folder(const std::string& argument) {
    std::string path;
    if (!find(argument, ftp_mode::write, path)) {
        return;
    }
    if (sys::rmdir(path.c_str()) != 0) {
        return reply(IO_ERROR);
    }
    tell_user_log("Directory", argument, "deleted by");
    reply(DONE);
}

void ftp_session::remove_file(const std::string& argument) {
    std::string path;
    if (!find(argument, ftp_mode::write, path)) {
        return;
    }
    if (sys::unlink(path.c_str()) != 0) {
        return reply(IO_ERROR);
    }
    tell_user_log("File", argument, "deleted by");
    reply(DONE);
}

void ftp_session::rename_from(const std::string& argument) {
    rename_source.clear();
    std::string path;
    if (!find(argument, ftp_mode::write, path)) {
        return;
    }
    if (leads_to_secrets(path)) {
        return reply(DENIED);
    }
    rename_source = path;
    rename_argument = argument;
    reply(NEEDS_MORE);
}

void ftp_session::rename_to(const std::string& argument) {
    const std::string source = std::exchange(rename_source, "");
    std::string path;
    if (source.empty()) {
        return reply(BAD_SEQUENCE);
    }
    if (!find(argument, ftp_mode::write, path)) {
        return;
    }
    if (sys::rename(source.c_str(), path.c_str()) != 0) {
        return reply(NOT_TAKEN);
    }
    user_log(user_log_category::ftp_access, user.c_str(), "File %s/%s renamed to %s/%s by %s", folder.c_str(),
             rename_argument.c_str(), folder.c_str(), argument.c_str(), ip4_text(peer.address).c_str());
    reply(DONE);
}

void ftp_session::size(const std::string& argument) {
    std::string path;
    sys::file_status status;
    if (find(argument, ftp_mode::read, path)) {
        reply(sys::stat(path.c_str(), &status) == 0 ? "213 " + std::to_string(status.size) + "\r\n"
                                                    : OPEN_ERROR);
    }
}

// Data connections

// The address is always the client's own.
void ftp_session::port(const std::string& argument) {
    const std::vector<std::string_view> parts = str_split(argument, ",");
    const auto high = parts.size() == 6 ? whole_number<uint8_t>(parts[4]) : std::nullopt;
    const auto low = parts.size() == 6 ? whole_number<uint8_t>(parts[5]) : std::nullopt;
    if (!high || !low || (*high == 255 && *low == 255)) {
        return reply(BAD_PARAMETER);
    }
    data_port = uint16_t(*high << 8 | *low);
    reply(OKAY);
}

void ftp_session::passive_mode(const std::string&) {
    socket_close(std::exchange(passive, -1));
    const ftp_data_port port(control);
    if (port.is_open()) {
        reply("227 Entering Passive Mode (" + port.text() + ")\r\n");
        passive = port.accept();
    }
    if (passive < 0) {
        reply(NO_DATA_CONNECTION);
    }
}

// Announces the data first. -1 after a refusal.
int ftp_session::open_data() {
    reply(DATA_FOLLOWS);
    const ip_endpoint client = {peer.address, std::exchange(data_port, USUAL_DATA_PORT)};
    const int socket = passive >= 0 ? std::exchange(passive, -1) : socket_connect_named(client);
    if (socket < 0) {
        log_printf(LOG_DEBUG, "F_SERVER: failed to connect (%d / %s)\n", sys::error(),
                   sys::error_text(sys::error()));
        reply(NO_DATA_CONNECTION);
    }
    return socket;
}

std::string listing_line(const sys::directory_entry& entry) {
    return strprintf("%s---------   1 root     root           %8lld %12.12s %-s\r\n",
                     entry.is_directory ? "d" : "-", static_cast<long long>(entry.status.size),
                     utc_time_text(entry.status.modified, "%b %d  %Y").c_str(), entry.name);
}

// Clients put options ahead, such as "-la", which may be the name of a folder as well.
std::string ftp_session::listed_folder(const std::string& argument) const {
    sys::file_status status;
    std::string_view wanted = argument;
    while (wanted.starts_with('-') && sys::stat((folder + "/" + std::string(wanted)).c_str(), &status) != 0) {
        str_take_word(wanted);
        wanted.remove_prefix(std::min(wanted.find_first_not_of(' '), wanted.size()));
    }
    return wanted.empty() || wanted == "*.*" ? "." : std::string(wanted);
}

void ftp_session::send_listing(const std::string& argument, bool names_only) {
    std::string path;
    if (!find(listed_folder(argument), ftp_mode::read, path)) {
        return;
    }
    const std::unique_ptr<sys::directory, int (*)(sys::directory*)> opened(sys::opendir(path.c_str()),
                                                                           sys::closedir);
    if (!opened) {
        log_printf(LOG_DEBUG, "FTPSUFN: opendir() %s FAILED (%s)\n", path.c_str(),
                   sys::error_text(sys::error()));
        return reply(OPEN_ERROR);
    }
    std::string text;
    sys::directory_entry entry;
    while (sys::readdir(opened.get(), &entry)) {
        if (std::string_view(entry.name) != "..") {
            text += names_only ? std::string(entry.name) + "\r\n" : listing_line(entry);
        }
    }
    data_socket data(open_data());
    if (data < 0) {
        return;
    }
    const bool sent = socket_send(data, text.data(), text.size()) >= 0;
    data.close();
    reply(sent ? TRANSFERRED : ABORTED);
}

// The reply to give at the end
const char* send_file(int file, int data) {
    std::vector<char> buffer(BUFFER_SIZE);
    ssize_t size;
    while ((size = sys::read(file, buffer.data(), buffer.size())) > 0) {
        if (socket_send(data, buffer.data(), size_t(size)) < 0) {
            log_printf(LOG_DEBUG, "F_SERVER: send failed on socket %d (%s)\n", data,
                       sys::error_text(sys::error()));
            return ABORTED;
        }
    }
    return size == 0 ? TRANSFERRED : ABORTED;
}

void keep_safe_mode() {
    constexpr int MINUTES = 15;
    if (safe_mode() != SAFE_MODE_OFF) {
        engmode_restart_minutes(&MINUTES);
    }
}

void ftp_session::restart_at(const std::string& argument) {
    const auto position = whole_number<int64_t>(argument);
    if (!position || *position < 0) {
        return reply(BAD_ARGUMENT);
    }
    restart = *position;
    reply(NEEDS_MORE);
}

void ftp_session::retrieve(const std::string& argument) {
    keep_safe_mode();
    const int64_t start = std::exchange(restart, 0);
    std::string path;
    if (!find(argument, ftp_mode::read, path)) {
        return;
    }
    if (holds_secrets(path)) {
        return reply(DENIED);
    }
    sys::file_status status;
    const bool is_file = sys::stat(path.c_str(), &status) == 0 && status.mode & sys::mode_regular;
    const int file = is_file ? sys::open(path.c_str(), sys::open_read) : -1;
    if (file < 0) {
        return reply(strprintf("550 %s: No such file or directory\r\n", argument.c_str()));
    }
    data_socket data(open_data());
    if (data >= 0) {
        log_printf(LOG_DEBUG, "F_SERVER: download %s\n", path.c_str());
        const char* outcome = sys::lseek(file, start, SEEK_SET) < 0 ? ABORTED : send_file(file, data);
        data.close();
        user_log_look(user_log_category::ftp_access, user.c_str(), "File %s/%s downloaded to %s",
                      folder.c_str(), argument.c_str(), ip4_text(peer.address).c_str());
        reply(outcome);
    }
    sys::close(file);
}

// Gathers whole blocks. Only the client's end of the connection is the end of a file: a line may fall silent.
ssize_t receive_block(int data, std::vector<char>& buffer) {
    size_t filled = 0;
    while (filled < buffer.size()) {
        const ssize_t got = socket_receive(data, buffer.data() + filled, buffer.size() - filled, FTP_DATA_MS);
        if (got < 0) {
            return -1;
        }
        if (got == 0) {
            break;
        }
        filled += size_t(got);
    }
    return ssize_t(filled);
}

bool receive_into(int file, const std::string& path, int data) {
    std::vector<char> buffer(BUFFER_SIZE);
    ssize_t size;
    bool good = true;
    do {
        size = receive_block(data, buffer);
        good = size >= 0 && !has_no_room_for_others(path) &&
               sys::write(file, buffer.data(), size_t(size)) == size;
    } while (good && size_t(size) == buffer.size());
    return sys::close(file) == 0 && good;
}

// What comes of the rest stays, so that it can be resumed again.
const char* receive_rest(const std::string& path, int64_t start, int data) {
    const int file = sys::open(path.c_str(), sys::open_write | sys::open_create);
    const int64_t size = file < 0 ? -1 : sys::lseek(file, 0, SEEK_END);
    start = start == AT_END ? size : start;
    if (size < 0 || start > size || sys::ftruncate(file, start) != 0 ||
        sys::lseek(file, start, SEEK_SET) != start) {
        sys::close(file);
        return OPEN_ERROR;
    }
    return receive_into(file, path, data) ? TRANSFERRED : ABORTED;
}

// A client that ends in the middle closes its data connection, too, and often that one first: an old file
// stays.
const char* receive_file(const std::string& path, int data, int control) {
    const std::string written = place_to_write(path);
    const int file = sys::open(written.c_str(), sys::open_write | sys::open_create | sys::open_truncate);
    if (file < 0) {
        log_printf(LOG_ERROR, "FTPSUFN: STOR failed on open %s (%s)\n", path.c_str(),
                   sys::error_text(sys::error()));
        return OPEN_ERROR;
    }
    const bool good = receive_into(file, path, data) &&
                      (written == path || socket_wait(control, SOCKET_GONE, TO_LEAVE_MS) == 0) &&
                      !ftp_abort_waits(control);
    return finish_writing(written, path, good) && good ? TRANSFERRED : ABORTED;
}

void ftp_session::receive(const std::string& argument, int64_t start) {
    keep_safe_mode();
    std::string path;
    if (!find(argument, ftp_mode::write, path)) {
        return;
    }
    if (fs_get_total_size(path.c_str()) <= 0) { // a device: whole disks are no files
        return reply(DENIED);
    }
    if (has_no_room_for_others(path)) {
        return reply(ABORTED);
    }
    data_socket data(open_data());
    if (data < 0) {
        return;
    }
    log_printf(LOG_DEBUG, "F_SERVER: upload %s\n", path.c_str());
    const char* outcome = start ? receive_rest(path, start, data) : receive_file(path, data, control);
    data.close();
    if (outcome != OPEN_ERROR) {
        tell_user_log("File", argument, "uploaded from");
    }
    reply(outcome);
}

void serve(daemon_connection& connection) {
    ftp_session(connection).run();
}

} // namespace

void ftp_server_init() {
    daemon_serve("ftp", serve);
}
