#include "net/line/ppp.h"

#include <deque>
#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <random>

namespace {

using bytes = std::vector<uint8_t>;

uint16_t check_sum(const bytes& data) { // bit by bit, as RFC 1662 describes it
    uint16_t sum = 0xFFFF;
    for (const uint8_t byte : data) {
        for (int bit = 0; bit < 8; ++bit) {
            const bool differs = (sum ^ byte >> bit) & 1;
            sum = uint16_t(sum >> 1 ^ (differs ? 0x8408 : 0));
        }
    }
    return uint16_t(~sum);
}

bytes from_hex(const std::string& text) {
    bytes result;
    std::string digits;
    for (const char c : text) {
        if (c != ' ') {
            digits += c;
        }
        if (digits.size() == 2) {
            result.push_back(uint8_t(std::stoi(digits, nullptr, 16)));
            digits.clear();
        }
    }
    return result;
}

std::string to_hex(std::span<const uint8_t> data) {
    std::string text;
    for (const uint8_t byte : data) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02X", byte);
        text += digits;
    }
    return text;
}

// Says and reads packets as hexadecimal text: protocol, code, number, length, data.
class Peer : public testing::Test {
  protected:
    void start(const ppp_settings& settings) {
        session.emplace(settings,
                        ppp_calls{[this](std::span<const uint8_t> data) { unframe(data); },
                                  [this](std::span<const uint8_t> packet) { delivered = to_hex(packet); },
                                  [](const std::string& user, const std::string& password) {
                                      return user == "van7" && password == "secret";
                                  },
                                  [](const std::string& user) {
                                      return user == "van7" ? std::optional<std::string>("secret")
                                                            : std::nullopt;
                                  }});
        session->start();
    }

    void unframe(std::span<const uint8_t> data) {
        ASSERT_TRUE(data.size() > 2 && data.front() == 0x7E && data.back() == 0x7E);
        bytes plain;
        for (size_t i = 1; i + 1 < data.size(); ++i) {
            plain.push_back(data[i] == 0x7D ? uint8_t(data[++i] ^ 0x20) : data[i]);
        }
        const uint16_t sum = uint16_t(plain[plain.size() - 2] | plain.back() << 8);
        plain.resize(plain.size() - 2);
        EXPECT_EQ(check_sum(plain), sum);
        EXPECT_EQ(to_hex({plain.data(), 2}), "FF03");
        heard.push_back(to_hex({plain.data() + 2, plain.size() - 2}));
    }

    void say(const std::string& packet) {
        bytes plain = from_hex("FF03" + packet);
        const uint16_t sum = check_sum(plain);
        plain.push_back(uint8_t(sum));
        plain.push_back(uint8_t(sum >> 8));
        bytes frame = {0x7E};
        for (const uint8_t byte : plain) {
            if (byte < 0x20 || byte == 0x7D || byte == 0x7E) {
                frame.push_back(0x7D);
            }
            frame.push_back(byte < 0x20 || byte == 0x7D || byte == 0x7E ? byte ^ 0x20 : byte);
        }
        frame.push_back(0x7E);
        session->received(frame);
    }

    std::string hear() {
        if (heard.empty()) {
            return "";
        }
        const std::string packet = heard.front();
        heard.pop_front();
        return packet;
    }

    // Both sides accept each other's options; ours are only a magic number.
    void open_link(const std::string& peer_options = "0506ABCDEF01") {
        std::string request = hear();
        ASSERT_EQ(request.substr(0, 6), "C02101");
        say("C02102" + request.substr(6));
        say("C0210107" + hex_length(peer_options) + peer_options);
        ASSERT_EQ(hear(), "C0210207" + hex_length(peer_options) + peer_options);
    }
    static std::string hex_length(const std::string& data) {
        const uint8_t length[] = {0, uint8_t(4 + data.size() / 2)};
        return to_hex(length);
    }

    std::optional<ppp_session> session;
    std::deque<std::string> heard;
    std::string delivered;
};

constexpr uint32_t OWN = 0x0A000001;
constexpr uint32_t THEIRS = 0x0A00000E;

ppp_settings answering() {
    ppp_settings settings;
    settings.answers = true;
    settings.name = "unit";
    settings.own_address = OWN;
    settings.peer_address = THEIRS;
    return settings;
}

TEST_F(Peer, LogsInByChapAndIsGivenItsAddress) {
    start(answering());
    ASSERT_EQ(heard.front().substr(0, 38), "C02101010015020600000000"
                                           "0305C22305"
                                           "0506");
    open_link("010405DC"
              "020600000000"
              "05061234ABCD"
              "0702"
              "0802");

    const std::string asked = hear(); // C223, challenge, number, length, 16, value, "unit"
    ASSERT_EQ(asked.substr(0, 14), "C2230101001910");
    EXPECT_EQ(asked.substr(46), "756E6974");
    bytes text =
        from_hex("01" + to_hex({reinterpret_cast<const uint8_t*>("secret"), 6}) + asked.substr(14, 32));
    uint8_t sum[16];
    EVP_Digest(text.data(), text.size(), sum, nullptr, EVP_md5(), nullptr);
    say("8021010100 0A 030600000000"); // too early: it is not logged in
    EXPECT_EQ(hear(), "");
    say("C2230201001910" + to_hex(sum) + "76616E37");
    EXPECT_EQ(hear(), "C22303010004");
    EXPECT_EQ(session->peer_name(), "van7");

    EXPECT_EQ(hear(), "80210101000A03060A000001");
    say("80210102001003060000000002 06002D0F01"); // with compressed headers, which we don't do
    EXPECT_EQ(hear(), "80210402000A0206002D0F01");
    say("80210103000A030600000000");
    EXPECT_EQ(hear(), "80210303000A03060A00000E");
    say("80210104000A03060A00000E");
    EXPECT_EQ(hear(), "80210204000A03060A00000E");
    EXPECT_FALSE(session->is_up());
    say("80210201000A03060A000001");
    ASSERT_TRUE(session->is_up());

    say("0021 45000014");
    EXPECT_EQ(delivered, "45000014");
    session->send_packet(from_hex("4500001C7E7D11"));
    EXPECT_EQ(hear(), "00214500001C7E7D11");
    say("C0210905000C1234ABCD01020304");
    EXPECT_EQ(hear().substr(0, 12), "C0210A05000C");
    say("80FD01010004"); // compression: a protocol that we don't know
    EXPECT_EQ(hear().substr(0, 6), "C02108");
    say("C02105090004");
    EXPECT_EQ(hear(), "C02106090004");
    EXPECT_TRUE(session->has_ended());
}

TEST_F(Peer, MayChoosePapButMustLogIn) {
    struct attempt {
        std::string request; // name and password
        bool good;
    };
    const attempt attempts[] = {
        {"0476616E37 06736563726574", true},
        {"0476616E37 06536563726574", false},
        {"0476616E37 00", false},
        {"0476616E38 06736563726574", false},
    };
    for (const auto& [request, good] : attempts) {
        heard.clear();
        start(answering());
        hear();
        say("C021030100080304C023");
        EXPECT_EQ(heard.front().substr(24, 8), "0304C023");
        open_link();
        const std::string fields = to_hex(from_hex(request));
        say("C0230109" + hex_length(fields) + fields);
        EXPECT_EQ(hear(), good ? "C0230209000500" : "C0230309000500") << request;
        EXPECT_EQ(hear().substr(0, 6), good ? "802101" : "C02105") << request;
        EXPECT_EQ(session->has_ended(), !good) << request;
    }
    start(answering());
    heard.clear();
    say("C021040100090305C22305"); // it won't log in
    EXPECT_EQ(hear().substr(0, 6), "C02105");
    EXPECT_TRUE(session->has_ended());
}

TEST_F(Peer, IsDialled) {
    ppp_settings settings;
    settings.name = "van7";
    settings.password = "secret";
    start(settings);
    EXPECT_EQ(heard.front().substr(0, 28), "C02101010010020600000000"
                                           "0506"); // asks for no log-in
    say("C021010100090305C22381");                  // an unknown kind of it
    const std::string request = hear();
    EXPECT_EQ(hear(), "C021030100090305C22305");
    heard.push_front(request);
    open_link("0305C22305");
    say("C22301050007 02 AA55");
    const bytes text = from_hex("05736563726574AA55");
    uint8_t sum[16];
    EVP_Digest(text.data(), text.size(), sum, nullptr, EVP_md5(), nullptr);
    EXPECT_EQ(hear(), "C2230205001910" + to_hex(sum) + "76616E37");
    say("C22303050004");
    EXPECT_EQ(hear(), "80210101000A030600000000");
    say("80210301000A03060A00000E");
    EXPECT_EQ(hear(), "80210102000A03060A00000E");
    say("80210202000A03060A00000E");
    say("80210101000A03060A000001");
    ASSERT_TRUE(session->is_up());
    EXPECT_EQ(session->own_address(), THEIRS);
    EXPECT_EQ(session->peer_address(), OWN);
}

TEST_F(Peer, HearsRequestsAgainUntilItAnswers) {
    start(answering());
    for (int second = 0; second < 9; ++second) {
        session->every_second();
    }
    EXPECT_EQ(heard.size(), 4u);
    for (int second = 0; second < 60; ++second) {
        session->every_second();
    }
    EXPECT_TRUE(session->has_ended());
    EXPECT_EQ(session->reason(), "the peer doesn't answer or won't log in");
}

// Two of ours, one after the other's frames
struct pair {
    std::deque<bytes> to_answering;
    std::deque<bytes> to_dialling;
    ppp_session answers;
    ppp_session dials;

    pair(const ppp_settings& one, const ppp_settings& other)
        : answers(one, calls(to_dialling)), dials(other, calls(to_answering)) {
        answers.start();
        dials.start();
        exchange();
    }
    static ppp_calls calls(std::deque<bytes>& out) {
        return {[&](std::span<const uint8_t> data) { out.emplace_back(data.begin(), data.end()); },
                [](std::span<const uint8_t>) {},
                {},
                [](const std::string&) { return std::optional<std::string>("secret"); }};
    }
    void exchange() {
        while (!to_answering.empty() || !to_dialling.empty()) {
            for (auto [queue, session] :
                 {std::pair(&to_answering, &answers), std::pair(&to_dialling, &dials)}) {
                if (!queue->empty()) {
                    const bytes data = queue->front();
                    queue->pop_front();
                    session->received(data);
                }
            }
        }
    }
};

TEST(Ppp, EndsWhenNobodyUsesItOrThePeerIsGone) {
    ppp_settings settings;
    settings.password = "secret";
    settings.idle_limit = 100;
    ppp_settings other = answering();
    other.lost_echoes = 2;
    pair link(other, settings);
    ASSERT_TRUE(link.answers.is_up() && link.dials.is_up());
    for (int second = 0; second < 99; ++second) {
        link.answers.every_second();
        link.dials.every_second();
        link.exchange();
    }
    ASSERT_TRUE(link.answers.is_up() && link.dials.is_up());
    link.dials.every_second();
    EXPECT_TRUE(link.dials.has_ended());

    pair deaf(other, settings);
    for (int second = 0; second < 60; ++second) {
        deaf.answers.every_second();
    }
    EXPECT_TRUE(deaf.answers.has_ended());
}

TEST(Ppp, survives_any_bytes) {
    std::mt19937 random(1);
    for (int round = 0; round < 3000; ++round) {
        ppp_settings settings;
        settings.password = "secret";
        pair link(answering(), settings);
        for (int packet = 0; packet < 10; ++packet) {
            constexpr uint16_t protocols[] = {PPP_LCP, PPP_PAP, PPP_CHAP, PPP_IPCP, PPP_IP, 0x80FD};
            bytes data(random() % 24);
            for (uint8_t& byte : data) {
                byte = uint8_t(random() % 8 ? random() % 12 : random());
            }
            if (data.size() >= 4) {
                data[2] = 0;
            }
            link.answers.received(ppp_frame(protocols[random() % 6], data, 0));
            link.dials.received(ppp_frame(protocols[random() % 6], data, 0));
            link.exchange();
        }
    }
}

} // namespace
