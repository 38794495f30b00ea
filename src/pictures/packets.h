#pragma once

// How pictures, and what belongs to them, go over a connection from one unit to another: as packets, each
// with its type and length, or as the parts of a pushed answer. Whoever sends or reads either form does so
// here.

#include "pictures/audioblock.h"
#include "pictures/picture.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

enum packet_type : uint8_t {
    PACKET_PICTURE = 0, // its header in network order, the header's text, and the data
    PACKET_JPEG = 1,    // a whole file
    PACKET_ADPCM = 4,
    PACKET_PCM = 5,
    PACKET_VIDEO = 6, // the data of an MPEG-4 or H.264 picture alone
    PACKET_SOUND = 7,
    PACKET_LAYOUT = 8,
    PACKET_TEXT = 9,
    PACKET_XML = 12,
    PACKET_UNKNOWN = 13, // and above
};

std::string packets_head(); // of a web answer that consists of them
std::string packet(packet_type type, std::string_view content);

// What stands in front of a picture's data, in a packet and in a part. Of JPEG data with headers of their own
// it takes the beginning. A bare packet has no header of ours.
std::string picture_packet_lead(const pic_struct& header, std::string_view text, std::string_view& data,
                                bool bare = false);
std::string picture_part_lead(const pic_struct& header, std::string_view text, std::string_view& data);

std::string sound_packet(const audio_block& block, bool bare = false);
std::string sound_part(const audio_block& block); // of ADPCM

// Whose picture follows and when it was taken, as XML: for those who ask for it in front of each.
std::string picture_document(const pic_struct& header);

// What came in one packet, one part, or a whole answer
struct received_item {
    packet_type type = PACKET_JPEG;
    pic_struct header{}; // of PACKET_PICTURE; its camera is 0 when nobody told it
    std::string text;    // of the header
    std::vector<uint8_t> data;
};

// Reads exactly so many bytes, or says that they don't come.
using exact_read = std::function<bool(void* buffer, size_t size)>;

// False when the connection has ended or is of no use any more. A picture that contradicts itself comes
// without data.
bool read_packet(const exact_read& read, received_item& item);

// The answer of a server, from behind its status line (net/url.h) on
class received_answer {
  public:
    explicit received_answer(int url) : url(url) {}

    bool read_head(); // false when there is none
    bool read_next(received_item& item);

    const std::string& type() const { return own.type; }
    bool is_single() const { return own.boundary.empty() && !in_packets; } // one file
    void expect_packets() { in_packets = own.boundary.empty(); }           // whatever its type says

  private:
    struct head {
        std::string type;
        std::string boundary;
        int64_t length = -1; // unknown
        uint16_t width = 0;
        uint16_t height = 0;
    };
    bool read_lines(head& lines);
    bool read_exactly(std::vector<uint8_t>& data, size_t size);
    bool read_rest(std::vector<uint8_t>& data);
    bool read_up_to_boundary(std::vector<uint8_t>& data);
    bool read_part(received_item& item);
    void take_lines(received_item& item);
    void take_video(received_item& item);

    const int url;
    head own;
    bool in_packets = false;
    std::unique_ptr<char[]> room; // for a part of which only the end will tell how long it is
    std::string lines;            // of the video that follows
    received_item video;          // whose lines follow
};
