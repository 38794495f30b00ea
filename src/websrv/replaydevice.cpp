// "/tool/replay_pic/" and a question as for replay_pic.cgi: reading it gives the packets of the answer.

#include "base/errors.h"
#include "base/files.h"
#include "base/text.h"
#include "hub/tool.h"
#include "os/thread.h"
#include "websrv/replay.h"
#include "websrv/replaystream.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

namespace {

constexpr size_t MOST_WAITING = 1 << 20; // bytes that the reader has not taken

class replay_device : public tool_device {
  public:
    explicit replay_device(const std::string& question) : text(question) {
        thread.start("REPLAY", [this] { run(); });
    }

    ~replay_device() override {
        closing();
        thread.join();
    }

    void closing() override {
        std::lock_guard guard(lock);
        closed = true;
        changed.notify_all();
    }

    ssize_t read(void* buffer, size_t size) override {
        std::unique_lock guard(lock);
        changed.wait(guard, [this] { return closed || ended || !waiting.empty(); });
        const size_t length = std::min(size, waiting.size());
        waiting.copy(static_cast<char*>(buffer), length);
        waiting.erase(0, length);
        changed.notify_all();
        return ssize_t(length);
    }

    ssize_t write(const void*, size_t) override {
        sys::set_error(sys::einval);
        return -1;
    }

  private:
    void run() {
        const web_values values(replay_asked, str_split(text, "&"));
        replay_stream stream(replay_question(values), ~mask64(), true);
        if (stream.is_possible()) {
            stream.run([this](std::string_view piece) { return add(piece); },
                       [this] {
                           std::lock_guard guard(lock);
                           return !closed;
                       });
        }
        std::lock_guard guard(lock);
        ended = true;
        changed.notify_all();
    }

    bool add(std::string_view piece) {
        std::unique_lock guard(lock);
        changed.wait(guard, [this] { return closed || waiting.size() < MOST_WAITING; });
        waiting += piece;
        changed.notify_all();
        return !closed;
    }

    const std::string text;
    joined_thread thread;
    std::mutex lock;
    std::condition_variable changed;
    std::string waiting;
    bool closed = false;
    bool ended = false;
};

std::unique_ptr<tool_device> open_replay(const char* name, uint32_t) {
    return std::make_unique<replay_device>(name);
}

} // namespace

void replay_device_init() {
    tool_register("replay_pic/", open_replay);
}
