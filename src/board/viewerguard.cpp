#include "board/viewerguard.h"

#include "board/kernel.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string_view>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

namespace {

enum message_type : uint8_t {
    PIXEL_FORMAT = 0,
    ENCODINGS = 2,
    UPDATE_REQUEST = 3,
    KEY = 4,
    POINTER = 5,
    CLIPBOARD = 6,
    SCALE = 8,
    DESKTOP_SIZE = 251,
    KEY_WITH_CODE = 255,
};

constexpr struct message {
    message_type type;
    size_t size; // without a list or text at its end
    bool passes; // else it is left out
} messages[] = {{PIXEL_FORMAT, 20, true}, {ENCODINGS, 4, true},    {UPDATE_REQUEST, 10, true},
                {KEY, 8, true},           {POINTER, 6, false},     {CLIPBOARD, 8, false},
                {SCALE, 4, false},        {DESKTOP_SIZE, 8, true}, {KEY_WITH_CODE, 12, true}};

uint32_t big_endian(const uint8_t* from, int size) {
    uint32_t value = 0;
    for (int at = 0; at < size; ++at) {
        value = value << 8 | from[at];
    }
    return value;
}

size_t size_of_end(const uint8_t* head) {
    switch (head[0]) {
    case ENCODINGS:
        return 4 * size_t(big_endian(head + 2, 2));
    case CLIPBOARD: // below 0: in the extended form
        return size_t(std::abs(int64_t(int32_t(big_endian(head + 4, 4)))));
    case DESKTOP_SIZE:
        return 16 * size_t(head[6]);
    default:
        return 0;
    }
}

bool is_possible(const uint8_t* format) {
    const int bits = format[4];
    const bool has_colours = format[7] != 0;
    const auto fits = [=](int colour) {
        return big_endian(format + 8 + 2 * colour, 2) > 0 && format[14 + colour] < bits;
    };
    return (bits == 8 || bits == 16 || bits == 32) && (!has_colours || (fits(0) && fits(1) && fits(2)));
}

class guarded_viewer {
  public:
    guarded_viewer(int viewer, int library, int width, int height)
        : viewer(viewer), library(library), width(uint32_t(width)), height(uint32_t(height)) {
        constexpr timeval PATIENCE{VIEWER_PATIENCE, 0};
        setsockopt(viewer, SOL_SOCKET, SO_SNDTIMEO, &PATIENCE, sizeof PATIENCE);
    }
    ~guarded_viewer() {
        close(viewer);
        close(library);
    }
    guarded_viewer(const guarded_viewer&) = delete;
    guarded_viewer& operator=(const guarded_viewer&) = delete;

    void end() const { shutdown(viewer, SHUT_RDWR); }

    void pass_pictures() {
        std::array<uint8_t, 65536> buffer;
        ssize_t size;
        do {
            size = recv(library, buffer.data(), buffer.size(), 0);
        } while (size > 0 && pass(viewer, buffer.data(), size_t(size)));
        end();
    }

    void pass_messages() {
        wait_at_most(FIRST_WORDS);
        if (pass_greeting() && pass_message()) {
            wait_at_most({}); // for ever: who sees a still picture has nothing to say
            while (pass_message()) {
            }
        }
        shutdown(library, SHUT_RDWR);
        std::array<uint8_t, 4096> rest; // unread, it would keep the viewer from reading what was sent last
        while (recv(viewer, rest.data(), rest.size(), 0) > 0) {
        }
    }

  private:
    static constexpr timeval FIRST_WORDS{10, 0};

    void wait_at_most(const timeval& time) const {
        setsockopt(viewer, SOL_SOCKET, SO_RCVTIMEO, &time, sizeof time);
    }

    static bool pass(int to, const uint8_t* data, size_t size) {
        while (size > 0) {
            const ssize_t sent = send(to, data, size, MSG_NOSIGNAL);
            if (sent <= 0) {
                return false;
            }
            data += sent;
            size -= size_t(sent);
        }
        return true;
    }

    bool take(uint8_t* to, size_t size) const { return recv(viewer, to, size, MSG_WAITALL) == ssize_t(size); }

    // The version, from 3.7 on what kind of log-in, and whether others may watch, too. A web page, of
    // whatever site, at the end of somebody's tunnel begins otherwise.
    bool pass_greeting() const {
        constexpr std::string_view BEGINS = "RFB 003.";
        std::array<uint8_t, 14> greeting;
        char* const version = reinterpret_cast<char*>(greeting.data());
        if (!take(greeting.data(), 12) || !std::string_view(version, 12).starts_with(BEGINS) ||
            !pass(library, greeting.data(), 12)) {
            return false;
        }
        version[11] = '\0';
        const size_t choices = std::atoi(version + BEGINS.size()) >= 7 ? 2 : 1;
        for (size_t choice = 0; choice < choices; ++choice) {
            if (!take(greeting.data(), 1) || !pass(library, greeting.data(), 1)) {
                return false;
            }
        }
        return true;
    }

    bool pass_message() const {
        std::array<uint8_t, 20> head;
        if (!take(head.data(), 1)) {
            return false;
        }
        const auto known = std::ranges::find(messages, head[0], &message::type);
        if (known == std::end(messages) || !take(head.data() + 1, known->size - 1) ||
            (head[0] == PIXEL_FORMAT && !is_possible(head.data()))) {
            return false;
        }
        const bool passes = known->passes && (head[0] != UPDATE_REQUEST || is_on_screen(&head[2]));
        if (passes && !pass(library, head.data(), known->size)) {
            return false;
        }
        std::array<uint8_t, 4096> piece;
        for (size_t left = size_of_end(head.data()); left > 0;) {
            const size_t size = std::min(left, piece.size());
            if (!take(piece.data(), size) || (passes && !pass(library, piece.data(), size))) {
                return false;
            }
            left -= size;
        }
        return true;
    }

    // Also a part of nothing is too much.
    bool is_on_screen(const uint8_t* area) const {
        return big_endian(area, 2) < width && big_endian(area + 2, 2) < height &&
               big_endian(area + 4, 2) > 0 && big_endian(area + 6, 2) > 0;
    }

    const int viewer;
    const int library;
    const uint32_t width;
    const uint32_t height;
};

} // namespace

guarded_connection viewer_guard(int connection, int width, int height) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
        close(connection);
        return {};
    }
    const auto guarded = std::make_shared<guarded_viewer>(connection, ends[0], width, height);
    kernel::thread_start("viewer's messages", [guarded] { guarded->pass_messages(); });
    kernel::thread_start("viewer's pictures", [guarded] { guarded->pass_pictures(); });
    return {ends[1], [guarded] { guarded->end(); }};
}
