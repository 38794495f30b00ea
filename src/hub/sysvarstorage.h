#pragma once

// What settings are stored in, so that several threads may touch them: texts, arrays and masks, which are
// read as copies, beside plain atomic numbers.

#include "base/mask64.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

// Texts and arrays are guarded by one lock that is held only while a value is copied.
extern std::mutex sv_text_lock;

// One or more texts of a fixed largest size (the terminator counts).
class sv_text_store {
  public:
    std::string get(int index = 0) const;
    void set(std::string_view text, int index = 0); // cut to what fits, at a whole UTF-8 character
    std::string bytes(int index = 0) const;         // all of them, whatever they are
    void set_bytes(std::string_view bytes, int index = 0);
    size_t size() const { return element_size; }
    int count() const { return elements; }

  protected:
    sv_text_store(char* first, size_t size, int count)
        : storage(first), element_size(size), elements(count) {}

  private:
    char* storage;
    size_t element_size;
    int elements;
};

template <size_t SIZE, int COUNT = 1> class sv_text : public sv_text_store {
  public:
    explicit sv_text(std::string_view initial = {}) : sv_text_store(&texts[0][0], SIZE, COUNT) {
        initial.substr(0, SIZE - 1).copy(texts[0], SIZE - 1);
    }
    sv_text(const sv_text&) = delete;
    sv_text& operator=(const sv_text&) = delete;

  private:
    char texts[COUNT][SIZE] = {};
};

// As many texts as there turn out to be at the start. They live as long as the program.
class sv_text_list : public sv_text_store {
  public:
    sv_text_list(size_t size, size_t count) : sv_text_store(new char[size * count](), size, int(count)) {}
};

template <class T, size_t COUNT> using sv_array = std::array<std::atomic<T>, COUNT>;

// A mask64 that several threads touch. As text it is two numbers, the lower word first.
class sv_mask : public sv_array<uint32_t, 2> {
  public:
    sv_mask(mask64 initial = {}) { *this = initial; }
    sv_mask& operator=(mask64 mask) {
        (*this)[0] = mask.low;
        (*this)[1] = mask.high;
        return *this;
    }
    mask64 get() const { return {(*this)[0], (*this)[1]}; }
    bool has(int member) const { return get().has(member); }
    void add(int member) { add(mask64::only(member)); }
    void remove(int member) { remove(mask64::only(member)); }
    void put(int member, bool in) {
        if (in) {
            add(member);
        } else {
            remove(member);
        }
    }
    bool has(camera_number camera) const { return has(camera.number()); }
    void add(camera_number camera) { add(camera.number()); }
    void remove(camera_number camera) { remove(camera.number()); }
    void put(camera_number camera, bool in) { put(camera.number(), in); }
    void add(mask64 members) {
        (*this)[0] |= members.low;
        (*this)[1] |= members.high;
    }
    void remove(mask64 members) {
        (*this)[0] &= ~members.low;
        (*this)[1] &= ~members.high;
    }
};
