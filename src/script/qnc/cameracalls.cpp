// Cameras that move, as scripts steer them. They count cameras and ports from 0; the second word says who
// asks (telemetry/manager.h).

#include "script/qnc/run.h"
#include "telemetry/manager.h"

#include <cstring>
#include <iterator>

namespace {

int counted_from_1(const host_value& index) { // 0: there is no such one
    return index.number < 0 || index.number > 63 ? 0 : index.number + 1;
}

camera_number camera(const host_value& index) {
    return camera_number(counted_from_1(index));
}

// By a part of the picture: no protocol that has a driver can do it.
host_value move_relative(camera_number moved, bool is_possible) {
    return host_number(!moved.is_valid() || !is_possible         ? TLM_BAD_PARAMETER
                       : tlm_get_camera_state(moved).row->driver ? TLM_UNSUPPORTED
                                                                 : TLM_OFF);
}

template <int NUMBER> host_value auxiliary(script_run&, const host_value* a, int) {
    return host_number(tlm_aux_control(camera(a[0]), a[1].number, a[2].number, NUMBER));
}

template <tlm_op OPERATION> host_value operate(script_run&, const host_value* a, int count) {
    return host_number(
        tlm_operate(camera(a[0]), a[1].number, OPERATION, a[2].number, count > 3 ? a[3].number : 0));
}

template <int (*CALL)(camera_number, int, int, int)>
host_value with_two(script_run&, const host_value* a, int) {
    return host_number(CALL(camera(a[0]), a[1].number, a[2].number, a[3].number));
}

// One protocol for each camera
host_value set_all(script_run& run, const host_value* a, int) {
    int result = 0;
    for (size_t index = 0; index < size_t(MAX_CAMERAS); index++) {
        int32_t protocol;
        memcpy(&protocol, run.memory.at(uint32_t(a[1].number) + uint32_t(index) * 4, 4), 4);
        if (const int status = tlm_change_protocol(camera_number::at(index), a[0].number, protocol);
            status != 0) {
            result = status;
        }
    }
    return host_number(result);
}

const host_function CAMERAS[] = {
    {"tlm_select_protocol", "iii", 'i',
     [](script_run&, const host_value* a, int) {
         return host_number(tlm_change_protocol(camera(a[0]), a[1].number, a[2].number));
     }},
    {"tlm_types_update", "ip", 'i', set_all},
    {"tlm_assign_port", "iii", 'i',
     [](script_run&, const host_value* a, int) {
         return host_number(a[2].number == 0 ? int(TLM_BAD_PARAMETER)
                                             : tlm_set_port(counted_from_1(a[0]), a[2].number));
     }},
    {"tlm_release_port", "ii", 'i',
     [](script_run&, const host_value* a, int) {
         return host_number(tlm_set_port(counted_from_1(a[0]), 0));
     }},
    {"tlm_select_monitor", "iii", 'i', operate<tlm_op::select_monitor>},
    {"tlm_motion_control", "iii", 'i',
     [](script_run&, const host_value* a, int) {
         return host_number(motion_control(camera(a[0]), a[1].number, uint32_t(a[2].number)));
     }},
    {"tlm_motion_speed", "iiii", 'i', with_two<tlm_speed_control>},
    {"tlm_aux_control", "iiii", 'i', with_two<tlm_aux_control>},
    {"tlm_wash_control", "iii", 'i', auxiliary<1>},
    {"tlm_wipe_control", "iii", 'i', auxiliary<2>},
    {"tlm_lamps_control", "iii", 'i', auxiliary<3>},
    {"tlm_autopan_control", "iiii", 'i', with_two<tlm_autopan>},
    {"tlm_patrol_control", "iiii", 'i', with_two<tlm_patrol>},
    {"tlm_preset_control", "iiii", 'i', with_two<tlm_preset>},
    {"tlm_alarm_control", "iii", 'i', operate<tlm_op::alarm_state>},
    {"tlm_define_zone", "iiii", 'i', operate<tlm_op::define_zone>},
    {"tlm_pan_tilt_relative", "iiii", 'i',
     [](script_run&, const host_value* a, int) {
         const auto fits = [](const host_value& percent) {
             return percent.number >= 0 && percent.number <= 100;
         };
         return move_relative(camera(a[0]), fits(a[2]) && fits(a[3]));
     }},
    {"tlm_zoom_relative", "iii", 'i',
     [](script_run&, const host_value* a, int) {
         const int percent = a[2].number;
         return move_relative(camera(a[0]), percent != 0 && percent > -100 && percent < 100);
     }},
    {"tlm_forward_raw_protocol_command", "iipi", 'i',
     [](script_run& run, const host_value* a, int) {
         int32_t words[2];
         memcpy(words, run.memory.at(uint32_t(a[2].number), sizeof words), sizeof words);
         return host_number(
             tlm_operate(camera(a[0]), a[1].number, tlm_op::send_raw_command, words[0], words[1]));
     }},
};

} // namespace

const host_functions CAMERA_FUNCTIONS = {CAMERAS, std::size(CAMERAS)};
