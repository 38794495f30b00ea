#include "net/line/pppagreement.h"

#include "base/bytes.h"
#include "net/line/pppframe.h"

#include <algorithm>
#include <openssl/rand.h>

namespace {

constexpr int RETRY_SECONDS = 3;
constexpr int MOST_ATTEMPTS = 10;
constexpr int MOST_OBJECTIONS = 20;
constexpr int MOST_WISHES = 5; // then the peer hears that its option is refused

constexpr uint16_t SMALLEST_SIZE = 128;
constexpr uint8_t CHAP_MD5 = 5;

enum lcp_option : uint8_t {
    LCP_SIZE = 1,
    LCP_ESCAPES = 2,
    LCP_LOGIN = 3,
    LCP_MAGIC = 5,
    LCP_SHORT_PROTOCOL = 7,
    LCP_SHORT_ADDRESS = 8,
};
constexpr uint8_t IPCP_ADDRESS = 3;

template <class T> ppp_option number_option(uint8_t type, T number) {
    ppp_option option = {type, std::vector<uint8_t>(sizeof number)};
    store_be(option.value.data(), number);
    return option;
}

template <class T> std::optional<T> number_of(const ppp_option& option) {
    return option.value.size() == sizeof(T) ? std::optional(load_be<T>(option.value.data())) : std::nullopt;
}

ppp_option login_option(ppp_login login) {
    ppp_option option = number_option<uint16_t>(LCP_LOGIN, login == ppp_login::pap ? PPP_PAP : PPP_CHAP);
    if (login == ppp_login::chap) {
        option.value.push_back(CHAP_MD5);
    }
    return option;
}

ppp_login login_of(const ppp_option& option) {
    for (const ppp_login login : {ppp_login::pap, ppp_login::chap}) {
        if (option == login_option(login)) {
            return login;
        }
    }
    return ppp_login::none;
}

uint32_t new_magic() {
    uint32_t magic = 0;
    RAND_bytes(reinterpret_cast<uint8_t*>(&magic), sizeof magic);
    return magic | 1; // 0 is none
}

std::optional<ppp_options> read_options(std::span<const uint8_t> data) {
    ppp_options options;
    while (!data.empty()) {
        if (data.size() < 2 || data[1] < 2 || data[1] > data.size()) {
            return {};
        }
        options.push_back({data[0], {data.begin() + 2, data.begin() + data[1]}});
        data = data.subspan(data[1]);
    }
    return options;
}

std::vector<uint8_t> bytes_of(const ppp_options& options) {
    std::vector<uint8_t> bytes;
    for (const ppp_option& option : options) {
        bytes.push_back(option.type);
        bytes.push_back(uint8_t(option.value.size() + 2));
        bytes.insert(bytes.end(), option.value.begin(), option.value.end());
    }
    return bytes;
}

} // namespace

void ppp_agreement::start(bool patiently) {
    running = true;
    accepts = failed = false;
    patient = patiently;
    attempts = objections = 0;
    ask();
}

void ppp_agreement::ask() {
    accepted = false;
    seconds = 0;
    ++attempts;
    send(PPP_CONFIGURE_REQUEST, ++asked_number, bytes_of(wanted()));
}

void ppp_agreement::every_second() {
    if (!running || is_open() || ++seconds < RETRY_SECONDS) {
        return;
    }
    if (attempts >= MOST_ATTEMPTS && !patient) {
        failed = true;
    } else {
        ask();
    }
}

void ppp_agreement::take(uint8_t code, uint8_t number, std::span<const uint8_t> data) {
    const std::optional<ppp_options> options = read_options(data);
    if (!running || !options) {
        return;
    }
    if (code == PPP_CONFIGURE_REQUEST) {
        answer(number, *options);
    } else if (number != asked_number || accepted) {
        return; // the answer to an earlier request
    } else if (code == PPP_CONFIGURE_ACK) {
        accepted = true;
    } else {
        take_objection(*options, code == PPP_CONFIGURE_REJECT);
    }
    if (is_open()) {
        attempts = objections = 0;
    }
}

void ppp_agreement::answer(uint8_t number, const ppp_options& asked) {
    ppp_options refused;
    ppp_options better;
    ppp_options worse;
    for (const ppp_option& option : asked) {
        ppp_option judged = option;
        const verdict result = judge(judged);
        if (result == verdict::refused) {
            refused.push_back(option);
        } else if (result == verdict::otherwise) {
            better.push_back(judged);
            worse.push_back(option);
        }
    }
    if (!better.empty() && ++objections > MOST_WISHES) {
        refused.insert(refused.end(), worse.begin(), worse.end());
    }
    if (is_open()) { // the peer begins anew
        ask();
    }
    accepts = refused.empty() && better.empty();
    if (accepts) {
        apply(asked);
    }
    const uint8_t code = accepts           ? PPP_CONFIGURE_ACK
                         : refused.empty() ? PPP_CONFIGURE_NAK
                                           : PPP_CONFIGURE_REJECT;
    send(code, number, bytes_of(accepts ? asked : refused.empty() ? better : refused));
}

void ppp_agreement::take_objection(const ppp_options& options, bool refused) {
    for (const ppp_option& option : options) {
        failed |= !change(option, refused);
    }
    failed |= ++objections > MOST_OBJECTIONS;
    if (!failed) {
        attempts = 0;
        ask();
    }
}

lcp_agreement::lcp_agreement(sender send, bool peer_logs_in, bool can_log_in)
    : ppp_agreement(std::move(send)), peer_login(peer_logs_in ? ppp_login::chap : ppp_login::none),
      own_magic(new_magic()), peer_escapes(ALL_CONTROLS), peer_size(PPP_PACKET), can_log_in(can_log_in) {}

ppp_options lcp_agreement::wanted() {
    ppp_options options;
    if (own_escapes) {
        options.push_back(number_option(LCP_ESCAPES, *own_escapes));
    }
    if (peer_login != ppp_login::none) {
        options.push_back(login_option(peer_login));
    }
    if (own_magic != 0) {
        options.push_back(number_option(LCP_MAGIC, own_magic));
    }
    return options;
}

bool lcp_agreement::change(const ppp_option& option, bool refused) {
    switch (option.type) {
    case LCP_ESCAPES:
        if (refused) {
            own_escapes.reset();
        } else if (own_escapes) {
            *own_escapes |= number_of<uint32_t>(option).value_or(0);
        }
        return true;
    case LCP_LOGIN: // what we don't know counts as a wish for something simpler
        if (refused || peer_login == ppp_login::none) {
            return peer_login == ppp_login::none;
        }
        peer_login = login_of(option) == ppp_login::chap ? ppp_login::chap : ppp_login::pap;
        return true;
    case LCP_MAGIC:
        own_magic = refused ? 0 : new_magic();
        return true;
    default:
        return true;
    }
}

ppp_agreement::verdict lcp_agreement::judge(ppp_option& option) {
    switch (option.type) {
    case LCP_SIZE:
        if (number_of<uint16_t>(option).value_or(0) < SMALLEST_SIZE) {
            option = number_option(LCP_SIZE, uint16_t(PPP_PACKET));
            return verdict::otherwise;
        }
        return verdict::good;
    case LCP_ESCAPES:
        return number_of<uint32_t>(option) ? verdict::good : verdict::refused;
    case LCP_LOGIN:
        if (!can_log_in) {
            return verdict::refused;
        }
        if (login_of(option) == ppp_login::none) {
            option = login_option(ppp_login::chap);
            return verdict::otherwise;
        }
        return verdict::good;
    case LCP_MAGIC: {
        const uint32_t magic = number_of<uint32_t>(option).value_or(0);
        if (magic == 0 || magic == own_magic) { // our own: the line only sends back what we say
            option = number_option(LCP_MAGIC, new_magic());
            return verdict::otherwise;
        }
        return verdict::good;
    }
    case LCP_SHORT_PROTOCOL:
    case LCP_SHORT_ADDRESS:
        return option.value.empty() ? verdict::good : verdict::refused;
    default:
        return verdict::refused;
    }
}

void lcp_agreement::apply(const ppp_options& peers) {
    own_login = ppp_login::none;
    peer_escapes = ALL_CONTROLS;
    peer_size = PPP_PACKET;
    for (const ppp_option& option : peers) {
        if (option.type == LCP_SIZE) {
            peer_size = std::min(*number_of<uint16_t>(option), uint16_t(PPP_PACKET));
        } else if (option.type == LCP_ESCAPES) {
            peer_escapes = *number_of<uint32_t>(option);
        } else if (option.type == LCP_LOGIN) {
            own_login = login_of(option);
        }
    }
}

ipcp_agreement::ipcp_agreement(sender send, uint32_t own, uint32_t peer)
    : ppp_agreement(std::move(send)), own_address(own), peer_address(peer), own_known(own != 0),
      peer_known(peer != 0) {}

ppp_options ipcp_agreement::wanted() {
    return asks ? ppp_options{number_option(IPCP_ADDRESS, own_address)} : ppp_options();
}

bool ipcp_agreement::change(const ppp_option& option, bool refused) {
    if (option.type != IPCP_ADDRESS) {
        return true;
    }
    if (refused) {
        asks = false;
    } else if (!own_known) {
        own_address = number_of<uint32_t>(option).value_or(0);
    }
    return own_address != 0;
}

ppp_agreement::verdict ipcp_agreement::judge(ppp_option& option) {
    const std::optional<uint32_t> address = number_of<uint32_t>(option);
    if (option.type != IPCP_ADDRESS || !address || (*address == 0 && !peer_known)) {
        return verdict::refused;
    }
    if (peer_known && *address != peer_address) {
        option = number_option(IPCP_ADDRESS, peer_address);
        return verdict::otherwise;
    }
    return verdict::good;
}

void ipcp_agreement::apply(const ppp_options& peers) {
    if (!peers.empty()) {
        peer_address = *number_of<uint32_t>(peers.back());
    }
}
