#include "hub/cgi.h"

#include "base/errors.h"

#include <array>
#include <atomic>
#include <mutex>

namespace {

constexpr size_t MAX_ROWS = 63;

std::mutex rows_lock;
std::array<cgi_row, MAX_ROWS> rows;
std::atomic<size_t> row_count = 0; // rows below it never change

std::string_view without_prefix(std::string_view name) {
    return name.starts_with("zq_") ? name.substr(3) : name;
}

} // namespace

int web_cgi_register(const char* name, cgi_handler handler, const char* const* argument_names,
                     const char* const* argument_defaults, cgi_effect effect) {
    if (!name || !*name || !handler || !argument_names || !argument_defaults) {
        return sys::einval;
    }
    std::lock_guard guard(rows_lock);
    const size_t count = row_count;
    if (count == MAX_ROWS) {
        return sys::enospc;
    }
    rows[count] = {name, handler, argument_names, argument_defaults, effect};
    row_count = count + 1;
    return 0;
}

const cgi_row* web_cgi_find(std::string_view name) {
    const bool prefixed = name.starts_with("zq_");
    for (size_t i = 0; i < row_count; ++i) {
        const std::string_view row = rows[i].name;
        if (row == name || (prefixed && without_prefix(row) == without_prefix(name))) {
            return &rows[i];
        }
    }
    return nullptr;
}
