#pragma once

// Modems on serial lines: the commands that each kind is set up with, and how to talk to one. Ports are those
// of drivers/uart.h, open. Calls return 0, or -1 after they have logged why.

#include <string>
#include <vector>

enum modem_type { MODEM_DIALS = 0, MODEM_ROUTER = 1, MODEM_ALWAYS_ON = 2 };

struct modem_definition {
    std::string code; // what modems answer to ATI begins with it
    std::string name;
    std::string reset; // commands with their carriage return; empty: none
    std::string init;
    std::string save;
    bool dtr_negated = false; // while it is set up
    modem_type type = MODEM_DIALS;
};

void modems_init(); // the file etc/modems.ini before the built-in ones, the settings' lists, the command
                    // MODEMS

// The first whose code the text begins with; an empty text finds "Auto detect". Null: none.
const modem_definition* modem_find(const std::string& type);

int modem_send(int port, const std::string& text, int delay_ms = 0); // after each character
int modem_wait_ok(int port);

bool modem_read_line(int port, std::string& line,
                     int patience_ms = 10000); // without its end; false: none came

int modem_wake(int port); // a slow "AT", by which it learns the line's speed
int modem_detect(int port, std::string& type);
int modem_init(int port, const std::string& type);

enum class modem_signal { carrier, ready };
bool modem_has(int port, modem_signal signal);
void modem_drive_dtr(int port, bool on);
void modem_hang_up(int port);
