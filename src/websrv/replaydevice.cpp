// "/tool/replay_pic/" and a question as for replay_pic.cgi: reading it gives the packets of the answer. What
// is written while it plays are arguments that change, as in "control=RWND"; without a time it goes on where
// it is.

#include "base/errors.h"
#include "base/files.h"
#include "base/text.h"
#include "hub/tool.h"
#include "os/thread.h"
#include "websrv/replay.h"
#include "websrv/replaystream.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>

namespace {

constexpr std::string_view PREFIX = "replay_pic/";
constexpr size_t MOST_WAITING = 1 << 20; // bytes that the reader has not taken

std::atomic<int> last_position = INT32_MIN; // far from the numbers that clients choose

class replay_device : public tool_device {
  public:
    explicit replay_device(std::string_view question)
        : text("id=" + std::to_string(++last_position) + "&" + std::string(question)) {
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

    ssize_t write(const void* data, size_t size) override {
        std::lock_guard guard(lock);
        if (ended) {
            sys::set_error(sys::einval);
            return -1;
        }
        text += "&time=0&local=0&" + std::string(static_cast<const char*>(data), size);
        steered = true;
        changed.notify_all();
        return ssize_t(size);
    }

  private:
    void run() {
        std::unique_lock guard(lock);
        do {
            steered = false;
            const std::string asked = text;
            guard.unlock();
            play(asked);
            guard.lock();
        } while (steered && !closed);
        ended = true;
        changed.notify_all();
    }

    void play(const std::string& asked) {
        const web_values values(replay_asked, str_split(asked, "&"));
        replay_stream stream(replay_question(values), ~mask64(), true);
        if (stream.is_possible()) {
            stream.run([this](std::string_view piece) { return add(piece); },
                       [this] {
                           std::lock_guard guard(lock);
                           return !closed && !steered;
                       });
        }
    }

    bool add(std::string_view piece) {
        std::unique_lock guard(lock);
        changed.wait(guard, [this] { return closed || steered || waiting.size() < MOST_WAITING; });
        waiting += piece;
        changed.notify_all();
        return !closed && !steered;
    }

    std::string text;
    joined_thread thread;
    std::mutex lock;
    std::condition_variable changed;
    std::string waiting;
    bool closed = false;
    bool steered = false; // by a write
    bool ended = false;
};

std::unique_ptr<tool_device> open_replay(const char* name, uint32_t) {
    return std::make_unique<replay_device>(std::string_view(name).substr(PREFIX.size()));
}

} // namespace

void replay_device_init() {
    tool_register(PREFIX.data(), open_replay);
}
