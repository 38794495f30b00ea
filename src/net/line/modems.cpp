#include "net/line/modems.h"

#include "base/number.h"
#include "drivers/uart.h"
#include "fs/wholefile.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/log.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <memory>

namespace {

using namespace std::chrono_literals;

constexpr const char* DEFINITION_FILE = "/appdrive/etc/modems.ini";
constexpr size_t LONGEST_TYPE = 8; // of an answer to ATI
constexpr size_t LONGEST_LINE = 255;
constexpr auto WAKE_PATIENCE = 3s;
constexpr auto DETECT_PATIENCE = 50s;
constexpr auto SAVE_PAUSE = 5s;
constexpr auto HANG_UP_TIME = 500ms; // modems ignore a shorter drop of DTR

std::vector<modem_definition> definitions = {
    {"NONE", "Direct connection", "", "", ""},
    {"HAYES", "Generic AT Modem", "", "ATS0=1&C1&D2\r", ""},
    {"1292", "Zyxel Omni-net.D", "", "ATZ0&C1&H3&D2E0M1L1S0=1S118.3=1S87.2=0\r", "AT&W0\r"},
    {"2-PORT-UN", "PSL ISDN TA", "AT&F\r", "ATE0&C1&D2X6\\Q4\\N4G10!J2!K1S0=1\r", ""},
    {"3C881", "3ComImpact II", "AT&F\r", "AT&C1\\Q3E0&D2S0=1S60=64S70=0S71=1S80=0S84=0\r", ""},
    {"5601", "3Com US Robotics 56K", "ATZ4\r", "AT&C1&H1E0&D2Y0S0=1L0\r", "AT&W0\r"},
    {"33600", "KTX 33600", "AT&F\r", "AT&C1&K3E0&D2S0=1$B115200\r", ""},
    {"LANROVER", "SHIVA LanRover", "", "", ""},
    {"", "Auto detect", "", "", ""},
    {"PLANET", "PLANET Smart IP", "", "", "", false, MODEM_ROUTER},
    {"SIEMENS", "Siemens TC35 module", "", "ATE0&S0&D2&C1X0\\Q3S0=1+FCLASS=0\r", ""},
};

std::string command_of(const std::string& value) {
    return value.empty() ? value : value + "\r";
}

modem_definition definition_of(const text_section& section) {
    modem_definition modem;
    modem.code = section.name.substr(0, 9);
    for (const section_line& line : section.lines) {
        if (line.has("name")) {
            modem.name = line.value.substr(0, 49);
        } else if (line.has("reset")) {
            modem.reset = command_of(line.value.substr(0, 30));
        } else if (line.has("init")) {
            modem.init = command_of(line.value.substr(0, 126));
        } else if (line.has("save")) {
            modem.save = command_of(line.value.substr(0, 30));
        } else if (line.has("dtr")) {
            modem.dtr_negated = leading_number(line.value).value_or(0) != 0;
        } else if (line.has("type")) {
            const int type = leading_number(line.value).value_or(0);
            modem.type = type == MODEM_ROUTER || type == MODEM_ALWAYS_ON ? modem_type(type) : MODEM_DIALS;
        }
    }
    return modem;
}

void read_definitions() {
    std::vector<text_section> sections;
    if (!read_section_file(DEFINITION_FILE, sections)) {
        log_printf(LOG_DEBUG, "NETMGR: Use default modem definitions\n");
        return;
    }
    std::vector<modem_definition> found;
    for (const text_section& section : sections) {
        if (&section != &sections[0] || !section.name.empty()) { // what stands before the first section
            found.push_back(definition_of(section));
        }
    }
    log_printf(LOG_DEBUG, "MODEMMGR: found %d modem definitions on disk\n", int(found.size()));
    definitions.insert(definitions.begin(), found.begin(), found.end());
}

void publish_definitions() {
    static sv_text_list names(50, definitions.size());
    static sv_text_list codes(10, definitions.size());
    for (int i = 0; i < int(definitions.size()); ++i) {
        names.set(definitions[size_t(i)].name, i);
        codes.set(definitions[size_t(i)].code, i);
    }
    create_sysvars<SV_NETWORK>({
        {"modems", names, SV_READ_ONLY | SV_NO_STORE},
        {"modem_codes", codes, SV_READ_ONLY | SV_NO_STORE},
    });
}

void modems_command(tn_session&) {
    constexpr const char* types[] = {"PPP MODEM", "PPP Router", "PPP Always on (CDPD/GPRS)"};
    const auto shown = [](const std::string& command) { return command.substr(0, command.find('\r')); };
    console_printf("Modem Table\r\n");
    for (const modem_definition& modem : definitions) {
        console_printf("%s\r\n\tCode  : %s\r\n", modem.name.c_str(), modem.code.c_str());
        console_printf("\tReset:  %s\r\n", shown(modem.reset).c_str());
        console_printf("\tConfig: %s\r\n", shown(modem.init).c_str());
        console_printf("\tSave:   %s\r\n", shown(modem.save).c_str());
        console_printf("\tDTR %s during Initialisation\r\n", modem.dtr_negated ? "Negated" : "Asserted");
        console_printf("\t%s\r\n\n", types[modem.type]);
    }
    console_printf("\r\n");
}

int milliseconds_until(os_clock::time_point end) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - os_clock::now());
    return int(std::max<int64_t>(left.count(), 0));
}

// -1: none came in time
int next_character(int port, os_clock::time_point end) {
    const int left = milliseconds_until(end);
    const int character = left > 0 ? cw_uart_getc_timeout(port, (left + 9) / 10) : -1;
    return character < 0 ? -1 : character;
}

// The next line that isn't empty nor the echo of the command; false when none came in time. One that fills
// the size needs no end.
bool next_answer(int port, const char* echo, os_clock::time_point end, std::string& line) {
    line.clear();
    for (int character; (character = next_character(port, end)) >= 0;) {
        if (character != '\r' && character != '\n') {
            line += char(character);
            if (line.size() <= LONGEST_TYPE) {
                continue;
            }
        }
        if (line.size() >= 2 && line != echo) {
            return true;
        }
        line.clear();
    }
    return false;
}

int send_and_await_ok(int port, const std::string& command, const char* what, const std::string& modem) {
    if (modem_send(port, command) != 0) {
        log_printf(LOG_DEBUG, "MODEMMGR: Error sending %s string (%s) on modem %s\n", what, command.c_str(),
                   modem.c_str());
        return -1;
    }
    if (modem_wait_ok(port) != 0) {
        log_printf(LOG_DEBUG, "MODEMMGR: %s modem <%s> failed to respond OK\n", modem.c_str(), what);
        return -1;
    }
    return 0;
}

} // namespace

void modems_init() {
    read_definitions();
    publish_definitions();
    tn_cmd_add_exact("MODEMS", modems_command, "List the modems that the unit knows");
}

const modem_definition* modem_find(const std::string& type) {
    const auto found = std::ranges::find_if(definitions, [&](const modem_definition& modem) {
        return modem.code.empty() ? type.empty() : type.starts_with(modem.code);
    });
    return found == definitions.end() ? nullptr : &*found;
}

int modem_send(int port, const std::string& text, int delay_ms) {
    for (const char character : text) {
        if (cw_uart_putc(port, uint8_t(character)) < 0) {
            return -1;
        }
        if (delay_ms > 0) {
            os_sleep_for(std::chrono::milliseconds(delay_ms));
        }
    }
    return 0;
}

int modem_wait_ok(int port) {
    const auto end = os_clock::now() + std::chrono::seconds(10);
    std::string line;
    for (int character; (character = next_character(port, end)) >= 0;) {
        if (character == '\r') {
            if (line.starts_with("OK")) {
                return 0;
            }
            line.clear();
        } else if (character != '\n' && line.size() < LONGEST_LINE) {
            line += char(character);
        }
    }
    log_printf(LOG_DEBUG, "MODEMMGR: Timed out on wait OK\n");
    return -1;
}

bool modem_read_line(int port, std::string& line, int patience_ms) {
    const auto end = os_clock::now() + std::chrono::milliseconds(patience_ms);
    line.clear();
    for (int character; (character = next_character(port, end)) >= 0;) {
        if (character == '\n') {
            return true;
        }
        if (character != '\r' && line.size() < LONGEST_LINE) {
            line += char(character);
        }
    }
    return false;
}

int modem_wake(int port) {
    constexpr int SLOWLY_MS = 100;
    cw_uart_flush_input(port);
    if (modem_send(port, "\r\nAT\r", SLOWLY_MS) != 0) {
        log_printf(LOG_DEBUG, "MODEMMGR: Unable to send slow AT for auto-baud\n");
        return -1;
    }
    std::string answer;
    if (!next_answer(port, "AT", os_clock::now() + WAKE_PATIENCE, answer)) {
        log_printf(LOG_DEBUG, "MODEMMGR: Slow AT timed out\n");
        return -1;
    }
    return 0;
}

int modem_detect(int port, std::string& type) {
    cw_uart_flush_input(port);
    if (modem_send(port, "ATI\r") != 0) {
        return -1;
    }
    if (!next_answer(port, "ATI", os_clock::now() + DETECT_PATIENCE, type)) {
        log_printf(LOG_DEBUG, "MODEMMGR: Timed out on modem auto-detect (%s). Use generic HAYES\n",
                   type.c_str());
        type = "HAYES";
    }
    return 0;
}

int modem_init(int port, const std::string& type) {
    const modem_definition* found = modem_find(type);
    if (!found) {
        log_printf(LOG_DEBUG,
                   "MODEMMGR: Couldn't find %s modem initialisation details, using HAYES instead\n",
                   type.c_str());
        found = modem_find("HAYES");
    }
    const modem_definition& modem = *found;
    cw_uart_flush_input(port);
    modem_drive_dtr(port, !modem.dtr_negated);
    if (!modem.init.empty()) {
        log_printf(LOG_DEBUG, "MODEMMGR: Sending %s initialisation string:- %s\n", modem.name.c_str(),
                   modem.init.c_str());
        if (!modem.reset.empty() &&
            send_and_await_ok(port, modem.reset, "factory default", modem.name) != 0) {
            return -1;
        }
        if (send_and_await_ok(port, modem.init, "init", modem.name) != 0) {
            return -1;
        }
        if (!modem.save.empty()) {
            os_sleep_for(SAVE_PAUSE);
            if (send_and_await_ok(port, modem.save, "save settings", modem.name) != 0) {
                return -1;
            }
        }
    }
    modem_drive_dtr(port, true);
    return 0;
}

bool modem_has(int port, modem_signal signal) {
    uint32_t level = 0;
    cw_uart_ioctl(port, signal == modem_signal::carrier ? UART_LINE3 : UART_LINE2, &level);
    return level != 0;
}

void modem_drive_dtr(int port, bool on) {
    uint32_t level = on;
    cw_uart_ioctl(port, UART_SET_DTR, &level);
}

void modem_hang_up(int port) {
    modem_drive_dtr(port, false);
    os_sleep_for(HANG_UP_TIME);
    modem_drive_dtr(port, true);
}
