#pragma once

// Named records ("eeprom0:telem") of an EEPROM that these boards don't carry: callers take the error for a
// missing record and use their defaults.

#include <cstddef>

enum nvm_result : int {
    NVM_BAD_PARAMETER = -1,
    NVM_NO_DEVICE = -2,
    NVM_BAD_PATH = -8,
    NVM_NOT_MOUNTED = -9,
};

int nvm_file_read(const char* path, void* buffer, size_t length);
int nvm_file_write(const char* path, const void* data, size_t length);
