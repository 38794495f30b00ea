#include "telemetry/operations.h"

#include "os/log.h"

#include <algorithm>

int tlm_select_monitor(camera_number camera, int source, int monitor) {
    return tlm_operate(camera, source, tlm_op::select_monitor, monitor);
}

int tlm_define_zone(camera_number camera, int source, int zone, int stage) {
    return tlm_operate(camera, source, tlm_op::define_zone, zone, stage);
}

int tlm_set_alarm_state(camera_number camera, int source, int state) {
    return tlm_operate(camera, source, tlm_op::alarm_state, state != 0);
}

int tlm_send_raw_command(camera_number camera, int source, int first, int second) {
    return tlm_operate(camera, source, tlm_op::send_raw_command, first, second);
}

int tlm_aux_wash(camera_number camera, int source, int action) {
    return tlm_aux_control(camera, source, action, 1);
}

int tlm_aux_wipe(camera_number camera, int source, int action) {
    return tlm_aux_control(camera, source, action, 2);
}

int tlm_aux_lamp(camera_number camera, int source, int action) {
    return tlm_aux_control(camera, source, action, 3);
}

int tlm_auto_focus(camera_number camera, int source) {
    return tlm_operate(camera, source, tlm_op::auto_focus);
}

int tlm_auto_iris(camera_number camera, int source) {
    return tlm_operate(camera, source, tlm_op::auto_iris);
}

int tlm_colour_mono(camera_number camera, int source) {
    return tlm_operate(camera, source, tlm_op::colour_mono);
}

int tlm_reset_dome(camera_number camera, int source, int mode) {
    return tlm_operate(camera, source, tlm_op::reset_dome, mode);
}

int tlm_menu_activate(camera_number camera, int source) {
    return tlm_operate(camera, source, tlm_op::menu_activate);
}

int tlm_menu_exit(camera_number camera, int source) {
    return tlm_operate(camera, source, tlm_op::menu_exit);
}

int tlm_cursor_key(camera_number camera, int source, int key) {
    constexpr std::pair<int, tlm_op> keys[] = {{2, tlm_op::cursor_down},
                                               {8, tlm_op::cursor_up},
                                               {4, tlm_op::cursor_left},
                                               {6, tlm_op::cursor_right}};
    const auto known = std::ranges::find(keys, key, &std::pair<int, tlm_op>::first);
    return known == std::end(keys) ? TLM_BAD_PARAMETER : tlm_operate(camera, source, known->second);
}

int tlm_menu_item_select(camera_number camera, int source, int item) {
    return item < 0 ? TLM_BAD_PARAMETER : tlm_operate(camera, source, tlm_op::menu_item_select, item);
}

int tlm_numeric_key(camera_number camera, int source, int key) {
    return tlm_operate(camera, source, tlm_op::numeric_key, key);
}

int tlm_zoom_relative(camera_number camera, int, int percent) {
    return percent == 0 || std::abs(percent) > 99     ? TLM_BAD_PARAMETER
           : tlm_get_camera_state(camera).row->driver ? TLM_UNSUPPORTED
                                                      : TLM_OFF;
}

int tlm_pan_tilt_relative(camera_number camera, int, int pan, int tilt) {
    return std::clamp(pan, 0, 100) != pan || std::clamp(tilt, 0, 100) != tilt ? TLM_BAD_PARAMETER
           : tlm_get_camera_state(camera).row->driver                         ? TLM_UNSUPPORTED
                                                                              : TLM_OFF;
}

int tlm_set_all_protocols(int source, std::span<const int> protocols) {
    int result = TLM_SUCCESS;
    for (size_t i = 0; i < std::min(protocols.size(), size_t(MAX_CAMERAS)); ++i) {
        const int changed = tlm_change_protocol(camera_number::at(i), source, protocols[i]);
        if (changed != TLM_SUCCESS) {
            log_printf(LOG_DEBUG, "TLM_MGR : Error initialising camera %zu telemetry, Reason: %s\n", i + 1,
                       tlm_status_text(changed));
            result = changed;
        }
    }
    return result;
}
