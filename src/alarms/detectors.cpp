#include "alarms/detectors.h"

#include "alarms/alarmio.h"
#include "bus/ioboardlink.h"
#include "reports/arc.h"
#include "reports/mail.h"
#include "sysvars/shared.h"
#include "unit/events.h"
#include "unit/zoneinputs.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int DETECTORS = 32;
constexpr int TAMPER = 1000; // added to a module's number

std::atomic<uint32_t> enabled = UINT32_MAX;
mask64 tampered;

// Contacts 1 to 8 are module 1; each of the modules 4 to 6 has 8 inputs more.
mask64 read_inputs(int kind) {
    constexpr int OWN = 1, FIRST_BOARD = 4, INPUTS = 8;
    mask64 found;
    for (int detector = 1; detector <= DETECTORS; ++detector) {
        const int bank = (detector - 1) / INPUTS;
        const int module = bank == 0 ? OWN : FIRST_BOARD + bank - 1;
        found.put(detector, cbus_read_input(kind + module, (detector - 1) % INPUTS) > 0);
    }
    return found & mask64(enabled, 0);
}

// A fault of the wiring may hide an alarm: it is told whatever the site's state is.
void tell_fault(const std::string& event, const std::string& exception) {
    database_write(event);
    if (mail_wanted(MAIL_ZONES)) {
        send_mail(
            {.subject = "System Exception",
             .text = mail_line("Site-Id", safe_get_site_id()) + mail_line("System-Exception", exception),
             .cause = event});
    }
}

void tell_tampering(int detector, bool is_short) {
    arc_report_detector(detector, is_short ? detector_fault::short_circuit : detector_fault::open_circuit);
    const std::string number = std::to_string(detector);
    tell_fault((is_short ? "Wire shorted: contact " : "Wire cut: contact ") + number,
               std::string(is_short ? "Short" : "Open") + " circuit tamper fault on detector " + number);
}

void tell_board(bool answers) {
    const std::string what = answers ? "I/O board answers again" : "I/O board doesn't answer";
    tell_fault(what, what);
}

} // namespace

void detectors_init() {
    create_sysvars<SV_ALARMS>({
        {"detector_enable", enabled, UINT32_MAX, zones_evaluate},
        {"detector_state", sv_get([] { return alm_active.get().low; }), SV_NO_STORE},
    });
    io_board_answers.listen(tell_board);
}

void detectors_update() {
    const mask64 active = read_inputs(0);
    const mask64 tampers = read_inputs(TAMPER);
    for (const int detector : tampers & ~std::exchange(tampered, tampers)) {
        tell_tampering(detector, active.has(detector));
    }
    if (active != alm_active.get()) {
        alm_active = active;
        sysvar_changed("alm_active");
        sysvar_changed("detector_state");
    }
}

bool detector_is_active(int detector) {
    return alm_active.has(detector);
}
