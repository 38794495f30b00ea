#pragma once

// System variables: named, typed values that modules register and that pages, console, forms and scripts read
// and write as text. A module keeps the storage; what several threads touch is an atomic number or one of the
// text and array types below, which are read as copies.

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

enum sv_type : uint32_t {
    SV_INT = 1,
    SV_UINT = 2,
    SV_SHORT = 3,
    SV_USHORT = 4,
    SV_CHAR = 5,
    SV_UCHAR = 6,
    SV_INT8 = 7,
    SV_UINT8 = 8,
    SV_STRING = 9,
    SV_USTRING = 10,
    SV_ACTION = 11,
    SV_IP_NUMBER = 12, // shown as one number
    SV_F_UINT = 13,
    SV_F_UINT_ARRAY = 14,
    SV_F_STRING = 15,
    SV_IP_TEXT = 16, // shown dotted
    SV_HEX = 17,
};

enum sv_flag : uint32_t {
    SV_NO_STORE = 0x1000,
    SV_INDEXED = 0x2000,
    SV_NO_ECHO = 0x4000, // the value is never shown
    SV_READ_ONLY = 0x8000,
    SV_STICKY = 0x10000,
    SV_INDEXED_WHOLE = 0x20000, // an array whose callback runs once for a whole text
    SV_PERIPHERAL = 0x40000,
    SV_VOLATILE = 0x80000,
};

enum sv_group : int {
    SV_NONE,
    SV_SYSTEM,
    SV_ALARMS,
    SV_CONFIG,
    SV_DISK,
    SV_IMAGE,
    SV_IPCAM,
    SV_NETWORK,
    SV_PROFILE,
    SV_SMTP,
    SV_TEXT,
    SV_TELEM,
    SV_VIDOUT,
    SV_VIEWERS,
    SV_VMD,
    SV_ZONES,
    SV_AUDIO,
    SV_SERIAL,
    SV_VOUTCONFIG,
    SV_DOME,
    SV_INST,
    SV_DBASE,
    SV_FEATURES,
    SV_CONSOLE,
    SV_UDP_STATUS,
};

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

template <class T, size_t COUNT> using sv_array = std::array<std::atomic<T>, COUNT>;

struct sysvar;

// Called after a value was set as text, with the element's index (0 for a scalar, -1 when a SV_INDEXED_WHOLE
// variable was set). Settings as text are made one after the other, so it may read and set variables, but
// must not wait for another thread that sets one.
using sv_changed = std::function<void(int index)>;

template <class T> inline constexpr sv_type sv_type_of = sv_type(0);
template <> inline constexpr sv_type sv_type_of<int32_t> = SV_INT;
template <> inline constexpr sv_type sv_type_of<uint32_t> = SV_UINT;
template <> inline constexpr sv_type sv_type_of<int16_t> = SV_SHORT;
template <> inline constexpr sv_type sv_type_of<uint16_t> = SV_USHORT;
template <> inline constexpr sv_type sv_type_of<int8_t> = SV_INT8;
template <> inline constexpr sv_type sv_type_of<uint8_t> = SV_UINT8;

// Register a variable that lives as long as the program. The first one of a name is the one that is found.
sysvar* create_sysvar_numbers(const char* name, sv_type type, void* first, int count, uint32_t flags,
                              int group, sv_changed changed);
sysvar* create_sysvar(const char* name, sv_text_store& text, uint32_t flags, int group,
                      sv_changed changed = {});

template <class T>
sysvar* create_sysvar(const char* name, std::atomic<T>& value, uint32_t flags, int group,
                      sv_changed changed = {}) {
    static_assert(sv_type_of<T> != 0, "a variable is a number of 8, 16 or 32 bits or a text");
    return create_sysvar_numbers(name, sv_type_of<T>, &value, 1, flags, group, std::move(changed));
}

// Arrays: count elements from the first on. They are SV_INDEXED unless the flags say SV_INDEXED_WHOLE.
template <class T>
sysvar* create_sysvar_array(const char* name, std::atomic<T>* first, int count, uint32_t flags, int group,
                            sv_changed changed = {}) {
    static_assert(sv_type_of<T> != 0, "a variable is a number of 8, 16 or 32 bits or a text");
    const uint32_t indexed = flags & SV_INDEXED_WHOLE ? flags : flags | SV_INDEXED;
    return create_sysvar_numbers(name, sv_type_of<T>, first, count, indexed, group, std::move(changed));
}
template <class T, size_t COUNT>
sysvar* create_sysvar(const char* name, sv_array<T, COUNT>& values, uint32_t flags, int group,
                      sv_changed changed = {}) {
    return create_sysvar_array(name, values.data(), int(COUNT), flags, group, std::move(changed));
}

// An IPv4 address in host order; form is SV_IP_NUMBER or SV_IP_TEXT.
sysvar* create_sysvar_ip(const char* name, std::atomic<uint32_t>& address, sv_type form, uint32_t flags,
                         int group, sv_changed changed = {});

// Bytes shown as two hexadecimal digits each: all of the store's size, at most 32.
sysvar* create_sysvar_hex(const char* name, sv_text_store& bytes, uint32_t flags, int group,
                          sv_changed changed = {});

// Values without storage of their own. Without a setter they are read only.
sysvar* create_sysvar_getter(const char* name, std::function<uint32_t()> get,
                             std::function<void(uint32_t)> set, uint32_t flags, int group);
sysvar* create_sysvar_array_getter(const char* name, std::function<uint32_t(int)> get,
                                   std::function<void(int, uint32_t)> set, int count, uint32_t flags,
                                   int group);
sysvar* create_sysvar_text_getter(const char* name, std::function<std::string()> get, uint32_t flags,
                                  int group);
sysvar* create_sysvar_action(const char* name, std::function<void(std::string_view)> action, uint32_t flags,
                             int group);

// Any variable by name ("name" or "name[3]"), as text. 0 or -1, with the old value kept.
int set_sysvar(const char* name, const char* text);
int find_sysvar_value(const char* name, std::string& value); // "undefined" and -1 for an unknown name

// What a page may show: asterisks for a value that is never shown, all elements for an array without index.
int echo_ssi_var(const char* name, std::string& value);

// A module that changed its own value tells the listeners and the form files. Callable from anywhere.
void sysvar_changed(sysvar* variable);
void sysvar_changed(const char* name);

// Takes one saved value from the form files before they are all read.
int read_sysvar_from_disk(const char* name);
