#pragma once

// Commands of other programs: lines "COMMAND,VALUE,ADDRESS,PORT" in "/tool/spipe/tlm", whose two last numbers
// tell which client sends them. A command is the code of a letter:
//
//     *   choose a camera                        m  start and stop (the mask of motion_control())
//     p t z f  speed of pan, tilt, zoom, focus   g s c  go to, store, clear a preset
//     a b output on, off                         r y  patrol, autopan; 0: stop
//     d e start and end of a zone                o  monitor
//
// And keys, as keyboards have them: "*2NN~" chooses a camera, "*9NN~" goes to its preset.

#include <string_view>

void telemetry_pipe_start();

void telem_send_commands(std::string_view keys);
