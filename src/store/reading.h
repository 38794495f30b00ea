#pragma once

// Reading recordings. A read control stands on a picture: realm, partition file and entry of its index. It
// belongs to one thread; it holds no lock of the store and never keeps a writer waiting. At the end of what
// is recorded it goes on as soon as more is committed, and where the partition under it is written over, with
// the oldest one left.

#include "base/mask64.h"
#include "store/index.h"
#include "store/store.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

struct read_control;

inline constexpr int SKIP_LIMIT = 3; // partitions that a single step looks at

enum read_error : int {
    READ_NOTHING = -1, // no such picture
    READ_END = -2,     // of what is recorded, or the end time is reached
    READ_EMPTY_STORE = -3,
    READ_TOO_LARGE = -4, // for the caller's buffer
    READ_CORRUPT = -5,   // the control stays where it is
    READ_LIMIT = -7,     // too many partitions without a wanted picture
    READ_BEING_WRITTEN = -8,
};

read_control* fs_open_read();
void fs_close_read(read_control* control);

// The picture nearest to a time: its length. With milliseconds (else -1) it is one that stands by itself.
// Camera 0 takes any. The domain, when given, selects the domains and then tells where it was found. Without
// such a picture the result is below 1 and the control stands at the nearest end of the partition.
int fs_find_pic(read_control* control, int32_t time, int ms, int camera, domain_selector* domain = nullptr);

void fs_set_read_position(read_control* control, int realm, int partition, int entry);
void fs_get_read_position(const read_control* control, int& realm, int& partition, int& entry);

struct read_step {
    int direction = 1;       // -1 back, 0 the same again
    mask64 cameras;          // wanted; empty: all
    bool audio = false;      // blocks of these channels in place of pictures
    bool xml = false;        // information about cameras as well
    int32_t end_time = 0;    // 0: none
    int partition_limit = 0; // partitions that may be looked at; 0: all
    uint32_t sources = 0;    // wanted second numbers of a source; 0: all
};
int step_read_index(read_control* control, const read_step& step, index_info& found); // 0 or a read_error

int fs_skip_pic(read_control* control, int camera, int direction);
int fs_skip_seq(read_control* control, mask64 cameras, int direction);

// Which pictures of a camera count: 0 those that stand by themselves, 1 key pictures, 2 every one, 3 every
// one but MPEG-4. A change of its record mode sets it back to 0, unless it is to last: whoever decodes must
// miss none.
void fs_set_picture_kind(read_control* control, int camera, int kind, bool lasts = false);
int fs_get_picture_kind(const read_control* control, int camera);

// The next picture of a sequence, which may consist of alarm or pre-trigger pictures alone
enum class read_sequence { all, alarm, pretrigger };
int fs_find_seq(read_control* control, const read_step& step, read_sequence sequence, index_info& found);
int fs_find_read_seq(read_control* control, const read_step& step, read_sequence sequence,
                     std::vector<uint8_t>& picture);

int fs_read_pic(read_control* control, std::vector<uint8_t>& picture); // the current one; 0 or a read_error

// The next audio block of a channel, from 1; 0 or a read_error
int fs_read_aud(read_control* control, void* buffer, int channel, size_t size, int direction,
                int32_t end_time);

// The text of the current partition, or at the next call of the one behind it, that has lines of these
// channels (bit 0: channel 0; none: all) in a span of time that has no end when `to` is 0. Its length, or a
// read_error.
int fs_read_textblock(read_control* control, void* buffer, mask64 channels, size_t size, int32_t from,
                      int32_t to);

// The layout of a display that was recorded last before the current picture; false without one
bool update_replay_layout(read_control* control, int number, std::vector<uint8_t>& layout);

// The first picture of these cameras from this time on that carries an alarm text: its length or a read_error
int fs_find_alarm_pic(read_control* control, int32_t time, int32_t end_time, mask64 cameras,
                      const std::string& text, domain_selector domain = domain_selector::any);

int fs_get_utc_offset(int32_t time, int camera, int& minutes); // as it was then; 0 or a read_error

// Where a decoder has to begin so that it shows all from this time on: video goes on from a key picture,
// which may lie in the partition before.
int32_t fs_key_time(domain_selector domain, int32_t time, mask64 cameras = ~mask64());

// Calls a function for every picture of these cameras in a span, until it returns false; the cameras that
// were found.
mask64 fs_find_selected_cams(domain_selector domain, int32_t from, int32_t to, mask64 cameras,
                             const std::function<bool(const index_info& picture)>& function);
