#include "hub/tool.h"

#include "base/errors.h"
#include "base/text.h"
#include "board/process.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace {

// "/tool/nil": nothing to read, and what is written is gone.
class nil_device : public tool_device {
  public:
    ssize_t read(void*, size_t) override { return 0; }
    ssize_t write(const void*, size_t size) override { return ssize_t(size); }
};

struct tool_row {
    std::string_view prefix;
    tool_open open;
};

std::mutex rows_lock;
std::vector<tool_row> rows = {
    {"nil",
     [](const char*, uint32_t) -> std::unique_ptr<tool_device> { return std::make_unique<nil_device>(); }},
};

tool_open find_device(std::string_view name) {
    std::lock_guard guard(rows_lock);
    const tool_row* best = nullptr;
    for (const tool_row& row : rows) {
        const bool longer = !best || row.prefix.size() > best->prefix.size();
        if (longer && str_nicmp(name, row.prefix, row.prefix.size()) == 0) {
            best = &row;
        }
    }
    return best ? best->open : nullptr;
}

} // namespace

int tool_device::ioctl(uint32_t, void*) {
    return sys::fail(sys::enosupp);
}

void tool_register(const char* prefix, tool_open open) {
    std::lock_guard guard(rows_lock);
    if (std::ranges::count(rows, prefix, &tool_row::prefix) > 0) {
        board_fail(std::string("Two modules register the device /tool/") + prefix + ".");
    }
    rows.push_back({prefix, open});
}

std::unique_ptr<tool_device> tool_open_device(const char* name, uint32_t flags) {
    const tool_open open = find_device(name);
    if (!open) {
        sys::set_error(sys::enodev);
        return nullptr;
    }
    return open(name, flags);
}
