#include "store/partitionseries.h"

#include "base/errors.h"
#include "base/format.h"
#include "os/log.h"

int partition_series::open(const std::string& name) {
    base = name;
    number = -1;
    return step();
}

int partition_series::step() {
    log_printf(LOG_DEBUG, "PARTITION: partition_step_write_file %d => %d\n", number, number + 1);
    if (close() != 0) {
        return -1;
    }
    ++number;
    file = std::make_unique<partition_writer>();
    return file->open_to_take_away(number == 0 ? base + ".par"
                                               : strprintf("%s_%03d.par", base.c_str(), number));
}

int partition_series::write_data(std::span<const uint8_t> header, std::span<const uint8_t> content) {
    const size_t size = header.size() + content.size();
    if (!file) {
        return sys::fail(sys::ebadf);
    }
    if (file->write_data(header, content, size) == 0) {
        return 0;
    }
    const bool is_full = sys::error() == sys::enospc && file->span().entries > 0;
    return is_full && step() == 0 ? file->write_data(header, content, size) : -1;
}

int partition_series::close() {
    if (file && file->close() != 0) {
        return -1;
    }
    file = nullptr;
    return 0;
}
