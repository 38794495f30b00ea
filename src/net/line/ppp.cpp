#include "net/line/ppp.h"

#include "base/bytes.h"

#include <algorithm>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

namespace {

constexpr int LOGIN_RETRY_SECONDS = 3;
constexpr int LOGIN_PATIENCE_SECONDS = 30;
constexpr int ECHO_SECONDS = 20;
constexpr size_t HEADER_SIZE = 4;

enum pap_code : uint8_t { PAP_REQUEST = 1, PAP_ACK = 2, PAP_NAK = 3 };
enum chap_code : uint8_t { CHAP_CHALLENGE = 1, CHAP_RESPONSE = 2, CHAP_SUCCESS = 3, CHAP_FAILURE = 4 };

using digest = std::array<uint8_t, 16>;

digest chap_answer(uint8_t number, const std::string& secret, std::span<const uint8_t> challenge) {
    std::string text(1, char(number));
    text += secret;
    text.append(challenge.begin(), challenge.end());
    digest result;
    EVP_Digest(text.data(), text.size(), result.data(), nullptr, EVP_md5(), nullptr);
    return result;
}

// A field that begins with its length, taken from the data
std::optional<std::span<const uint8_t>> take_field(std::span<const uint8_t>& data) {
    if (data.empty() || data[0] >= data.size()) {
        return {};
    }
    const std::span<const uint8_t> field = data.subspan(1, data[0]);
    data = data.subspan(1 + field.size());
    return field;
}

void add_field(std::vector<uint8_t>& data, std::span<const uint8_t> field) {
    field = field.first(std::min<size_t>(field.size(), 255));
    data.push_back(uint8_t(field.size()));
    data.insert(data.end(), field.begin(), field.end());
}

std::span<const uint8_t> bytes_of(const std::string& text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string text_of(std::span<const uint8_t> bytes) {
    return {bytes.begin(), bytes.end()};
}

} // namespace

ppp_session::ppp_session(const ppp_settings& wanted, ppp_calls functions)
    : settings(wanted), calls(std::move(functions)),
      lcp(sender_of(PPP_LCP), settings.answers, !settings.answers),
      ipcp(sender_of(PPP_IPCP), settings.own_address, settings.peer_address) {}

ppp_agreement::sender ppp_session::sender_of(uint16_t protocol) {
    return [=, this](uint8_t code, uint8_t packet_number, bytes data) {
        send(protocol, code, packet_number, data);
    };
}

void ppp_session::send(uint16_t protocol, uint8_t code, uint8_t packet_number, bytes data) {
    std::vector<uint8_t> packet(HEADER_SIZE);
    packet[0] = code;
    packet[1] = packet_number;
    store_be(&packet[2], uint16_t(HEADER_SIZE + data.size()));
    packet.insert(packet.end(), data.begin(), data.end());
    calls.send(ppp_frame(protocol, packet, protocol == PPP_LCP ? ALL_CONTROLS : lcp.peer_escapes));
}

void ppp_session::start() {
    lcp.start(settings.patient);
}

void ppp_session::received(bytes data) {
    reader.take(data, [this](uint16_t protocol, bytes packet) {
        if (!has_ended()) {
            take(protocol, packet);
        }
    });
}

void ppp_session::send_packet(bytes packet) {
    if (is_up()) {
        idle_seconds = 0;
        calls.send(ppp_frame(PPP_IP, packet, lcp.peer_escapes));
    }
}

void ppp_session::end(const std::string& reason) {
    if (has_ended()) {
        return;
    }
    why = reason;
    reached = phase::ended;
    send(PPP_LCP, PPP_TERMINATE_REQUEST, ++number, {});
}

void ppp_session::take(uint16_t protocol, bytes packet) {
    if (protocol == PPP_IP) {
        if (is_up()) {
            idle_seconds = 0;
            calls.packet(packet);
        }
        return;
    }
    if (protocol != PPP_LCP && !lcp.is_open()) {
        return;
    }
    const size_t length = packet.size() < HEADER_SIZE ? 0 : load_be<uint16_t>(&packet[2]);
    const bool whole = length >= HEADER_SIZE && length <= packet.size(); // padding may follow
    const bytes data = whole ? packet.subspan(HEADER_SIZE, length - HEADER_SIZE) : bytes();
    if (protocol != PPP_LCP && protocol != PPP_PAP && protocol != PPP_CHAP && protocol != PPP_IPCP) {
        refuse_protocol(protocol, packet);
    } else if (!whole) {
        return;
    } else if (protocol == PPP_LCP) {
        take_lcp(packet[0], packet[1], data);
    } else if (protocol == PPP_PAP) {
        take_pap(packet[0], packet[1], data);
    } else if (protocol == PPP_CHAP) {
        take_chap(packet[0], packet[1], data);
    } else if (packet[0] <= PPP_CONFIGURE_REJECT) {
        ipcp.take(packet[0], packet[1], data);
    } else if (packet[0] == PPP_TERMINATE_REQUEST) {
        send(PPP_IPCP, PPP_TERMINATE_ACK, packet[1], {});
        end("the peer wants no more packets");
    }
    advance();
}

void ppp_session::refuse_protocol(uint16_t protocol, bytes packet) {
    std::vector<uint8_t> rejected(sizeof protocol);
    store_be(rejected.data(), protocol);
    packet = packet.first(std::min(packet.size(), size_t(lcp.peer_size) - HEADER_SIZE - sizeof protocol));
    rejected.insert(rejected.end(), packet.begin(), packet.end());
    send(PPP_LCP, PPP_PROTOCOL_REJECT, ++number, rejected);
}

void ppp_session::take_lcp(uint8_t code, uint8_t packet_number, bytes data) {
    switch (code) {
    case PPP_CONFIGURE_REQUEST:
    case PPP_CONFIGURE_ACK:
    case PPP_CONFIGURE_NAK:
    case PPP_CONFIGURE_REJECT:
        lcp.take(code, packet_number, data);
        return;
    case PPP_TERMINATE_REQUEST:
        send(PPP_LCP, PPP_TERMINATE_ACK, packet_number, {});
        if (lcp.is_open()) {
            why = "the peer has ended it";
            reached = phase::ended;
        }
        return;
    case PPP_PROTOCOL_REJECT:
        if (data.size() >= 2 && reached != phase::agreeing && load_be<uint16_t>(data.data()) == PPP_IPCP) {
            end("the peer takes no IP packets");
        }
        return;
    case PPP_ECHO_REQUEST:
        if (lcp.is_open() && data.size() >= sizeof lcp.own_magic) {
            std::vector<uint8_t> echo(data.begin(), data.end());
            store_be(echo.data(), lcp.own_magic);
            send(PPP_LCP, PPP_ECHO_REPLY, packet_number, echo);
        }
        return;
    case PPP_ECHO_REPLY:
        unanswered = 0;
        return;
    case PPP_TERMINATE_ACK:
    case PPP_CODE_REJECT:
    case PPP_DISCARD_REQUEST:
        return;
    default:
        std::vector<uint8_t> rejected = {code, packet_number, 0, 0};
        store_be(&rejected[2], uint16_t(HEADER_SIZE + data.size()));
        data = data.first(std::min(data.size(), size_t(lcp.peer_size) - 2 * HEADER_SIZE));
        rejected.insert(rejected.end(), data.begin(), data.end());
        send(PPP_LCP, PPP_CODE_REJECT, ++number, rejected);
    }
}

void ppp_session::take_pap(uint8_t code, uint8_t packet_number, bytes data) {
    if (code == PAP_REQUEST && lcp.peer_login == ppp_login::pap) {
        const auto name = take_field(data);
        const auto password = take_field(data);
        if (!name || !password) {
            return;
        }
        const bool good = peer_known || calls.may_log_in(text_of(*name), text_of(*password));
        const uint8_t no_message = 0;
        send(PPP_PAP, good ? PAP_ACK : PAP_NAK, packet_number, {&no_message, 1});
        peer_logged_in(good, text_of(*name));
    } else if (lcp.own_login == ppp_login::pap && packet_number == login_number) {
        we_are_known = we_are_known || code == PAP_ACK;
        if (code == PAP_NAK) {
            end("the peer refuses our name or password");
        }
    }
}

void ppp_session::take_chap(uint8_t code, uint8_t packet_number, bytes data) {
    if (code == CHAP_RESPONSE && lcp.peer_login == ppp_login::chap) {
        take_response(packet_number, data);
    } else if (lcp.own_login != ppp_login::chap) {
        return;
    } else if (code == CHAP_CHALLENGE) {
        take_challenge(packet_number, data);
    } else if (code == CHAP_SUCCESS) {
        we_are_known = true;
    } else if (code == CHAP_FAILURE) {
        end("the peer refuses our name or password");
    }
}

void ppp_session::take_challenge(uint8_t packet_number, bytes data) {
    const auto asked = take_field(data);
    if (!asked) {
        return;
    }
    std::vector<uint8_t> response;
    add_field(response, chap_answer(packet_number, settings.password, *asked));
    const bytes name = bytes_of(settings.name);
    response.insert(response.end(), name.begin(), name.end());
    send(PPP_CHAP, CHAP_RESPONSE, packet_number, response);
}

void ppp_session::take_response(uint8_t packet_number, bytes data) {
    const auto response = take_field(data);
    if (!response || packet_number != login_number) {
        return;
    }
    const std::string name = text_of(data);
    const std::optional<std::string> secret = calls.secret_of(name);
    const digest right = chap_answer(login_number, secret.value_or(""), challenge);
    const bool good = secret && response->size() == right.size() &&
                      CRYPTO_memcmp(response->data(), right.data(), right.size()) == 0;
    send(PPP_CHAP, good ? CHAP_SUCCESS : CHAP_FAILURE, packet_number, {});
    peer_logged_in(good, name);
}

void ppp_session::peer_logged_in(bool good, const std::string& name) {
    if (!good) {
        end("wrong name or password");
    } else if (!peer_known) {
        peer_known = true;
        user = name;
    }
}

void ppp_session::begin_login() {
    reached = phase::logging_in;
    reader.ignore(0); // the peer has accepted that the line needs no escapes
    peer_known = lcp.peer_login == ppp_login::none;
    we_are_known = lcp.own_login == ppp_login::none;
    login_seconds = 0;
    RAND_bytes(challenge.data(), int(challenge.size()));
    ++login_number;
    repeat_login();
}

void ppp_session::repeat_login() {
    std::vector<uint8_t> data;
    if (lcp.peer_login == ppp_login::chap && !peer_known) {
        add_field(data, challenge);
        const bytes name = bytes_of(settings.name);
        data.insert(data.end(), name.begin(), name.end());
        send(PPP_CHAP, CHAP_CHALLENGE, login_number, data);
    }
    if (lcp.own_login == ppp_login::pap && !we_are_known) {
        add_field(data, bytes_of(settings.name));
        add_field(data, bytes_of(settings.password));
        send(PPP_PAP, PAP_REQUEST, login_number, data);
    }
}

// What both sides have agreed on decides what comes next; a peer may also begin anew.
void ppp_session::advance() {
    if (has_ended()) {
        return;
    }
    if (lcp.has_failed()) {
        return end(lcp.peer_login != ppp_login::none ? "the peer doesn't answer or won't log in"
                                                     : "the peer doesn't answer");
    }
    if (!lcp.is_open()) {
        reached = phase::agreeing;
        ipcp.stop();
        return;
    }
    if (reached == phase::agreeing) {
        begin_login();
    }
    if (reached == phase::logging_in && peer_known && we_are_known) {
        reached = phase::addressing;
        ipcp.start();
    }
    if (reached == phase::logging_in) {
        return;
    }
    if (ipcp.has_failed()) {
        return end("there is no agreement on addresses");
    }
    if (!ipcp.is_open()) {
        reached = phase::addressing;
    } else if (own_address() == 0 || peer_address() == 0) {
        end("the peer tells no address");
    } else if (reached == phase::addressing) {
        reached = phase::up;
        idle_seconds = echo_seconds = unanswered = 0;
    }
}

void ppp_session::every_second() {
    if (has_ended()) {
        return;
    }
    lcp.every_second();
    ipcp.every_second();
    if (reached == phase::logging_in) {
        if (++login_seconds >= LOGIN_PATIENCE_SECONDS) {
            end("nobody logs in");
        } else if (login_seconds % LOGIN_RETRY_SECONDS == 0) {
            repeat_login();
        }
    }
    if (is_up()) {
        watch_peer();
    }
    advance();
}

void ppp_session::watch_peer() {
    if (settings.idle_limit > 0 && ++idle_seconds >= settings.idle_limit) {
        return end("nobody has used it for a while");
    }
    if (settings.lost_echoes <= 0 || ++echo_seconds < ECHO_SECONDS) {
        return;
    }
    echo_seconds = 0;
    if (unanswered++ >= settings.lost_echoes) {
        return end("the peer doesn't answer any more");
    }
    uint8_t magic[sizeof lcp.own_magic];
    store_be(magic, lcp.own_magic);
    send(PPP_LCP, PPP_ECHO_REQUEST, ++number, magic);
}
