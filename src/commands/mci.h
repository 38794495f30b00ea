#pragma once

// The unit's line protocol: control rooms, pages, operators and other modules set it up and ask it with
// messages such as "M\SYSTEM\North". Consoles take one behind ESC. The reply goes to the calling task's
// output stream: "\033P\OK", "\033P\NOK\reason", or the value after the name of what was asked for.

#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct mci_message {
    explicit mci_message(std::string_view message);
    mci_message(const mci_message&) = delete;
    mci_message& operator=(const mci_message&) = delete;

    const std::string text;
    const std::vector<std::string_view> fields; // of the text, between the backslashes
};

// Field n, from 0, cut to size - 1 characters. Nothing when the message has fewer.
std::optional<std::string> mci_get_field(const mci_message& message, size_t n, size_t size = 21);

// Sends a message: 0, or why not. -1: unknown command, -2: nothing on this unit serves it.
int process_mci_msg(std::string_view message);

struct mci_reply {
    int result;
    std::string text;
};
mci_reply mci_ask(std::string_view message); // for who wants to read the reply

// The message as a log may have it: without a password.
std::string mci_without_secrets(std::string_view message);

// Commands. Each module registers those that it serves; MAIN names the first field after "M", the others what
// follows "SET", "HELP" and "ENQUIRE". A handler answers and returns 0 or a reason, which the help screen
// follows.

enum class mci_table { main, set, help, enquire };

struct mci_command {
    const char* name;                                         // upper case
    std::function<int(const mci_message& message)> handler{}; // without one: known, but not served (yet)
    bool secret = false;                                      // its arguments belong into no log
};
void mci_add(mci_table table, std::initializer_list<mci_command> commands);

// Replies, each of which returns the handler's result. Arguments count from 1 behind the command.
int mci_ok(std::string_view detail = {});
int mci_answer(std::string_view name, std::string_view value); // to an enquiry
int mci_refuse(int result, std::string_view reason);
int mci_missing(int argument, int result = 1);
int mci_invalid(int argument, int result = 2, std::string_view why = {});

// The first argument's first word; or refuses, and returns the result.
int mci_take_word(const mci_message& message, std::string& word);

// A stop that an operator asks for: recording ends, everything is saved, "OK" is answered, and a second later
// the unit stays off or starts again.
enum class mci_stop { off, restart };
int mci_stop_unit(mci_stop then, bool says_power_may_go = true);

void mci_init(); // the commands of the unit's records, its clock and its production tests
