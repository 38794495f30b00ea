#include "bus/ioboard.h"

#include "base/format.h"
#include "base/number.h"
#include "bus/ioboardlink.h"
#include "hub/command.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "unit/relays.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <chrono>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

notice<bus_inputs> io_board_inputs_changed("I/O board inputs changed");

namespace {

enum device : int { RELAYS = 3, BANK = 4, TONES = 7, MESSAGES = 8, DIALLER = 9, AUXILIARY = 10, STATUS = 11 };
constexpr int BANKS = 3;
constexpr int BITS = 16;
constexpr int BANK_INPUTS = 8;
constexpr int MARKED_OUTPUTS = 8; // of the dialler and the auxiliary ones
constexpr const char* auxiliary_names[] = {"BELL", "STROBE", "POWER", "TA", "STU", "DOOR_LED", "DOOR_RELAY"};

enum status_bit : uint16_t {
    MAINS_LOW = 0x1,
    BATTERY_LOW = 0x2,
    ISDN_LINE = 0x4,
    ISDN_OTHER = 0x8,
    LID_OPEN = 0x10,
    STARTING = 0x8000,
};

struct io_record {
    uint16_t inputs = 0;
    uint16_t changed = 0;
    uint16_t confirmed = 0; // outputs as the board has them
    uint16_t desired = 0;
    uint16_t driven = 0; // outputs that were ever asked for
};

std::mutex lock;
std::array<io_record, IO_BOARD_LAST + 1> records;
uint16_t followed = 0; // the relay contacts as they were last seen

uint16_t bit_of(int bit) {
    return bit >= 0 && bit < BITS ? uint16_t(1 << bit) : 0;
}

uint16_t merged(uint16_t word, uint16_t mask, uint16_t values) {
    return uint16_t((word & ~mask) | (values & mask));
}

// Says once for each thing asked for that there is no board.
enum operation { SENSE, CHANGED, TAMPER, TAMPER_CHANGED, STATE, DRIVE };
bool has(int device, operation asked) {
    constexpr const char* texts[] = {
        "SENSE", "give CHANGED state", "report TAMPER", "give TAMPER CHANGED state", "report STATE", "DRIVE"};
    static std::array<std::atomic<bool>, std::size(texts)> told;
    if (device < IO_BOARD_FIRST || device > IO_BOARD_LAST) {
        return false;
    }
    if (!io_board_fitted() && !told[asked].exchange(true)) {
        log_printf(LOG_DEBUG, "COMMS: device %d not supported, cannot %s\n", device, texts[asked]);
    }
    return io_board_fitted();
}

void set_inputs(int device, uint16_t mask, uint16_t values) {
    std::unique_lock guard(lock);
    io_record& record = records[size_t(device)];
    const auto changed = uint16_t((record.inputs ^ values) & mask);
    record.inputs ^= changed;
    record.changed |= changed;
    const uint16_t inputs = record.inputs;
    guard.unlock();
    if (changed != 0) {
        io_board_inputs_changed.tell({device, inputs, changed});
    }
}

// Outputs

void message_ended() {
    std::lock_guard guard(lock);
    records[MESSAGES] = {0, UINT8_MAX, 0, 0, records[MESSAGES].driven};
}

// Outputs are confirmed by "OK" alone. The others are sent again when the board tells its outputs.
void send(int device, const std::string& message, uint16_t mask, uint16_t values) {
    io_board_send(message, [=](const std::string& reply) {
        if (reply.starts_with("P\\OK")) {
            std::lock_guard guard(lock);
            io_record& record = records[size_t(device)];
            record.confirmed = merged(record.confirmed, mask, values);
        } else if (device == MESSAGES) {
            message_ended();
        }
    });
}

void send_relays(uint16_t word) {
    send(RELAYS, strprintf("M\\RELAYS\\%X", word), UINT16_MAX, word);
}

void send_tone(uint16_t word) {
    send(TONES, strprintf("M\\AUDIO\\%d\\%d\\%d", word >> 12, word & 0xFF, word >> 8 & 15), UINT16_MAX, word);
}

void send_output(int device, int output, bool on) {
    const std::string message = device == DIALLER ? strprintf("M\\STU\\%d\\%d", output, on)
                                                  : strprintf("M\\AUX\\%s\\%d", auxiliary_names[output], on);
    send(device, message, bit_of(output), on ? bit_of(output) : 0);
}

uint16_t want(int device, uint16_t mask, uint16_t values) {
    std::lock_guard guard(lock);
    io_record& record = records[size_t(device)];
    record.driven |= mask;
    return record.desired = merged(record.desired, mask, values);
}

void play_message(int number, int volume) {
    {
        std::lock_guard guard(lock);
        io_record& record = records[MESSAGES];
        if (record.confirmed != 0) {
            return;
        }
        record = {UINT8_MAX, 0, 0, bit_of(number), bit_of(number)};
    }
    send(MESSAGES, strprintf("M\\MESSAGE\\%d\\%d", number, volume), UINT16_MAX, bit_of(number));
}

void refresh_outputs() {
    std::unique_lock guard(lock);
    const std::array<io_record, IO_BOARD_LAST + 1> now = records;
    guard.unlock();
    const auto differing = [&](int device) {
        const io_record& record = now[size_t(device)];
        return record.driven ? uint16_t(record.desired ^ record.confirmed) : uint16_t(0);
    };
    if (differing(RELAYS)) {
        send_relays(now[RELAYS].desired);
    }
    if (differing(TONES)) {
        send_tone(now[TONES].desired);
    }
    for (const int device : {DIALLER, AUXILIARY}) {
        for (int output = 0; output < MARKED_OUTPUTS && differing(device); ++output) {
            if (now[size_t(device)].driven & bit_of(output)) {
                send_output(device, output, now[size_t(device)].desired & bit_of(output));
            }
        }
    }
}

// Relay contacts behind the unit's own ones
void follow_contacts() {
    const mask64 closed = relay_close_mask.get();
    uint16_t word = 0;
    for (int relay = 0; relay < BITS; ++relay) {
        word |= closed.has(config.relays + relay + 1) ? bit_of(relay) : 0;
    }
    std::unique_lock guard(lock);
    const auto changed = uint16_t(word ^ std::exchange(followed, word));
    guard.unlock();
    if (changed != 0) {
        send_relays(want(RELAYS, changed, word));
    }
}

// What the board tells

std::string missing(int argument) {
    return "MISSING ARGUMENT\\" + std::to_string(argument);
}

std::string invalid(int argument) {
    return "INVALID ARGUMENT\\" + std::to_string(argument);
}

std::optional<uint16_t> hexadecimal(const std::string& text) {
    return whole_number<uint16_t>(text, 16);
}

void start_up() {
    for (const char* message : {"M\\SYN", "M\\ALARMS\\0", "M\\ALARMS\\1", "M\\ALARMS\\2", "M\\READ_RELAYS",
                                "M\\READ_STU", "M\\AUX_INPUTS", "M\\AUX_OUTPUTS"}) {
        io_board_send(message);
    }
}

std::string take_alarm(const mci_message& message) {
    const auto input = whole_number(*mci_get_field(message, 2));
    const auto text = mci_get_field(message, 3);
    const auto flags = hexadecimal(text.value_or(""));
    if (!input || !flags) {
        return "NOK\\" + (!input ? invalid(1) : text ? invalid(2) : missing(2));
    }
    if (*input < 0 || *input >= BANKS * BANK_INPUTS) {
        return "NOK";
    }
    const uint16_t alarm = bit_of(*input % BANK_INPUTS);
    const auto tamper = uint16_t(alarm << BANK_INPUTS);
    set_inputs(BANK + *input / BANK_INPUTS, alarm | tamper,
               uint16_t((*flags & 1 ? alarm : 0) | (*flags & 6 ? tamper : 0)));
    return "OK";
}

// The board tells of four things as if they were the last contacts of the third bank, too.
std::string take_flags(const std::string& text, uint16_t status, int input) {
    const auto flags = hexadecimal(text);
    if (!flags) {
        return "NOK\\" + invalid(2);
    }
    const uint16_t alarm = bit_of(input);
    const auto tamper = uint16_t(alarm << BANK_INPUTS);
    set_inputs(STATUS, status, *flags & 1 ? status : 0);
    set_inputs(BANK + 2, alarm | tamper, uint16_t((*flags & 1 ? alarm : 0) | (*flags & 6 ? tamper : 0)));
    return "OK";
}

std::string take_state(const mci_message& message, size_t field, const char* active, uint16_t status) {
    set_inputs(STATUS, status, mci_get_field(message, field) == active ? status : 0);
    return "OK";
}

std::string take_tamper(const mci_message& message) {
    if (message.fields.size() < 4) {
        return "NOK\\" + missing(1);
    }
    return message.fields[2] == "LID" ? take_state(message, 3, "OPEN", LID_OPEN)
                                      : take_flags(*mci_get_field(message, 3), 0x100, 7);
}

std::string take_isdn(const mci_message& message) {
    if (message.fields.size() < 4) {
        return "NOK\\" + missing(2);
    }
    return take_state(message, 3, "FAULT", message.fields[2] == "LINE" ? ISDN_LINE : ISDN_OTHER);
}

std::string take_message_end(const mci_message& message) {
    if (message.fields.size() < 4) {
        return "NOK\\" + missing(2);
    }
    if (message.fields[3] != "COMPLETE") {
        return "NOK";
    }
    message_ended();
    return "OK";
}

// What played has ended, too.
std::string take_start(const mci_message&) {
    log_printf(LOG_DEBUG, "COMMS: detected RUVAZ startup\n");
    message_ended();
    set_inputs(STATUS, STARTING, STARTING);
    start_up();
    return "OK";
}

struct board_command {
    const char* name;
    size_t arguments; // at least
    std::string (*take)(const mci_message& message);
};
constexpr board_command commands[] = {
    {"ACK_TIMEOUT", 0, [](const mci_message&) { return std::string("OK"); }},
    {"DELAYED_ACK", 0, [](const mci_message&) { return std::string("OK"); }},
    {"ALARM", 1, take_alarm},
    {"BATTERY", 1, [](const mci_message& message) { return take_state(message, 2, "LOW", BATTERY_LOW); }},
    {"MAINS", 1, [](const mci_message& message) { return take_state(message, 2, "LOW", MAINS_LOW); }},
    {"ISDN", 1, take_isdn},
    {"TAMPER", 1, take_tamper},
    {"SET", 1, [](const mci_message& message) { return take_flags(*mci_get_field(message, 2), 0x20, 4); }},
    {"PART_SET", 1,
     [](const mci_message& message) { return take_flags(*mci_get_field(message, 2), 0x40, 5); }},
    {"EXIT_TERM", 1,
     [](const mci_message& message) { return take_flags(*mci_get_field(message, 2), 0x80, 6); }},
    {"MESSAGE", 1, take_message_end},
    {"STARTUP", 0, take_start},
};

std::string take_command(const mci_message& message) {
    const auto found = std::ranges::find(commands, message.fields[1], &board_command::name);
    if (found == std::end(commands)) {
        return "NOK\\Unknown command";
    }
    return message.fields.size() < 2 + found->arguments ? "NOK\\" + missing(1) : found->take(message);
}

std::string take_bank(const mci_message& message) {
    const auto bank = whole_number(mci_get_field(message, 2).value_or(""));
    const auto alarms = hexadecimal(mci_get_field(message, 3).value_or(""));
    const auto tampers = hexadecimal(mci_get_field(message, 4).value_or(""));
    if (message.fields.size() < 5) {
        return missing(message.fields.size() < 3 ? 1 : 2);
    }
    if (!bank || !alarms || !tampers) {
        return invalid(bank ? 2 : 1);
    }
    if (*bank >= 0 && *bank < BANKS) {
        set_inputs(BANK + *bank, UINT16_MAX, uint16_t((*alarms & UINT8_MAX) | *tampers << BANK_INPUTS));
    }
    return "";
}

void take_outputs(int device, uint16_t word) {
    std::lock_guard guard(lock);
    records[size_t(device)].confirmed = word;
}

void take_auxiliary_outputs(uint16_t word) {
    take_outputs(AUXILIARY, word);
    set_inputs(STATUS, STARTING, 0);
    refresh_outputs();
}

struct board_value {
    const char* name;
    void (*take)(uint16_t word);
};
constexpr board_value values[] = {
    {"READ_RELAYS", [](uint16_t word) { take_outputs(RELAYS, word); }},
    {"READ_STU", [](uint16_t word) { take_outputs(DIALLER, word); }},
    {"AUX_INPUTS", [](uint16_t word) { set_inputs(STATUS, 0x1FF | word, word); }},
    {"AUX_OUTPUTS", take_auxiliary_outputs},
};

std::string take_reply(const mci_message& message) {
    const std::string_view name = message.fields[1];
    if (name == "OK") {
        return "";
    }
    if (name == "NOK" || name == "NACK") {
        log_printf(LOG_DEBUG, "COMMS: host returned %s\n", message.text.c_str());
        return "";
    }
    if (name == "ALARMS") {
        return take_bank(message);
    }
    const auto found = std::ranges::find(values, name, &board_value::name);
    if (found == std::end(values)) {
        return "Unknown command";
    }
    const auto text = mci_get_field(message, 2);
    const auto word = hexadecimal(text.value_or(""));
    if (!word) {
        return text ? invalid(1) : missing(1);
    }
    found->take(*word);
    return "";
}

// For people

const char* link_status() {
    return !io_board_fitted() ? "Not enabled" : io_board_connected() ? "Connected" : "Disconnected";
}

void communicator_command(tn_session& session) {
    if (!io_board_fitted()) {
        console_printf("Communicator not supported on this product\r\n");
        return;
    }
    console_printf("Communicator status: <%s>\r\n", link_status());
    const std::string message = tn_cmd_arguments(session);
    const auto reply = io_board_ask("M\\" + message, std::chrono::seconds(10));
    if (!reply) {
        console_printf("Failed to send MCI message <%s>\r\n\n", message.c_str());
        return;
    }
    console_printf("           response: <%s>\r\n\n", reply->c_str());
}

// The spoken message that plays, from 1; 0: none
uint32_t playing_message() {
    std::lock_guard guard(lock);
    const int number = std::countr_zero(records[MESSAGES].confirmed);
    return number < 4 ? uint32_t(number + 1) : 0;
}

int take_input(int device, int input) {
    std::lock_guard guard(lock);
    io_record& record = records[size_t(device)];
    const auto taken = uint16_t(record.changed & bit_of(input));
    record.changed ^= taken;
    return taken != 0;
}

int input_state(int device, int input) {
    std::lock_guard guard(lock);
    return bit_of(input) == 0 ? -1 : (records[size_t(device)].inputs & bit_of(input)) != 0;
}

bool has_tampers(int device) {
    return (device >= BANK && device < BANK + BANKS) || device == STATUS;
}

} // namespace

void io_board_init() {
    create_sysvars<SV_SYSTEM>({
        {"communicator", sv_get_text([] { return std::string(link_status()); }), SV_NO_STORE},
        {"message",
         sv_get(playing_message,
                [](uint32_t number) {
                    if (number >= 1 && number <= 4) {
                        comms_drive(MESSAGES, int(number) - 1, 0);
                    }
                }),
         SV_NO_STORE},
    });
    tn_cmd_add("COMMUNICATOR", communicator_command, "Send a message to the alarm I/O board");
}

void io_board_start() {
    relays_switched.listen(follow_contacts);
    follow_contacts();
    io_board_link_start({start_up, take_command, take_reply});
}

int comms_sense(int device, int input) {
    return !has(device, SENSE) ? 0 : device == DIALLER ? -1 : input_state(device, input);
}

int comms_changed(int device, int input) {
    return has(device, CHANGED) ? take_input(device, input) : 0;
}

int comms_tamper(int device, int input) {
    return has(device, TAMPER) && has_tampers(device) ? input_state(device, input + BANK_INPUTS) : 0;
}

int comms_tamper_changed(int device, int input) {
    return has(device, TAMPER_CHANGED) && has_tampers(device) ? take_input(device, input + BANK_INPUTS) : 0;
}

void comms_drive(int device, int output, int value) {
    if (bit_of(output) == 0 || !has(device, DRIVE)) {
        return;
    }
    const uint16_t on = value ? bit_of(output) : 0;
    if (device == RELAYS) {
        send_relays(want(RELAYS, bit_of(output), on));
    } else if (device == TONES) {
        send_tone(want(TONES, UINT16_MAX, uint16_t(0x1000 | std::clamp(value, 0, 15) << 8 | output)));
    } else if (device == MESSAGES) {
        play_message(output, value);
    } else if (device == DIALLER || (device == AUXILIARY && output < int(std::size(auxiliary_names)))) {
        want(device, bit_of(output), on);
        send_output(device, output, value);
    }
}

void comms_write_outputs(int device, uint16_t word) {
    if (device == RELAYS && has(device, DRIVE)) {
        send_relays(want(RELAYS, UINT16_MAX, word));
    }
}

int comms_output_state(int device, int output) {
    if (!has(device, STATE)) {
        return 0;
    }
    std::lock_guard guard(lock);
    return (records[size_t(device)].confirmed & bit_of(output)) != 0;
}
