#pragma once

// One end of a point-to-point link (RFC 1661, 1332, 1334, 1994): agrees with the peer on the link, lets one
// side log in, and then carries IPv4 packets. It has no thread and no clock: its owner brings bytes and
// seconds.

#include "net/line/pppagreement.h"
#include "net/line/pppframe.h"

#include <array>
#include <optional>
#include <string>

struct ppp_settings {
    bool answers = false;      // the peer has to log in
    bool patient = false;      // nobody rang: the peer may come whenever it likes
    std::string name;          // with which we log in, or ask the peer to
    std::string password;      // of ours
    uint32_t own_address = 0;  // 0: the peer tells
    uint32_t peer_address = 0; // likewise
    int idle_limit = 0;        // the link ends after so many seconds without a packet; 0: never
    int lost_echoes = 0;       // the peer is gone when it has left so many unanswered; 0: it isn't asked
};

struct ppp_calls {
    std::function<void(std::span<const uint8_t>)> send;   // to the line
    std::function<void(std::span<const uint8_t>)> packet; // from the peer
    std::function<bool(const std::string& user, const std::string& password)> may_log_in;
    std::function<std::optional<std::string>(const std::string& user)> secret_of;
};

class ppp_session {
    enum class phase { agreeing, logging_in, addressing, up, ended };

  public:
    ppp_session(const ppp_settings& settings, ppp_calls calls);
    ppp_session(const ppp_session&) = delete;
    ppp_session& operator=(const ppp_session&) = delete;

    void start();
    void received(std::span<const uint8_t> bytes);
    void every_second();
    void send_packet(std::span<const uint8_t> packet); // dropped unless the link is up
    void end(const std::string& reason);               // and tells the peer

    bool is_up() const { return reached == phase::up; }
    bool has_ended() const { return reached == phase::ended; }
    const std::string& reason() const { return why; }
    const std::string& peer_name() const { return user; } // with which it has logged in
    uint32_t own_address() const { return ipcp.own_address; }
    uint32_t peer_address() const { return ipcp.peer_address; }
    int packet_size() const { return lcp.peer_size; }

  private:
    using bytes = std::span<const uint8_t>;

    ppp_agreement::sender sender_of(uint16_t protocol);
    void send(uint16_t protocol, uint8_t code, uint8_t number, bytes data);
    void take(uint16_t protocol, bytes packet);
    void take_lcp(uint8_t code, uint8_t number, bytes data);
    void take_pap(uint8_t code, uint8_t number, bytes data);
    void take_chap(uint8_t code, uint8_t number, bytes data);
    void take_challenge(uint8_t number, bytes data);
    void take_response(uint8_t number, bytes data);
    void refuse_protocol(uint16_t protocol, bytes packet);
    void peer_logged_in(bool good, const std::string& name);
    void begin_login();
    void repeat_login();
    void advance();
    void watch_peer();

    const ppp_settings settings;
    const ppp_calls calls;
    ppp_frame_reader reader;
    lcp_agreement lcp;
    ipcp_agreement ipcp;
    phase reached = phase::agreeing;
    std::string why;
    std::string user;

    bool peer_known = false; // it has logged in, or needn't
    bool we_are_known = false;
    std::array<uint8_t, 16> challenge = {};
    uint8_t login_number = 0;
    uint8_t number = 0; // of what we sent last besides
    int login_seconds = 0;
    int idle_seconds = 0;
    int echo_seconds = 0;
    int unanswered = 0;
};
