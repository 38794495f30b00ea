// FSREAD, NETREAD, TAP, BUCKET and PARROT measure how fast files and the network are.

#include "base/files.h"
#include "board/options.h"
#include "commands/builtin.h"
#include "hub/cmdline.h"
#include "hub/command.h"
#include "net/daemon.h"

#include <algorithm>
#include <chrono>
#include <functional>

namespace {

constexpr size_t TEST_BYTES = 0xA00000;
constexpr size_t PARROT_BYTES = 20480;
constexpr size_t MAX_BLOCK = 1 << 20;

using words = std::vector<std::string>;

// Runs the function and returns its time in milliseconds.
double timed(const std::function<void()>& function) {
    const auto start = std::chrono::steady_clock::now();
    function();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

size_t block_size(const words& line, size_t at, size_t usual) {
    const size_t wanted = line.size() > at ? std::strtoul(line[at].c_str(), nullptr, 10) : usual;
    return std::clamp<size_t>(wanted, 1, MAX_BLOCK);
}

int connect_to(const std::string& host, int port, double& time) {
    const std::string path = "/tool/telnet/" + host + "/ETHER/" + std::to_string(port);
    int file = -1;
    time = timed([&] { file = sys::open(path.c_str(), sys::open_read | sys::open_write); });
    if (file < 0) {
        console_printf("Failed to connect to %s\r\n", host.c_str());
    }
    return file;
}

size_t read_bytes(int file, size_t count, size_t block) {
    std::string buffer(block, '\0');
    size_t done = 0;
    ssize_t got = 0;
    while (done < count && (got = sys::read(file, buffer.data(), std::min(block, count - done))) > 0) {
        done += size_t(got);
    }
    if (got < 0) {
        console_printf("Error during read\r\n");
    }
    return done;
}

size_t write_bytes(int file, size_t count, size_t block) {
    const std::string buffer(block, 'U');
    size_t done = 0;
    while (done < count) {
        const ssize_t written = sys::write(file, buffer.data(), std::min(block, count - done));
        if (written <= 0) {
            console_printf("Error during write\r\n");
            break;
        }
        done += size_t(written);
    }
    return done;
}

void transfer(tn_session& session, int port, const char* what,
              size_t (*run)(int file, size_t count, size_t block)) {
    const words line = cmd_words(session.line);
    if (line.size() < 2) {
        console_printf("Usage: %s host [block size]\r\n", line[0].c_str());
        return;
    }
    double open_time = 0;
    const int file = connect_to(line[1], port, open_time);
    if (file < 0) {
        return;
    }
    size_t done = 0;
    const double time = timed([&] { done = run(file, TEST_BYTES, block_size(line, 2, 100)); });
    sys::close(file);
    console_printf("Open %d mS, %s %d mS [%d bytes]\r\n", int(open_time), what, int(time), int(done));
}

void tap_command(tn_session& session) {
    transfer(session, 890, "read", read_bytes);
}

void bucket_command(tn_session& session) {
    transfer(session, 889, "write", write_bytes);
}

void parrot_command(tn_session& session) {
    const words line = cmd_words(session.line);
    if (line.size() < 2) {
        console_printf("Usage: %s host\r\n", line[0].c_str());
        return;
    }
    double open_time = 0;
    const int file = connect_to(line[1], 888, open_time);
    if (file < 0) {
        return;
    }
    const double write_time = timed([&] { write_bytes(file, PARROT_BYTES, PARROT_BYTES); });
    const double read_time = timed([&] { read_bytes(file, PARROT_BYTES, PARROT_BYTES); });
    sys::close(file);
    console_printf("Open %d mS, write %d mS, read %d mS\r\n", int(open_time), int(write_time),
                   int(read_time));
}

void read_and_report(int file, double open_time, size_t block) {
    size_t done = 0;
    const double read_time = timed([&] { done = read_bytes(file, SIZE_MAX, block); });
    const double close_time = timed([file] { sys::close(file); });
    console_printf("Open %.2f mS, read %.2f mS, close %.2fms\r\n", open_time, read_time, close_time);
    console_printf("File size %d bytes\r\n", int(done));
}

void netread_command(tn_session& session) {
    const words line = cmd_words(session.line);
    double open_time = 0;
    const int file = connect_to("127.0.0.1", daemon_pages_port() + options.port_offset, open_time);
    if (file < 0) {
        return;
    }
    const std::string request = "GET /" + (line.size() > 1 ? line[1] : "") + " HTTP/1.0\r\n\r\n";
    sys::write(file, request.data(), request.size());
    read_and_report(file, open_time, 8192);
}

void fsread_command(tn_session& session) {
    const words line = cmd_words(session.line);
    const std::string path = line.size() > 1 ? line[1] : "/hdd0/favicon.ico";
    int file = -1;
    const double open_time = timed([&] { file = sys::open(path.c_str(), sys::open_read); });
    if (file < 0) {
        console_printf("Failed to open %s, %d mS\r\nUsage: fsread file <buffer size>\r\n", path.c_str(),
                       int(open_time));
        return;
    }
    read_and_report(file, open_time, block_size(line, 2, 8192));
}

} // namespace

void speed_commands_init() {
    tn_cmd_add("FSREAD", fsread_command, "[file [buffer size]] Time the reading of a file");
    tn_cmd_add("NETREAD", netread_command, "[path] Time the reading of a page from the web server");
    tn_cmd_add("PARROT", parrot_command, "<host> Time data to a host and back");
    tn_cmd_add("BUCKET", bucket_command, "<host> [block size] Time data to a host");
    tn_cmd_add("TAP", tap_command, "<host> [block size] Time data from a host");
}
