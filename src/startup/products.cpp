#include "startup/products.h"

// VERSION and FACTORY_PASSWORD come from the build.

namespace {

// Every camera is recorded all the time, all that users do is logged, and people may be told by mail, text
// message and reports to receiving centres.
constexpr const char* NEW_UNIT = "user_logging_enable=511\r\n"
                                 "features=44\r\n" // mail, text messages, reports to receiving centres
                                 "vid_storage_web_override=1\r\n"
                                 "global_rec_rate[0]=25,25,25\r\n"
                                 "unset_rec_cam[0]=4294967295,4294967295\r\n"
                                 "max_prot_part_percent=10\r\n"
                                 "features=44\r\n";

product_config recorder() {
    product_config unit;
    unit.product_name = "HXR2";
    unit.application = "HXR2";
    unit.prompt = "HXR2> ";
    unit.recorder = true;
    unit.ethernet_ports = 2;
    unit.contacts = 8;
    unit.end_of_line = mask64::first(8);
    unit.relays = 6;
    unit.audio_inputs = unit.audio_outputs = mask64::first(2);
    unit.display = true;
    return unit;
}

product_config camera() {
    product_config unit;
    unit.product_name = "WMT5";
    unit.application = "WMT5";
    unit.prompt = "WMT5> ";
    unit.recorder = false;
    unit.ram_disk = false;
    unit.audio_inputs = unit.audio_outputs = mask64::first(2);
    unit.display = true;
    return unit;
}

} // namespace

product_config product_record(const std::string& product) {
    product_config unit = product == "wmt5" ? camera() : recorder();
    unit.version = VERSION;
    unit.factory_password = FACTORY_PASSWORD;
    unit.default_settings = NEW_UNIT;
    return unit;
}
