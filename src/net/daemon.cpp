#include "net/daemon.h"

#include "base/number.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "hub/sysvar.h"
#include "net/listener.h"
#include "net/pathserver.h"
#include "net/socket.h"
#include "os/log.h"

#include <algorithm>
#include <atomic>
#include <cstring>

namespace {

constexpr size_t MAX_ROWS = 50;
constexpr size_t MAX_BLOCKED = 25;
constexpr size_t BLOCKED_SIZE = 126; // of the text that names them, with its end
constexpr int FTP_PORT = 21;

std::atomic<uint32_t> max_server_threads;
std::atomic<uint32_t> min_free_heap;
std::atomic<uint32_t> secondary_web_port;
sv_text<BLOCKED_SIZE> blocked_services;
std::atomic<int> pages_port = 0;

daemon_entry script_server; // none on a unit without scripts

daemon_row built_in(const char* name, const char* title, int port, bool client_first) {
    daemon_row row;
    row.name = name;
    row.title = title;
    row.port = port;
    row.backlog = 4096; // a burst of browsers must not wait for a second try
    row.client_first = client_first;
    return row;
}

std::vector<daemon_row> rows = {
    built_in("debug", "The debug log", 5201, false),
    built_in("telnet", "The console over telnet", 23, false),
    built_in("ftp", "FTP", FTP_PORT, false),
    built_in("sshd", "The console over SSH", 22, false),
    built_in("www", "The pages", 80, true),
    built_in("https", "The pages over HTTPS", 443, true),
    built_in("smb", "Network drives", 445, true),
    built_in("netbios", "Network drives for old computers", 139, true),
    built_in("notify_srv", "Changes of settings and states", 5202, false),
    built_in("rtsp", "RTSP for players", 554, true),
    built_in("unit_commands", "Other units' commands", 50002, true),
    built_in("unit_pictures", "Pictures for other units", 50000, false),
};

int number(std::string_view text) {
    return leading_number(text).value_or(0);
}

void set_port(daemon_row& row, std::string_view value) {
    row.port = number(value);
    if (row.port != 0 && uint32_t(row.port) == secondary_web_port) {
        log_printf(LOG_DEBUG, "DAEMON: secondary web port %d disabled\n", row.port);
        secondary_web_port = 0;
    }
}

bool add_field(daemon_row& row, int declared, const std::string& value) {
    if (int(row.fields.size()) >= declared) {
        log_printf(LOG_ERROR, "IDBASE: mismatch between specified and actual number of fields\n");
        return false;
    }
    char name[32] = "";
    char format[8] = "";
    int size = 0;
    std::sscanf(value.c_str(), "%31s %d %7s", name, &size, format);
    row.fields.push_back({std::max(size, 0), name, format});
    return true;
}

// A row's settings in the order in which their names are looked for, since a key need only contain them.
struct ini_key {
    const char* name;
    void (*set)(daemon_row& row, std::string_view value);
};

constexpr ini_key ini_keys[] = {
    {"reply_path", [](daemon_row& row, std::string_view value) { row.reply_path = value.substr(0, 63); }},
    {"path1", [](daemon_row& row, std::string_view value) { row.path1 = value.substr(0, 63); }},
    {"path2", [](daemon_row& row, std::string_view value) { row.path2 = value.substr(0, 63); }},
    {"path", [](daemon_row& row, std::string_view value) { row.path1 = value.substr(0, 63); }},
    {"filter_text", [](daemon_row& row, std::string_view value) { row.filter_text = value.substr(0, 127); }},
    {"port", set_port},
    {"n_fields", nullptr},
    {"total_field_size",
     [](daemon_row& row, std::string_view value) { row.total_field_size = std::max(number(value), 0); }},
    {"little_endian", [](daemon_row& row, std::string_view value) { row.little_endian = number(value); }},
    {"timestamp", [](daemon_row& row, std::string_view value) { row.timestamp = number(value); }},
    {"channel", [](daemon_row& row, std::string_view value) { row.channel = number(value); }},
    {"picevent", [](daemon_row& row, std::string_view value) { row.records_picture = number(value); }},
    {"persistent", [](daemon_row& row, std::string_view value) { row.persistent = number(value); }},
    {"delim", [](daemon_row& row, std::string_view value) { row.delim = number(value); }},
    {"output_format",
     [](daemon_row& row, std::string_view value) { row.output_format = value.substr(0, 31); }},
    {"input_format",
     [](daemon_row& row, std::string_view value) {
         row.input_format = value.substr(0, 31);
         if (value == "xml") {
             row.entry = xml_server;
         }
     }},
    {"cscript",
     [](daemon_row& row, std::string_view value) {
         row.script = value;
         row.entry = script_server;
     }},
    {"field", nullptr},
};

// False at a fault that ends the reading; what was read so far stays.
bool read_service(const text_section& section, daemon_row& row) {
    row.name = section.name.substr(0, 31);
    row.title = "The service " + row.name;
    row.entry = path_server;
    int declared_fields = 0;
    for (const section_line& line : section.lines) {
        const auto known =
            std::ranges::find_if(ini_keys, [&](const ini_key& key) { return line.has(key.name); });
        if (known == std::end(ini_keys)) {
            continue;
        }
        if (known->set) {
            known->set(row, line.value);
        } else if (line.has("n_fields")) {
            declared_fields = number(line.value);
        } else if (!add_field(row, declared_fields, line.value)) {
            return false;
        }
    }
    return true;
}

void read_ini(const char* path) {
    std::vector<text_section> sections;
    if (!read_section_file(path, sections)) {
        log_printf(LOG_DEBUG, "DAEMON: No config file %s, use built-in daemons\n", path);
        return;
    }
    for (const text_section& section : sections) {
        if (section.name.empty()) {
            continue;
        }
        if (rows.size() >= MAX_ROWS) {
            log_printf(LOG_ERROR, "DAEMON: --WARNING-- exceeded allowable daemons\n");
            return;
        }
        if (!read_service(section, rows.emplace_back())) {
            return;
        }
    }
}

const daemon_row* find_row(std::string_view name) {
    const auto row = std::ranges::find(rows, name, &daemon_row::name);
    return row == rows.end() ? nullptr : &*row;
}

void add_secondary_web_server() {
    const int port = int(secondary_web_port.load());
    const daemon_row* www = find_row("www");
    if (port > 0 && port != FTP_PORT && port != 5050 && rows.size() < MAX_ROWS && www) {
        daemon_row row = *www;
        row.name = "ww2";
        row.title = "The pages at their second port";
        row.port = port;
        rows.push_back(std::move(row));
    }
}

std::vector<int> ports_in(std::string_view text) {
    std::vector<int> ports;
    for (const std::string_view item : str_split(text, ",")) {
        if (const int port = number(item); port > 0 && ports.size() < MAX_BLOCKED) {
            ports.push_back(port);
        }
    }
    return ports;
}

// One that was left out would stay open unnoticed.
bool is_port_list(const std::string& text) {
    const std::vector<std::string_view> items = str_split(text, ",");
    return str_trimmed(text).empty() || (items.size() <= MAX_BLOCKED && text.size() < BLOCKED_SIZE &&
                                         std::ranges::all_of(items, [](std::string_view item) {
                                             return whole_number<uint16_t>(str_trimmed(item)).has_value();
                                         }));
}

// Pages or the console: else nobody could open a port again.
bool leaves_a_way_in(const std::string& blocked_ports) {
    const std::vector<int> blocked = ports_in(blocked_ports);
    const auto is_open = [&](int port) {
        return port != 0 && std::ranges::find(blocked, port) == blocked.end();
    };
    return is_open(int(secondary_web_port)) || std::ranges::any_of(rows, [&](const daemon_row& row) {
               return (row.name == "www" || row.name == "https" || row.name == "telnet") && is_open(row.port);
           });
}

std::vector<int> read_blocked_ports() {
    const std::string text = blocked_services.get();
    log_printf(LOG_DEBUG, "DAEMON: blocked services %s\n", text.c_str());
    std::vector<int> ports = ports_in(leaves_a_way_in(text) ? text : "");
    for (const int port : ports) {
        log_printf(LOG_DEBUG, "DAEMON: blocked service %d\n", port);
    }
    log_printf(LOG_DEBUG, "DAEMON %d network ports blocked\n", int(ports.size()));
    return ports;
}

} // namespace

void daemon_serve_scripts(daemon_entry entry) {
    script_server = entry;
}

void daemon_serve(const char* name, daemon_entry entry) {
    const auto row = std::ranges::find(rows, name, &daemon_row::name);
    if (row != rows.end()) {
        row->entry = entry;
    }
}

void daemon_sysvars_init() {
    create_sysvars<SV_NETWORK>({
        {"daemon_max_server_threads", max_server_threads, 256, sv_within(1, 10000),
         [] { listener_set_limit(max_server_threads); }},
        {"daemon_min_free_heap", min_free_heap, 3145728},
        {"secondary_web_srv", secondary_web_port, 0, sv_within(0, 65535)},
        {"blocked_net_services", blocked_services,
         sv_test{[](const std::string& text) { return is_port_list(text) && leaves_a_way_in(text); }}},
    });
}

uint32_t daemon_least_free_heap() {
    return min_free_heap;
}

int daemon_pages_port() {
    return pages_port;
}

int daemon_start(const char* ini_path) {
    log_printf(LOG_DEBUG, "DAEMON: read secondary web server on port %d\n", int(secondary_web_port));
    if (std::ranges::find(rows, int(secondary_web_port), &daemon_row::port) != rows.end()) {
        log_printf(LOG_DEBUG, "DAEMON: secondary web port %d disabled\n", int(secondary_web_port));
        secondary_web_port = 0;
    }
    read_ini(ini_path);
    add_secondary_web_server();
    const std::vector<int> blocked = read_blocked_ports();
    log_printf(LOG_DEBUG, "DAEMON : Found %d daemons\n", int(rows.size()));
    for (const daemon_row& row : rows) {
        if (std::ranges::find(blocked, row.port) != blocked.end()) {
            log_printf(LOG_DEBUG, "DAEMON: service on port %d has been disabled\n", row.port);
        } else if (row.port < 1 || row.port > 0xFFFF) {
            log_printf(LOG_ERROR, "DAEMON: Failed to create server socket for port %d\n", row.port);
        } else if (row.entry) {
            log_printf(LOG_DEBUG, "DAEMON : start %s daemon\n", row.name.c_str());
            listener_start(row);
            if (pages_port == 0 && (row.name == "www" || row.name == "ww2")) {
                pages_port = row.port;
            }
        }
    }
    return int(rows.size());
}
