/*
 * Puts a set of C headers into a folder, so that scripts can include them. The contents stand in a
 * constant table, and one function walks through it, reads the file of each name and decides
 * whether to write it. A header has up to two parts: what the script needs in order to compile,
 * and a list of functions within a comment, meant for a reader. The file gets both, one after the
 * other. Nothing is kept between calls, so calling again changes nothing as long as the files are
 * as they were written.
 */
#include "script/qnc/headers.h"

#include "fs/wholefile.h"

#include <string>
#include <string_view>

namespace {

// All views point at string literals, which last as long as the program, so copying an entry or
// keeping a reference to it is harmless.
struct header {
    // Added to the folder as it stands, so it is also the file's name there.
    const char* name;
    // Compared with the whole file, character by character. One blank more in the file, and it
    // counts as changed.
    std::string_view text;
    std::string_view calls = {}; // to look them up: functions need no declaration
};
// The raw strings end at the first parenthesis that a quote follows, so that pair can't occur in a
// header; "odd") has them the other way round and does no harm. NULL stands in three headers, each
// with a guard of its own; C allows this because the definitions are the same, so they must be
// changed together. O_APPEND is a subtraction because 2147483648 doesn't fit into a 32-bit int:
// -2147483647 - 1 reaches the lowest value without it.
constexpr header HEADERS[] = {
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
)",
     R"(/*
Documents are trees of elements, known by a number: "void *". 0: there is none.

void *xml_doc_create(char *name);                        a new document, and its outermost element
void *xml_doc_add_child(void *element, char *name);      a new element in it
int xml_doc_set_text(void *element, char *text);
int xml_doc_set_attr(void *element, char *name, char *value);
char *xml_doc_to_string(void *element);                  as text, with all that is in it

void *xml_doc_get_child(void *element);                  the first one in it
void *xml_doc_get_next_node(void *element);              the next one of that name beside it
void *xml_doc_get_sibling(void *element);                the next one of another name
char *xml_doc_get_node_name(void *element);
char *xml_doc_get_text(void *element);
char *xml_doc_get_attr(void *element, char *name);       0: it has none of that name

int xml_doc_remove_node(void *element);                  with all that is in it
int xml_doc_delete(void *document);                      when it isn't needed any more

Finding elements in what comes piece after piece:

int xml_doc_init_info(XML_DOC_INFO *info, char *name, char *buffer);
int xml_doc_from_buffer(XML_DOC_INFO *info, int count);  so many bytes were added behind buffer + info->length;
                                                         there must be room for one more. 1: a whole element is there
void *xml_doc_parse(XML_DOC_INFO *info);                 which this reads
int xml_doc_clean_buffer(XML_DOC_INFO *info);            then this makes room for the next one
*/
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
)",
     R"(/*
All answer -1 when something went wrong. Addresses count from 0.

int modbus_init_tcp(modbus_param_t *line, char *host, int port);    port 0: 502
int modbus_init_rtu(modbus_param_t *line, char *device, int baud, char *parity, int data_bits, int stop_bits);
                                                "/tool/com3", 9600, "none" (or "even", "odd"), 8, 1
int modbus_connect(modbus_param_t *line);       0: connected
int modbus_close(modbus_param_t *line);

Asking a slave, by its number. Bits are a byte each; the answer is how many values were read or written.

int read_coil_status(modbus_param_t *line, int slave, int address, int count, unsigned char *bits);
int read_input_status(modbus_param_t *line, int slave, int address, int count, unsigned char *bits);
int read_holding_registers(modbus_param_t *line, int slave, int address, int count, unsigned short *words);
int read_input_registers(modbus_param_t *line, int slave, int address, int count, unsigned short *words);
int force_single_coil(modbus_param_t *line, int slave, int address, int state);
int force_multiple_coils(modbus_param_t *line, int slave, int address, int count, unsigned char *bits);
int preset_single_register(modbus_param_t *line, int slave, int address, int word);
int preset_multiple_registers(modbus_param_t *line, int slave, int address, int count, unsigned short *words);
int report_slave_id(modbus_param_t *line, int slave, unsigned char *answer);    its length

Being a slave, with the host "" or on a serial line after modbus_connect():

int modbus_mapping_new(modbus_mapping_t *data, int coils, int inputs, int holding_registers, int input_registers);
int modbus_mapping_free(modbus_mapping_t *data);
int modbus_init_listen_tcp(modbus_param_t *line);    waits for a master; 0 or more: it has come
int modbus_listen(modbus_param_t *line, unsigned char *question, int *size);
                                                     waits for a question; 0: one came. On a serial line question[0]
                                                     is the slave that it is for, which may be another one
int modbus_manage_query(modbus_param_t *line, unsigned char *question, int size, modbus_mapping_t *data);
                                                     answers it
*/
)"},
};

} // namespace

// The folder must not be null and must end with a separator, since none is put in: "a/" gives
// "a/stdio.h", but "a" gives "astdio.h". A text that is changed in the table doesn't reach a
// folder where that file can already be read.
void script_headers_provide(const char* folder) {
    for (const header& each : HEADERS) {
        // One side of the + has to be a std::string, as two plain char pointers can't be added.
        const std::string path = folder + std::string(each.name);
        // New for each header, so nothing of the previous file is left in the comparison.
        std::string before;
        // What somebody has changed stays.
        if (!read_whole_file(path.c_str(), before) || (before == each.text && !each.calls.empty())) {
            // Reached when the file couldn't be read, or when it holds the bare text though a list
            // exists. So an xml.h without its list gets it, and the next call finds text and list
            // together, which differs from text alone, and leaves it. For stdio.h, which has no
            // list, an equal file would be rewritten with the same contents; the test for an empty
            // list spares that.
            write_whole_file(path.c_str(), std::string(each.text) + std::string(each.calls));
        }
    }
}
