#pragma once

// The memory of one run: a window of 4 MiB among the scripts' addresses, with the script's data at its begin,
// what it takes by malloc behind, and its frames at the end. An address outside is a fault of the script. The
// books of what is taken are kept elsewhere, so an overflow harms nothing but the script's own data.

#include "script/qnc/faults.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

class script_memory {
  public:
    static constexpr uint32_t WINDOW = 4 << 20;
    static constexpr uint32_t FRAMES = 1 << 20; // at the window's end

    script_memory(); // throws OUT_OF_MEMORY when too many scripts run
    ~script_memory();
    script_memory(const script_memory&) = delete;
    script_memory& operator=(const script_memory&) = delete;

    void begin(const std::vector<uint8_t>& data);

    uint32_t address() const { return first; }
    uint8_t* frames() const { return bytes + WINDOW - FRAMES; }
    uint8_t* data() const { return bytes; }

    // So many bytes of the script, or of the variables that all scripts share
    uint8_t* at(uint32_t place, uint32_t size) const {
        const uint32_t offset = place - first;
        return offset <= WINDOW - size && size <= WINDOW ? bytes + offset : shared(place, size);
    }
    uint32_t address_of(const void* pointer) const {
        return first + uint32_t(static_cast<const uint8_t*>(pointer) - bytes);
    }

    std::string text(uint32_t place) const; // up to its zero
    void put_text(uint32_t place, const std::string& text) const;

    uint32_t allocate(uint32_t size); // 0 when there is none
    bool release(uint32_t place);     // false for what was never taken
    uint32_t keep_text(const std::string& text);

    // Room in the part that all scripts see and that outlives them; null when it is full
    static void* take_shared(size_t size);
    static uint32_t address_of_shared(const void* storage); // 0 for null

  private:
    uint8_t* shared(uint32_t place, uint32_t size) const; // throws NOT_AN_ADDRESS

    uint32_t first = 0;
    uint8_t* bytes = nullptr;
    std::map<uint32_t, uint32_t> taken; // sizes by place
    std::map<uint32_t, uint32_t> free;
};
