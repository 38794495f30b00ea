#include "board/media/camera.h"

#include "base/mask64.h"
#include "base/number.h"
#include "base/text.h"
#include "board/control.h"
#include "board/hostfile.h"
#include "board/kernel.h"
#include "board/media/camera_source.h"
#include "board/options.h"
#include "board/process.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

namespace {

constexpr auto RETRY = std::chrono::seconds(1);
constexpr auto FIRST_LOGIN_RETRY = std::chrono::seconds(10); // a camera that starts refuses everybody
constexpr auto LOGIN_RETRY = std::chrono::minutes(1); // some lock out whoever is refused again and again
constexpr auto SIGNAL_LOST = std::chrono::milliseconds(1500); // since the last frame
constexpr auto TIME_TO_BEGIN = std::chrono::seconds(15);      // for the first one: the machine may be busy
constexpr auto FED_SIGNAL_LOST = std::chrono::seconds(5);     // some cameras take a while for each

constexpr const char* FED = "fed"; // by camera_feed()

bool is_test_source(const std::string& name, int& width, int& height) {
    width = 704;
    height = 576;
    char rest;
    if (name != "test" && std::sscanf(name.c_str(), "test:%dx%d%c", &width, &height, &rest) != 2) {
        return false;
    }
    return width >= 64 && height >= 64 && width <= FRAME_MAX_WIDTH && height <= FRAME_MAX_HEIGHT &&
           width % 2 == 0 && height % 2 == 0;
}

class input : public source_host {
  public:
    fed_pictures fed; // when its source is "fed"

    void start(int camera) {
        if (number != 0) {
            return;
        }
        number = camera;
        kernel::thread_start("camera" + std::to_string(number), [this] { run(); });
    }

    void set_source(const std::string& name) {
        std::lock_guard guard(lock);
        own_source = name;
        if (!is_fed) {
            change_to(name);
        }
    }

    camera_status get_status() {
        std::lock_guard guard(lock);
        camera_status now = status;
        int width, height;
        now.drawn = is_test_source(source_name, width, height);
        now.silence = source_clock::now() - last_frame;
        const bool begins = last_frame == source_clock::time_point{} && fault.empty();
        now.signal = begins ? source_clock::now() < expected
                            : now.silence < (source_name == FED ? FED_SIGNAL_LOST : SIGNAL_LOST);
        if (!now.signal) {
            now.fault = source_name == "none" ? "nothing is connected" : fault.empty() ? "no signal" : fault;
        }
        return now;
    }

    void queue(port_transfer* transfer) {
        std::lock_guard guard(lock);
        transfers.push_back(transfer);
        any_wanted = true;
    }

    void begin_feeding(int camera, const std::string& from = FED) {
        std::unique_lock guard(lock);
        is_fed = true;
        if (source_name != from) {
            change_to(from);
            guard.unlock();
            start(camera);
        }
    }

    void end_feeding() {
        std::lock_guard guard(lock);
        if (std::exchange(is_fed, false)) {
            change_to(own_source);
        }
    }

    bool wait_until(source_clock::time_point time) override {
        std::unique_lock guard(lock);
        return !wake.wait_until(guard, time, [this] { return changed.load(); });
    }
    bool stopped() const override { return changed; }
    void set_fault(const std::string& why) override {
        std::lock_guard guard(lock);
        fault = why;
    }
    bool wanted() const override { return any_wanted; }

  private:
    void change_to(const std::string& name) { // with the lock held
        source_name = name;
        fault.clear();
        said = false;
        changed = true;
        last_frame = {};
        status.frames = 0;
        expected = name == "none" ? source_clock::time_point{} : source_clock::now() + TIME_TO_BEGIN;
        wake.notify_all();
    }

    [[noreturn]] void run() {
        for (;;) {
            std::string name;
            bool was_refused;
            {
                std::lock_guard guard(lock);
                name = source_name;
                was_refused = fault == LOGIN_REFUSED;
                changed = false;
            }
            if (const auto source = open(name)) {
                frame_view frame;
                while (source->next(*this, frame)) {
                    deliver(frame, *source);
                }
            }
            std::unique_lock guard(lock);
            last_frame = {};
            say_fault();
            const auto pause = fault != LOGIN_REFUSED ? RETRY : was_refused ? LOGIN_RETRY : FIRST_LOGIN_RETRY;
            wake.wait_for(guard, pause, [this] { return changed.load(); });
        }
    }

    // Once for each source
    void say_fault() {
        if (!fault.empty() && !std::exchange(said, true)) {
            host_say("Camera " + std::to_string(number) + " has no picture: " + fault + ".");
        }
    }

    std::unique_ptr<camera_source> open(const std::string& name) {
        int width, height;
        if (name == "none") {
            return nullptr;
        }
        if (is_test_source(name, width, height)) {
            return open_test_source(number, width, height);
        }
        if (name == FED) {
            return open_fed_source(fed);
        }
        if (name.starts_with("rtsp://")) {
            bool other = false;
            if (auto source = open_rtsp_source(name, *this, other); source || !other) {
                return source;
            }
        }
        return open_media_source(name, *this);
    }

    void deliver(const frame_view& frame, const camera_source& source) {
        std::vector<port_transfer*> ready;
        {
            std::lock_guard guard(lock);
            if (changed) {
                return; // it is of the source before
            }
            last_frame = source_clock::now();
            fault.clear();
            ++status.frames;
            status.frame_rate = source.frame_rate();
            if (!frame.data) {
                return;
            }
            status.width = frame.width;
            status.height = frame.height;
            ready.swap(transfers);
            any_wanted = false;
        }
        const auto age = std::chrono::duration_cast<std::chrono::milliseconds>(source.age());
        for (port_transfer* transfer : ready) {
            const bool fits = transfer->capacity >= frame.size();
            transfer->frame = {transfer->buffer, frame.width, frame.height};
            transfer->age = int(age.count());
            if (fits) {
                frame_copy(transfer->frame, frame);
            }
            transfer->done(transfer, fits ? PORT_DONE : PORT_TOO_SMALL);
        }
    }

    std::mutex lock;
    std::condition_variable wake;
    std::string source_name = "none";
    std::string own_source = "none";
    bool is_fed = false; // by somebody, in place of its own source
    std::string fault;
    bool said = false;
    std::atomic<bool> changed = false;
    std::atomic<bool> any_wanted = false;
    std::vector<port_transfer*> transfers;
    camera_status status;
    source_clock::time_point last_frame; // none yet, or the source has ended
    source_clock::time_point expected;   // the first frame, at the latest
    int number = 0;
};

// Never destroyed: its threads run to the end of the process.
std::array<input, CAMERA_MAX_INPUTS>& inputs = *new std::array<input, CAMERA_MAX_INPUTS>;
int input_count = 0;
mask64 missing; // nobody named them, but one with a higher number

bool set_source(int index, const std::string& source) { // false for a source that can't be one
    int width, height;
    if (source.empty() || (source.starts_with("test:") && !is_test_source(source, width, height))) {
        return false;
    }
    inputs[index].set_source(source);
    return true;
}

std::string camera_command(const std::vector<std::string>& words) {
    const int camera = words.size() == 3 ? whole_number(words[1]).value_or(0) : 0;
    if (camera < 1 || camera > input_count || missing.has(camera)) {
        return "error: name a camera from 1 to " + std::to_string(input_count) + " and its source";
    }
    return set_source(camera - 1, words[2]) ? "ok" : "error: no source: " + words[2];
}

// A slip on the command line must not look like a broken camera.
void connect(int index, const std::string& source) {
    if (!set_source(index, source)) {
        board_fail("Camera " + std::to_string(index + 1) + " has no such source: " + source + ".");
    }
}

// A start without the options of an earlier one has its cameras all the same. False: it isn't known which.
bool recall_sources(const std::string& path, std::string& text) {
    if (!host_read(path, text) && host_exists(path)) {
        host_say("The cameras at this machine are missing until the next start: " + host_problem() + ".");
        return false;
    }
    for (std::string_view line : str_split(text, "\n")) {
        const std::optional<int> camera = take_number(line);
        if (camera && line.starts_with('=')) {
            options.cameras.try_emplace(*camera, line.substr(1));
        }
    }
    return true;
}

} // namespace

void cameras_start(int least_inputs, int most_inputs) {
    const std::string path = options.data + "/cameras";
    std::string before, now;
    const bool are_known = recall_sources(path, before);
    input_count = least_inputs;
    if (!options.cameras.empty()) {
        input_count = std::clamp(options.cameras.rbegin()->first, least_inputs, most_inputs);
    }
    for (int index = 0; index < input_count; ++index) {
        const auto named = options.cameras.find(index + 1);
        const std::string otherwise =
            index < least_inputs && are_known ? "test" : "none"; // no street in its place
        const std::string& source = named != options.cameras.end() ? named->second : otherwise;
        missing.put(index + 1, index >= least_inputs && named == options.cameras.end());
        connect(index, source);
        inputs[index].start(index + 1);
        now += source != otherwise ? std::to_string(index + 1) + "=" + source + "\n" : "";
    }
    if (are_known && now != before && !host_replace(path, now)) {
        host_say("The next start may lack cameras: " + host_problem() + ".");
    }
    control_add("camera N test|test:WIDTHxHEIGHT|FILE|DEVICE|ADDRESS|none", camera_command);
}

int camera_inputs() {
    return input_count;
}

bool camera_is_missing(camera_number camera) {
    return missing.has(camera);
}

void camera_feed(camera_number camera, std::span<const uint8_t> jpeg, int frame_rate) {
    inputs[camera.index()].fed.put(jpeg, frame_rate);
    inputs[camera.index()].begin_feeding(camera.number());
}

void camera_feed_fault(camera_number camera, const std::string& fault) {
    inputs[camera.index()].fed.fail(fault);
    inputs[camera.index()].begin_feeding(camera.number());
}

void camera_feed_from(camera_number camera, const std::string& address) {
    inputs[camera.index()].begin_feeding(camera.number(), address);
}

void camera_feed_end(camera_number camera) {
    inputs[camera.index()].end_feeding();
}

camera_status camera_get_status(camera_number camera) {
    return inputs[camera.index()].get_status();
}

void port_queue(port_transfer* transfer) {
    inputs[transfer->input].queue(transfer);
}
