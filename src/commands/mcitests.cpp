// What a factory's test bench asks for. A unit without that hardware says so, or passes as it always has.

#include "base/errors.h"
#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "commands/mci.h"
#include "commands/mcigroups.h"
#include "hub/command.h"
#include "os/log.h"
#include "unit/records.h"
#include "unit/serial.h"

#include <atomic>
#include <cstdio>
#include <optional>

namespace {

int not_implemented(const mci_message&) {
    return mci_refuse(1, "NOT_IMPLEMENTED");
}

int select_video(const mci_message& message) {
    const auto text = mci_get_field(message, 2);
    if (!text) {
        return mci_missing(1);
    }
    const auto input = leading_number(*text);
    if (!input) {
        return mci_invalid(1);
    }
    static std::atomic<int> option = 0; // stays for the next one
    option = leading_number(mci_get_field(message, 3).value_or("")).value_or(option);
    if (option < 0 || option > 3) {
        log_printf(LOG_DEBUG, "MCI: invalid codec/presel option\n");
        option = 0;
    }
    return mci_answer("FAIL", strprintf("%d\\%d\\%d", *input, option >> 1, option & 1));
}

int calibrated(const char* step) {
    log_printf(LOG_DEBUG, "%s\r\n", step);
    cal_data_edit([](cal_data&) {}); // saved with the date of today
    return mci_ok();
}

int calibrate_luma(const mci_message& message) {
    const int signal = leading_number(mci_get_field(message, 3).value_or("")).value_or(0);
    return calibrated(signal == 3   ? "White level: Stub"
                      : signal == 2 ? "Black level: Stub"
                                    : "Luma gain sq: stub");
}

int calibrate_chroma(const mci_message&) {
    return calibrated("VMD_CHROMA_GAIN: Stub");
}

int show_deviation(const mci_message& message) {
    const auto text = mci_get_field(message, 2);
    if (!text) {
        return mci_missing(1);
    }
    const auto preselector = leading_number(*text);
    return !preselector || *preselector < 0 || *preselector > 3 ? mci_invalid(1)
                                                                : mci_answer("CAL_ERROR", "");
}

int calibrate_all(const mci_message&) {
    log_printf(LOG_DEBUG, "STUB: vmd_chroma_gain\n");
    mci_ok();
    return -1;
}

// The encoder's registers can't be reached. Both forms want their command word in upper case.
int refuse_register(const mci_message& message, const char* format, int wanted) {
    const size_t begin = message.text.find('\\');
    int encoder;
    unsigned number;
    unsigned value;
    if (std::sscanf(message.text.c_str() + begin, format, &encoder, &number, &value) < wanted) {
        return mci_refuse(0, "MISSING ARGUMENT");
    }
    return mci_refuse(0, strprintf("STATUS 1 (errno = %s)", sys::error_text(sys::enodev)));
}

int set_register(const mci_message& message) {
    log_printf(LOG_DEBUG, "MCI: Set enc register (%s)\n", message.text.c_str());
    return refuse_register(message, "\\ENCODERREG\\%d\\%X\\%X", 3);
}

int show_register(const mci_message& message) {
    log_printf(LOG_DEBUG, "MCI: Get enc register (%s)\n", message.text.c_str());
    return refuse_register(message, "\\ENQUIRE\\ENCODERREG\\%d\\%X", 2);
}

// Slot 0 can be asked for, and there is none.
int refuse_slot(const std::optional<std::string>& text) {
    if (!text) {
        return mci_missing(1);
    }
    return leading_number(*text) == 0 ? mci_refuse(4, "SLOT ERROR\\0") : mci_invalid(1);
}

int use_slot(const mci_message& message) {
    return refuse_slot(mci_get_field(message, 2));
}

int set_card_type(const mci_message& message) {
    const auto slot = mci_get_field(message, 3);
    return slot && !mci_get_field(message, 4) ? mci_missing(2, 3) : refuse_slot(slot);
}

int test_alarms(const mci_message&) {
    log_printf(LOG_DEBUG, "STUB_FN: alarm_input_check\n");
    return mci_ok();
}

int count_tacho(const mci_message&) {
    return mci_ok("0");
}

int check_serial(const mci_message& message) {
    int ports[2];
    for (int i = 0; i < 2; ++i) {
        const auto text = mci_get_field(message, size_t(i) + 2);
        if (!text) {
            return mci_missing(i + 1);
        }
        const auto port = leading_number(*text);
        if (!port) {
            return mci_invalid(i + 1, 2, "NOT A NUMBER");
        }
        const bool present = *port >= 1 && *port <= SERIAL_PORTS && ser_set_ports() >> (*port - 1) & 1;
        if (!present || (i == 1 && *port == ports[0])) {
            return mci_invalid(i + 1, 3, "OUT OF RANGE");
        }
        ports[i] = *port;
    }
    return mci_refuse(1, "NO LOOPBACK TEST");
}

// Each key is tried, also behind a bad one.
int send_keys(const mci_message& message) {
    bool good = true;
    for (size_t i = 2; i < message.fields.size(); ++i) {
        std::string_view text = message.fields[i].substr(0, 9);
        const bool hexadecimal = text.starts_with("0x");
        text.remove_prefix(hexadecimal ? 2 : 0);
        const int key = leading_number(text, hexadecimal ? 16 : 10).value_or(-1);
        if (key < 0 || key > UINT16_MAX) {
            console_printf("Error - key=%d\r\n", key);
            good = false;
        }
    }
    return good ? mci_ok() : mci_refuse(1, "BAD ARGUMENT\\" + std::to_string(message.fields.size() - 1));
}

} // namespace

void mci_test_commands_init() {
    mci_add(mci_table::main, {{"VIDGET", not_implemented},
                              {"VIDSET", not_implemented},
                              {"VIDSEL", select_video},
                              {"LUMA_GAIN", calibrate_luma},
                              {"CHROMA_GAIN", calibrate_chroma},
                              {"CAL_ERROR", show_deviation},
                              {"C2DM_AUTOCAL", calibrate_all},
                              {"ENCODERREG", set_register},
                              {"STORE_CARDDATA", use_slot},
                              {"CARDSERNUM", use_slot},
                              {"CARDTYPE", use_slot},
                              {"ALARM_TEST", test_alarms},
                              {"TACHO", count_tacho},
                              {"SERIAL_CHECK", check_serial},
                              {"SEND_KEY", send_keys}});
    mci_add(mci_table::set, {{"CARDTYPE", set_card_type}});
    mci_add(mci_table::enquire, {{"ENCODERREG", show_register}});

    // Until their modules serve them
    mci_add(mci_table::main, {{"CBUS_CHECK"}, {"MAILTEST"}, {"REL_DRIVE"}, {"TELM_DEBUG"}});
}
