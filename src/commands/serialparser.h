#pragma once

// A console on the serial debug port: "+++", typed with pauses, starts a session there. Other modules feed
// command lines into "/tool/spipe/cmdinpipe".

void serial_parser_start(int port); // COM port, from 1; 0: only the pipe
