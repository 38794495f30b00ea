#include "sysvars/svarstream.h"

#include "base/files.h"
#include "hub/tool.h"
#include "sysvars/notify.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>

namespace {

constexpr size_t LARGEST_BACKLOG = 131072;

class svar_stream : public tool_device {
  public:
    bool start() {
        handle = attach_notify_stream("svartool", [this](std::string_view text) { return put(text); });
        return handle >= 0;
    }

    ~svar_stream() override {
        if (handle < 0) {
            return;
        }
        {
            std::lock_guard guard(lock);
            closing = true;
            changed.notify_all();
        }
        detach_notify_stream(handle);
    }

    ssize_t read(void* buffer, size_t size) override {
        std::lock_guard guard(lock);
        if (waiting.empty()) {
            return sys::fail(sys::eagain);
        }
        const size_t length = std::min(size, waiting.size());
        std::copy_n(waiting.begin(), length, static_cast<char*>(buffer));
        waiting.erase(waiting.begin(), waiting.begin() + ssize_t(length));
        changed.notify_all();
        return ssize_t(length);
    }

    ssize_t write(const void*, size_t size) override { return ssize_t(size); }

  private:
    // Waits for the reader: it then gets the whole set again instead of a gap.
    bool put(std::string_view text) {
        std::unique_lock guard(lock);
        while (!text.empty()) {
            changed.wait(guard, [this] { return closing || waiting.size() < LARGEST_BACKLOG; });
            if (closing) {
                return false;
            }
            const size_t length = std::min(text.size(), LARGEST_BACKLOG - waiting.size());
            waiting.insert(waiting.end(), text.begin(), text.begin() + length);
            text.remove_prefix(length);
        }
        return true;
    }

    int handle = -1;
    std::mutex lock;
    std::condition_variable changed;
    std::deque<char> waiting;
    bool closing = false;
};

std::unique_ptr<tool_device> open_stream(const char*, uint32_t flags) {
    auto stream = std::make_unique<svar_stream>();
    if (flags & sys::open_read && !stream->start()) {
        sys::set_error(sys::enfile);
        return nullptr;
    }
    return stream;
}

} // namespace

void svar_stream_init() {
    tool_register("svars", open_stream);
}
