#include "alarms/detectors.h"

#include "alarms/alarmio.h"
#include "reports/arc.h"
#include "sysvars/unitvars.h"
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

} // namespace

void detectors_init() {
    create_sysvars<SV_ALARMS>({
        {"detector_enable", enabled, UINT32_MAX, zones_evaluate},
        {"detector_state", sv_get([] { return unit.alm_active.get().low; }), SV_NO_STORE},
    });
}

void detectors_update() {
    const mask64 active = read_inputs(0);
    const mask64 tampers = read_inputs(TAMPER);
    for (const int detector : tampers & ~std::exchange(tampered, tampers)) {
        arc_report_detector(detector, active.has(detector) ? detector_fault::short_circuit
                                                           : detector_fault::open_circuit);
    }
    if (active != unit.alm_active.get()) {
        unit.alm_active = active;
        sysvar_changed("alm_active");
        sysvar_changed("detector_state");
    }
}

bool detector_is_active(int detector) {
    return unit.alm_active.has(detector);
}
