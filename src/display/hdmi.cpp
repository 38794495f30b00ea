#include "display/hdmi.h"

#include "base/format.h"
#include "display/edid.h"
#include "drivers/gpiopins.h"
#include "drivers/i2cdrv.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/thread.h"
#include "unit/records.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

namespace {

constexpr int TRANSMITTER = 0x72, EDID = 0x7E;
constexpr int INTERRUPT_LINE = 39;
constexpr int LAST_REGISTER = 206;
constexpr int MOST_TRIES = 4;

constexpr uint8_t PLUG = 0x80, MONITOR_SENSE = 0x40, RECEIVER_SENSE = 0x20,
                  EDID_READY = 0x04;                           // in 0x94 and 0x96
constexpr uint8_t PROTECTION_FAILED = 0x80, KEYS_READY = 0x40; // in 0x95 and 0x97

struct setting {
    uint8_t at, mask, value;
};

// How the two differ
struct chip {
    const char* tag;
    const char *registers_help, *dump_help;
    bool has_identity; // in 0xF5 and 0xF6
    std::array<setting, 2> power_up;
    std::array<setting, 2> presets; // once the EDID is known
    uint8_t heard[2];               // of a monitor that is plugged in
};
constexpr chip chips[] = {
    {"HDMI_DRV_AD7523",
     "Set / Enquire AD7523 regs\r\n",
     "Dump register set AD7523\r\n",
     true,
     {{{0xA1, 0x40, 0}, {0xA1, 0x3C, 0}}},
     {},
     {PLUG | MONITOR_SENSE | EDID_READY, 0x80}},
    {"HDMI_DRV_AD9889",
     "Set / Enquire AD9889 regs\r\n",
     "Dump register set AD9889\r\n",
     false,
     {{{0x41, 0x40, 0}, {0xA1, 0x3C, 0}}},
     {{{0xBA, 0xE0, 0x60}, {0x47, 0xF0, 0x80}}},
     {PLUG | EDID_READY, PROTECTION_FAILED | KEYS_READY}},
};

constexpr struct {
    int rate;
    uint8_t code;
    int n; // of the clock that the monitor makes again
    uint8_t master_clock;
    const char* text;
} audio_rates[] = {{32000, 0, 4096, 2, " 32 kHz"},
                   {44100, 1, 6272, 1, " 44.1 kHz"},
                   {48000, 2, 6144, 1, " 48 kHz"},
                   {96000, 4, 12288, 0, " 96 kHz"}};

uint8_t get(uint8_t at) {
    uint8_t value = 0;
    i2c_get_wait(TRANSMITTER, 1, at, 1, &value);
    return value;
}

void put(const setting& wanted) {
    const uint8_t value = uint8_t((get(wanted.at) & ~wanted.mask) | wanted.value);
    i2c_put_wait(TRANSMITTER, 1, wanted.at, 1, &value);
}

void put(std::span<const setting> list) {
    for (const setting& each : list) {
        if (each.mask != 0) {
            put(each);
        }
    }
}

std::string hex_text(std::span<const uint8_t> bytes) {
    std::string text;
    for (const uint8_t byte : bytes) {
        text += strprintf("%02X", byte);
    }
    return text;
}

// What an AD9889 and a monitor with HDCP have to say to each other; the chip itself compares their keys.
class copy_protection {
  public:
    void forget() { *this = {}; }

    // That of the monitor, and then, if it is a repeater, those of what is behind it
    void keys_are_ready() {
        if (!(get(REQUEST) & REQUESTED)) {
            log_printf(LOG_ERROR, "HDMI_DRV_AD9889:Error: BKSV Interrupt with no Request\n");
            return;
        }
        const int count = get(0xC7) & 0x7F;
        if (count > 0) {
            read_list(count);
            return;
        }
        std::array<uint8_t, KEY> key{};
        i2c_get_wait(TRANSMITTER, 1, 0xBF, KEY, key.data());
        log_printf(LOG_DEBUG, "HDMI_DRV_AD9889: key %s, repeater %d\n", hex_text(key).c_str(),
                   get(0xC6) >> 4 & 1);
        keys_read = 0;
    }

    void check() {
        log_printf(LOG_DEBUG, "HDMI_DRV_AD9889:check hdcp\n");
        if ((get(0xC8) & 0x0F) == 15) {
            log_printf(LOG_DEBUG, "HDMI_DRV_AD9889:disabling hdcp\n");
            put({REQUEST, REQUESTED, 0});
        }
        const bool was_authenticated = std::exchange(is_authenticated, (get(0xB8) & 0x40) != 0);
        const bool is_encrypting = get(0xC6) & 0x04;
        if (was_authenticated && !is_authenticated && is_encrypting) {
            log_printf(LOG_DEBUG,
                       "HDMI_DRV_AD9889:Unexpected loss of HDCP, Stop audio/video transmission and "
                       "reauthenticate\n");
            put({REQUEST, REQUESTED, REQUESTED});
        }
    }

  private:
    static constexpr uint8_t REQUEST = 0xAF, REQUESTED = 0x80;
    static constexpr int KEY = 5, HEADER = 249; // in the memory that else has the EDID

    void read_list(int count) {
        uint8_t devices = 0;
        i2c_get_wait(EDID, 1, HEADER, 1, &devices);
        std::vector<uint8_t> keys(size_t(std::min(count, HEADER / KEY) * KEY));
        i2c_get_wait(EDID, 1, 0, int(keys.size()), keys.data());
        keys_read += int(keys.size()) / KEY;
        log_printf(LOG_DEBUG, "HDMI_DRV_AD9889: keys %s, %d of %d\n", hex_text(keys).c_str(), keys_read,
                   devices & 0x7F);
    }

    int keys_read = 0; // of the list, which comes in pieces
    bool is_authenticated = false;
};

class transmitter_driver {
  public:
    bool start() {
        const auto found = std::ranges::find_if(chips, [this](const chip& each) { return is_there(each); });
        if (found == std::end(chips)) {
            return false;
        }
        used = found;
        set_audio_rate(48000);
        gpio_watch(INTERRUPT_LINE, [this](int level) {
            if (level == 0) {
                std::lock_guard guard(lock);
                called = true;
                changed.notify_one();
            }
        });
        put({0x94, PLUG | EDID_READY, PLUG | EDID_READY});
        called = true;
        return zqthread_create("HDMI Event handler", [this] { run(); });
    }

    const chip& model() const { return *used; }
    int state() const { return plugged ? 1 : 0; }

    int set_audio_rate(int rate) {
        const auto found = std::ranges::find(audio_rates, rate, [](const auto& row) { return row.rate; });
        if (!used || found == std::end(audio_rates)) {
            log("Unsupported audio rate " + std::to_string(rate));
            return -1;
        }
        log(found->text);
        put({0x15, 0xF0, uint8_t(found->code << 4)});
        const uint8_t n[] = {uint8_t(found->n >> 16), uint8_t(found->n >> 8), uint8_t(found->n)};
        i2c_put_wait(TRANSMITTER, 1, 0x01, sizeof n, n);
        put({0x0A, 0x03, found->master_clock});
        unmute();
        return 0;
    }

    void command(tn_session& session) {
        unsigned number = 0, value = 0;
        const int count = std::sscanf(tn_cmd_arguments(session), "%X %X", &number, &value);
        if (count < 1 || number > 0xFF) {
            console_printf("DEC_CTRL: Insufficient arguments\r\n");
        } else if (count == 1) {
            console_printf("Cur val for reg 0x%X is 0x%X\r\n", number, get(uint8_t(number)));
        } else {
            console_printf("Setting reg 0x%X to 0x%X\r\n", number, value);
            put({uint8_t(number), 0xFF, uint8_t(value)});
        }
    }

    void dump() {
        for (int number = 0; number <= LAST_REGISTER; ++number) {
            uint8_t value = 0;
            const int error = i2c_get_wait(TRANSMITTER, 1, uint32_t(number), 1, &value);
            console_printf(error ? "0x%02X: I2C error %d\r\n" : "0x%02X: 0x%02X (%d)\r\n", number,
                           error ? error : value, value);
        }
    }

  private:
    bool is_there(const chip& each) {
        uint8_t byte = 0;
        if (i2c_get_wait(TRANSMITTER, 1, 0, 1, &byte) != 0) {
            log_printf(LOG_DEBUG, "%s: Tranceiver not detected\n", each.tag);
            return false;
        }
        const uint8_t high = get(0xF5), low = get(0xF6);
        if (each.has_identity && (high != 0x75 || low != 0x24)) {
            log_printf(LOG_DEBUG, "%s: Tranceiver not detected  0x%02X 0x%02X\n", each.tag, high, low);
            return false;
        }
        return true;
    }

    void log(const std::string& text) const {
        log_printf(LOG_DEBUG, "%s: %s\n", used ? used->tag : "HDMI_DRV", text.c_str());
    }

    static void unmute() { put(std::array<setting, 2>{{{0x40, 0x80, 0x80}, {0x4B, 0xC0, 0x80}}}); }

    void run() {
        std::unique_lock guard(lock);
        for (;;) {
            changed.wait(guard, [this] { return called; });
            called = false;
            guard.unlock();
            serve();
            guard.lock();
        }
    }

    void serve() {
        for (;;) {
            const uint8_t first = get(0x96) & get(0x94), second = get(0x97) & get(0x95);
            if (first == 0 && second == 0) {
                break;
            }
            i2c_put_wait(TRANSMITTER, 1, 0x96, 1, &first);
            i2c_put_wait(TRANSMITTER, 1, 0x97, 1, &second);
            log_printf(LOG_DEBUG,
                       "%s: Interrupt Detected  Register 0x97 = 0x%2.2x, Register 0x96 = 0x%2.2x\n",
                       used->tag, second, first);
            if (first & PLUG) {
                plug_changed();
            }
            if (first & RECEIVER_SENSE) {
                put({0x94, RECEIVER_SENSE, 0});
            }
            if (first & EDID_READY && !known) {
                read_edid();
            }
            if (first & MONITOR_SENSE && known) {
                set_video_mode();
            }
            if (second & KEYS_READY) {
                protection.keys_are_ready();
            }
        }
        if (has_protection()) {
            protection.check();
        }
    }

    bool has_protection() const { return used->heard[1] & KEYS_READY; }

    void plug_changed() {
        plugged = get(0x42) & 0x40;
        sysvar_changed("vo_hdmi_connected");
        log(plugged ? "HPD plugged" : "HPD unplugged");
        known = false;
        tries = 0;
        protection.forget();
        if (!plugged) {
            put({0xE6, 0x01, 0});
            put({used->power_up[0].at, used->power_up[0].mask, used->power_up[0].mask});
            return;
        }
        if (has_protection()) {
            log_printf(LOG_DEBUG, "%s:POWER DOWN TMDS\n", used->tag);
        }
        put(used->power_up);
        put({0x94, PLUG | MONITOR_SENSE | EDID_READY, used->heard[0]});
        put({0x95, PROTECTION_FAILED | KEYS_READY, used->heard[1]});
        put({0xC9, 0x0F, 5});
        ask_for_edid(0);
    }

    static void ask_for_edid(uint8_t segment) {
        put({0xC4, 0xFF, segment});
        put({0xC9, 0x10, 0});
        put({0xC9, 0x10, 0x10});
    }

    // Two blocks at a time; the first tells how many there are.
    void read_edid() {
        std::array<uint8_t, 2 * EDID_BLOCK> blocks;
        const uint8_t segment = get(0xC4);
        if (segment == 0) {
            record = {};
        }
        bool good = i2c_get_wait(EDID, 1, 0, int(blocks.size()), blocks.data()) == 0;
        const std::span<const uint8_t, 2 * EDID_BLOCK> all(blocks);
        good = good && parse_edid_block(all.first<EDID_BLOCK>(), record, used->tag);
        if (good && record.extensions >= 2 * segment + 1) {
            good = parse_edid_block(all.last<EDID_BLOCK>(), record, used->tag);
        }
        if (!good) {
            log(++tries < MOST_TRIES ? "EDID Read Aborted" : "Max EDID Tries reached");
            if (tries < MOST_TRIES) {
                ask_for_edid(0);
            }
            return;
        }
        if (record.extensions > 2 * segment + 1) {
            ask_for_edid(uint8_t(segment + 1));
            return;
        }
        known = true;
        put(used->presets);
        set_video_mode();
    }

    void set_video_mode() {
        const uint32_t supported = supported_formats(record);
        log_printf(LOG_DEBUG, "%s: set_video_mode, supported formats 0x%08X\n", used->tag, supported);
        const uint32_t format = choose_format(supported, cal_data_in_force().video_standard != 0);
        log_printf(LOG_DEBUG, "%s: set_video_mode, format 0x%08X\n", used->tag, format);
        put({0x18, 0x80, 0}); // a monitor takes the colours as video has them
        constexpr setting input[] = {{0x15, 0x0E, 0x02}, {0x16, 0x30, 0x30}, {0x16, 0x0C, 0x0C},
                                     {0x16, 0x02, 0},    {0xD0, 0x0C, 0},    {0xD6, 0x80, 0x80}};
        put(input);
        constexpr setting sound[] = {{0x0A, 0x70, 0}, {0x0C, 0x07, 0x04}, {0x0D, 0x1F, 16}, {0x0A, 0x03, 1}};
        put(sound);
        unmute();
        log("TxEval: Done with setup_audio_video");
    }

    const chip* used = nullptr;
    std::atomic<bool> plugged = false;
    std::mutex lock;
    std::condition_variable changed;
    bool called = false;

    // Of the thread alone
    edid_record record;
    copy_protection protection;
    bool known = false;
    int tries = 0;
};

transmitter_driver& driver = *new transmitter_driver;

} // namespace

void hdmi_start() {
    if (driver.start()) {
        tn_cmd_add(
            "HDMI", [](tn_session& session) { driver.command(session); }, driver.model().registers_help);
        tn_cmd_add(
            "HD_REGS", [](tn_session&) { driver.dump(); }, driver.model().dump_help);
    }
}

int hdmi_get_state() {
    return driver.state();
}

int hdmi_set_audio_rate(int rate) {
    return driver.set_audio_rate(rate);
}
