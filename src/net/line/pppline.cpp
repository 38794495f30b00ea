#include "net/line/pppline.h"

#include "board/interfaces.h"
#include "drivers/uart.h"
#include "net/line/connectionprofiles.h"
#include "os/clock.h"
#include "os/log.h"

#include <vector>

namespace {

using namespace std::chrono_literals;

constexpr int LOOK_TICKS = 10; // how long a thread may overlook that it shall end
constexpr int LOOK_MS = 100;

// The host tries IPv6 on every interface.
bool is_ip4(std::span<const uint8_t> packet) {
    return !packet.empty() && packet[0] >> 4 == 4;
}

} // namespace

bool ppp_line::start(int port, const std::string& name, const ppp_settings& settings) {
    stop();
    if (!network.open(name)) {
        log_printf(LOG_ERROR, "MODEMMGR: the host allows no interface %s\n", name.c_str());
        return false;
    }
    interface = name;
    own_address = peer_address = 0;
    stopping = false;
    std::lock_guard guard(lock);
    session.emplace(settings, ppp_calls{
                                  [port](std::span<const uint8_t> bytes) {
                                      cw_uart_write(port, bytes.size(), bytes.data());
                                  },
                                  [this](std::span<const uint8_t> packet) { network.write(packet); },
                                  hostrd_pap_check,
                                  hostrd_chap_secret,
                              });
    session->start();
    return from_line.start("PPP_IN_" + name, [=, this] { carry_from_line(port); }) &&
           to_line.start("PPP_OUT_" + name, [=, this] { carry_to_line(port); });
}

void ppp_line::stop() {
    if (!session) {
        return;
    }
    {
        std::lock_guard guard(lock);
        session->end("");
    }
    stopping = true;
    from_line.join();
    to_line.join();
    std::lock_guard guard(lock);
    session.reset();
    network.close();
}

bool ppp_line::is_up() {
    std::lock_guard guard(lock);
    return session && session->is_up() && own_address != 0;
}

std::string ppp_line::ended() {
    std::lock_guard guard(lock);
    return session && session->has_ended() ? session->reason() : "";
}

std::string ppp_line::user() {
    std::lock_guard guard(lock);
    return session ? session->peer_name() : "";
}

void ppp_line::carry_from_line(int port) {
    std::vector<uint8_t> bytes(4096);
    auto next_second = os_clock::now() + 1s;
    while (!stopping) {
        const int first = cw_uart_getc_timeout(port, LOOK_TICKS);
        std::lock_guard guard(lock);
        if (first >= 0) {
            bytes[0] = uint8_t(first);
            const int more = cw_uart_read(port, &bytes[1], bytes.size() - 1);
            session->received({bytes.data(), size_t(1 + std::max(more, 0))});
        }
        if (os_clock::now() >= next_second) {
            next_second = os_clock::now() + 1s;
            session->every_second();
        }
        update_interface();
    }
}

void ppp_line::carry_to_line(int port) {
    std::vector<uint8_t> packet(PPP_PACKET);
    while (!stopping) {
        const ssize_t size = network.read(packet, LOOK_MS);
        if (size < 0) {
            os_sleep_for(std::chrono::milliseconds(LOOK_MS));
        } else if (is_ip4({packet.data(), size_t(size)})) {
            {
                std::lock_guard guard(lock);
                session->send_packet({packet.data(), size_t(size)});
            }
            cw_uart_ioctl(port, UART_DRAIN, nullptr); // the network's own queue is the better place to wait
        }
    }
}

void ppp_line::update_interface() {
    const bool same = own_address == session->own_address() && peer_address == session->peer_address();
    if (!session->is_up() || same) {
        return;
    }
    if (!if_peer_set(interface, session->own_address(), session->peer_address()) ||
        !if_mtu_set(interface, session->packet_size()) || !if_up_set(interface, true)) {
        session->end("its addresses can't be used" + if_problem());
        return;
    }
    own_address = session->own_address();
    peer_address = session->peer_address();
}
