// Settings of the site and of the factory. An edit is in force and in flash within a second.

#include "base/mask64.h"
#include "base/number.h"
#include "base/text.h"
#include "commands/mci.h"
#include "commands/mcigroups.h"
#include "drives/drives.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "unit/records.h"

#include <algorithm>

namespace {

using handler = std::function<int(const mci_message&)>;

template <size_t N> void store(char (boot_data::*field)[N], const std::string& text) {
    boot_data_edit([&](boot_data& boot) { set_field(boot.*field, text); });
}
template <size_t N> void store(char (cal_data::*field)[N], const std::string& text) {
    cal_data_edit([&](cal_data& cal) { set_field(cal.*field, text); });
}

// Sets a text of a record. The variable that shows it tells its listeners.
template <class FIELD> handler text(FIELD field, size_t size = 21, const char* variable = nullptr) {
    return [=](const mci_message& message) {
        const auto value = mci_get_field(message, 2, size);
        if (!value) {
            return mci_missing(1);
        }
        store(field, *value);
        if (variable) {
            sysvar_changed(variable);
        }
        return mci_ok();
    };
}

// Reads a number and hands it on.
handler number(int base, int most, void (*store)(int)) {
    return [=](const mci_message& message) {
        const auto text = mci_get_field(message, 2);
        const auto value = mci_number(text.value_or(""), base);
        if (!text) {
            return mci_missing(1);
        }
        if (!value || *value < 0 || *value > most) {
            return mci_invalid(1);
        }
        store(*value);
        return mci_ok();
    };
}

// The first receiving centre follows, unless somebody chose another one.
handler centre(char (boot_data::*field)[32], const char* variable) {
    return [=, store = text(field, sizeof boot_data::arc_host)](const mci_message& message) {
        const std::string before = field_text(boot_data_pending().*field);
        const int result = store(message);
        std::string chosen;
        const bool known = find_sysvar_value(variable, chosen) == 0;
        if (result == 0 && known && (chosen.empty() || chosen == before)) {
            set_sysvar(variable, field_text(boot_data_pending().*field).c_str());
        }
        return result;
    };
}

int set_system(const mci_message& message) {
    auto name = mci_get_field(message, 2);
    if (!name) {
        return mci_missing(1);
    }
    std::ranges::replace_if(
        *name, [](char c) { return c == '_' || c == ' '; }, '-');
    boot_data_edit([&](boot_data& boot) { set_field(boot.site_id, *name); });
    sysvar_changed("site_id");
    return mci_ok();
}

// A zone whose file is there rules at once, another one after the start that finds it.
int set_time_zone(const mci_message& message) {
    const auto name = mci_get_field(message, 2, 9);
    if (!name) {
        return mci_missing(1);
    }
    if (set_sysvar("timezone_data", name->c_str()) != 0) {
        boot_data_edit([&](boot_data& boot) { set_field(boot.timezone, *name); });
    }
    return mci_ok();
}

void set_arc_port(int port) {
    if (port != boot_data_in_force().arc_port || port != boot_data_pending().arc_port) {
        boot_data_edit([=](boot_data& boot) { boot.arc_port = uint16_t(port); });
        sysvar_changed("alm_responder");
    }
}

void set_build_options(int mask) {
    cal_data_edit([=](cal_data& cal) {
        cal.build_opt0 = uint8_t(mask);
        cal.build_opt1 = uint8_t(mask >> 8);
    });
}

void set_cameras(int count) {
    cal_data_edit([=](cal_data& cal) { cal.cameras = uint8_t(count); });
}

void set_test_stage(int stage) {
    cal_data_edit([=](cal_data& cal) { cal.test_stage = uint8_t(stage); });
}

void set_ethernet_mask(int enabled) {
    boot_data_edit(
        [=](boot_data& boot) { boot.ether_mask = (boot.ether_mask & ~0xFFu) | unsigned(enabled); });
}

int set_account(const mci_message& message) {
    const auto code = mci_get_field(message, 2, 4);
    const auto site = mci_get_field(message, 3);
    if (!code) {
        return mci_missing(1);
    }
    if (code->size() != 3) {
        return mci_invalid(1, 1);
    }
    if (!site) {
        return mci_missing(2);
    }
    const auto number = leading_number<unsigned>(*site);
    if (!number || *number >= 1000) {
        return mci_invalid(2, number ? 3 : 2);
    }
    boot_data_edit([&](boot_data& boot) { set_field(boot.account, *code + int_format(int(*number), 3)); });
    return mci_ok();
}

int set_password(const mci_message& message) {
    const auto old = mci_get_field(message, 2);
    const auto wanted = mci_get_field(message, 3);
    const auto repeated = mci_get_field(message, 4);
    if (!old) {
        return mci_missing(1);
    }
    if (*old != field_text(boot_data_pending().password)) {
        return mci_refuse(2, "INCORRECT PASSWORD");
    }
    if (!wanted || !repeated) {
        return mci_missing(wanted ? 3 : 2, 3);
    }
    if (*wanted != *repeated) {
        return mci_refuse(4, "NEW PASSWORD MISTYPED\\2");
    }
    if (wanted->size() >= sizeof boot_data::password) { // cut, nobody could type it again
        return mci_invalid(2, 4);
    }
    boot_data_edit([&](boot_data& boot) { set_field(boot.password, *wanted); });
    return mci_ok();
}

int set_drive(const mci_message& message) {
    const mci_drive_role* role = mci_find_drive_role(message.fields[1]);
    const auto name = mci_get_field(message, 2, sizeof boot_data::app_drive);
    if (!role) {
        return mci_refuse(2, "INVALID ARGUMENT\\1\\NOT RECOGNISED DRIVE");
    }
    if (!name) {
        return mci_missing(2);
    }
    if (lower_case((*name)[0]) < 'a' || lower_case((*name)[0]) > 'z') {
        return mci_invalid(2, 2, "NOT A LETTER");
    }
    if (role->name == &boot_data::app_drive && check_drive_mounted(*name) != 0) {
        return mci_invalid(2); // the next start would find neither settings nor accounts
    }
    boot_data_edit([&](boot_data& boot) { set_field(boot.*role->name, *name); });
    return mci_ok();
}

int set_termination(const mci_message& message) {
    const auto text = mci_get_field(message, 2, config.cameras > 32 ? 17 : 9);
    if (!text) {
        return mci_missing(1);
    }
    if (text->empty() || !str_is_hex(*text)) {
        return mci_invalid(1);
    }
    const mask64 cameras = mask64_from_hex(*text);
    set_sysvar("term_on[0]", std::to_string(cameras.low).c_str());
    set_sysvar("term_on[1]", std::to_string(cameras.high).c_str());
    return mci_ok();
}

// Behind SET

bool is_on(const std::string& text) {
    return equal_without_case(text, "ON");
}

// The value behind "SET\NAME\", for one of these.
handler value_of(int (*store)(const std::string& value)) {
    return [=](const mci_message& message) {
        const auto value = mci_get_field(message, 3);
        return value ? store(*value) : mci_missing(1);
    };
}

int set_board_revision(const std::string& value) {
    const char letter = value.empty() ? 0 : upper_case(value[0]);
    if (letter < 'A' || letter > 'H') {
        return mci_invalid(1, 3);
    }
    log_printf(LOG_DEBUG, "MCI: set board rev: %s\n", value.c_str());
    cal_data_edit([=](cal_data& cal) { cal.build_opt1 = uint8_t((cal.build_opt1 & ~7) | (letter - 'A')); });
    return mci_ok();
}

int set_codec(const std::string& value) {
    const auto fitted = leading_number(value);
    if (!fitted) {
        return mci_invalid(1);
    }
    log_printf(LOG_DEBUG, "MCI: set tw codec: %s\n", value.c_str());
    cal_data_edit([=](cal_data& cal) {
        cal.build_opt0 = uint8_t((cal.build_opt0 & ~0x20) | (*fitted != 0 ? 0x20 : 0));
    });
    return mci_ok();
}

int set_advanced_alarms(const std::string& value) {
    const bool on = is_on(value);
    boot_data_edit([=](boot_data& boot) {
        boot.advanced_alarms = on;
        boot.raw_alarm = on ? 0 : boot.raw_alarm;
    });
    sysvar_changed("advanced_alarms");
    return mci_ok(on ? "BS8418\\DEFAULT" : "");
}

int set_raw_alarm(const std::string& value) {
    const bool on = is_on(value);
    boot_data_edit([=](boot_data& boot) {
        boot.raw_alarm = on;
        boot.advanced_alarms = on ? 0 : boot.advanced_alarms;
    });
    sysvar_changed("advanced_alarms");
    return mci_ok(on ? "RAW_ALARM\\ON" : "RAW_ALARM\\BS4737");
}

int set_frame_store(const std::string& value) {
    constexpr const char* types[] = {"NONE", "T2FM", "C5FM", "C6FM"};
    const auto found =
        std::ranges::find_if(types, [&](const char* type) { return equal_without_case(type, value); });
    const auto type = found == std::end(types) ? 0 : found - types;
    boot_data_edit([=](boot_data& boot) { boot.fstore = uint8_t(type); });
    return mci_ok(std::string("FSTORE\\") + types[type]);
}

int set_spot_monitor(const std::string& value) {
    const auto output = leading_number(value);
    if (!output || *output < INT8_MIN || *output > INT8_MAX) {
        return mci_invalid(1);
    }
    log_printf(LOG_DEBUG, "MCI: set spot monitor output: %s\n", value.c_str());
    boot_data_edit([=](boot_data& boot) { boot.spot_monitor = uint8_t(*output); });
    return mci_ok();
}

int set_video_standard(const std::string& value) {
    constexpr const char* names[] = {"PAL", "NTSC"};
    const auto found =
        std::ranges::find_if(names, [&](const char* name) { return equal_without_case(name, value); });
    const int standard = found == std::end(names) ? leading_number(value).value_or(-1) : int(found - names);
    if (standard != 0 && standard != 1) {
        return mci_invalid(1, 3);
    }
    prceeprm_set_video_standard(unsigned(standard));
    cal_data_edit([=](cal_data& cal) { cal.video_standard = uint8_t(standard); });
    return mci_ok();
}

} // namespace

const mci_drive_role* mci_find_drive_role(std::string_view name) {
    static constexpr mci_drive_role mci_drive_roles[] = {
        {"APP", &boot_data::app_drive},    {"DAT", &boot_data::data_drive}, {"FTP", &boot_data::ftp_drive},
        {"NVR", &boot_data::nvr_drive},    {"TEM", &boot_data::temp_drive}, {"WEB", &boot_data::web_drive},
        {"PCA", &boot_data::pc_app_drive}, {"LOG", &boot_data::log_drive},  {"DBA", &boot_data::dbase_drive},
    };
    const auto role = std::ranges::find_if(mci_drive_roles, [&](const mci_drive_role& row) {
        return equal_without_case(row.begins, name.substr(0, 3));
    });
    return role == std::end(mci_drive_roles) ? nullptr : role;
}

void mci_setting_commands_init() {
    mci_add(mci_table::main, {{"SYSTEM", set_system},
                              {"APPLICATION", text(&boot_data::application, 9, "application")},
                              {"TIMEZONE", set_time_zone},
                              {"ARC_ID", text(&boot_data::arc_id, 32)},
                              {"ARC_HOST", centre(&boot_data::arc_host, "alarm_host0")},
                              {"ARC_PROFILE", centre(&boot_data::arc_profile, "alarm_profile0")},
                              {"PRODCODE", text(&boot_data::product_code, 21, "prodcode")},
                              {"SNUM", text(&cal_data::serial_no)},
                              {"PCB_SNUM", text(&cal_data::pcb_serial)},
                              {"PIN_NUM", text(&cal_data::pin_number, 11)},
                              {"OPERATOR_ID", text(&cal_data::operator_id)},
                              {"TEST_JIG", text(&cal_data::test_jig)},
                              {"USERNAME", text(&cal_data::user_name, 21, "user_name")},
                              {"ACCOUNT", set_account},
                              {"PASSWORD", set_password, true}});
    mci_add(mci_table::main, {{"ARC_PORT", number(10, UINT16_MAX, set_arc_port)},
                              {"BUILD_OPT", number(16, UINT16_MAX, set_build_options)},
                              {"SYS_CAMS", number(10, UINT8_MAX, set_cameras)},
                              {"TEST_STAGE", number(10, UINT8_MAX, set_test_stage)},
                              {"ETHER_MASK", number(10, UINT8_MAX, set_ethernet_mask)},
                              {"SET_TERM", set_termination}});
    for (const char* name : {"APPDRIVE", "DATADRIVE", "FTPDRIVE", "NVRDRIVE", "TEMPDRIVE", "WEBDRIVE",
                             "PCAPPDRIVE", "LOGDRIVE", "DBASEDRIVE"}) {
        mci_add(mci_table::main, {{name, set_drive}});
    }
    mci_add(mci_table::set, {{"BOARD_REV", value_of(set_board_revision)},
                             {"TW_CODEC", value_of(set_codec)},
                             {"BS8418", value_of(set_advanced_alarms)},
                             {"RAW_ALARM", value_of(set_raw_alarm)},
                             {"FSTORE", value_of(set_frame_store)},
                             {"SPOT_MON", value_of(set_spot_monitor)},
                             {"STANDARD", value_of(set_video_standard)}});
}
