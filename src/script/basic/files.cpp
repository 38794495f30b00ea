// Files: opened by number, read and written as lines or as records, and the folders that they lie in

#include "base/format.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "script/basic/interpreter.h"
#include "script/devices.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

namespace {

constexpr size_t LONGEST_RECORD = 32767;
constexpr size_t USUAL_RECORD = 128;
constexpr size_t LONGEST_LINE = 65536; // what comes behind it is left out

struct wanted_mode {
    const char* word;
    char letter;
    basic_mode mode;
    const char* stream;
};
constexpr wanted_mode MODES[] = {
    {"INPUT", 'I', BASIC_INPUT, "rb"},
    {"OUTPUT", 'O', BASIC_OUTPUT, "wb"},
    {"APPEND", 'A', BASIC_APPEND, "ab"},
    {"RANDOM", 'R', BASIC_RANDOM, "r+b"},
};

int device_number(basic_interpreter& unit, basic_words& words) {
    words.accept("#");
    const int32_t number = unit.integer(words);
    unit.devices.at(number); // it exists
    return number;
}

void open(basic_interpreter& unit, basic_words& words) {
    const wanted_mode* mode = &MODES[3];
    std::string name = unit.text(words);
    int number;
    if (words.accept(",")) { // OPEN "I", #1, file
        mode = std::ranges::find(MODES, name.empty() ? 0 : upper_case(name[0]), &wanted_mode::letter);
        number = device_number(unit, words);
        words.expect(",");
        name = unit.text(words);
    } else {
        if (words.accept("FOR")) {
            const std::string word = words.name();
            mode = std::ranges::find(MODES, word,
                                     [](const wanted_mode& each) { return std::string(each.word); });
        }
        words.expect("AS");
        number = device_number(unit, words);
    }
    size_t record = USUAL_RECORD;
    if (words.accept(",") || words.accept("LEN")) {
        words.accept("LEN");
        words.accept("=");
        record = size_t(std::clamp(unit.integer(words), 1, int(LONGEST_RECORD)));
    }
    if (mode == std::end(MODES)) {
        basic_fail(BASIC_SYNTAX);
    }
    FILE* stream = program_fopen(name, mode->stream);
    if (!stream && mode->mode == BASIC_RANDOM) {
        stream = program_fopen(name, "w+b");
    }
    if (!stream) {
        basic_fail(strprintf(basic_error_text(BASIC_OPEN_FAILED), name.c_str()));
    }
    basic_device& device = unit.devices.at(number);
    device = basic_device();
    const program_reading reading = reading_of(name);
    if (mode->mode == BASIC_INPUT && reading.waits) {
        device.lines = std::make_shared<basic_lines>(stream, reading.pauses);
    } else {
        device.stream.reset(stream);
    }
    device.mode = mode->mode;
    device.name = name;
    device.record.assign(mode->mode == BASIC_RANDOM ? record : 0, ' ');
}

void close(basic_interpreter& unit, basic_words& words) {
    if (words.at_end()) {
        unit.devices.close_all();
        return;
    }
    do {
        basic_device& device = unit.devices.at(device_number(unit, words));
        FILE* const stream = device.stream.release();
        device = basic_device();
        if (stream && fclose(stream) != 0) {
            basic_fail(BASIC_DEVICE_ERROR);
        }
    } while (words.accept(","));
}

basic_device& open_for(basic_interpreter& unit, int number, basic_mode mode) {
    basic_device& device = unit.devices.at(number);
    if (device.mode != mode) {
        basic_fail(BASIC_BAD_DEVICE);
    }
    return device;
}

std::optional<std::string> line_of(basic_device& device) {
    std::string line;
    int character;
    while ((character = fgetc(device.stream.get())) != EOF && character != '\n') {
        if (line.size() < LONGEST_LINE) {
            line += char(character);
        }
    }
    if (line.empty() && character == EOF) {
        return {};
    }
    line.erase(std::min(line.find_last_not_of('\r') + 1, line.size()));
    return line;
}

// Between commas, with or without quotes
std::vector<std::string> items_of(const std::string& line) {
    std::vector<std::string> items(1);
    bool quoted = false;
    for (const char c : line) {
        if (c == '"') {
            quoted = !quoted;
        } else if (c == ',' && !quoted) {
            items.emplace_back();
        } else {
            items.back() += c;
        }
    }
    return items;
}

void store_item(basic_interpreter& unit, basic_words& words, const std::string& item) {
    std::shared_ptr<basic_variable> variable;
    basic_subscripts place;
    unit.variable(words, &variable, &place);
    const std::string trimmed(str_trimmed(item));
    variable->at(place) = variable->type == '$'
                              ? basic_value(trimmed)
                              : basic_value::real(strtod(trimmed.c_str(), nullptr)).as(variable->type);
}

// From a file, or from whoever types; nothing while that one is still to come
std::optional<std::string> take_input(basic_interpreter& unit, basic_words& words) {
    if (words.accept("#")) {
        basic_device& device = open_for(unit, device_number(unit, words), BASIC_INPUT);
        words.expect(",");
        const std::optional<std::string> line = device.lines ? device.lines->take() : line_of(device);
        if (!line && device.lines && !device.lines->has_ended()) {
            unit.wait(
                basic_waits::input,
                [known = std::weak_ptr(device.lines)] {
                    const std::shared_ptr<basic_lines> lines = known.lock();
                    return !lines || lines->is_ready();
                },
                os_clock::duration::max());
            unit.go_to(unit.current().next); // once more
            return {};
        }
        if (!line) {
            basic_fail("Input past end");
        }
        return line;
    }
    std::string prompt = "? ";
    if (words.peek().is == basic_word::what::text) {
        prompt = words.take().text;
        prompt += words.accept(";") ? "? " : "";
        words.accept(",");
    }
    return unit.typed_line(prompt);
}

void input(basic_interpreter& unit, basic_words& words) {
    const std::optional<std::string> line = take_input(unit, words);
    if (!line) {
        words.skip_statement();
        return;
    }
    const std::vector<std::string> items = items_of(*line);
    size_t item = 0;
    do {
        store_item(unit, words, item < items.size() ? items[item] : "");
        item++;
    } while (words.accept(","));
}

void line_input(basic_interpreter& unit, basic_words& words) {
    words.expect("INPUT");
    const std::optional<std::string> line = take_input(unit, words);
    if (!line) {
        words.skip_statement();
        return;
    }
    std::shared_ptr<basic_variable> variable;
    basic_subscripts place;
    unit.variable(words, &variable, &place);
    variable->at(place) = basic_value(*line).as(variable->type);
}

// Random files

// A variable stands for one field: the latest.
void forget_field(basic_interpreter& unit, const std::shared_ptr<basic_variable>& of,
                  const basic_subscripts& place) {
    for (int number = 0; number < basic_devices::COUNT; number++) {
        std::erase_if(unit.devices.at(number).fields, [&](const basic_device::field& each) {
            const auto known = each.variable.lock();
            return !known || (known == of && each.place == place);
        });
    }
}

void field(basic_interpreter& unit, basic_words& words) {
    basic_device& device = open_for(unit, device_number(unit, words), BASIC_RANDOM);
    size_t begin = 0;
    while (words.accept(",")) {
        const int32_t length = unit.integer(words);
        words.expect("AS");
        basic_device::field made = {{}, {}, begin, size_t(std::max(length, 0))};
        std::shared_ptr<basic_variable> variable;
        unit.variable(words, &variable, &made.place);
        if (variable->type != '$' || made.begin + made.length > device.record.size()) {
            basic_fail(BASIC_OUT_OF_RANGE);
        }
        made.variable = variable;
        variable->at(made.place) = std::string(made.length, ' ');
        begin += made.length;
        forget_field(unit, variable, made.place);
        device.fields.push_back(made);
    }
}

// The field that a variable stands for, wherever it is
std::pair<basic_device*, basic_device::field*> find_field(basic_interpreter& unit,
                                                          const basic_value* wanted) {
    for (int number = 0; number < basic_devices::COUNT; number++) {
        for (basic_device::field& each : unit.devices.at(number).fields) {
            const std::shared_ptr<basic_variable> variable = each.variable.lock();
            if (variable && &variable->at(each.place) == wanted) {
                return {&unit.devices.at(number), &each};
            }
        }
    }
    return {};
}

template <bool LEFT> void set(basic_interpreter& unit, basic_words& words) {
    std::shared_ptr<basic_variable> variable;
    basic_subscripts place;
    const size_t room = unit.variable(words, &variable, &place).text().size();
    words.expect("=");
    const auto [device, known] = find_field(unit, &variable->at(place));
    const int width = int(known ? known->length : room);
    const std::string text = unit.text(words).substr(0, size_t(width));
    const std::string filled = LEFT ? text + std::string(size_t(width) - text.size(), ' ')
                                    : std::string(size_t(width) - text.size(), ' ') + text;
    variable->at(place) = filled;
    if (known) {
        device->record.replace(known->begin, known->length, filled);
    }
}

basic_device& take_record(basic_interpreter& unit, basic_words& words) {
    basic_device& device = open_for(unit, device_number(unit, words), BASIC_RANDOM);
    if (words.accept(",")) {
        const int32_t number = unit.integer(words);
        if (number < 1 ||
            fseek(device.stream.get(), long(number - 1) * long(device.record.size()), SEEK_SET) != 0) {
            basic_fail(BASIC_OUT_OF_RANGE);
        }
    } else {
        fseek(device.stream.get(), 0, SEEK_CUR); // between reading and writing
    }
    return device;
}

void get(basic_interpreter& unit, basic_words& words) {
    basic_device& device = take_record(unit, words);
    const size_t came = fread(device.record.data(), 1, device.record.size(), device.stream.get());
    std::fill(device.record.begin() + ptrdiff_t(came), device.record.end(), '\0');
    for (const basic_device::field& each : device.fields) {
        if (const auto variable = each.variable.lock()) {
            variable->at(each.place) = device.record.substr(each.begin, each.length);
        }
    }
}

void put(basic_interpreter& unit, basic_words& words) {
    basic_device& device = take_record(unit, words);
    if (fwrite(device.record.data(), 1, device.record.size(), device.stream.get()) != device.record.size() ||
        fflush(device.stream.get()) != 0) {
        basic_fail(BASIC_DEVICE_ERROR);
    }
}

// Names

template <int (*CALL)(const char*)> void with_path(basic_interpreter& unit, basic_words& words) {
    if (CALL(unit.text(words).c_str()) != 0) {
        basic_fail(BASIC_SYSTEM_COMMAND);
    }
}

int make_folder(const char* path) {
    return sys::mkdir(path);
}

void name(basic_interpreter& unit, basic_words& words) {
    const std::string from = unit.text(words);
    words.expect("AS");
    if (sys::rename(from.c_str(), unit.text(words).c_str()) != 0) {
        basic_fail(BASIC_SYSTEM_COMMAND);
    }
}

void files(basic_interpreter& unit, basic_words& words) {
    FS_DSTAT search;
    std::string list;
    const std::string pattern = words.at_end() ? "*" : unit.text(words);
    for (int found = fs_findfirst(search, pattern.c_str()); found == 0; found = fs_findnext(search)) {
        const bool is_folder = search.status.mode & sys::mode_directory;
        list += strprintf("%12s %s\n", is_folder ? "<DIR>" : std::to_string(search.status.size).c_str(),
                          search.name.c_str());
    }
    unit.print(list);
}

void devices(basic_interpreter& unit, basic_words&) {
    for (int number = 0; number < basic_devices::COUNT; number++) {
        const basic_device& device = unit.devices.at(number);
        if (!device.name.empty()) {
            unit.print(strprintf("#%d %s\n", number, device.name.c_str()));
        }
    }
}

const basic_command FILES[] = {
    {"OPEN", open},
    {"CLOSE", close},
    {"INPUT", input},
    {"LINE", line_input},
    {"FIELD", field},
    {"LSET", set<true>},
    {"RSET", set<false>},
    {"GET", get},
    {"PUT", put},
    {"CHDIR", with_path<sys::chdir>},
    {"MKDIR", with_path<make_folder>},
    {"RMDIR", with_path<sys::rmdir>},
    {"KILL", with_path<sys::unlink>},
    {"NAME", name},
    {"FILES", files},
    {"DLIST", devices},
};

} // namespace

const basic_table<basic_command> FILE_COMMANDS = {FILES, std::size(FILES)};
