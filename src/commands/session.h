#pragma once

// One console session: what its commands reach beyond the registry.

#include "commands/console.h"
#include "net/browsersign.h"
#include "net/telnet.h"
#include "os/clock.h"

#include <chrono>
#include <string>

class console_upload;

class console_session {
  public:
    explicit console_session(tn_session& record, bool has_terminal = true);
    ~console_session();

    void run();

    static console_session* current(); // of the calling task; null outside a session

    enum : int { NOTHING_YET = -2, AT_END = -1 };
    int next(int timeout_ms);                         // what the operator typed, or one of these
    int wait_for_key();                               // AT_END also when nothing has been typed for long
    int connection() const { return session.handle; } // -1 without one

    void receive_upload(const std::string& path); // all that comes now goes into the file

  private:
    void greet();
    int receive(int timeout_ms); // telnet's own bytes too
    void take(int character);
    void drop_line_feed();
    void echo(int character);
    void erase_last();
    void end_line();
    void take_user_name();
    void take_password();
    void run_line();
    void log_event(const char* event);
    int take_block(console_upload& upload, bool& first_of_two);
    bool too_many_attempts() const;

    tn_session& session;
    const bool echoes; // of SSH, whose client has said so
    console_session* const outer;
    telnet_state telnet;
    browser_sign browser;
    os_clock::time_point last_input = os_clock::now();
    int put_back = NOTHING_YET;
    int user_names = 0;
    int passwords = 0;
    bool finished = false;
};
