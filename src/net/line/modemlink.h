#pragma once

// A serial port that carries a point-to-point link: its task sets up the modem, answers calls, dials for who
// asks, and begins anew after whatever went wrong.

#include "net/line/connectionprofiles.h"
#include "net/line/pppline.h"
#include "os/task.h"
#include "os/thread.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <optional>
#include <string>

enum link_state : int {
    LINK_BEGINS = 0,
    LINK_WITHOUT_MODEM = 1,
    LINK_HAS_MODEM = 2,
    LINK_SETS_UP = 3,
    LINK_IS_SET_UP = 4,
    LINK_READY = 5, // from here on it can be used
    LINK_DIALS = 6,
    LINK_HAS_CARRIER = 7,
    LINK_OPENS = 8,
    LINK_CONNECTED = 9,
    LINK_RESETS = 17,
};

enum class dial_answer { connected, failed, timed_out };

struct modem_link_settings {
    std::string name; // of the interface, "ppp0"
    std::string device;
    int baud = 0;
    std::string modem;
    uint32_t own_address = 0;
    uint32_t peer_address = 0;
};

// Called on the link's task when a connection has come up or gone, and read when a session begins
struct modem_link_owner {
    std::function<void(const std::string& link, bool connected)> changed;
    std::function<std::string()> unit_name;
    std::function<int()> idle_limit;  // ppp_settings
    std::function<int()> lost_echoes; // likewise
};

class modem_link {
  public:
    modem_link(const modem_link_settings& settings, const modem_link_owner& owner)
        : settings(settings), owner(owner) {}

    bool start();

    std::future<dial_answer>
    dial(const std::string& profile); // not at once: the modem may be busy with itself
    void hang_up();
    void set_up_again(const std::string& command); // with this one more

    link_state current() const { return state; }
    bool is_connected() const { return connected && !leaving; }
    std::string profile(); // the one dialled, or of whoever has dialled in; empty without a connection

  private:
    struct request {
        enum { dial, hang_up, set_up } kind;
        std::string profile;
        std::promise<dial_answer> answer;
    };

    void run();
    link_state step();
    link_state look_for_modem();
    link_state set_up_modem();
    link_state wait_for_call();
    link_state wait_for_answer();
    link_state open_session();
    link_state watch_session();
    link_state reset();
    link_state serve(request& asked);
    link_state dial_out(request& asked);

    void post(request asked);
    void pause(os_clock::duration time); // or until somebody asks for something
    bool is_asked();
    void answer(dial_answer result);
    ppp_settings session_settings(const connection_profile* dialled) const;

    const modem_link_settings settings;
    const modem_link_owner owner;
    int port = -1;
    std::atomic<link_state> state = LINK_BEGINS;
    std::atomic<bool> connected = false;
    std::atomic<bool> leaving = false; // somebody has hung up
    ppp_line line;
    ppp_settings wanted; // for the session that comes next
    growing_pause retry{std::chrono::seconds(1), std::chrono::minutes(1)};

    std::mutex lock; // what follows
    std::condition_variable changed;
    std::deque<request> requests;
    std::string script_command;
    std::string dialled; // the profile; empty: somebody dials in

    std::optional<std::promise<dial_answer>> dialler; // who waits
    os_clock::time_point dial_end;
};
