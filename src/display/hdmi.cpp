#include "display/hdmi.h"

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

namespace {

constexpr int TRANSMITTER = 0x72, EDID = 0x7E;
constexpr int INTERRUPT_LINE = 39;
constexpr int LAST_REGISTER = 206;
constexpr int MOST_TRIES = 4;

constexpr uint8_t PLUG = 0x80, MONITOR_SENSE = 0x40, RECEIVER_SENSE = 0x20,
                  EDID_READY = 0x04; // in 0x94 and 0x96

struct setting {
    uint8_t at, mask, value;
};

// How the two differ
struct chip {
    const char* tag;
    const char* name;
    bool has_identity; // in 0xF5 and 0xF6
    std::array<setting, 2> power_up;
    std::array<setting, 2> presets; // once the EDID is known
};
constexpr chip chips[] = {
    {"HDMI_DRV_AD7523", "AD7523", true, {{{0xA1, 0x40, 0}, {0xA1, 0x3C, 0}}}, {}},
    {"HDMI_DRV_AD9889",
     "AD9889",
     false,
     {{{0x41, 0x40, 0}, {0xA1, 0x3C, 0}}},
     {{{0xBA, 0xE0, 0x60}, {0x47, 0xF0, 0x80}}}},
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

    static uint8_t get(uint8_t at) {
        uint8_t value = 0;
        i2c_get_wait(TRANSMITTER, 1, at, 1, &value);
        return value;
    }

    static void put(const setting& wanted) {
        const uint8_t value = uint8_t((get(wanted.at) & ~wanted.mask) | wanted.value);
        i2c_put_wait(TRANSMITTER, 1, wanted.at, 1, &value);
    }

    static void put(std::span<const setting> list) {
        for (const setting& each : list) {
            if (each.mask != 0) {
                put(each);
            }
        }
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
                return;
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
        }
    }

    void plug_changed() {
        plugged = get(0x42) & 0x40;
        sysvar_changed("vo_hdmi_connected");
        log(plugged ? "HPD plugged" : "HPD unplugged");
        known = false;
        tries = 0;
        if (!plugged) {
            put({0xE6, 0x01, 0});
            put({used->power_up[0].at, used->power_up[0].mask, used->power_up[0].mask});
            return;
        }
        put(used->power_up);
        put({0x94, PLUG | MONITOR_SENSE | EDID_READY, PLUG | MONITOR_SENSE | EDID_READY});
        put({0x95, 0x80, 0x80});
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
    bool known = false;
    int tries = 0;
};

transmitter_driver& driver = *new transmitter_driver;

} // namespace

void hdmi_start() {
    if (driver.start()) {
        tn_cmd_add(
            "HDMI", [](tn_session& session) { driver.command(session); }, "Set / Enquire AD7523 regs\r\n");
        tn_cmd_add(
            "HD_REGS", [](tn_session&) { driver.dump(); }, "Dump register set AD7523\r\n");
    }
}

int hdmi_get_state() {
    return driver.state();
}

int hdmi_set_audio_rate(int rate) {
    return driver.set_audio_rate(rate);
}
