#pragma once

// A drive that reads and writes CDs and DVDs, as the host sees it: commands in, data and sense out.

#include "board/hostfile.h"

#include <cstdint>
#include <functional>
#include <mutex>
#include <set>
#include <span>
#include <string>

class disc_station { // something that takes these commands
  public:
    virtual ~disc_station() = default;
    enum result { good = 0, check_condition = 2, busy = 8, gone = -1 };

    // Moves up to data.size() bytes, to the drive or from it.
    virtual result command(std::span<const uint8_t> block, std::span<uint8_t> data, bool to_drive,
                           int timeout_ms, size_t& moved) = 0;
};

enum class disc_kind { none, cd, cd_rw, dvd };

// Its disc is a file of the host: empty while the disc is blank. Once written it is closed for good.
class disc_writer : public disc_station {
  public:
    result command(std::span<const uint8_t> block, std::span<uint8_t> data, bool to_drive, int timeout_ms,
                   size_t& moved) override;

    bool put_in(disc_kind kind, const std::string& file); // false: the file can't be used
    void scratch(uint32_t block);                         // it can't be read any more
    bool is_written() const;
    std::string volume() const;  // what the disc calls itself
    std::function<void()> eject; // told when the host wants the disc out

  private:
    using bytes = std::span<const uint8_t>;

    result fail(uint8_t key, uint8_t code, uint8_t qualifier = 0);
    result answer(bytes reply);
    result read(bytes block);
    result write(bytes block);
    result send_mode(uint8_t page, size_t header);
    result take_mode(size_t header);
    result describe_disc();
    result describe_track();
    result obey(bytes block);
    result obey_writer(bytes block);

    uint32_t capacity() const; // blocks of a blank one
    uint32_t blocks() const { return uint32_t(disc.size() / 2048); }
    bool is_blank() const { return disc.size() == 0 && !is_writing; }

    mutable std::mutex lock;
    disc_kind kind = disc_kind::none;
    mutable host_file disc;
    bool is_writing = false;
    bool is_locked = false;
    bool has_cue_sheet = false;
    int32_t next_block = 0;
    std::set<uint32_t> scratches;
    uint8_t write_page[52] = {0x05, 0x32, 0x40, 4, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 150};
    uint8_t sense[18] = {0x70, 0, 6, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x29}; // power on
    bool has_news = true;                                               // the next command learns of it

    std::span<uint8_t> host_data; // of the command that is being obeyed
    size_t* moved_bytes = nullptr;
};
