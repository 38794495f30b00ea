#pragma once

// The telnet side of a console session: which options the client has agreed to, how its typing is echoed and
// how a character is wiped out again. Answers go to the calling task's output stream.

#include <array>
#include <cstdint>

enum telnet_byte : int {
    TELNET_SE = 240,
    TELNET_SB = 250,
    TELNET_WILL = 251,
    TELNET_WONT = 252,
    TELNET_DO = 253,
    TELNET_DONT = 254,
    TELNET_IAC = 255,
};

enum telnet_option : int {
    TELNET_BINARY = 0,
    TELNET_ECHO = 1,
    TELNET_NO_GO_AHEAD = 3,
    TELNET_TERMINAL_TYPE = 24,
    TELNET_LINE_MODE = 34,
};

enum class telnet_agreement { off, asked, agreed };
enum class telnet_terminal { unknown, tty, other };

struct telnet_state {
    int socket = -1;     // -1: a serial line, which speaks no telnet
    bool silent = false; // send no options
    int echo_mode = 0;   // 1 echoes what is typed, 2 an asterisk for each character, 0 nothing
    bool line_mode_seen = false;
    bool client_answers = false; // it has sent options itself, so it doubles each byte 255
    telnet_terminal terminal = telnet_terminal::unknown;
    std::array<telnet_agreement, 35> options{};
};

void t_server_send_option(telnet_state& session, int option, int command, bool agreed);
void t_server_set_echo(telnet_state& session, int mode);
void t_server_erase_char(telnet_state& session);

// After IAC: WILL, WONT, DO or DONT with its option, or SB, whose rest is read here.
void t_server_receive_option(telnet_state& session, int command, int option);
void t_server_suboption(telnet_state& session);

// The telnet service runs this for each client, with the connection as the task's input and output streams.
// It ends when the operator quits or has left; the socket is closed behind it.
using telnet_console = void (*)(int socket);
void telnet_set_console(telnet_console console);

// "/tool/telnet/NUMBER" is a connected socket, "/tool/telnet/HOST/PROFILE/PORT" a connection to another unit,
// for which the line of the profile is dialled unless that is "ETHER".
void tn_drv_init();
