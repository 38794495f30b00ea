#include "sysvars/recordvars.h"

#include "platform/records.h"
#include "platform/sysvar.h"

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

template <auto FIELD> void edit_text(const char* name) {
    static sv_text<sizeof(boot_data().*FIELD)> text(field_text(boot_data_in_force().*FIELD));
    create_sysvar(name, text, SV_NO_STORE, SV_SYSTEM,
                  [](int) { boot_data_edit([](boot_data& boot) { set_field(boot.*FIELD, text.get()); }); });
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
    create_sysvar_getter(
        "advanced_alarms", [] { return uint32_t(boot_data_pending().advanced_alarms); },
        [](uint32_t on) { boot_data_edit([on](boot_data& boot) { boot.advanced_alarms = on != 0; }); },
        SV_NO_STORE, SV_ALARMS);
}
