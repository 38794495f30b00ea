#include "net/pathserver.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/format.h"
#include "net/browsersign.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "os/timerfn.h"

#include <algorithm>
#include <atomic>
#include <cstring>

notice<int, std::string> packet_matched("matching packet");

namespace {

constexpr int FIXED_SIZE = 256; // delimiters from here on: records have no end mark
constexpr size_t MAX_RECORD = 1 << 20;

class output_path {
  public:
    output_path(const std::string& path, uint32_t flags) : file(sys::open(path.c_str(), flags)) {
        if (file < 0) {
            log_printf(LOG_ERROR, "DAEMON: failed to open path %s (%s)\n", path.c_str(),
                       sys::error_text(sys::error()));
        }
    }
    ~output_path() {
        if (file >= 0) {
            sys::close(file);
        }
    }
    output_path(const output_path&) = delete;
    output_path& operator=(const output_path&) = delete;

    bool write(std::string_view data) const {
        return file >= 0 && sys::write(file, data.data(), data.size()) == ssize_t(data.size());
    }
    int descriptor() const { return file; }

  private:
    int file;
};

size_t record_size(const daemon_row& row) {
    return std::min(size_t(row.total_field_size), MAX_RECORD);
}

// Up to the delimiter, which is part of it, or the record's size. False when the client has left before.
bool receive_text(int socket, const daemon_row& row, std::string& packet) {
    packet.clear();
    char byte = 0;
    while (packet.size() < record_size(row)) {
        if (socket_receive(socket, &byte, 1) != 1) {
            return !packet.empty();
        }
        packet += byte;
        if (uint8_t(byte) == row.delim) {
            break;
        }
    }
    return !packet.empty();
}

bool receive_record(int socket, const daemon_row& row, std::string& packet) {
    packet.assign(record_size(row), '\0');
    size_t have = 0;
    while (have < packet.size()) {
        const ssize_t received = socket_receive(socket, &packet[have], packet.size() - have);
        if (received <= 0) {
            return false;
        }
        have += size_t(received);
    }
    return have > 0;
}

void reverse_text_fields(const daemon_row& row, std::string& packet) {
    size_t start = 0;
    for (const daemon_field& field : row.fields) {
        const size_t end = std::min(start + size_t(field.size), packet.size());
        if (field.format == "%s") {
            std::reverse(packet.begin() + ptrdiff_t(start), packet.begin() + ptrdiff_t(end));
        }
        start = end;
    }
}

std::string field_text(const daemon_field& field, std::string_view bytes) {
    if (field.format == "%s") {
        return '"' + std::string(bytes.substr(0, bytes.find('\0'))) + '"';
    }
    const bool is_short = field.format.find('h') != std::string::npos;
    int32_t value = 0;
    std::memcpy(&value, bytes.data(), std::min<size_t>(bytes.size(), is_short ? 2 : 4));
    const char kind = field.format.empty() ? 'd' : field.format.back();
    return strprintf(kind == 'x' || kind == 'X' ? "%x"
                     : kind == 'u'              ? "%u"
                                                : "%d",
                     is_short && kind == 'd' ? int16_t(value) : value);
}

std::string record_line(const daemon_row& row, std::string_view packet) {
    std::string line;
    for (const daemon_field& field : row.fields) {
        const std::string_view bytes = packet.substr(0, size_t(field.size));
        line += (line.empty() ? "" : ",") + field_text(field, bytes);
        packet.remove_prefix(bytes.size());
    }
    return line + "\n";
}

void pass_on(const daemon_row& row, std::string_view packet) {
    std::string record;
    if (row.channel >= 0) {
        record.assign(3, '\0');
        record += char(row.channel);
    }
    if (row.timestamp) {
        const int32_t now = timerfn_seconds();
        record.append(reinterpret_cast<const char*>(&now), sizeof now);
    }
    const output_path output(row.path1, sys::open_write | sys::open_create | sys::open_append);
    output.write(row.output_format == "text" ? record_line(row, packet) : record.append(packet));
}

} // namespace

void path_server(daemon_connection& connection) {
    const daemon_row& row = *connection.row;
    const bool is_text = row.input_format == "text";
    log_printf(LOG_DEBUG, "DAEMON: Starting path_server, total field size = %d\n", row.total_field_size);
    browser_sign browser;
    std::string packet;
    while (is_text ? receive_text(connection.socket, row, packet)
                   : receive_record(connection.socket, row, packet)) {
        if (browser.seen_in(packet)) {
            break;
        }
        if (is_text && uint8_t(packet.back()) == row.delim) {
            packet.back() = '\n';
        }
        const bool wanted = !is_text || packet.find(row.filter_text) != std::string::npos;
        log_printf(LOG_DEBUG, "DAEMON: %s rawpkt = %s\n", wanted ? "Match on" : "Skipping",
                   is_text ? packet.c_str() : "");
        if (!row.path2.empty()) {
            output_path(row.path2, sys::open_write | sys::open_create | sys::open_append).write(packet);
        }
        if (row.little_endian && !is_text) {
            reverse_text_fields(row, packet);
        }
        if (wanted) {
            pass_on(row, packet);
        }
        if (wanted && row.records_picture && row.channel >= 0) {
            packet_matched.tell(row.channel + 1,
                                is_text ? packet.substr(0, packet.find_first_of("\r\n")) : "");
        }
        if (!row.persistent) {
            break;
        }
    }
    log_printf(LOG_DEBUG, "DAEMON: Closing path_server\n");
}

namespace {

// The other name of the same pipe, whose reader doesn't wait: the task must notice that its client has left.
std::string without_waiting(const std::string& path) {
    constexpr std::string_view waiting = "/tool/spipe/";
    return path.starts_with(waiting) ? "/tool/pipe/" + path.substr(waiting.size()) : path;
}

// Sends what appears at the reply path to the client, on a thread of its own.
class reply_task {
  public:
    reply_task(int client, const daemon_row& row)
        : socket(client), input(without_waiting(row.reply_path), sys::open_read), size(record_size(row)) {
        if (input.descriptor() >= 0) {
            thread.start("xmlreply", [this] { run(); });
        }
    }
    ~reply_task() {
        running = false;
        thread.join();
    }

  private:
    void run() {
        std::string text(std::max<size_t>(size, 1), '\0');
        while (running && OS_SOCK_IS_CONNECTED(socket)) { // else it takes the next client's replies
            const ssize_t length = sys::read(input.descriptor(), text.data(), text.size());
            if (length <= 0) {
                OS_THREAD_SLEEP(1);
            } else if (socket_send(socket, text.data(), size_t(length)) < 0) {
                break;
            }
        }
    }

    int socket;
    output_path input;
    size_t size;
    std::atomic<bool> running = true;
    joined_thread thread;
};

} // namespace

void xml_server(daemon_connection& connection) {
    const daemon_row& row = *connection.row;
    log_printf(LOG_DEBUG, "DAEMON: Starting xml_server, total field size = %d, path=%s, reply_path=%s\n",
               row.total_field_size, row.path1.c_str(), row.reply_path.c_str());
    const reply_task replies(connection.socket, row);
    const output_path output(row.path1, sys::open_read | sys::open_write);
    browser_sign browser;
    std::string packet;
    while (output.descriptor() >= 0 && record_size(row) > 0) {
        if (row.delim >= FIXED_SIZE) {
            packet.assign(record_size(row), '\0');
            const ssize_t received = socket_receive(connection.socket, packet.data(), packet.size());
            packet.resize(size_t(std::max<ssize_t>(received, 0)));
        } else {
            receive_text(connection.socket, row, packet);
        }
        if (browser.seen_in(packet)) {
            break;
        }
        if (!packet.empty() && uint8_t(packet.back()) == row.delim) {
            packet.pop_back();
        }
        const bool client_left = packet.empty() && !OS_SOCK_IS_CONNECTED(connection.socket);
        if (!packet.empty() && !output.write(packet)) {
            log_printf(LOG_ERROR, "DAEMON: error writing to %s, byte_count=%d\n", row.path1.c_str(),
                       int(packet.size()));
        }
        if (client_left || !row.persistent) {
            break;
        }
    }
    log_printf(LOG_DEBUG, "DAEMON: Closing xml_server\n");
}
