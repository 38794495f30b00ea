#include "sshd/server.h"

#include "base/errors.h"
#include "base/ip4.h"
#include "base/text.h"
#include "commands/console.h"
#include "fs/wholefile.h"
#include "hub/config.h"
#include "hub/login.h"
#include "net/daemon.h"
#include "net/socket.h"
#include "net/tls.h"
#include "net/waitany.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "sshd/authorizedkeys.h"
#include "sshd/hostkeys.h"
#include "unit/records.h"

#include <algorithm>
#include <libssh/callbacks.h>
#include <libssh/server.h>
#include <list>
#include <memory>
#include <mutex>

namespace {

constexpr login_kind CONSOLE = login_kind::telnet; // the same accounts open both
constexpr const char* KEYS_FILE = "/webdrive/etc/authorized_keys2";

// The newest first; the last ones are for old clients.
constexpr const char* KEY_EXCHANGES =
    "curve25519-sha256,ecdh-sha2-nistp256,diffie-hellman-group14-sha256,diffie-hellman-group1-sha1";
constexpr const char* HOST_KEYS = "ssh-ed25519,rsa-sha2-512,rsa-sha2-256,ssh-rsa";
constexpr const char* CIPHERS = "aes256-gcm@openssh.com,aes256-ctr,aes128-ctr,3des-cbc";
constexpr const char* DIGESTS = "hmac-sha2-256,hmac-sha1";

constexpr std::chrono::seconds TO_LOG_IN(60);
constexpr int AFTER_REFUSAL_MS = 2000;
constexpr int MOST_ATTEMPTS = 6;
constexpr size_t MOST_LINKS = 10;
constexpr size_t BLOCK = 16384;
constexpr int LOOK_MS = 1000;

// One channel and the socket at its other end: a console's, or one of the network
struct link {
    ssh_channel channel = nullptr;
    int socket = -1;
    std::string to_client, to_socket;
    bool socket_ended = false;
    bool has_terminal = false;
    joined_thread console;
    ssh_channel_callbacks_struct callbacks = {};

    ~link() {
        ssh_remove_channel_callbacks(channel, &callbacks); // the client may still close it
        if (socket >= 0) {
            socket_shutdown(socket);
            console.join();
            socket_close(socket);
        }
    }
};

void run_console(int socket, const std::string& user, const std::string& peer, bool has_terminal) {
    FILE* const input = socket_stream(socket, "r");
    FILE* const output = socket_stream(socket, "w");
    if (input && output) {
        OS_THREAD_STDIN_SET(input);
        OS_THREAD_STDOUT_SET(output);
        tn_session session;
        session.handle = socket;
        session.service = tn_service::ssh;
        session.state = TN_LOGGED_IN;
        str_ncopy(session.user, user.c_str(), sizeof session.user - 1);
        str_ncopy(session.peer, peer.c_str(), sizeof session.peer - 1);
        process_ssh_requests(session, has_terminal);
    }
    for (FILE* const stream : {input, output}) {
        if (stream) {
            fclose(stream);
        }
    }
    socket_close(socket);
}

class connection {
  public:
    explicit connection(const daemon_connection& accepted)
        : client(accepted), peer(ip4_text(accepted.peer.address)) {}

    ~connection() {
        links.clear();
        if (events) {
            ssh_event_free(events);
        }
        ssh_disconnect(session);
        ssh_free(session);
        ssh_bind_free(bind);
    }

    void serve() {
        if (!begin()) {
            return;
        }
        const os_clock::time_point latest = os_clock::now() + TO_LOG_IN;
        while (!ends && (is_in || os_clock::now() < latest)) {
            const int state = exchanged ? ssh_event_dopoll(events, 0) : exchange_keys();
            if (state == SSH_ERROR || !ssh_is_connected(session)) {
                return;
            }
            if (!move_data()) {
                wait();
            }
        }
    }

  private:
    bool begin() {
        ssh_set_log_level(SSH_LOG_NOLOG);
        const bool reads_files = false;
        ssh_bind_options_set(bind, SSH_BIND_OPTIONS_PROCESS_CONFIG, &reads_files);
        for (const std::string& text : ssh_host_keys()) {
            ssh_key key = nullptr; // the binding frees it
            if (ssh_pki_import_privkey_base64(text.c_str(), nullptr, nullptr, nullptr, &key) == SSH_OK) {
                ssh_bind_options_set(bind, SSH_BIND_OPTIONS_IMPORT_KEY, key);
            }
        }
        const std::pair<ssh_bind_options_e, const char*> offers[] = {
            {SSH_BIND_OPTIONS_KEY_EXCHANGE, KEY_EXCHANGES}, {SSH_BIND_OPTIONS_HOSTKEY_ALGORITHMS, HOST_KEYS},
            {SSH_BIND_OPTIONS_CIPHERS_C_S, CIPHERS},        {SSH_BIND_OPTIONS_CIPHERS_S_C, CIPHERS},
            {SSH_BIND_OPTIONS_HMAC_C_S, DIGESTS},           {SSH_BIND_OPTIONS_HMAC_S_C, DIGESTS},
        };
        for (const auto& [option, offer] : offers) {
            ssh_bind_options_set(bind, option, offer);
        }
        ssh_bind_set_blocking(bind, 0);
        // The library closes what it gets, and so does the listener.
        const int own = host_socket_duplicate(client.socket);
        if (own < 0 || ssh_bind_accept_fd(bind, session, own) != SSH_OK) {
            log_printf(LOG_DEBUG, "SSHD: Log: no session for %s: %s\n", peer.c_str(), ssh_get_error(bind));
            return false;
        }
        ssh_set_blocking(session, 0);
        prepare_callbacks();
        return true;
    }

    void prepare_callbacks() {
        calls.userdata = this;
        calls.auth_none_function = [](ssh_session, const char* user, void* self) {
            return newcomer(self).log_in_open(user);
        };
        calls.auth_password_function = [](ssh_session, const char* user, const char* password, void* self) {
            return newcomer(self).log_in(user, password);
        };
        calls.auth_pubkey_function = [](ssh_session, const char* user, ssh_key_struct* key, char state,
                                        void* self) {
            return newcomer(self).log_in_by_key(user, key, state);
        };
        calls.channel_open_request_session_function = [](ssh_session, void* self) {
            link* const made = of(self).add_link(ssh_channel_new(of(self).session));
            return made ? made->channel : nullptr;
        };
        ssh_callbacks_init(&calls);
        ssh_set_server_callbacks(session, &calls);
        ssh_set_message_callback(
            session,
            [](ssh_session, ssh_message message, void* self) { return of(self).take_message(message); },
            this);
        const bool is_open = login_required(CONSOLE) == login_state::open;
        ssh_set_auth_methods(session, SSH_AUTH_METHOD_PASSWORD | SSH_AUTH_METHOD_PUBLICKEY |
                                          (is_open ? SSH_AUTH_METHOD_NONE : 0));
    }

    static connection& of(void* self) { return *static_cast<connection*>(self); }

    // What follows the exchange of keys may come with its last message.
    static connection& newcomer(void* self) {
        of(self).computing = {};
        return of(self);
    }

    int exchange_keys() {
        computing = std::unique_lock(handshakes);
        const int state = ssh_handle_key_exchange(session);
        computing = {};
        if (state == SSH_OK) {
            exchanged = true;
            events = ssh_event_new();
            ssh_event_add_session(events, session);
        }
        return state;
    }

    // Log-in

    int accept(const char* name, const char* method) {
        log_printf(LOG_DEBUG, "SSHD: Log: Accepted %s for %.200s from %.200s port %d ssh2\n", method, name,
                   peer.c_str(), client.peer.port);
        user = name;
        is_in = true;
        return SSH_AUTH_SUCCESS;
    }

    int refuse(const char* name, const char* method) {
        log_printf(LOG_DEBUG, "SSHD: Verbose: Failed %s for %.200s from %.200s port %d ssh2\n", method, name,
                   peer.c_str(), client.peer.port);
        ends |= ++attempts >= MOST_ATTEMPTS;
        socket_wait(client.socket, SOCKET_GONE, AFTER_REFUSAL_MS); // guessing takes its time
        return SSH_AUTH_DENIED;
    }

    int log_in_open(const char* name) {
        const bool is_open =
            login_required(CONSOLE) == login_state::open && login_check(CONSOLE, name, "", client.socket);
        return is_open ? accept(name, "none") : int(SSH_AUTH_DENIED);
    }

    int log_in(const char* name, const char* password) {
        const bool is_open = login_required(CONSOLE) == login_state::open;
        const bool good = login_check(CONSOLE, name, password, client.socket);
        login_record({login_kind::ssh, name, password, client.socket, good});
        has_proved = good && !is_open;
        return good ? accept(name, "password") : refuse(name, "password");
    }

    int log_in_by_key(const char* name, ssh_key_struct* key, char state) {
        std::string keys;
        const bool is_let_in =
            safe_mode() != SAFE_MODE_USER_UPGRADE && // then the web drive is somebody's stick
            login_required(CONSOLE) != login_state::unreadable && login_known(CONSOLE, name);
        const key_rights found = is_let_in && read_text_file(KEYS_FILE, keys)
                                     ? rights_of_key(keys, key, client.peer.address)
                                     : key_rights();
        if (!found.is_allowed || state == SSH_PUBLICKEY_STATE_NONE) {
            return found.is_allowed ? SSH_AUTH_SUCCESS : SSH_AUTH_DENIED; // only asked whether it would do
        }
        if (state != SSH_PUBLICKEY_STATE_VALID) {
            return refuse(name, "publickey");
        }
        rights = found;
        has_proved = true;
        login_record({login_kind::ssh, name, "", client.socket, true});
        return accept(name, "publickey");
    }

    // Channels

    link* add_link(ssh_channel channel) {
        if (!is_in || !channel || links.size() >= MOST_LINKS) {
            return nullptr;
        }
        link& made = links.emplace_back();
        made.channel = channel;
        made.callbacks.userdata = this;
        made.callbacks.channel_pty_request_function = [](ssh_session, ssh_channel asked, const char*, int,
                                                         int, int, int, void* self) {
            return of(self).give_terminal(asked);
        };
        made.callbacks.channel_shell_request_function = [](ssh_session, ssh_channel asked, void* self) {
            return of(self).start_console(asked);
        };
        ssh_callbacks_init(&made.callbacks);
        ssh_set_channel_callbacks(channel, &made.callbacks);
        return &made;
    }

    link* link_of(ssh_channel channel) {
        const auto found = std::ranges::find(links, channel, &link::channel);
        return found == links.end() ? nullptr : &*found;
    }

    int give_terminal(ssh_channel channel) {
        link* const asked = link_of(channel);
        const bool gets_one = asked && rights.may_have_terminal && !asked->has_terminal && asked->socket < 0;
        if (gets_one) {
            asked->has_terminal = true;
        }
        return gets_one ? 0 : -1;
    }

    int start_console(ssh_channel channel) {
        link* const asked = link_of(channel);
        std::array<int, 2> ends_of_pair;
        if (!asked || asked->socket >= 0 || rights.only_command || !host_socket_pair(ends_of_pair)) {
            return -1;
        }
        asked->socket = ends_of_pair[0];
        const bool started = asked->console.start(
            "SSHD", [socket = ends_of_pair[1], name = user, from = peer, has_terminal = asked->has_terminal] {
                run_console(socket, name, from, has_terminal);
            });
        if (!started) {
            socket_close(ends_of_pair[1]);
        }
        return started ? 0 : -1;
    }

    // 0: dealt with; 1: refused by the library
    int take_message(ssh_message message) {
        if (ssh_message_type(message) != SSH_REQUEST_CHANNEL_OPEN ||
            ssh_message_subtype(message) != SSH_CHANNEL_DIRECT_TCPIP || !has_proved || !rights.may_forward) {
            return 1;
        }
        const char* const host = ssh_message_channel_request_open_destination(message);
        const int port = ssh_message_channel_request_open_destination_port(message);
        uint32_t address = 0;
        if (links.size() >= MOST_LINKS || net_resolve(host, address) != resolve_status::found) {
            return 1;
        }
        const int socket = socket_connect_for_guest({address, uint16_t(port)}, 10000);
        link* const made =
            socket >= 0 ? add_link(ssh_message_channel_request_open_reply_accept(message)) : nullptr;
        if (made) {
            made->socket = socket;
        } else if (socket >= 0) {
            socket_close(socket);
        }
        return made ? 0 : 1;
    }

    // Both ways; what one side doesn't take yet is kept, and no more fetched. False when nothing could move.
    bool move_data() {
        bool moved = false;
        for (auto each = links.begin(); each != links.end();) {
            moved |= move_to_client(*each) | move_to_socket(*each);
            const bool is_over = ssh_channel_is_closed(each->channel) ||
                                 (each->socket_ended && each->to_client.empty() && finish(*each));
            each = is_over ? remove(each) : std::next(each);
        }
        return moved;
    }

    std::list<link>::iterator remove(std::list<link>::iterator gone) {
        const ssh_channel channel = gone->channel;
        const auto next = links.erase(gone);
        ssh_channel_free(channel);
        return next;
    }

    static bool finish(link& ended) {
        ssh_channel_request_send_exit_status(ended.channel, 0);
        ssh_channel_send_eof(ended.channel);
        ssh_channel_close(ended.channel);
        return true;
    }

    static bool move_to_client(link& each) {
        if (each.to_client.empty() && each.socket >= 0 && !each.socket_ended) {
            char block[BLOCK];
            const ssize_t size = socket_receive(each.socket, block, sizeof block, 0);
            if (size > 0) {
                each.to_client.assign(block, size_t(size));
            } else {
                each.socket_ended = size == 0 || sys::error() != sys::eagain;
            }
        }
        const int sent = each.to_client.empty() ? 0
                                                : ssh_channel_write(each.channel, each.to_client.data(),
                                                                    uint32_t(each.to_client.size()));
        if (sent > 0) {
            each.to_client.erase(0, size_t(sent));
        }
        return sent > 0;
    }

    static bool move_to_socket(link& each) {
        if (each.to_socket.empty() && each.socket >= 0) {
            char block[BLOCK];
            const int size = ssh_channel_read_nonblocking(each.channel, block, sizeof block, 0);
            if (size > 0) {
                each.to_socket.assign(block, size_t(size));
            } else if (ssh_channel_is_eof(each.channel)) {
                host_socket_shutdown(each.socket, false);
            }
        }
        if (each.to_socket.empty()) {
            return false;
        }
        const std::string_view waiting = each.to_socket;
        const ssize_t sent = host_socket_send(each.socket, {&waiting, 1});
        if (sent > 0) {
            each.to_socket.erase(0, size_t(sent));
        }
        return sent > 0;
    }

    void wait() {
        std::vector<socket_interest> interests = {
            {client.socket, SOCKET_READ | (ssh_get_status(session) & SSH_WRITE_PENDING ? SOCKET_WRITE : 0)}};
        for (const link& each : links) {
            if (each.socket >= 0 && !each.socket_ended) {
                interests.push_back({each.socket, (each.to_client.empty() ? SOCKET_READ : 0) |
                                                      (each.to_socket.empty() ? 0 : SOCKET_WRITE)});
            }
        }
        socket_wait_any(interests, LOOK_MS);
    }

    const daemon_connection& client;
    const std::string peer;
    const ssh_bind bind = ssh_bind_new();
    const ssh_session session = ssh_new();
    ssh_event events = nullptr;
    ssh_server_callbacks_struct calls = {};
    std::list<link> links;
    std::string user;
    key_rights rights;
    int attempts = 0;
    std::unique_lock<std::mutex> computing; // of "handshakes"
    bool exchanged = false;
    bool is_in = false;
    bool has_proved = false; // by a password or a key: telnet gives no way into the network behind the unit
    bool ends = false;
};

void serve_ssh(daemon_connection& accepted) {
    if (!console_is_open()) {
        log_printf(LOG_ERROR, "SSHD: Log: the console is switched off\n");
        return;
    }
    log_printf(LOG_DEBUG, "SSHD: Server started, version %.100s\n", ssh_version(0));
    socket_keep_alive(accepted.socket);
    connection(accepted).serve();
    log_printf(LOG_DEBUG, "SSHD: Connection closed\n");
}

} // namespace

void sshd_init() {
    daemon_serve("sshd", serve_ssh);
}
