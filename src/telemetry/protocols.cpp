#include "telemetry/protocols.h"

#include "os/log.h"
#include "telemetry/drivers.h"
#include "telemetry/sender.h"

namespace {

constexpr tlm_link none = tlm_link::none, coax = tlm_link::coax, rs485 = tlm_link::rs485,
                   rs232 = tlm_link::rs232, ip = tlm_link::ip;
constexpr tlm_numbering from_1 = tlm_numbering::from_1, from_0 = tlm_numbering::from_0,
                        inputs = tlm_numbering::inputs, only_one = tlm_numbering::only_one;

// Name, link, tag and driver; numbering, menu, default speed; the line: baud, data bits, stop bits, parity.
// Their places are stored in settings: those without a driver keep them.
constexpr tlm_protocol_t table[TLM_PROTOCOLS] = {
    {"None", none, "", nullptr, from_1, false, 0, 1200, 0, 0, 0},
    {"Baxall-C", coax, "TLM_CAT", nullptr, from_1, true, 11, 1200, 0, 0, 0},
    {"BBV-C", coax, "TLM_CAT", nullptr, from_1, true, 11, 1200, 0, 0, 0},
    {"Quenby-C", coax, "TLM_CAT", nullptr, from_1, true, 11, 1200, 0, 0, 0},
    {"QJ-Coax", coax, "TLM_CAT", nullptr, from_1, true, 11, 1200, 0, 0, 0},
    {"Pelco-C", coax, "TLM_CAT", nullptr, from_1, true, 11, 1200, 0, 0, 0},
    {"QJ-RS232", rs232, "TLM_QJ", nullptr, from_1, false, 7, 9600, 8, 1, 0},
    {"BBV-RS485", rs485, "TLM_BBV", bbv_driver, from_0, true, 7, 9600, 8, 1, 0},
    {"Quenby", rs485, "TLM_QNB", nullptr, from_1, true, 7, 9600, 8, 1, 0},
    {"QJ-RS485", rs485, "TLM_QNB", nullptr, from_1, true, 7, 9600, 8, 1, 0},
    {"Ernitec", rs485, "TLM_ERN", ernitec_driver, from_0, true, 7, 2400, 8, 1, 0},
    {"JVC", rs485, "TLM_JVC", jvc_driver, from_1, true, 7, 9600, 8, 1, 2},
    {"Kalatel", rs485, "TLM_KAL", kalatel_driver, from_0, true, 7, 4800, 8, 1, 0},
    {"MarkMercer", rs485, "TLM_MAR", markmercer_driver, from_1, false, 7, 9600, 8, 1, 0},
    {"Panasonic-WV-CS600", rs485, "TLM_PAN", panasonic_driver, from_1, true, 8, 19200, 8, 1, 0},
    {"Panasonic-WV-CS850", rs485, "TLM_PAN", panasonic_driver, from_1, true, 8, 19200, 8, 1, 0},
    {"Pelco-P", rs485, "TLM_PEL", pelco_driver, from_0, true, 7, 4800, 8, 1, 0},
    {"Pelco-D", rs485, "TLM_PEL", pelco_driver, from_1, true, 7, 4800, 8, 1, 0},
    {"Philips", rs485, "TLM_PHI", philips_driver, from_0, true, 8, 9600, 8, 1, 0},
    {"Samsung", rs485, "TLM_SAM", samsung_driver, from_1, true, 7, 9600, 8, 1, 0},
    {"Sanyo", rs485, "TLM_SAN", sanyo_driver, from_1, true, 7, 9600, 8, 1, 0},
    {"Sensormatic", rs485, "TLM_SEN", sensormatic_driver, from_1, true, 10, 4800, 8, 1, 0},
    {"Ultrak", rs485, "TLM_ULT", ultrak_driver, from_0, true, 7, 9600, 8, 1, 2},
    {"Vantage", rs485, "TLM_VAN", vantage_driver, from_1, false, 7, 9600, 8, 1, 0},
    {"VCL", rs485, "TLM_VCL", nullptr, from_1, true, 7, 9600, 8, 1, 0},
    {"Vicon", rs485, "TLM_VIC", vicon_driver, from_1, true, 7, 4800, 8, 1, 0},
    {"Vista PD 485", rs485, "TLM_VIS", vista_driver, from_1, true, 7, 9600, 8, 1, 0},
    {"Philips-232", rs232, "TLM_PHI", philips_driver, from_0, true, 8, 9600, 8, 1, 0},
    {"AD-Matrix", rs232, "TLM_AD_M", admatrix_driver, inputs, true, 7, 1200, 8, 1, 0},
    {"AD168-Matrix", rs232, "TLM_AD_M", admatrix_driver, inputs, true, 7, 1200, 8, 1, 0},
    {"BBV-Matrix", rs232, "TLM_BBVM", nullptr, inputs, true, 7, 9600, 8, 1, 0},
    {"VCL-Matrix", rs232, "TLM_VCLM", nullptr, inputs, true, 7, 9600, 8, 1, 0},
    {"Sony-232", rs232, "TLM_SONY", visca_driver, only_one, false, 8, 9600, 8, 1, 0},
    {"QJ-IP", ip, "TLM_QJ", nullptr, from_1, false, 7, 9600, 0, 0, 0},
    {"AXIS-IP", ip, "TLM_AXIS", axis_driver, from_1, false, 7, 1200, 0, 0, 0},
    {"JVC-IP", ip, "TLM_JVC", nullptr, from_1, false, 7, 1200, 0, 0, 0},
    {"SONY-IP", ip, "TLM_SONY", sonyip_driver, from_1, false, 7, 1200, 0, 0, 0},
    {"Canon-IP", ip, "TLM_Canon", canon_driver, from_1, false, 7, 1200, 0, 0, 0},
    {"QJ_DOME", none, "TLM_DOME", nullptr, from_1, true, 15, 9600, 0, 0, 0},
};

} // namespace

const std::span<const tlm_protocol_t> tlm_protocols = table;

bool tlm_is_available(int protocol) {
    return protocol == 0 || (protocol > 0 && protocol < TLM_PROTOCOLS && table[protocol].driver);
}

tlm_positions tlm_positions_of(int protocol) {
    switch (protocol) {
    case TLM_SENSORMATIC:
        return {1, 7};
    case TLM_SONY_LENS: // functions of its own
        return {100, 111};
    case TLM_SONY_IP:
        return {1, 16};
    case TLM_CANON:
        return {1, 0};
    }
    return {};
}

int tlm_assign_port(int port, int protocol) {
    if (port < 1 || port > 64 || protocol < 1 || protocol >= TLM_PROTOCOLS) {
        return TLM_BAD_PARAMETER;
    }
    tlm_serve_protocol(port, protocol, true);
    log_printf(LOG_DEBUG, "TLM_MGR: Assigning port %d to protocol %s, result %s\n", port,
               table[protocol].name, tlm_status_text(TLM_SUCCESS));
    return TLM_SUCCESS;
}

int tlm_release_port(int port) {
    for (int protocol = 1; protocol < TLM_PROTOCOLS; ++protocol) {
        if (tlm_ports_of(protocol).has(port)) {
            tlm_serve_protocol(port, protocol, false);
            log_printf(LOG_DEBUG, "TLM_MGR: TRP Released port %d from telemetry protocol %s\n", port,
                       table[protocol].name);
        }
    }
    return TLM_SUCCESS;
}
