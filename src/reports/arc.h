#pragma once

// Reports to alarm receiving centres: a short text for each event, over a connection that the unit opens.
// What is reported here waits until one of two centres has taken it, and nobody waits for that. Of each zone,
// camera and detector the oldest and the latest event are kept. The settings say which are reported at all.

#include "base/mask64.h"
#include "os/notice.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct arc_zone_alarm {
    int zone = 0; // from 1
    std::string title;
    int camera = 0;              // its alarm camera
    mask64 cameras;              // all that show it
    uint32_t source = 0;         // the number of what set it off
    uint32_t other_source = 0;   // or of what else may have; 0: nothing
    std::vector<int> presets;    // that the alarm camera is sent to
    int seconds_until_shown = 0; // by the alarm camera, which has to move first
};
void arc_report_zone(const arc_zone_alarm& alarm);
void arc_report_motion(camera_number camera);

enum class camera_state { failed, restored, omitted }; // omitted: it failed too often to be reported further
void arc_report_camera(camera_number camera, camera_state state);

enum class detector_fault { short_circuit, open_circuit, stuck, repetitive };
void arc_report_detector(int detector, detector_fault fault);

void arc_report_startup(); // and how the last run ended

// The state of the site that every report tells: "System Unset at 07:00:00 on 01-02-2026"
void arc_set_site_status(std::string_view status);

// Told when the centres can't be reached for long, and when they can again.
extern notice<bool> arc_failing; // false: it got through

void arc_init();  // registers the settings
void arc_start(); // once the unit is up
