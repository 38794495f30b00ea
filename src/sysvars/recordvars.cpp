#include "sysvars/recordvars.h"

#include "base/bytes.h"
#include "hub/sysvar.h"
#include "unit/records.h"

#include <type_traits>

namespace {

// What the factory wrote is shown, not changed.
template <auto FIELD> sv_storage written_text() {
    return sv_get_text([] { return field_text(cal_data_in_force().*FIELD); });
}

template <auto FIELD> sv_storage written_number() {
    return sv_get([] { return uint32_t(cal_data_in_force().*FIELD); });
}

template <auto FIELD> sv_storage boot_text() {
    return sv_get_text([] { return field_text(boot_data_pending().*FIELD); },
                       [](std::string_view text) {
                           boot_data_edit([=](boot_data& boot) { set_field(boot.*FIELD, text); });
                       });
}

template <auto FIELD> sv_storage boot_number() {
    return sv_get([] { return uint32_t(boot_data_pending().*FIELD); },
                  [](uint32_t number) {
                      boot_data_edit([=](boot_data& boot) {
                          boot.*FIELD = std::remove_reference_t<decltype(boot.*FIELD)>(number);
                      });
                  });
}

sv_storage modem_name(int port) {
    return sv_get_text([=] { return field_text(boot_data_pending().dial[port].modem); },
                       [=](std::string_view text) {
                           boot_data_edit([=](boot_data& boot) { set_field(boot.dial[port].modem, text); });
                       });
}

uint32_t base_address() {
    return load_be<uint32_t>(boot_data_pending().ppp_ip);
}

void set_base_address(uint32_t address) {
    boot_data_edit([=](boot_data& boot) { store_be(boot.ppp_ip, address); });
}

} // namespace

void record_vars_init() {
    create_sysvars<SV_SYSTEM>({
        {"serial_no", written_text<&cal_data::serial_no>()},
        {"pcb_serial", written_text<&cal_data::pcb_serial>()},
        {"operator_id", written_text<&cal_data::operator_id>()},
        {"first_cal", written_text<&cal_data::first_cal>()},
        {"last_cal", written_text<&cal_data::last_cal>()},
        {"test_jig", written_text<&cal_data::test_jig>()},
        {"test_stage", written_number<&cal_data::test_stage>()},
        {"cal_counter", written_number<&cal_data::cal_counter>()},
        {"build_opt0", written_number<&cal_data::build_opt0>()},
        {"build_opt1", written_number<&cal_data::build_opt1>()},

        {"user_name",
         sv_get_text([] { return field_text(cal_data_pending().user_name); },
                     [](std::string_view text) {
                         cal_data_edit([=](cal_data& cal) { set_field(cal.user_name, text); });
                     }),
         SV_NO_STORE},
        {"site_id", boot_text<&boot_data::site_id>(), SV_NO_STORE},
        {"application", boot_text<&boot_data::application>(), SV_NO_STORE},
        {"prodcode", boot_text<&boot_data::product_code>(), SV_NO_STORE},
        {"password", boot_text<&boot_data::password>(), SV_NO_STORE | SV_NO_ECHO},
        {"modem1", modem_name(0), SV_NO_STORE},
        {"modem2", modem_name(1), SV_NO_STORE},
        {"modem3", modem_name(2), SV_NO_STORE},
        {"ppp_ip", sv_ip_number(base_address, set_base_address), SV_NO_STORE},
        {"ppp_ip_str", sv_ip_text(base_address, set_base_address), SV_NO_STORE},
        {"alm_responder", boot_number<&boot_data::arc_port>(), SV_NO_STORE, sv_within(0, 65535)},
        {"EEPROM_SAVE", sv_action([](std::string_view) { mci_wake_save_task(); }), SV_NO_STORE},
    });
    create_sysvar(SV_ALARMS,
                  {"advanced_alarms", boot_number<&boot_data::advanced_alarms>(), SV_NO_STORE, sv_on_off});
}
