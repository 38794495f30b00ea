// PRINT, PRINT USING, WRITE and WIDTH

#include "base/format.h"
#include "os/log.h"
#include "script/basic/interpreter.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

// The device behind "#"; nothing when what would be written is dropped.
std::optional<int> take_device(basic_interpreter& unit, basic_words& words, const char* statement) {
    if (!words.accept("#")) {
        return basic_devices::CONSOLE;
    }
    const int32_t number = unit.integer(words);
    if (!words.accept(",") && !words.at_end()) {
        basic_fail(strprintf("in bas_%s(): no comma after #n", statement));
    }
    if (!unit.devices.is_device(number)) {
        basic_fail(strprintf("in bas_%s(): Requested device number is out of range.", statement));
    }
    basic_device& device = unit.devices.at(number);
    if (device.mode == BASIC_DROPS) {
        log_printf(LOG_DEBUG, "BAS_PRN: dumping data due to closed device\n");
        return {};
    }
    if (device.mode == BASIC_CLOSED) {
        device.mode = BASIC_DROPS;
        log_printf(LOG_DEBUG, "BAS_PRN: device closed, dump data\n");
        unit.variables.find(unit.current().local, "DEVERR")->at({}) = number;
        return {};
    }
    if (!device.may_write()) {
        basic_fail(strprintf("in bas_%s(): Requested device is not open for OUTPUT.", statement));
    }
    return number;
}

// One field of a format, and how much of the format it takes
struct field {
    char kind = 0; // '!' first letter, '\\' letters, '#' whole number, '.' fixed point, '^' with exponent
    int width = 0;
    int decimals = 0;
};

class format_reader {
  public:
    explicit format_reader(std::string text) : format(std::move(text)) {}

    // What stands before the next field goes into the text.
    std::optional<field> next(std::string& text) {
        for (int round = 0; round < 2; round++) {
            while (at < format.size()) {
                if (const std::optional<field> found = take(text)) {
                    return found;
                }
            }
            at = 0; // begins again
        }
        return {};
    }

  private:
    int count(char sign) {
        int found = 0;
        for (; at < format.size() && format[at] == sign; at++) {
            found++;
        }
        return found;
    }

    std::optional<field> take(std::string& text) {
        const char c = format[at];
        if (c == '!') {
            at++;
            return field{'!', 1, 0};
        }
        if (c == '\\') {
            const size_t end = format.find('\\', at + 1);
            const int width = end == std::string::npos ? 0 : int(end - at - 1);
            at = end == std::string::npos ? format.size() : end + 1;
            return field{'\\', width, 0};
        }
        if (c == '#') {
            field number = {'#', count('#'), 0};
            if (at + 1 < format.size() && format[at] == '.' && format[at + 1] == '#') {
                at++;
                number.decimals = count('#');
                number.kind = '.';
            }
            if (count('^') > 0) {
                number.kind = '^';
            }
            at += at < format.size() && (format[at] == ',' || format[at] == '-');
            return number;
        }
        if (c == '^') {
            count('^');
            return field{'^', 0, 0};
        }
        if (c == '_' && at + 1 < format.size()) {
            text += format[at + 1];
            at += 2;
        } else {
            at++; // signs for currency, filling and plus are taken without effect
        }
        return {};
    }

    const std::string format;
    size_t at = 0;
};

std::string formatted(const field& how, const basic_value& value) {
    if (value.is_text() != (how.kind == '!' || how.kind == '\\')) {
        basic_fail("Type mismatch in PRINT USING");
    }
    switch (how.kind) {
    case '!':
        return value.text().substr(0, 1);
    case '\\':
        return strprintf("%-*.*s", how.width, how.width, value.text().c_str());
    case '#':
        return strprintf("%.*d", how.width, value.integer());
    case '.':
        return strprintf("%*.*f", how.width + how.decimals + 1, how.decimals, value.number());
    default:
        return strprintf("%e", value.number());
    }
}

void print_using(basic_interpreter& unit, basic_words& words, int device) {
    const basic_value format = unit.evaluate(words);
    if (!format.is_text()) {
        basic_fail("Failed to find format string after PRINT USING");
    }
    if (!words.accept(";")) {
        basic_fail("Failed to find \";\" after format string in PRINT USING");
    }
    format_reader fields(format.text());
    while (!words.at_end()) {
        std::string text;
        const basic_value value = unit.evaluate(words);
        const std::optional<field> how = fields.next(text);
        if (!how) {
            basic_fail("Type mismatch in PRINT USING");
        }
        unit.devices.write(device, text + formatted(*how, value));
        if (!words.accept(";")) {
            words.accept(",");
        }
    }
}

void print(basic_interpreter& unit, basic_words& words) {
    const std::optional<int> device = take_device(unit, words, "print");
    if (!device) {
        words.skip_statement();
        return;
    }
    bool ends_line = true;
    if (words.accept("USING")) {
        print_using(unit, words, *device);
    } else {
        while (!words.at_end()) {
            if (words.accept(";")) {
                ends_line = false;
            } else if (words.accept(",")) {
                unit.devices.write(*device, "\t");
                ends_line = true;
            } else {
                const basic_value value = unit.evaluate(words);
                unit.devices.write(*device, value.printed());
                ends_line = true;
            }
        }
    }
    if (ends_line) {
        unit.devices.end_line(*device);
    }
    unit.devices.flush(*device);
}

void write(basic_interpreter& unit, basic_words& words) {
    const std::optional<int> device = take_device(unit, words, "write");
    if (!device) {
        words.skip_statement();
        return;
    }
    while (!words.at_end()) {
        const basic_value value = unit.evaluate(words);
        unit.devices.write(*device, value.is_text() ? '"' + value.text() + '"' : value.printed());
        if (words.accept(",")) {
            unit.devices.write(*device, ",");
        } else if (!words.at_end()) {
            basic_fail(BASIC_SYNTAX);
        }
    }
    unit.devices.end_line(*device);
    unit.devices.flush(*device);
}

void width(basic_interpreter& unit, basic_words& words) {
    basic_device* device = &unit.devices.console();
    if (words.accept("#")) {
        const int32_t number = unit.integer(words);
        if (!words.accept(",")) {
            basic_fail("in bas_width(): no comma after #n");
        }
        if (!unit.devices.is_device(number)) {
            basic_fail("in bas_width(): Requested device number is out of range.");
        }
        device = &unit.devices.at(number);
    }
    const int32_t wanted = unit.integer(words);
    if (wanted < 1 || wanted > 255) {
        basic_fail("in bas_width(): Requested width is out of range (1-255)");
    }
    device->width = wanted;
}

const basic_command OUTPUT[] = {{"PRINT", print}, {"WRITE", write}, {"WIDTH", width}};

} // namespace

const basic_table<basic_command> OUTPUT_COMMANDS = {OUTPUT, std::size(OUTPUT)};
