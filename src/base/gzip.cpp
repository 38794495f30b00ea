#include "base/gzip.h"

#include <zlib.h>

std::string gzip(std::string_view text) {
    constexpr int QUICK = 3, WITH_HEAD = 16, USUAL_MEMORY = 8;
    z_stream stream = {};
    if (deflateInit2(&stream, QUICK, Z_DEFLATED, MAX_WBITS + WITH_HEAD, USUAL_MEMORY, Z_DEFAULT_STRATEGY) !=
        Z_OK) {
        return "";
    }
    std::string packed(deflateBound(&stream, uLong(text.size())), '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
    stream.avail_in = uInt(text.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = uInt(packed.size());
    const int result = deflate(&stream, Z_FINISH);
    packed.resize(result == Z_STREAM_END ? stream.total_out : 0);
    deflateEnd(&stream);
    return packed;
}
