#include "sysvars/recordvars.h"

#include "base/bytes.h"
#include "hub/sysvar.h"
#include "unit/records.h"

namespace {

// What the factory wrote is shown, not changed.
template <auto FIELD> void show_text(const char* name) {
    create_sysvar_text_getter(
        name, [] { return field_text(cal_data_in_force().*FIELD); }, 0, SV_SYSTEM);
}

template <auto FIELD> void show_number(const char* name) {
    create_sysvar_getter(
        name, [] { return uint32_t(cal_data_in_force().*FIELD); }, {}, SV_READ_ONLY, SV_SYSTEM);
}

template <auto FIELD> void edit_text(const char* name, uint32_t flags = 0) {
    static sv_text<sizeof(boot_data().*FIELD)> text(field_text(boot_data_in_force().*FIELD));
    create_sysvar(name, text, SV_NO_STORE | flags, SV_SYSTEM,
                  [](int) { boot_data_edit([](boot_data& boot) { set_field(boot.*FIELD, text.get()); }); });
}

void create_modem_names() {
    static const char* const names[] = {"modem1", "modem2", "modem3"};
    static sv_text<10> modem[3];
    for (int port = 0; port < 3; ++port) {
        modem[port].set(field_text(boot_data_in_force().dial[port].modem));
        create_sysvar(names[port], modem[port], SV_NO_STORE, SV_SYSTEM, [port](int) {
            boot_data_edit([port](boot_data& boot) { set_field(boot.dial[port].modem, modem[port].get()); });
        });
    }
}

void create_base_address() {
    static std::atomic<uint32_t> address = load_be<uint32_t>(boot_data_in_force().ppp_ip);
    const sv_changed keep = [](int) {
        boot_data_edit([](boot_data& boot) { store_be(boot.ppp_ip, address.load()); });
    };
    create_sysvar_ip("ppp_ip", address, SV_IP_NUMBER, SV_NO_STORE, SV_SYSTEM, keep);
    create_sysvar_ip("ppp_ip_str", address, SV_IP_TEXT, SV_NO_STORE, SV_SYSTEM, keep);
}

} // namespace

void record_vars_init() {
    show_text<&cal_data::serial_no>("serial_no");
    show_text<&cal_data::pcb_serial>("pcb_serial");
    show_text<&cal_data::operator_id>("operator_id");
    show_text<&cal_data::first_cal>("first_cal");
    show_text<&cal_data::last_cal>("last_cal");
    show_text<&cal_data::test_jig>("test_jig");
    show_text<&cal_data::user_name>("user_name");
    show_number<&cal_data::test_stage>("test_stage");
    show_number<&cal_data::cal_counter>("cal_counter");
    show_number<&cal_data::build_opt0>("build_opt0");
    show_number<&cal_data::build_opt1>("build_opt1");

    edit_text<&boot_data::site_id>("site_id");
    edit_text<&boot_data::application>("application");
    edit_text<&boot_data::product_code>("prodcode");
    edit_text<&boot_data::password>("password", SV_NO_ECHO);
    create_modem_names();
    create_base_address();
    create_sysvar_action(
        "EEPROM_SAVE", [](std::string_view) { mci_wake_save_task(); }, SV_NO_STORE, SV_SYSTEM);
    create_sysvar_getter(
        "advanced_alarms", [] { return uint32_t(boot_data_pending().advanced_alarms); },
        [](uint32_t on) { boot_data_edit([on](boot_data& boot) { boot.advanced_alarms = on != 0; }); },
        SV_NO_STORE, SV_ALARMS);
}
