#include "board/chips/scsitarget.h"

#include "base/bytes.h"
#include "board/chips/scsicodes.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t BLOCK = 512;

scsi_target::result answer(std::span<const uint8_t> reply, std::span<uint8_t> data, size_t& moved) {
    moved = std::min(reply.size(), data.size());
    memcpy(data.data(), reply.data(), moved);
    return scsi_target::good;
}

} // namespace

scsi_target::result scsi_target::fail(uint8_t key, uint8_t code, uint8_t qualifier) {
    memset(sense, 0, sizeof sense);
    sense[0] = 0x70;
    sense[2] = key;
    sense[7] = 10;
    sense[12] = code;
    sense[13] = qualifier;
    return check_condition;
}

scsi_target::result scsi_target::transfer(std::span<const uint8_t> block, std::span<uint8_t> data,
                                          size_t& moved) {
    const int64_t position = int64_t(load_be<uint32_t>(&block[2])) * int64_t(BLOCK);
    const size_t size = load_be<uint16_t>(&block[7]) * BLOCK;
    if (position + int64_t(size) > disk->size()) {
        return fail(5, 0x21);
    }
    const size_t wanted = std::min(size, data.size());
    const int64_t done = block[0] == SCSI_READ ? disk->read(position, data.data(), wanted)
                                               : disk->write(position, data.data(), wanted);
    if (done < 0) {
        return disk->is_present() ? fail(3, block[0] == SCSI_READ ? 0x11 : 0x0C) : gone;
    }
    moved = size_t(done);
    return good;
}

scsi_target::result scsi_target::command(std::span<const uint8_t> block, std::span<uint8_t> data,
                                         size_t& moved) {
    moved = 0;
    if (!disk->is_present()) {
        return gone;
    }
    if (attention && block[0] != SCSI_INQUIRY && block[0] != SCSI_REQUEST_SENSE) {
        attention = false;
        return check_condition;
    }
    switch (block[0]) {
    case SCSI_TEST_UNIT_READY:
    case SCSI_START_STOP:
        return good;
    case SCSI_SYNCHRONIZE_CACHE:
        return disk->sync() ? good : fail(3, 0x0C);
    case SCSI_REQUEST_SENSE: {
        answer(sense, data, moved);
        fail(0, 0);
        return good;
    }
    case SCSI_INQUIRY: {
        uint8_t reply[37] = {0, 0x80, 4, 2, 31, 0, 0, 0};
        memcpy(reply + 8, "KWV     USB DISK        1.0 ", 28);
        return answer({reply, 36}, data, moved);
    }
    case SCSI_MODE_SENSE: {
        constexpr uint8_t reply[] = {3, 0, 0, 0};
        return answer(reply, data, moved);
    }
    case SCSI_READ_CAPACITY: {
        uint8_t reply[8];
        store_be(reply, uint32_t(disk->size() / int64_t(BLOCK) - 1));
        store_be(reply + 4, uint32_t(BLOCK));
        return answer(reply, data, moved);
    }
    case SCSI_READ:
    case SCSI_WRITE:
        return transfer(block, data, moved);
    }
    return fail(5, 0x20);
}
