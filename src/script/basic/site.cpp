// Cameras, motion, relays and inputs

#include "alarms/alarmio.h"
#include "alarms/vmd.h"
#include "base/format.h"
#include "bus/buscommands.h"
#include "bus/busdevices.h"
#include "hub/sysvar.h"
#include "os/task.h"
#include "os/thread.h"
#include "recording/singlepictures.h"
#include "recording/stills.h"
#include "script/basic/interpreter.h"
#include "store/writing.h"
#include "telemetry/pipe.h"
#include "unit/eventlog.h"
#include "unit/relays.h"
#include "video/cameras.h"
#include "video/resolution.h"

#include <deque>
#include <iterator>
#include <mutex>

namespace {

using arguments = std::vector<basic_value>;

std::string text_operand(basic_interpreter& unit, basic_words& words, const char* fault) {
    words.expect(",");
    const basic_value given = unit.evaluate(words);
    return given.is_text() ? given.text() : (basic_fail(fault), "");
}

void set_element(const char* variable, int32_t number, const std::string& value) {
    if (set_sysvar((std::string(variable) + "[" + std::to_string(number - 1) + "]").c_str(), value.c_str()) !=
        0) {
        basic_fail(BASIC_OUT_OF_RANGE);
    }
}

void camera_mode(basic_interpreter& unit, basic_words& words) {
    const basic_value camera = unit.evaluate(words);
    if (camera.is_text()) {
        basic_fail("String where integer was expected for channel number");
    }
    if (camera.integer() < 1 || camera.integer() > MAX_CAMERAS) {
        basic_fail("in bas_cammode(): Requested channel number is out if range.");
    }
    set_element("cam_mode", camera.integer(), std::to_string(unit.operand(words)));
}

void camera_title(basic_interpreter& unit, basic_words& words) {
    const int32_t camera = unit.integer(words);
    set_element("c_title", camera,
                text_operand(unit, words, "in bas_ctitle(): number where string was expected for cam_title"));
}

void picture_size(basic_interpreter& unit, basic_words& words) { // all cameras have those of their profiles
    unit.integer(words);
    text_operand(unit, words, "in bas_vsize(): number where string was expected for image type");
    basic_fail(BASIC_NOT_HERE);
}

void picture_rate(basic_interpreter& unit, basic_words& words) {
    const std::string rate = std::to_string(unit.integer(words));
    for (int profile = 0; profile < 6; profile++) {
        if (set_sysvar(("trans_rate[" + std::to_string(profile) + "]").c_str(), rate.c_str()) != 0) {
            basic_fail(BASIC_OUT_OF_RANGE);
        }
    }
}

// Pictures are taken while the program goes on.
struct wanted_picture {
    int camera;
    std::string file, resolution, title;
};
std::mutex lock;
std::deque<wanted_picture>& wanted = *new std::deque<wanted_picture>;
constexpr size_t MOST_WANTED = 64;

soon_task::duration take_pictures() {
    for (;;) {
        std::unique_lock guard(lock);
        if (wanted.empty()) {
            return soon_task::DONE;
        }
        const wanted_picture next = wanted.front();
        wanted.pop_front();
        guard.unlock();
        if (record_alarm_pic(next.camera, next.file, next.resolution, next.title) != 0) {
            errlog_printf("No picture of camera %d for %s", next.camera, next.file.c_str());
        }
    }
}

void alarm_picture(basic_interpreter& unit, basic_words& words) {
    wanted_picture picture = {
        unit.integer(words), text_operand(unit, words, "in bas_alarmpic(): expected string for filename"),
        text_operand(unit, words, "in bas_alarmpic(): expected string for resolution"),
        text_operand(unit, words, "in bas_alarmpic(): expected string for alarm title")};
    static soon_task& task = *new soon_task;
    static const bool started = task.start("pic_task", take_pictures);
    std::lock_guard guard(lock);
    if (!started || wanted.size() == MOST_WANTED) {
        basic_fail("Couldn't launch collect/compress/record file task");
    }
    wanted.push_back(std::move(picture));
    task.run_soon();
}

void alarm_record(basic_interpreter& unit, basic_words& words) {
    const int32_t camera = unit.integer(words);
    const std::string type = text_operand(unit, words, "in bas_alarmpic(): expected string for resolution");
    async_record(camera, type,
                 text_operand(unit, words, "in bas_alarmpic(): expected string for alarm title"));
}

void drive(basic_interpreter& unit, basic_words& words) {
    const int32_t module = unit.integer(words), output = unit.operand(words), state = unit.operand(words);
    cbus_drive_output(module, output - 1, state);
}

// For what other units need and this one does by itself
void ignored(basic_interpreter& unit, basic_words& words) {
    while (!words.at_end()) {
        unit.evaluate(words);
        words.accept(",");
    }
}

void record_mode(basic_interpreter& unit, basic_words& words) {
    const basic_value type = unit.evaluate(words);
    if (!type.is_text()) {
        basic_fail("in bas_recmode(): number where string was expected for image type");
    }
    for (int state = 1; state <= 3; ++state) { // of the site
        set_element("global_rec_res", state, std::to_string(get_resolution_code(type.text())));
    }
}

void audio_format(basic_interpreter& unit, basic_words& words) { // 0: ADPCM, 1: PCM
    if (set_sysvar("aud_record_L16", std::to_string(unit.integer(words)).c_str()) != 0) {
        basic_fail(BASIC_OUT_OF_RANGE);
    }
}

void telemetry_keys(basic_interpreter& unit, basic_words& words) {
    const basic_value keys = unit.evaluate(words);
    if (!keys.is_text()) {
        basic_fail("in bas_tlm_cmd(): number where string was expected for command");
    }
    telem_send_commands(keys.text());
}

void connect(basic_interpreter& unit, basic_words& words) {
    const int32_t device = unit.integer(words), output = unit.operand(words), source = unit.operand(words),
                  input = unit.operand(words);
    const bool inverted = words.accept(",") && unit.integer(words) != 0;
    cbus_link_output(device, output - 1, source, input - 1, inverted);
}

void disconnect(basic_interpreter& unit, basic_words& words) {
    const int32_t device = unit.integer(words);
    cbus_unlink_output(device, unit.operand(words) - 1);
}

void log_bus(basic_interpreter& unit, basic_words& words) {
    if (words.at_end()) {
        if (!bus_log_end()) {
            basic_fail("The log lacks messages: its drive is full or gone");
        }
        return;
    }
    const std::string file = unit.text(words);
    if (!bus_log_begin(file)) {
        basic_fail(strprintf(basic_error_text(BASIC_OPEN_FAILED), file.c_str()));
    }
}

const basic_command SITE[] = {
    {"CAMMODE", camera_mode},
    {"CTITLE", camera_title},
    {"VRATE", picture_rate},
    {"VSIZE", picture_size},
    {"ALARMPIC", alarm_picture},
    {"ALARMREC", alarm_record},
    {"DRIVE", drive},
    {"VMDENABLE", ignored},
    {"VMDDISABLE", ignored},
    {"VMDRESET", ignored},
    {"VMDSET", ignored},
    {"RECMODE", record_mode},
    {"AUDIOFMT", audio_format},
    {"AUTOCAL", ignored},
    {"CBUSFILE", log_bus},
    {"CONNECT", connect},
    {"DISCONNECT", disconnect},
    {"TXRATE", ignored},
    {"TELMCMD", telemetry_keys},
    {"TELMFMT", ignored},
    {"TELMSPEED", ignored},
};

constexpr int32_t OWN_RELAYS = 1; // of alarms/alarmio.h

basic_value camera_value(const char* variable, int32_t camera) {
    std::string value;
    find_sysvar_value((std::string(variable) + "[" + std::to_string(camera - 1) + "]").c_str(), value);
    return int32_t(strtol(value.c_str(), nullptr, 10));
}

const basic_function FUNCTIONS[] = {
    {"CAMFAIL", 0, 0,
     [](basic_interpreter&, arguments&) { return basic_value(int32_t(camfail_get_mask().low)); }},
    {"CHANGED", 2, 2,
     [](basic_interpreter&, arguments& given) {
         return basic_value(cbus_read_changed(given[0].integer(), given[1].integer() - 1) > 0);
     }},
    {"INTEGRITY", 1, 1, [](basic_interpreter&, arguments&) { return basic_value(0); }},
    {"RECINDEX", 0, 0,
     [](basic_interpreter&, arguments&) { // the partition file that takes the pictures
         partition_place place;
         return basic_value(fs_get_write_position(place) ? place.file : -1);
     }},
    {"SENSE", 2, 2,
     [](basic_interpreter&, arguments& given) {
         return basic_value(cbus_read_input(given[0].integer(), given[1].integer() - 1));
     }},
    {"STATE", 2, 2,
     [](basic_interpreter&, arguments& given) {
         return basic_value(given[0].integer() == OWN_RELAYS &&
                            relay_close_mask.get().has(given[1].integer()));
     }},
    {"VMDSENSE", 1, 1,
     [](basic_interpreter&, arguments& given) {
         return camera_value("act_sensitivity", given[0].integer());
     }},
    {"PIXEL", 1, 1,
     [](basic_interpreter&, arguments& given) { return camera_value("light_level", given[0].integer()); }},
    {"VMDZONE", 1, 1,
     [](basic_interpreter&, arguments& given) {
         uint32_t zones = 0;
         for (int zone = 1; zone <= 16; zone++) {
             zones |= uint32_t(vmd_zone_alarm(camera_number(given[0].integer()), zone)) << (zone - 1);
         }
         return basic_value(int32_t(zones));
     }},
};

} // namespace

const basic_table<basic_command> SITE_COMMANDS = {SITE, std::size(SITE)};
const basic_table<basic_function> SITE_FUNCTIONS = {FUNCTIONS, std::size(FUNCTIONS)};
