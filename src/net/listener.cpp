#include "net/listener.h"

#include "base/errors.h"
#include "base/text.h"
#include "board/hostfile.h"
#include "board/options.h"
#include "hub/login.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <tuple>
#include <utility>

namespace {

using steady = std::chrono::steady_clock;

constexpr int MOST_IDLE_TASKS = 64;
constexpr int PRIORITY = 10;
constexpr std::chrono::seconds REQUEST_TIME{10};

// What the poller reports: a port with a new connection, or a silent connection whose client has spoken.
struct watched {
    daemon_connection connection; // for a port only its row and socket are set
    bool is_port = false;
    std::list<watched>::iterator place{};
};

class server_task {
  public:
    joined_thread thread;
    waiting_note waits;

    void serve(int connected, uint32_t from) {
        std::lock_guard guard(lock);
        socket = connected;
        peer = from;
        realm.clear();
        user.clear();
        waits.is_cut_off = false;
    }

    void note_login(const std::string& in, const std::string& name) {
        std::lock_guard guard(lock);
        realm = in;
        user = name;
    }
    bool serves(const std::string& in, const std::string& name) {
        std::lock_guard guard(lock);
        return user == name && equal_without_case(realm, in);
    }

    struct client {
        std::pair<uint32_t, std::string> who; // address and account, empty before the log-in
        steady::time_point since;
    };
    std::optional<client> awaited() {
        std::lock_guard guard(lock);
        std::lock_guard waiting(waits.lock);
        return socket >= 0 && waits.socket >= 0 ? std::optional(client{{peer, user}, waits.since})
                                                : std::nullopt;
    }

    // A shut-down socket ends the wait; the task closes it. It may wait at another one, such as for a file.
    void cut_off() {
        std::lock_guard guard(lock);
        if (socket < 0) {
            return;
        }
        std::lock_guard waiting(waits.lock);
        waits.is_cut_off = true;
        for (const int used : {waits.socket, std::exchange(socket, -1)}) {
            socket_shutdown(used);
        }
    }

  private:
    std::mutex lock;
    int socket = -1; // of the connection that it serves
    uint32_t peer = 0;
    std::string realm, user; // who has logged in
};
thread_local server_task* own_task = nullptr;

struct state {
    socket_poller poller;
    std::atomic<int> idle_tasks = 0;
    std::atomic<uint32_t> busy_tasks = 0;
    std::atomic<uint32_t> most_tasks = 256;
    std::atomic<bool> refusing = false;

    std::mutex lock;
    std::condition_variable work; // for the task "DAEMON"
    bool keeper_idle = false;
    std::list<daemon_row> rows;
    std::deque<watched> ports;
    std::vector<watched*> closed_ports;
    std::list<watched> silent; // the oldest first
    std::vector<server_task*> tasks;
    std::vector<std::unique_ptr<server_task>> ended;
};

// Never destroyed: its tasks run until the process ends.
state& all() {
    static state& instance = *new state;
    return instance;
}

// Without this the task "DAEMON" looks once a second.
void wake_idle_keeper(state& s) {
    if (s.keeper_idle) {
        s.keeper_idle = false;
        s.work.notify_one();
    }
}

void server(server_task& self);

void add_task() {
    server_task* const task = new server_task; // it hands itself to the task "DAEMON" at its end
    if (!task->thread.start(
            "srv", [task] { server(*task); }, PRIORITY)) {
        log_printf(LOG_DEBUG, "DAEMON: Unable to create server task\n");
        delete task;
    }
}

bool cut_longest_waiting(state& s) {
    std::lock_guard guard(s.lock);
    std::vector<std::pair<server_task*, server_task::client>> waiting;
    std::map<std::pair<uint32_t, std::string>, size_t> places;
    for (server_task* task : s.tasks) {
        if (const auto client = task->awaited()) {
            waiting.emplace_back(task, *client);
            ++places[client->who];
        }
    }
    // Strangers before those who have logged in, but for somebody who has most of the places
    const auto longest = std::ranges::max_element(waiting, {}, [&](const auto& entry) {
        const server_task::client& client = entry.second;
        const size_t own = places[client.who];
        const bool stays = !client.who.second.empty() && own * 2 <= waiting.size();
        return std::tuple(!stays, own, -client.since.time_since_epoch());
    });
    if (longest == waiting.end()) {
        return false;
    }
    longest->first->cut_off();
    return true;
}

// But for the request that has changed the account: it gets its answer.
void cut_sessions(const std::string& realm, const std::string& user) {
    state& s = all();
    std::lock_guard guard(s.lock);
    for (server_task* task : s.tasks) {
        if (task != own_task && task->serves(realm, user)) {
            task->cut_off();
        }
    }
}

// The poller reports a silent connection that is shut down: whoever gets the report closes it.
void cut_oldest_silent(state& s) {
    std::lock_guard guard(s.lock);
    if (!s.silent.empty()) {
        socket_shutdown(s.silent.front().connection.socket);
        s.silent.splice(s.silent.end(), s.silent, s.silent.begin());
    }
}

void run(state& s, server_task& self, daemon_connection& connection) {
    if (s.refusing) {
        log_printf(LOG_DEBUG, "DAEMON: New connections temporarily disabled due to low resources\n");
    } else if (s.busy_tasks >= s.most_tasks && !cut_longest_waiting(s)) {
        log_printf(LOG_DEBUG, "DAEMON: Too many server threads in progress, reject cleanly\n");
    } else {
        ++s.busy_tasks;
        self.serve(connection.socket, connection.peer.address);
        connection.row->entry(connection);
        self.serve(-1, 0);
        --s.busy_tasks;
    }
    socket_close(connection.socket);
}

void wait_for_client(state& s, const daemon_connection& connection) {
    std::lock_guard guard(s.lock);
    watched& entry = s.silent.emplace_back(watched{connection});
    entry.place = std::prev(s.silent.end());
    s.poller.watch(connection.socket, SOCKET_READ, &entry);
    wake_idle_keeper(s);
}

void take_connection(state& s, server_task& self, watched& port) {
    daemon_connection connection = port.connection;
    connection.socket = socket_accept(port.connection.socket, connection.peer, 0);
    if (connection.socket < 0 && sys::error() != sys::eagain) {
        log_printf(LOG_DEBUG, "DAEMON: Returned from accept! (errno=%d/%s) Trying again\n", sys::error(),
                   sys::error_text(sys::error()));
        cut_oldest_silent(s);
        OS_THREAD_SLEEP(1);
    }
    s.poller.watch(port.connection.socket, SOCKET_READ, &port);
    if (connection.socket < 0) {
        return;
    }
    connection.accepted = steady::now();
    if (connection.row->client_first && !socket_readable(connection.socket, 0)) {
        wait_for_client(s, connection);
    } else {
        run(s, self, connection);
    }
}

void server(server_task& self) {
    state& s = all();
    socket_note_waits(&self.waits);
    own_task = &self;
    {
        std::lock_guard guard(s.lock);
        s.tasks.push_back(&self);
    }
    while (s.idle_tasks < MOST_IDLE_TASKS) {
        socket_poller::event event{};
        ++s.idle_tasks;
        const int found = s.poller.wait({&event, 1}, -1);
        if (--s.idle_tasks == 0) {
            add_task(); // somebody always waits for the next event
        }
        if (found == 0 || !event.tag) {
            continue;
        }
        watched& entry = *static_cast<watched*>(event.tag);
        if (entry.is_port) {
            take_connection(s, self, entry);
            continue;
        }
        daemon_connection connection = entry.connection;
        {
            std::lock_guard guard(s.lock);
            s.silent.erase(entry.place);
        }
        run(s, self, connection);
    }
    {
        std::lock_guard guard(s.lock);
        std::erase(s.tasks, &self);
        s.ended.emplace_back(&self);
        s.keeper_idle = false;
        s.work.notify_one();
    }
}

bool open_port(state& s, watched& port) {
    const daemon_row& row = *port.connection.row;
    const bool is_taken = options.ssh_is_taken && row.port == SSH_PORT; // though it may be free now
    port.connection.socket =
        is_taken ? sys::fail(sys::eaddrinuse) : socket_listen(uint16_t(row.port), row.backlog);
    if (port.connection.socket < 0) {
        return false;
    }
    if (row.client_first) {
        host_socket_wait_for_clients(port.connection.socket);
    }
    return s.poller.watch(port.connection.socket, SOCKET_READ, &port);
}

// Whoever looks after this machine reaches it there, also when its SSH server was away for a moment.
bool is_left_to_machine(const watched& port) {
    return port.connection.row->port + options.port_offset == SSH_PORT && sys::error() == sys::eaddrinuse;
}

// Of a port that could not be opened; says why.
bool is_tried_again(const watched& port) {
    constexpr const char* WAYS_OUT =
        ". Give the unit another address (--bind) to have it, or name the port on "
        "the page \"Network\", under \"Closed ports\".";
    const daemon_row& row = *port.connection.row;
    const bool is_left = is_left_to_machine(port);
    const bool exists = sys::error() != sys::einval;
    const char* state = is_left ? " stays off: " : exists ? " must wait: " : " must stay off: ";
    const std::string problem = socket_listen_problem(uint16_t(row.port));
    log_printf(LOG_ERROR, "DAEMON: Failed to bind server socket for port %d\n", row.port);
    host_say(row.title + state + problem + (is_left ? WAYS_OUT : "."));
    return exists && !is_left;
}

void cut_silent(state& s) {
    const auto oldest = steady::now() - REQUEST_TIME;
    for (const watched& entry : s.silent) {
        if (entry.connection.accepted > oldest) {
            break;
        }
        socket_shutdown(entry.connection.socket);
    }
}

// Clears away ended tasks, ends connections that stay silent, and opens ports that were in use.
[[noreturn]] void keeper() {
    state& s = all();
    std::unique_lock guard(s.lock);
    auto next_try = steady::now();
    while (true) {
        const bool idle = s.closed_ports.empty() && s.silent.empty() && s.ended.empty();
        if (idle) {
            s.keeper_idle = true;
            s.work.wait(guard, [&s] { return !s.keeper_idle; });
        } else {
            s.work.wait_for(guard, std::chrono::seconds(1), [&s] { return !s.ended.empty(); });
        }
        cut_silent(s);
        if (steady::now() >= next_try) {
            std::erase_if(s.closed_ports,
                          [&](watched* port) { return open_port(s, *port) || is_left_to_machine(*port); });
            next_try = steady::now() + std::chrono::seconds(2);
        }
        auto ended = std::move(s.ended);
        s.ended.clear();
        guard.unlock();
        ended.clear(); // waits for the last lines of their threads
        guard.lock();
    }
}

} // namespace

void listener_start(const daemon_row& row) {
    state& s = all();
    std::lock_guard guard(s.lock);
    if (s.rows.empty()) {
        account_changed.listen(cut_sessions);
        zqthread_create("DAEMON", keeper, PRIORITY);
        add_task();
    }
    watched& port = s.ports.emplace_back();
    port.connection.row = &s.rows.emplace_back(row);
    port.is_port = true;
    log_printf(LOG_DEBUG, "DAEMON: Creating server daemon socket on port %d\n", row.port);
    if (!open_port(s, port) && is_tried_again(port)) {
        s.closed_ports.push_back(&port);
        wake_idle_keeper(s);
    }
}

void listener_note_login(const std::string& realm, const std::string& user) {
    if (own_task) {
        own_task->note_login(realm, user);
    }
}

void listener_refuse_new(bool refuse) {
    all().refusing = refuse;
}

void listener_set_limit(uint32_t tasks) {
    all().most_tasks = std::max(tasks, 1u);
}

int request_time_left(const daemon_connection& connection) {
    const auto left = connection.accepted + REQUEST_TIME - steady::now();
    return int(std::max<int64_t>(std::chrono::ceil<std::chrono::milliseconds>(left).count(), 0));
}

only_waiting::only_waiting() {
    --all().busy_tasks;
}

only_waiting::~only_waiting() {
    ++all().busy_tasks;
}
