#include "board/media/rtspclient.h"

#include "base/escape.h"
#include "base/loginanswer.h"
#include "base/number.h"
#include "base/text.h"
#include "board/resolver.h"
#include "board/sockets.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace {

constexpr int USUAL_PORT = 554;
constexpr int CONNECT_MS = 5000;
constexpr int NOT_OVER_TCP = 461;   // says a camera that sends datagrams alone
constexpr int SESSION_SECONDS = 60; // unless the camera says how long it waits for a request
constexpr size_t LONGEST_ANSWER = 65536;
constexpr size_t MOST_EARLY = 4 << 20; // bytes of pictures before the answer to PLAY

// Then the camera has gone. After a break of the line TCP may stay silent for as long again.
constexpr auto SILENCE = std::chrono::seconds(15);

std::optional<int> number_behind(std::string_view text, std::string_view name) {
    const size_t at = text.find(name);
    return at == text.npos ? std::nullopt : leading_number(text.substr(at + name.size()));
}

std::string join(const std::string& base, const std::string& control) {
    if (control.empty() || control == "*") {
        return base;
    }
    return control.find("://") != control.npos ? control : base + (base.ends_with('/') ? "" : "/") + control;
}

std::string reason(int status) {
    return status == 401 || status == 403 ? LOGIN_REFUSED
           : status == 404                ? "the camera doesn't know the address"
                                          : "the camera refuses with error " + std::to_string(status);
}

} // namespace

rtsp_client::~rtsp_client() {
    if (socket < 0) {
        return;
    }
    if (!session.empty()) {
        answer none;
        ask("TEARDOWN", base, "", none);
    }
    host_socket_close(socket);
}

bool rtsp_client::connect(const std::string& name, int port) {
    ip_endpoint to{0, uint16_t(port)};
    if (host_resolve(name.c_str(), to.address) != resolve_result::found) {
        host.set_fault("there is no host of this name");
        return false;
    }
    socket = host_socket_connect(to, CONNECT_MS);
    if (socket < 0) {
        host.set_fault(host_socket_cause() == socket_cause::refused ? "nothing answers at this port"
                                                                    : "the camera can't be reached");
    }
    return socket >= 0;
}

bool rtsp_client::open(const std::string& address) {
    std::string_view rest = std::string_view(address).substr(strlen("rtsp://"));
    std::string_view place = rest.substr(0, rest.find('/'));
    rest.remove_prefix(place.size());
    if (const size_t at = place.rfind('@'); at != place.npos) {
        const std::string_view login = place.substr(0, at);
        const size_t colon = std::min(login.find(':'), login.size());
        user = login_decode(login.substr(0, colon));
        password = login_decode(login.substr(std::min(colon + 1, login.size())));
        place.remove_prefix(at + 1);
    }
    const size_t colon = std::min(place.find(':'), place.size());
    const int port = whole_number(place.substr(std::min(colon + 1, place.size()))).value_or(USUAL_PORT);
    base = "rtsp://" + std::string(place) + std::string(rest);
    answer reply;
    if (!connect(std::string(place.substr(0, colon)), port) ||
        !exchange("DESCRIBE", base, "Accept: application/sdp\r\n", reply)) {
        return false;
    }
    for (const char* header : {"content-location", "content-base"}) {
        base = reply.headers.contains(header) ? reply.headers[header] : base;
    }
    read_description(reply.body);
    return true;
}

// Of the first video
void rtsp_client::read_description(const std::string& description) {
    std::string_view rest = description;
    bool in_video = false;
    video_address = base;
    while (!rest.empty()) {
        std::string_view line = rest.substr(0, rest.find('\n'));
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
        line = str_trimmed(line);
        if (line.starts_with("m=")) {
            if (in_video) {
                return;
            }
            in_video = line.starts_with("m=video");
        } else if (line.starts_with("a=control:") && in_video) {
            video_address = join(base, std::string(line.substr(10)));
        } else if (line.starts_with("a=rtpmap:") && in_video) {
            line.remove_prefix(std::min(line.find(' ') + 1, line.size()));
            video_codec = str_copy_upper(line.substr(0, line.find('/')));
        } else if (line.starts_with("a=fmtp:") && in_video) {
            codec_settings = line.substr(std::min(line.find(' ') + 1, line.size()));
        }
    }
}

bool rtsp_client::play(bool& by_datagrams) {
    answer reply;
    if (!exchange("SETUP", video_address, "Transport: RTP/AVP/TCP;unicast;interleaved=0-1\r\n", reply)) {
        by_datagrams = reply.status == NOT_OVER_TCP;
        return false;
    }
    session = reply.headers["session"];
    const int seconds = number_behind(session, "timeout=").value_or(SESSION_SECONDS);
    keep_alive_after = std::chrono::seconds(std::clamp(seconds / 3, 1, SESSION_SECONDS / 3));
    session = session.substr(0, session.find(';'));
    video_channel = number_behind(reply.headers["transport"], "interleaved=").value_or(0);
    return exchange("PLAY", base, "Range: npt=0.000-\r\n", reply);
}

bool rtsp_client::exchange(const char* method, const std::string& target, const std::string& headers,
                           answer& reply) {
    const auto gets_answer = [&] { return ask(method, target, headers, reply) && read_answer(reply); };
    // The log-in follows when the camera asks for it.
    if (!gets_answer() || (reply.status == 401 && !challenge.empty() && !gets_answer())) {
        return false;
    }
    if (reply.status != 200 && reply.status != NOT_OVER_TCP) {
        host.set_fault(reply.status == 401 && user.empty() ? "the camera asks for a log-in"
                                                           : reason(reply.status));
    }
    return reply.status == 200;
}

bool rtsp_client::ask(const char* method, const std::string& target, const std::string& headers,
                      answer& reply) {
    reply = {};
    std::string request = std::string(method) + " " + target +
                          " RTSP/1.0\r\nCSeq: " + std::to_string(++number) + "\r\n" +
                          authorization(method, target) + headers;
    if (!session.empty()) {
        request += "Session: " + session + "\r\n";
    }
    request += "\r\n";
    const std::string_view piece = request; // it always fits: nothing else is sent
    last_request = source_clock::now();
    patience_end = last_request + SILENCE;
    return host_socket_send(socket, std::span(&piece, 1)) == ssize_t(request.size());
}

std::string rtsp_client::authorization(const char* method, const std::string& target) {
    const std::string answer = login_answer(challenge, user, password, {method, target, ++answers});
    return answer.empty() ? "" : "Authorization: " + answer + "\r\n";
}

bool rtsp_client::read_answer(answer& reply) {
    const auto refuse = [this] {
        host.set_fault("the camera's answer makes no sense");
        return false;
    };
    size_t early_size = 0;
    while (need(4) && waiting().starts_with('$')) { // the pictures may be faster
        const std::span<const uint8_t> packet = take_piece();
        early_size += 4 + packet.size();
        if (early_size > MOST_EARLY) {
            return refuse();
        }
        if (!packet.empty()) {
            early.emplace_back(packet.begin(), packet.end());
        }
    }
    std::string line = take_line();
    reply.status =
        leading_number(std::string_view(line).substr(std::min(line.find(' '), line.size()))).value_or(0);
    size_t head_size = 0;
    while (!(line = take_line()).empty()) {
        head_size += line.size();
        if (head_size > LONGEST_ANSWER) {
            return refuse();
        }
        const size_t colon = std::min(line.find(':'), line.size());
        const std::string name = str_copy_lower(line.substr(0, colon));
        const std::string_view text =
            str_trimmed(std::string_view(line).substr(std::min(colon + 1, line.size())));
        std::string& value = reply.headers[name];
        if (name == "www-authenticate") {
            login_choose(value, text);
        } else {
            value += (value.empty() ? "" : ", ") + std::string(text);
        }
    }
    if (reply.status == 401 && !user.empty()) { // at any time: some challenges hold for one request
        challenge = reply.headers["www-authenticate"];
        answers = 0;
    }
    const size_t length = whole_number<size_t>(reply.headers["content-length"]).value_or(0);
    if (broken) {
        return false;
    }
    if (reply.status == 0 || length > LONGEST_ANSWER) {
        return refuse();
    }
    if (!need(length)) {
        return false;
    }
    reply.body = waiting().substr(0, length);
    take(length);
    return true;
}

std::string rtsp_client::take_line() {
    size_t length = 0;
    while (length < LONGEST_ANSWER && need(length + 1) && waiting()[length] != '\n') {
        ++length;
    }
    const std::string line(str_trimmed(waiting().substr(0, length)));
    take(std::min(length + 1, end - begin));
    return line;
}

// Waits until so much has come.
bool rtsp_client::need(size_t count) {
    if (begin + count > buffer.size()) {
        std::memmove(buffer.data(), buffer.data() + begin, end - begin);
        end -= begin;
        begin = 0;
    }
    broken = broken || host.stopped(); // whoever leaves a camera that never pauses waits for none of its data
    while (end - begin < count && !broken) {
        const ssize_t got = host_socket_receive(socket, buffer.data() + end, buffer.size() - end);
        if (got > 0) {
            end += size_t(got);
            patience_end = source_clock::now() + SILENCE;
        } else if (got < 0 && host_socket_cause() == socket_cause::again) {
            wait();
        } else {
            broken = true;
            host.set_fault("the camera has ended the connection");
        }
    }
    return !broken;
}

void rtsp_client::wait() {
    const auto now = source_clock::now();
    broken = host.stopped() || now > std::min(patience_end, picture_end);
    if (!broken) {
        host_socket_wait(socket, SOCKET_READ, 100);
    } else if (!host.stopped()) {
        host.set_fault(now > patience_end ? "the camera sends nothing any more"
                                          : "the camera sends no more pictures");
    }
}

void rtsp_client::keep_alive() {
    if (source_clock::now() > last_request + keep_alive_after) {
        answer later; // it comes between the packets
        ask("OPTIONS", base, "", later);
    }
}

// One piece of what follows PLAY: its packet, when it holds one of the video
std::span<const uint8_t> rtsp_client::take_piece() {
    constexpr size_t HEADER = 4;
    const uint8_t* start = buffer.data() + begin;
    const uint8_t channel = start[1];
    const size_t length = size_t(start[2]) << 8 | start[3];
    if (!need(HEADER + length)) {
        return {};
    }
    const std::span<const uint8_t> packet(buffer.data() + begin + HEADER, length);
    take(HEADER + length);
    return channel == video_channel ? packet : std::span<const uint8_t>();
}

std::span<const uint8_t> rtsp_client::read_packet() {
    if (!early.empty()) {
        early_packet = std::move(early.front());
        early.pop_front();
        return early_packet;
    }
    while (need(4)) {
        if (waiting().starts_with('$')) {
            const std::span<const uint8_t> packet = take_piece();
            if (!packet.empty()) {
                keep_alive();
                return packet;
            }
        } else if (waiting().starts_with("RTSP")) {
            answer reply;
            const bool was_known = answers > 1; // the challenge, which holds no more
            if (read_answer(reply) && reply.status == 401 && was_known) {
                ask("OPTIONS", base, "", reply);
            }
        } else {
            take(1);
        }
    }
    return {};
}
