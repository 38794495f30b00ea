#pragma once

// The serial line to the alarm I/O board, on the port whose usage is "Enhanced Communicator". Both sides
// speak the unit's line protocol. Messages go out one at a time, each until it is answered; those that the
// board sends come between.

#include "commands/mci.h"
#include "os/clock.h"
#include "os/notice.h"

#include <functional>
#include <optional>
#include <string>

// Called on the link's thread.
struct io_board_user {
    void (*connected)();                                // the board can be heard, for the first time or again
    std::string (*command)(const mci_message& message); // from the board. Returns the answer: "OK"
    std::string (*reply)(const mci_message& message);   // values that it tells. Returns why they are refused
};
void io_board_link_start(const io_board_user& user);

bool io_board_fitted(); // a port serves it
bool io_board_connected();
extern notice<bool>
    io_board_answers; // told when a board that should be there doesn't, and when it does again

// Never waits. The board's reply is given to done: "P\OK", or an empty one when none came. While the board
// can't be heard, it is only asked whether it is there.
using io_board_done = std::function<void(const std::string& reply)>;
void io_board_send(const std::string& message, io_board_done done = {});

// For operators: any message, and its reply if one comes in time. Nothing while the board can't be heard.
std::optional<std::string> io_board_ask(const std::string& message, os_clock::duration longest);
