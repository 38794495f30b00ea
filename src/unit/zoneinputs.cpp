#include "unit/zoneinputs.h"

namespace {

std::mutex evaluate_lock;
std::function<void()> evaluate_zones;

} // namespace

sv_mask system_zone_inputs;
std::atomic<uint32_t> zones_in_alarm;
sv_mask alm_active;

void system_zone_inputs_init() {
    create_sysvars<SV_SYSTEM>({{"alm_active", alm_active, SV_NO_STORE}});
    create_sysvars<SV_ZONES>({{"system_zone_input_mask", system_zone_inputs, SV_NO_STORE, zones_evaluate}});
}

void system_zone_input_set(zone_input input, bool on) {
    if (system_zone_inputs.has(input) == on) {
        return;
    }
    system_zone_inputs.put(input, on);
    sysvar_changed("system_zone_input_mask");
    zones_evaluate();
}

void system_zone_inputs_attach(std::function<void()> evaluation) {
    std::lock_guard guard(evaluate_lock);
    evaluate_zones = std::move(evaluation);
}

void zones_evaluate() {
    std::lock_guard guard(evaluate_lock);
    if (evaluate_zones) {
        evaluate_zones();
    }
}
