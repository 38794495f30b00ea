// The FTP client of scripts.

#include "base/files.h"
#include "fs/paths.h"
#include "fs/wholefile.h"
#include "net/ftpcli.h"
#include "net/socket.h"
#include "os/log.h"
#include "script/qnc/run.h"

#include <cstring>
#include <iterator>

namespace {

std::string text(script_run& run, const host_value& value) {
    return value.number ? run.memory.text(uint32_t(value.number)) : "";
}

struct session {
    ftpcli_conn connection;
    ~session() {
        if (connection.socket >= 0) {
            ftpcli_quit(connection);
        }
    }
};

host_value connect(script_run& run, const host_value* a, int) {
    const auto used = run.find<session>(a[0].number);
    if (!used) {
        return host_number(-1);
    }
    run.will_wait();
    const std::string host = text(run, a[1]);
    uint32_t address = 0;
    if (net_resolve(host.c_str(), address) != resolve_status::found) {
        log_printf(LOG_DEBUG, "QNC_FTPCLI: Host %s not known\r\n", host.c_str());
        return host_number(-1);
    }
    return host_number(ftpcli_connect(used->connection, address, text(run, a[2]), text(run, a[3])));
}

template <int (*COMMAND)(ftpcli_conn&, const std::string&)>
host_value command(script_run& run, const host_value* a, int) {
    const auto used = run.find<session>(a[0].number);
    run.will_wait();
    return host_number(used ? COMMAND(used->connection, text(run, a[1])) : -1);
}

host_value folder(script_run& run, const host_value* a, int) {
    const auto used = run.find<session>(a[0].number);
    std::string name;
    const int result = used ? ftpcli_pwd(used->connection, name) : -1;
    if (result == 0 && a[1].number) {
        run.memory.put_text(uint32_t(a[1].number), name);
    }
    return host_number(result);
}

host_value list(script_run& run, const host_value* a, int) {
    const auto used = run.find<session>(a[0].number);
    run.will_wait();
    return host_number(used ? ftpcli_dir(used->connection, a[1].number != 0, text(run, a[2]),
                                         [&](const std::string& line) { run.print(line + "\r\n"); })
                            : -1);
}

// The file that a new one replaces stays until that is whole.
template <bool STORE> host_value transfer(script_run& run, const host_value* a, int) {
    const auto used = run.find<session>(a[0].number);
    std::string name;
    if (!used || fs_canonical_path(text(run, a[1]).c_str(), name) != 0) {
        return host_number(-1);
    }
    const std::string place = STORE ? name : place_to_write(name);
    const script_run::opening owned(run);
    const int file =
        sys::open(place.c_str(),
                  STORE ? uint32_t(sys::open_read) : sys::open_write | sys::open_create | sys::open_truncate);
    if (file < 0) {
        log_printf(LOG_DEBUG, "QNCFTPCLI: failed to open %s for %s\n", name.c_str(),
                   STORE ? "reading" : "writing");
        return host_number(-1);
    }
    run.will_wait();
    const int64_t moved = ftpcli_xfer(
        used->connection, name.substr(name.rfind('/') + 1), STORE, [&](char* buffer, size_t size) {
            if (run.stop) {
                return ssize_t(-1);
            }
            if (STORE) {
                return sys::read(file, buffer, size);
            }
            const bool is_written = sys::write(file, buffer, size) == ssize_t(size);
            if (!is_written) {
                log_printf(LOG_DEBUG, "QNCFTPCLI: write failed\n");
                run.print("QNCFTPCLI: " + std::string(sys::error_text(sys::error())) + "\n");
            }
            return is_written ? ssize_t(size) : ssize_t(-1);
        });
    const bool is_closed = sys::close(file) == 0;
    const bool is_whole = moved >= 0 && is_closed && !run.stop && used->connection.has_sent_all();
    const bool is_done = STORE ? is_whole : finish_writing(place, name, is_whole);
    return host_number(is_done ? 0 : -1);
}

const host_function TRANSFERS[] = {
    {"ftpcli_create", "ii", 'p',
     [](script_run& run, const host_value*, int) {
         return host_address(uint32_t(run.keep(std::make_shared<session>())));
     }},
    {"ftpcli_destroy", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(run.find<session>(a[0].number) && run.drop(a[0].number) ? 0 : -1);
     }},
    {"ftpcli_connect", "pppp", 'i', connect},
    {"ftpcli_cwd", "pp", 'i', command<ftpcli_cwd>},
    {"ftpcli_pwd", "pp", 'i', folder},
    {"ftpcli_mkdir", "pp", 'i', command<ftpcli_mkdir>},
    {"ftpcli_rmdir", "pp", 'i', command<ftpcli_rmdir>},
    {"ftpcli_unlink", "pp", 'i', command<ftpcli_delete>},
    {"ftpcli_type", "pp", 'i', command<ftpcli_type>},
    {"ftpcli_quit", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         const auto used = run.find<session>(a[0].number);
         return host_number(used ? ftpcli_quit(used->connection) : -1);
     }},
    {"ftpcli_dir", "pip", 'i', list},
    {"ftpcli_get", "pp", 'i', transfer<false>},
    {"ftpcli_put", "pp", 'i', transfer<true>},
    {"ftpcli_lcd", "pp", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(run.find<session>(a[0].number) ? sys::chdir(text(run, a[1]).c_str()) : -1);
     }},
};

} // namespace

const host_functions TRANSFER_FUNCTIONS = {TRANSFERS, std::size(TRANSFERS)};
