#include "hub/namedpipe.h"

#include "base/errors.h"
#include "base/format.h"
#include "base/text.h"
#include "hub/command.h"
#include "hub/tool.h"
#include "os/log.h"
#include "os/os.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace {

constexpr size_t MOST_PIPES = 256;

struct named_pipe {
    explicit named_pipe(const std::string& name) : memory(PIPE_SIZE) {
        OS_PIPE_CREATE(&pipe, name.c_str(), memory.data(), memory.size());
    }
    ~named_pipe() { OS_PIPE_DELETE(&pipe); }

    OS_PIPE pipe;
    std::vector<uint8_t> memory;
    std::atomic<bool> read_waits = false;
    std::atomic<bool> write_waits = false;
};

std::mutex table_lock;
std::map<std::string, std::weak_ptr<named_pipe>, std::less<>>
    table; // a pipe lives as long as somebody has it open

class pipe_device : public tool_device {
  public:
    pipe_device(std::shared_ptr<named_pipe> opened, bool always_waits)
        : shared(std::move(opened)), reading_waits(always_waits) {}

    void closing() override { OS_PIPE_END_WAITS(&shared->pipe, closed); }

    ssize_t read(void* buffer, size_t size) override {
        size = std::min(size, PIPE_SIZE);
        return reading_waits || shared->read_waits
                   ? OS_PIPE_RECV_WAIT(&shared->pipe, buffer, size, OS_WAIT_FOREVER, &closed)
                   : OS_PIPE_RECV_TRYWAIT(&shared->pipe, buffer, size);
    }

    ssize_t write(const void* data, size_t size) override {
        const int status = shared->write_waits
                               ? OS_PIPE_SEND_TIMEDWAIT(&shared->pipe, data, size, OS_WAIT_FOREVER, &closed)
                               : OS_PIPE_SEND_TRYWAIT(&shared->pipe, data, size);
        return status == OS_SUCCESS ? ssize_t(size) : 0;
    }

    int ioctl(uint32_t command, void* argument) override {
        const bool waits = *static_cast<int*>(argument) != 0;
        switch (command) {
        case PIPE_READ_WAITS:
            shared->read_waits = waits;
            return 0;
        case PIPE_WRITE_WAITS:
            shared->write_waits = waits;
            return 0;
        default:
            return sys::einval;
        }
    }

  private:
    std::shared_ptr<named_pipe> shared;
    bool reading_waits;
    std::atomic<bool> closed = false;
};

std::shared_ptr<named_pipe> open_pipe(const char* path) {
    std::string name = str_copy_upper(path + std::strcspn(path, "/\\") + 1);
    if (name.size() >= OS_NAME_SIZE) {
        name.resize(OS_NAME_SIZE - 1);
        log_printf(LOG_DEBUG, "PIPE_DRV: Warning - pipe name truncated to %s\n", name.c_str());
    }
    std::lock_guard guard(table_lock);
    if (const auto found = table.find(name); found != table.end()) {
        if (auto pipe = found->second.lock()) {
            return pipe;
        }
    }
    std::erase_if(table, [](const auto& row) { return row.second.expired(); });
    if (table.size() >= MOST_PIPES) {
        log_printf(LOG_DEBUG, "PIPE_DRV: exceeded max pipe count\n");
        sys::set_error(sys::enfile);
        return nullptr;
    }
    auto pipe = std::make_shared<named_pipe>(name);
    table[name] = pipe;
    return pipe;
}

std::unique_ptr<tool_device> open_device(const char* name, bool waits) {
    auto pipe = open_pipe(name);
    return pipe ? std::make_unique<pipe_device>(std::move(pipe), waits) : nullptr;
}

void list_pipes(tn_session&) {
    std::string list;
    {
        std::lock_guard guard(table_lock);
        for (const auto& [name, link] : table) {
            if (const auto pipe = link.lock()) {
                std::lock_guard counting(pipe->pipe.lock);
                list += strprintf(
                    "Pipe %s, senders waiting %zu, receivers waiting %zu, links %ld, bytes stored %zu\r\n",
                    name.c_str(), pipe->pipe.senders.waiting.size(), pipe->pipe.receivers.waiting.size(),
                    pipe.use_count() - 1, pipe->pipe.stored);
            }
        }
    }
    console_printf("%s", list.c_str());
}

} // namespace

void named_pipes_init() {
    tool_register("pipe/", [](const char* name, uint32_t) { return open_device(name, false); });
    tool_register("spipe/", [](const char* name, uint32_t) { return open_device(name, true); });
    tn_cmd_add("PIPES", list_pipes, "List the named pipes\r\n");
}

bool pipe_exists(const char* name) {
    std::lock_guard guard(table_lock);
    const auto found = table.find(str_copy_upper(name));
    return found != table.end() && !found->second.expired();
}
