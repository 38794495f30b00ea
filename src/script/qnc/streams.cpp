// What scripts call of the C library for files and streams. Streams are numbers; 0 to 2 are the script's own.

#include "base/files.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/paths.h"
#include "net/udpdevice.h"
#include "script/devices.h"
#include "script/qnc/run.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr int MOST_STREAMS = 15;
constexpr int32_t ERRORS = 2;

uint32_t place(const host_value& value) {
    return uint32_t(value.number);
}

std::string text(script_run& run, const host_value& value) {
    return run.memory.text(place(value));
}

bool is_console(const host_value& stream) {
    return stream.number >= 0 && stream.number <= ERRORS;
}

struct open_stream {
    FILE* const file;
    const std::string name;
    const program_reading reading;
    const bool is_temporary;
    ~open_stream() {
        fclose(file);
        if (is_temporary) {
            sys::unlink(name.c_str());
        }
    }
};

std::shared_ptr<FILE> file_of(script_run& run, const host_value& stream) {
    const auto opened = run.find<open_stream>(stream.number);
    return opened ? std::shared_ptr<FILE>(opened, opened->file) : nullptr;
}

// Some devices don't wait by themselves.
int get_when_it_comes(script_run& run, FILE* file, bool pauses) {
    constexpr std::chrono::milliseconds A_MOMENT(20);
    run.will_wait();
    int character;
    while ((character = fgetc(file)) == EOF && (pauses || (ferror(file) && sys::error() == sys::eagain)) &&
           !run.stop) {
        clearerr(file);
        run.sleep(A_MOMENT);
    }
    return character;
}

int get(script_run& run, const host_value& stream) {
    if (!is_console(stream)) {
        const auto opened = run.find<open_stream>(stream.number);
        return !opened                 ? EOF
               : opened->reading.waits ? get_when_it_comes(run, opened->file, opened->reading.pauses)
                                       : fgetc(opened->file);
    }
    const int kept = std::exchange(run.put_back, EOF);
    return kept != EOF ? kept : run.read_key();
}

void unget(script_run& run, const host_value& stream, int character) {
    if (is_console(stream)) {
        run.put_back = character;
    } else if (const std::shared_ptr<FILE> file = file_of(run, stream)) {
        ungetc(character, file.get());
    }
}

// How many bytes were taken
size_t put(script_run& run, const host_value& stream, std::string_view written) {
    if (is_console(stream)) {
        run.print(written);
        return written.size();
    }
    const std::shared_ptr<FILE> file = file_of(run, stream);
    return file ? fwrite(written.data(), 1, written.size(), file.get()) : 0;
}

const host_value INPUT = host_number(0);

host_value print(script_run& run, const host_value* a, int count) {
    const std::string written = script_format(run, a, count, 0);
    run.print(written);
    return host_number(int32_t(written.size()));
}

host_value fprintf_(script_run& run, const host_value* a, int count) {
    const std::string written = script_format(run, a, count, 1);
    return host_number(put(run, a[0], written) == written.size() ? int32_t(written.size()) : -1);
}

host_value sprintf_(script_run& run, const host_value* a, int count) {
    const std::string written = script_format(run, a, count, 1);
    run.memory.put_text(place(a[0]), written);
    return host_number(int32_t(written.size()));
}

host_value scan_stream(script_run& run, const host_value& stream, const host_value* a, int count,
                       int format) {
    return host_number(script_scan(
        run, a, count, format, [&] { return get(run, stream); },
        [&](int character) { unget(run, stream, character); }));
}

host_value sscanf_(script_run& run, const host_value* a, int count) {
    const std::string source = text(run, a[0]);
    size_t at = 0;
    return host_number(script_scan(
        run, a, count, 1, [&] { return at < source.size() ? uint8_t(source[at++]) : EOF; }, [](int) {}));
}

// A line into the script's memory, with or without its end
host_value take_line(script_run& run, const host_value& to, int64_t room, const host_value& stream,
                     bool keeps_end) {
    std::string line;
    int character = EOF;
    while (int64_t(line.size()) + 1 < room && (character = get(run, stream)) != EOF) {
        if (character == '\n' && !keeps_end) {
            break;
        }
        line += char(character);
        if (character == '\n') {
            break;
        }
    }
    if (line.empty() && character == EOF) {
        return host_address(0);
    }
    run.memory.put_text(place(to), line);
    return to;
}

host_value keep_stream(script_run& run, const std::string& name, const char* mode,
                       bool is_temporary = false) {
    const script_run::opening owned(run);
    FILE* const opened = program_fopen(name, mode);
    if (!opened || run.count<open_stream>() >= MOST_STREAMS) {
        if (opened) {
            fclose(opened);
        }
        return host_address(0);
    }
    return host_address(
        uint32_t(run.keep(std::make_shared<open_stream>(opened, name, reading_of(name), is_temporary))));
}

host_value fopen_(script_run& run, const host_value* a, int) {
    return keep_stream(run, text(run, a[0]), text(run, a[1]).c_str());
}

host_value tmpfile_(script_run& run, const host_value*, int) {
    return keep_stream(run, fs_unique_name("/tempdrive/", ".tmp"), "w+b", true);
}

// Closing tells whether all was written.
host_value fclose_(script_run& run, const host_value* a, int) {
    const std::shared_ptr<FILE> file = file_of(run, a[0]);
    if (!file) {
        return host_number(is_console(a[0]) ? 0 : EOF);
    }
    const bool is_written = fflush(file.get()) == 0 && !ferror(file.get());
    run.drop(a[0].number);
    return host_number(is_written ? 0 : EOF);
}

template <int (*FUNCTION)(FILE*)> host_value with_stream(script_run& run, const host_value* a, int) {
    const std::shared_ptr<FILE> file = file_of(run, a[0]);
    return host_number(file ? FUNCTION(file.get()) : is_console(a[0]) ? 0 : -1);
}

int rewind_(FILE* file) {
    rewind(file);
    return 0;
}

int clear_error(FILE* file) {
    clearerr(file);
    return 0;
}

host_value fread_(script_run& run, const host_value* a, int) {
    const int64_t size = int64_t(a[1].number) * a[2].number;
    if (size <= 0 || size > script_memory::WINDOW) {
        return host_number(0);
    }
    uint8_t* const to = run.memory.at(place(a[0]), uint32_t(size));
    int64_t done = 0;
    const auto opened = run.find<open_stream>(a[3].number);
    if (opened && !opened->reading.waits) {
        done = int64_t(fread(to, 1, size_t(size), opened->file));
    } else {
        for (int c; done < size && (c = get(run, a[3])) != EOF; done++) {
            to[done] = uint8_t(c);
        }
    }
    return host_number(int32_t(done / a[1].number));
}

host_value fwrite_(script_run& run, const host_value* a, int) {
    const int64_t size = int64_t(a[1].number) * a[2].number;
    if (size <= 0 || size > script_memory::WINDOW) {
        return host_number(0);
    }
    const char* from = reinterpret_cast<const char*>(run.memory.at(place(a[0]), uint32_t(size)));
    return host_number(int32_t(put(run, a[3], {from, size_t(size)}) / size_t(a[1].number)));
}

// Descriptors go with the run, too.
struct open_descriptor {
    const int file;
    const std::string name;
    ~open_descriptor() { sys::close(file); }
};

int descriptor(script_run& run, const host_value& number) {
    const auto file = run.find<open_descriptor>(number.number);
    return file ? file->file : -1;
}

host_value open_(script_run& run, const host_value* a, int) {
    const std::string name = text(run, a[0]);
    const script_run::opening owned(run);
    const int file = program_open(name, uint32_t(a[1].number));
    return host_number(file < 0 ? -1 : run.keep(std::make_shared<open_descriptor>(file, name)));
}

// What a command takes only its device knows: scripts reach those of pipes and serial ports, and those that
// ask a UDP device.
int control(script_run& run, int file, std::string_view name, const host_value& command,
            const host_value& argument) {
    std::string canonical;
    const auto is_below = [&](std::string_view place) {
        return str_nicmp(canonical, place, place.size()) == 0;
    };
    const bool is_allowed = fs_canonical_path(std::string(name).c_str(), canonical) == 0 &&
                            (is_below("/tool/pipe/") || is_below("/tool/spipe/") || is_below("/tool/com") ||
                             (is_below("/tool/udp/") && uint32_t(command.number) <= UDP_PEER_PORT));
    if (!is_allowed) {
        return -1;
    }
    uint8_t room[64] = {};
    const uint32_t coded = uint32_t(command.number) >> 16 & 0xFFF; // serial ports' commands tell how much
    const uint32_t size = coded ? coded : 4;
    if (size > sizeof room) {
        return -1;
    }
    uint8_t* const given = argument.number ? run.memory.at(place(argument), size) : nullptr;
    if (given) {
        memcpy(room, given, size);
    }
    const int result = sys::ioctl(file, uint32_t(command.number), room);
    if (given) {
        memcpy(given, room, size);
    }
    return result;
}

host_value ioctl_(script_run& run, const host_value* a, int) {
    const auto file = run.find<open_descriptor>(a[0].number);
    return host_number(file ? control(run, file->file, file->name, a[1], a[2]) : -1);
}

host_value fioctl_(script_run& run, const host_value* a, int) {
    const auto stream = run.find<open_stream>(a[0].number);
    const int file = stream ? sys::open(stream->name.c_str(), sys::open_read | sys::open_write) : -1;
    const int result = file < 0 ? -1 : control(run, file, stream->name, a[1], a[2]);
    if (file >= 0) {
        sys::close(file);
    }
    return host_number(result);
}

host_value fstat_(script_run& run, const host_value* a, int) {
    sys::file_status status;
    if (sys::fstat(descriptor(run, a[0]), &status) != 0) {
        return host_number(-1);
    }
    const int32_t record[13] = {0,
                                int32_t(status.first_cluster),
                                int32_t(status.mode),
                                1,
                                0,
                                0,
                                0,
                                int32_t(std::min<int64_t>(status.size, INT32_MAX)),
                                int32_t(status.modified),
                                int32_t(status.modified),
                                int32_t(status.modified),
                                0,
                                0};
    memcpy(run.memory.at(place(a[1]), sizeof record), record, sizeof record);
    return host_number(0);
}

// What findfirst() fills: attributes, size and time of change, then the name
struct found_record {
    int32_t attributes;
    int32_t size;
    int32_t modified;
    char name[256];
};

host_value find_more(script_run& run, const host_value& record, FS_DSTAT& search, int result) {
    if (result != 0) {
        return host_number(-1);
    }
    found_record found = {search.status.mode & sys::mode_directory ? 0x10 : 0x20,
                          int32_t(std::min<int64_t>(search.status.size, INT32_MAX)),
                          int32_t(search.status.modified),
                          {}};
    search.name.copy(found.name, sizeof found.name - 1);
    memcpy(run.memory.at(place(record), sizeof found), &found, sizeof found);
    return host_number(0);
}

struct name_search {
    std::unique_ptr<FS_DSTAT> found;
};

host_value findfirst_(script_run& run, const host_value* a, int) {
    name_search& search = run.part<name_search>();
    search.found = std::make_unique<FS_DSTAT>();
    return find_more(run, a[1], *search.found, fs_findfirst(*search.found, text(run, a[0]).c_str()));
}

host_value findnext_(script_run& run, const host_value* a, int) {
    const name_search& search = run.part<name_search>();
    return search.found ? find_more(run, a[0], *search.found, fs_findnext(*search.found)) : host_number(-1);
}

host_value nothing(script_run&, const host_value*, int) {
    return host_number(0);
}

const host_function FILES[] = {
    {"printf", "p.", 'i', print},
    {"cprintf", "p.", 'i', print},
    {"fprintf", "fp.", 'i', fprintf_},
    {"sprintf", "pp.", 'i', sprintf_},
    {"scanf", "p.", 'i',
     [](script_run& run, const host_value* a, int count) { return scan_stream(run, INPUT, a, count, 0); }},
    {"fscanf", "fp.", 'i',
     [](script_run& run, const host_value* a, int count) { return scan_stream(run, a[0], a, count, 1); }},
    {"sscanf", "pp.", 'i', sscanf_},
    {"getchar", "", 'i',
     [](script_run& run, const host_value*, int) { return host_number(get(run, INPUT)); }},
    {"getch", "", 'i',
     [](script_run& run, const host_value*, int) {
         const int key = get(run, INPUT);
         return host_number(key != 0 ? key : get(run, INPUT) | 0x80);
     }},
    {"putchar", "i", 'i',
     [](script_run& run, const host_value* a, int) {
         const char character = char(a[0].number);
         run.print({&character, 1});
         return host_number(uint8_t(character));
     }},
    {"putch", "i", 'i',
     [](script_run& run, const host_value* a, int) {
         const char character = char(a[0].number);
         run.print({&character, 1});
         return host_number(uint8_t(character));
     }},
    {"gets", "p", 's',
     [](script_run& run, const host_value* a, int) {
         return take_line(run, a[0], script_memory::WINDOW, INPUT, false);
     }},
    {"puts", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         run.print(text(run, a[0]) + '\n');
         return host_number(0);
     }},
    {"clrscr", "", 'i', nothing},
    {"cursor", "ii", 'i', nothing},
    {"fopen", "pp", 'p', fopen_},
    {"tmpfile", "", 'p', tmpfile_},
    {"tmpnam", "p", 's',
     [](script_run& run, const host_value* a, int) {
         const std::string name = fs_unique_name("/tempdrive/", ".tmp");
         const host_value to = a[0].number ? a[0] : host_address(run.fixed("tmpnam", 64));
         run.memory.put_text(place(to), name);
         return to;
     }},
    {"fclose", "f", 'i', fclose_},
    {"fgetc", "f", 'i',
     [](script_run& run, const host_value* a, int) { return host_number(get(run, a[0])); }},
    {"fputc", "if", 'i',
     [](script_run& run, const host_value* a, int) {
         const char character = char(a[0].number);
         return host_number(put(run, a[1], {&character, 1}) ? int32_t(uint8_t(character)) : EOF);
     }},
    {"fgets", "pif", 's',
     [](script_run& run, const host_value* a, int) { return take_line(run, a[0], a[1].number, a[2], true); }},
    {"fputs", "pf", 'i',
     [](script_run& run, const host_value* a, int) {
         const std::string written = text(run, a[0]);
         return host_number(put(run, a[1], written) == written.size() ? 0 : EOF);
     }},
    {"fread", "piif", 'i', fread_},
    {"fwrite", "piif", 'i', fwrite_},
    {"ftell", "f", 'l',
     [](script_run& run, const host_value* a, int) {
         const std::shared_ptr<FILE> file = file_of(run, a[0]);
         return host_number(file ? int32_t(ftell(file.get())) : -1);
     }},
    {"fseek", "fii", 'i',
     [](script_run& run, const host_value* a, int) {
         const std::shared_ptr<FILE> file = file_of(run, a[0]);
         return host_number(file ? fseek(file.get(), a[1].number, a[2].number) : -1);
     }},
    {"ungetc", "if", 'i',
     [](script_run& run, const host_value* a, int) {
         unget(run, a[1], a[0].number);
         return a[0];
     }},
    {"rewind", "f", 'i', with_stream<rewind_>},
    {"fflush", "f", 'i', with_stream<fflush>},
    {"ferror", "f", 'i', with_stream<ferror>},
    {"feof", "f", 'i', with_stream<feof>},
    {"clearerr", "f", 'i', with_stream<clear_error>},
    {"fileno", "f", 'i', [](script_run&, const host_value* a, int) { return host_number(a[0].number); }},
    {"fioctl", "fip", 'i', fioctl_},
    {"setvbuf", "fpii", 'i', nothing},
    {"rename", "pp", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(sys::rename(text(run, a[0]).c_str(), text(run, a[1]).c_str()));
     }},
    {"remove", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(sys::unlink(text(run, a[0]).c_str()));
     }},
    {"open", "pi", 'i', open_},
    {"close", "i", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(descriptor(run, a[0]) >= 0 && run.drop(a[0].number) ? 0 : -1);
     }},
    {"read", "ipi", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(int32_t(sys::read(
             descriptor(run, a[0]), run.memory.at(place(a[1]), uint32_t(a[2].number)), size_t(a[2].number))));
     }},
    {"write", "ipi", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(int32_t(sys::write(
             descriptor(run, a[0]), run.memory.at(place(a[1]), uint32_t(a[2].number)), size_t(a[2].number))));
     }},
    {"lseek", "iii", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(int32_t(sys::lseek(descriptor(run, a[0]), a[1].number, a[2].number)));
     }},
    {"ioctl", "iip", 'i', ioctl_},
    {"fstat", "ip", 'i', fstat_},
    {"findfirst", "ppi", 'i', findfirst_},
    {"findnext", "p", 'i', findnext_},
};

} // namespace

const host_functions FILE_FUNCTIONS = {FILES, std::size(FILES)};
