#include "script/qnc/headers.h"

#include "base/files.h"
#include "fs/wholefile.h"

#include <string>

namespace {

// Functions need no declaration.
constexpr std::pair<const char*, const char*> HEADERS[] = {
    {"stdio.h", R"(#ifndef STDIO_H
#define STDIO_H
typedef int FILE;
#define stdin ((FILE *)0)
#define stdout ((FILE *)1)
#define stderr ((FILE *)2)
#define EOF (-1)
#define NULL 0
#define SEEK_SET 0
#define SEEK_CUR 1
#define SEEK_END 2
#define BUFSIZ 1024
#endif
)"},
    {"stdlib.h", R"(#ifndef STDLIB_H
#define STDLIB_H
#define NULL 0
#define RAND_MAX 2147483647
#define EXIT_SUCCESS 0
#define EXIT_FAILURE 1
#endif
)"},
    {"string.h", R"(#ifndef STRING_H
#define STRING_H
#define NULL 0
#endif
)"},
    {"ctype.h", ""},
    {"math.h", R"(#ifndef MATH_H
#define MATH_H
#define M_PI 3.14159265358979323846
#endif
)"},
    {"time.h", R"(#ifndef TIME_H
#define TIME_H
typedef long time_t;
struct tm {
    int tm_sec;
    int tm_min;
    int tm_hour;
    int tm_mday;
    int tm_mon;   /* from 0 */
    int tm_year;  /* since 1900 */
    int tm_wday;  /* Sunday: 0 */
    int tm_yday;
    int tm_isdst;
};
#endif
)"},
    {"fcntl.h", R"(#ifndef FCNTL_H
#define FCNTL_H
#define O_RDONLY 1
#define O_WRONLY 2
#define O_RDWR 3
#define O_CREAT 8
#define O_EXCL 0x10
#define O_TRUNC 0x40
#define O_APPEND (-2147483647 - 1)
#endif
)"},
    {"xml.h", R"(#ifndef XML_H
#define XML_H
typedef struct {
    int state;          /* 3: an element has come whole */
    int element_start;
    int parse_position;
    int length;
    char *buffer;
    char open_tag[80];
    char close_tag[84];
} XML_DOC_INFO;
#endif
)"},
    {"modbus.h", R"(#ifndef MODBUS_H
#define MODBUS_H
typedef struct {
    int number;
    int unused[15];
} modbus_param_t;
typedef struct {
    int nb_coil_status;
    int nb_input_status;
    int nb_input_registers;
    int nb_holding_registers;
    unsigned char *tab_coil_status;
    unsigned char *tab_input_status;
    unsigned short *tab_input_registers;
    unsigned short *tab_holding_registers;
} modbus_mapping_t;
#define MODBUS_TCP_DEFAULT_PORT 502
#define MAX_MESSAGE_LENGTH 260
#define TRUE 1
#define FALSE 0
#endif
)"},
};

} // namespace

void script_headers_provide(const char* folder) {
    for (const auto& [name, text] : HEADERS) {
        const std::string path = std::string(folder) + name;
        if (sys::access(path.c_str(), 0) != 0) {
            write_whole_file(path.c_str(), text);
        }
    }
}
