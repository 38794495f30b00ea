#pragma once

// How the two ends of a point-to-point link agree on options (RFC 1661, section 4): each asks for its own,
// and the other accepts them, wants them otherwise or refuses them. LCP does so for the link, IPCP for the
// addresses.

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

enum ppp_code : uint8_t {
    PPP_CONFIGURE_REQUEST = 1,
    PPP_CONFIGURE_ACK = 2,
    PPP_CONFIGURE_NAK = 3,
    PPP_CONFIGURE_REJECT = 4,
    PPP_TERMINATE_REQUEST = 5,
    PPP_TERMINATE_ACK = 6,
    PPP_CODE_REJECT = 7,
    PPP_PROTOCOL_REJECT = 8,
    PPP_ECHO_REQUEST = 9,
    PPP_ECHO_REPLY = 10,
    PPP_DISCARD_REQUEST = 11,
};

struct ppp_option {
    uint8_t type = 0;
    std::vector<uint8_t> value;
    bool operator==(const ppp_option&) const = default;
};
using ppp_options = std::vector<ppp_option>;

class ppp_agreement {
  public:
    using sender = std::function<void(uint8_t code, uint8_t number, std::span<const uint8_t> data)>;

    explicit ppp_agreement(sender send) : send(std::move(send)) {}
    virtual ~ppp_agreement() = default;

    void start(bool patiently = false); // without a limit to how often it asks
    void stop() { running = false; }
    void take(uint8_t code, uint8_t number, std::span<const uint8_t> data); // the first four codes
    void every_second();

    bool is_open() const { return running && accepted && accepts; }
    bool has_failed() const { return failed; }

  protected:
    enum class verdict { good, otherwise, refused };

    virtual ppp_options wanted() = 0;
    virtual bool change(const ppp_option& option, bool refused) = 0; // false: it can't do without
    virtual verdict judge(ppp_option& option) = 0;                   // "otherwise" leaves what would be good
    virtual void apply(const ppp_options& peers) = 0;

  private:
    void ask();
    void answer(uint8_t number, const ppp_options& asked);
    void take_objection(const ppp_options& options, bool refused);

    sender send;
    bool running = false;
    bool accepted = false; // ours by the peer
    bool accepts = false;  // the peer's by us
    bool failed = false;
    bool patient = false;
    uint8_t asked_number = 0;
    int seconds = 0; // since it asked
    int attempts = 0;
    int objections = 0; // by both sides, until they agree
};

enum class ppp_login { none, pap, chap };

class lcp_agreement : public ppp_agreement {
  public:
    lcp_agreement(sender send, bool peer_logs_in, bool can_log_in);

    ppp_login peer_login; // how the peer logs in here
    ppp_login own_login = ppp_login::none;
    uint32_t own_magic;
    uint32_t peer_escapes;
    uint16_t peer_size;

  private:
    ppp_options wanted() override;
    bool change(const ppp_option& option, bool refused) override;
    verdict judge(ppp_option& option) override;
    void apply(const ppp_options& peers) override;

    bool can_log_in;
    std::optional<uint32_t> own_escapes = 0; // nothing: all
};

// An address of 0 is for the peer to tell; others are insisted on.
class ipcp_agreement : public ppp_agreement {
  public:
    ipcp_agreement(sender send, uint32_t own, uint32_t peer);

    uint32_t own_address;
    uint32_t peer_address;

  private:
    ppp_options wanted() override;
    bool change(const ppp_option& option, bool refused) override;
    verdict judge(ppp_option& option) override;
    void apply(const ppp_options& peers) override;

    bool own_known;
    bool peer_known;
    bool asks = true;
};
