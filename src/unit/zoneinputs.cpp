#include "unit/zoneinputs.h"

notice<> zones_changed("inputs of zones changed");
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

void zones_evaluate() {
    zones_changed.tell();
}
