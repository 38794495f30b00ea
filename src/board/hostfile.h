#pragma once

// Host files behind the machine's memories, flash and disks. Calls report success; the calling thread's last
// failure is told by host_problem() as a sentence's end, such as "card.img: No space left on device".

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

enum class host_open {
    existing, // a disk that the host has mounted is refused
    read_only,
    create, // made with mode 0600 when missing
};

class host_file {
  public:
    host_file() = default;
    host_file(host_file&& other) noexcept;
    host_file& operator=(host_file&& other) noexcept;
    ~host_file();

    bool open(const std::string& path, host_open how = host_open::existing);
    void close();
    bool is_open() const { return descriptor >= 0; }
    const std::string& path() const { return name; }
    bool is_at(const std::string& path) const; // a device that went and came back is another one

    bool read(uint64_t offset, std::span<uint8_t> data); // all of it or false
    bool write(uint64_t offset, std::span<const uint8_t> data);
    bool sync();                                   // what was written is durable on return
    void start_sync(uint64_t offset, size_t size); // so that a later sync() waits less
    int64_t size() const;                          // of a block device too; -1 on failure
    bool resize(int64_t size);
    bool lock(int wait_ms = 0); // against other units, until closed or unlocked
    void unlock();

    bool is_hole(uint64_t offset, uint64_t size) const;         // nothing was ever written there
    bool read_cached(uint64_t offset, std::span<uint8_t> data); // false when that would cost a disk access

    // The file's first bytes as memory. What is stored there survives the death of the process.
    uint8_t* map(size_t size);

  private:
    int descriptor = -1;
    std::string name;
    uint8_t* memory = nullptr;
    size_t memory_size = 0;
};

std::string host_problem();
bool host_is_full();      // the calling thread's last failure was for lack of room
bool host_is_protected(); // or of the right to write

int64_t host_free_space(const std::string& folder); // bytes that this user may fill
bool host_exists(const std::string& path);
bool host_is_taken(const std::string& path); // also by a link to a disk that comes late
bool host_is_link(const std::string& path);
bool host_make_folder(const std::string& path); // with those above it, mode 0700; true when it is there
bool host_remove(const std::string& path);
bool host_rename(const std::string& from, const std::string& to); // durable
std::vector<std::string> host_list(const std::string& folder);    // names, sorted
bool host_read(const std::string& path, std::string& text);
bool host_replace(const std::string& path, std::string_view text); // the old or the new file, never a part

// Keeps a damaged file as "NAME.damaged" and tells the user: "The clock was damaged and starts anew; ...".
bool host_set_aside(const std::string& path, const std::string& what);

std::string host_time_zone(); // "Europe/Berlin"; empty when the host doesn't say

// One sentence to the person who started the unit.
void host_say(const std::string& sentence);
