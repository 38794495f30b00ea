#include "drivers/nvm.h"

#include "hub/config.h"

#include <string_view>
#include <strings.h>

namespace {

int find_record(const char* path, const void* data, size_t length) {
    if (!path || !data || length == 0) {
        return NVM_BAD_PARAMETER;
    }
    const std::string_view text = path;
    const size_t colon = text.find(':');
    if (colon == 0 || colon == std::string_view::npos || colon + 1 == text.size()) {
        return NVM_BAD_PATH;
    }
    const bool known = config.recorder && strncasecmp(path, "eeprom0:", 8) == 0;
    return known ? NVM_NOT_MOUNTED : NVM_NO_DEVICE;
}

} // namespace

int nvm_file_read(const char* path, void* buffer, size_t length) {
    return find_record(path, buffer, length);
}

int nvm_file_write(const char* path, const void* data, size_t length) {
    return find_record(path, data, length);
}
