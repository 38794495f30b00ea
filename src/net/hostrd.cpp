#include "net/hostrd.h"

int hostrd_read_line(FILE* stream, char* buffer, int length) {
    int count = 0;
    while (count < length) {
        const int character = std::getc(stream);
        if (character == EOF) {
            break;
        }
        buffer[count++] = char(character);
        if (character == '\n') {
            break;
        }
    }
    const bool ended_by_line_feed = count > 0 && buffer[count - 1] == '\n';
    buffer[count == length && !ended_by_line_feed ? length - 1 : count] = 0;
    return count;
}
