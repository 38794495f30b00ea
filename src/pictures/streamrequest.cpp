#include "pictures/streamrequest.h"

int get_stream_class(int stream) {
    if (stream < 0 || stream >= STREAM_COUNT) {
        return 0;
    }
    return stream <= int(STREAM_RECORD_ALARM) || stream == int(STREAM_DISPLAY) ? 1 : 2;
}

int get_stream_index(int stream) {
    return get_stream_class(stream) ? stream : -1;
}
