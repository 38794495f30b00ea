#include "board/chips/discwriter.h"

#include "base/bytes.h"
#include "board/chips/scsicodes.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t BLOCK = 2048;
constexpr int32_t PRE_GAP = 150;         // blocks before the first one of a CD
constexpr uint32_t LEAD_OUT = 359849;    // of the longest CD: 79:59:74
constexpr uint32_t DVD_BLOCKS = 2298496; // of a DVD-R
constexpr uint16_t SPEED = 7056;         // kB/s
constexpr uint32_t BUFFER = 2 << 20;
constexpr int VOLUME_BLOCK = 16;

constexpr uint16_t profile_of(disc_kind kind) {
    return kind == disc_kind::cd ? 0x09 : kind == disc_kind::cd_rw ? 0x0A : kind == disc_kind::dvd ? 0x11 : 0;
}

} // namespace

bool disc_writer::put_in(disc_kind inserted, const std::string& file) {
    std::lock_guard guard(lock);
    disc.close();
    const bool usable = inserted == disc_kind::none || disc.open(file, host_open::create) ||
                        disc.open(file, host_open::read_only);
    kind = usable ? inserted : disc_kind::none;
    is_writing = has_cue_sheet = is_locked = false;
    scratches.clear();
    if (kind != disc_kind::none) {
        fail(6, 0x28); // there may be another disc
        has_news = true;
    }
    return usable;
}

void disc_writer::scratch(uint32_t block) {
    std::lock_guard guard(lock);
    scratches.insert(block);
}

bool disc_writer::is_written() const {
    std::lock_guard guard(lock);
    return kind != disc_kind::none && disc.size() > 0;
}

std::string disc_writer::volume() const {
    std::lock_guard guard(lock);
    uint8_t descriptor[BLOCK];
    if (!disc.read(VOLUME_BLOCK * BLOCK, descriptor) || std::memcmp(descriptor, "\1CD001", 6) != 0) {
        return "";
    }
    const std::string name(reinterpret_cast<char*>(descriptor) + 40, 32);
    return name.substr(0, name.find_last_not_of(std::string_view(" \0", 2)) + 1);
}

uint32_t disc_writer::capacity() const {
    return kind == disc_kind::dvd ? DVD_BLOCKS : LEAD_OUT;
}

disc_writer::result disc_writer::fail(uint8_t key, uint8_t code, uint8_t qualifier) {
    std::memset(sense, 0, sizeof sense);
    sense[0] = 0x70;
    sense[2] = key;
    sense[7] = 10;
    sense[12] = code;
    sense[13] = qualifier;
    return check_condition;
}

disc_writer::result disc_writer::answer(bytes reply) {
    *moved_bytes = std::min(reply.size(), host_data.size());
    std::memcpy(host_data.data(), reply.data(), *moved_bytes);
    return good;
}

disc_writer::result disc_writer::read(bytes block) {
    const uint32_t first = load_be<uint32_t>(&block[2]);
    const uint32_t count =
        std::min<uint32_t>(load_be<uint16_t>(&block[7]), uint32_t(host_data.size() / BLOCK));
    if (is_blank() || uint64_t(first) + count > blocks()) {
        return fail(5, 0x21);
    }
    const auto bad = scratches.lower_bound(first);
    if (bad != scratches.end() && *bad < first + count) {
        return fail(3, 0x11);
    }
    *moved_bytes = count * BLOCK;
    return disc.read(uint64_t(first) * BLOCK, host_data.first(*moved_bytes)) ? good : fail(3, 0x11);
}

// In one go from the first block on; a CD's begins with its pre-gap, behind a cue sheet.
disc_writer::result disc_writer::write(bytes block) {
    const auto first = int32_t(load_be<uint32_t>(&block[2]));
    const int32_t count = std::min<int32_t>(load_be<uint16_t>(&block[7]), int32_t(host_data.size() / BLOCK));
    if (!is_writing && disc.size() > 0) {
        return fail(7, 0x27);
    }
    if (!is_writing) {
        next_block = kind == disc_kind::dvd ? 0 : -PRE_GAP;
    }
    if (first != next_block || (kind != disc_kind::dvd && !has_cue_sheet)) {
        return fail(5, 0x21);
    }
    if (int64_t(first) + count > int64_t(capacity())) {
        return fail(5, 0x21);
    }
    const int32_t skipped = std::clamp(-first, 0, count);
    const size_t size = size_t(count - skipped) * BLOCK;
    if (size > 0 &&
        !disc.write(uint64_t(first + skipped) * BLOCK, host_data.subspan(size_t(skipped) * BLOCK, size))) {
        return fail(3, 0x0C);
    }
    is_writing = true;
    next_block = first + count;
    *moved_bytes = size_t(count) * BLOCK;
    return good;
}

disc_writer::result disc_writer::send_mode(uint8_t page, size_t header) {
    uint8_t reply[80] = {};
    size_t size = 0;
    if ((page & 0x3F) == 0x05) {
        size = sizeof write_page;
        std::memcpy(reply + header, write_page, size);
        if (page >> 6 == 1) { // what can be changed
            std::memset(reply + header + 2, 0xFF, size - 2);
        }
    } else if ((page & 0x3F) == 0x2A) {
        constexpr uint8_t abilities[] = {0x2A, 26, 0x3F, 0x37, 0xF1, 0x77, 0x29, 0x23};
        size = 28;
        std::memcpy(reply + header, abilities, sizeof abilities);
        for (const int place : {8, 14, 18, 20}) {
            store_be(reply + header + place, SPEED);
        }
        store_be(reply + header + 12, uint16_t(BUFFER / 1024));
    } else {
        return fail(5, 0x24);
    }
    if (header == 8) {
        store_be(reply, uint16_t(size + header - 2));
    } else {
        reply[0] = uint8_t(size + header - 1);
    }
    return answer({reply, header + size});
}

disc_writer::result disc_writer::take_mode(size_t header) {
    if (host_data.size() < header + 4 || (host_data[header] & 0x3F) != 0x05) {
        return fail(5, 0x26);
    }
    const size_t size = std::min(host_data.size() - header, sizeof write_page);
    std::memcpy(write_page + 2, &host_data[header + 2], size - 2);
    *moved_bytes = host_data.size();
    return good;
}

disc_writer::result disc_writer::describe_disc() {
    uint8_t reply[34] = {
        0, 32, uint8_t((is_blank() ? 0 : 0x0E) | (kind == disc_kind::cd_rw ? 0x10 : 0)), 1, 1, 1, 1};
    const uint32_t last = LEAD_OUT + PRE_GAP;
    reply[21] = uint8_t(last / 4500);
    reply[22] = uint8_t(last / 75 % 60);
    reply[23] = uint8_t(last % 75);
    return answer(reply);
}

disc_writer::result disc_writer::describe_track() {
    uint8_t reply[36] = {0, 34, 1, 1, 0, 4, uint8_t(is_blank() ? 0x41 : 0x01), uint8_t(is_blank() ? 1 : 0)};
    store_be(reply + 16, is_blank() ? capacity() : 0);
    store_be(reply + 24, is_blank() ? capacity() : blocks());
    return answer(reply);
}

// What only concerns writing
disc_writer::result disc_writer::obey_writer(bytes block) {
    switch (block[0]) {
    case SCSI_WRITE:
        return write(block);
    case SCSI_SYNCHRONIZE_CACHE: // a disc that is written at once is closed with it
        is_writing = has_cue_sheet = false;
        return disc.sync() ? good : fail(3, 0x0C);
    case DISC_SEND_CUE_SHEET:
        has_cue_sheet = kind != disc_kind::dvd && host_data.size() % 8 == 0;
        *moved_bytes = host_data.size();
        return has_cue_sheet ? good : fail(5, 0x26);
    case DISC_SEND_STRUCTURE:
        *moved_bytes = host_data.size();
        return good;
    case DISC_RESERVE_TRACK:
        return load_be<uint32_t>(&block[5]) <= capacity() ? good : fail(5, 0x21);
    case DISC_BLANK:
        return kind == disc_kind::cd_rw && disc.resize(0) ? good : fail(5, 0x30);
    case DISC_READ_BUFFER: {
        uint8_t reply[12] = {0, 10};
        store_be(reply + 4, BUFFER);
        store_be(reply + 8, BUFFER);
        return answer(reply);
    }
    case DISC_CLOSE_TRACK:
    case DISC_CALIBRATE:
        return good;
    }
    return fail(5, 0x20);
}

disc_writer::result disc_writer::obey(bytes block) {
    switch (block[0]) {
    case SCSI_MODE_SENSE:
        return send_mode(block[2], 4);
    case SCSI_MODE_SENSE_10:
        return send_mode(block[2], 8);
    case SCSI_MODE_SELECT:
        return take_mode(4);
    case SCSI_MODE_SELECT_10:
        return take_mode(8);
    case DISC_SET_SPEED:
        return good;
    case DISC_GET_CONFIGURATION: {
        uint8_t reply[8] = {0, 0, 0, 4};
        store_be(reply + 6, profile_of(kind));
        return answer(reply);
    }
    case SCSI_PREVENT_REMOVAL:
        is_locked = block[4] & 1;
        return good;
    }
    if (kind == disc_kind::none) {
        return fail(2, 0x3A);
    }
    switch (block[0]) {
    case SCSI_TEST_UNIT_READY:
        return good;
    case SCSI_READ:
        return read(block);
    case SCSI_READ_CAPACITY: {
        uint8_t reply[8];
        store_be(reply, blocks() - (is_blank() ? 0 : 1));
        store_be(reply + 4, uint32_t(BLOCK));
        return answer(reply);
    }
    case DISC_READ_INFORMATION:
        return describe_disc();
    case DISC_READ_TRACK:
        return describe_track();
    }
    return obey_writer(block);
}

disc_writer::result disc_writer::command(bytes block, std::span<uint8_t> data, bool, int, size_t& moved) {
    std::unique_lock guard(lock);
    moved = 0;
    host_data = data;
    moved_bytes = &moved;
    if (block[0] == SCSI_REQUEST_SENSE) {
        answer(sense);
        fail(0, 0);
        return good;
    }
    if (block[0] == SCSI_INQUIRY) {
        uint8_t reply[37] = {5, 0x80, 5, 2, 31, 0, 0, 0};
        std::memcpy(reply + 8, "KWV     DISC WRITER     1.0 ", 28);
        return answer({reply, 36});
    }
    if (has_news) {
        has_news = false;
        return check_condition;
    }
    if (block[0] != SCSI_START_STOP) {
        return obey(block);
    }
    if ((block[4] & 3) != 2) {
        return kind == disc_kind::none ? fail(2, 0x3A) : good;
    }
    if (is_locked) {
        return fail(5, 0x53, 2);
    }
    guard.unlock();
    eject();
    return good;
}
