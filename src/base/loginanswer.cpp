#include "base/loginanswer.h"

#include "base/encode.h"
#include "base/format.h"
#include "base/text.h"

#include <algorithm>
#include <map>
#include <random>

namespace {

using challenge_values = std::map<std::string, std::string, less_without_case>;

// Of "Digest name=value, name="value"". Quoted values stay as they are, since they go back in quotes.
challenge_values read_challenge(std::string_view text) {
    challenge_values values;
    str_take_word(text);
    while (!text.empty()) {
        const size_t equals = std::min(text.find('='), text.size());
        const std::string name(str_trimmed(text.substr(0, equals)));
        text.remove_prefix(std::min(equals + 1, text.size()));
        text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
        const bool quoted = text.starts_with('"');
        size_t end = quoted ? 1 : 0;
        while (end < text.size() && text[end] != (quoted ? '"' : ',')) {
            end += text[end] == '\\' && quoted ? 2 : 1;
        }
        end = std::min(end, text.size());
        values[name] = quoted ? text.substr(1, end - 1) : str_trimmed(text.substr(0, end));
        text.remove_prefix(std::min(text.find(',', end), text.size()));
        text.remove_prefix(std::min(text.find_first_not_of(", \t"), text.size()));
    }
    return values;
}

bool is_basic(std::string_view challenge) {
    return str_nicmp(challenge, "Basic", 5) == 0;
}

bool is_digest(std::string_view challenge) {
    return str_nicmp(challenge, "Digest", 6) == 0;
}

bool offers_plain_auth(const std::string& qop) {
    return std::ranges::any_of(str_split(qop, ","), [](std::string_view one) {
        return equal_without_case(str_trimmed(one), "auth");
    });
}

std::string client_nonce() {
    std::random_device source;
    char text[17];
    std::snprintf(text, sizeof text, "%08x%08x", source(), source());
    return text;
}

std::string digest_answer(std::string_view challenge, const std::string& user, const std::string& password,
                          const login_request& request) {
    challenge_values asked = read_challenge(challenge);
    const bool counted = asked.contains("qop");
    if (!asked.contains("realm") || !asked.contains("nonce") ||
        (counted && !offers_plain_auth(asked["qop"]))) {
        return "";
    }
    const std::string own_nonce = client_nonce(), count = strprintf("%08x", request.count);
    const std::string secret = md5_hex(user + ":" + asked["realm"] + ":" + password);
    const std::string target = md5_hex(std::string(request.method) + ":" + std::string(request.uri));
    const std::string middle = counted ? ":" + count + ":" + own_nonce + ":auth:" : ":";
    std::string answer = "Digest ";
    const auto field = [&](const char* name, std::string_view value) {
        answer += (answer.ends_with(' ') ? "" : ",") + std::string(name) + "=\"" + std::string(value) + "\"";
    };
    field("username", user);
    field("realm", asked["realm"]);
    if (counted) {
        field("qop", "auth");
    }
    if (asked.contains("opaque")) {
        field("opaque", asked["opaque"]);
    }
    field("algorithm", "MD5");
    field("uri", request.uri);
    field("nonce", asked["nonce"]);
    if (counted) {
        answer += ",nc=" + count;
        field("cnonce", own_nonce);
    }
    field("response", md5_hex(secret + ":" + asked["nonce"] + middle + target));
    return answer;
}

bool has_answer(std::string_view challenge) {
    if (!is_digest(challenge)) {
        return is_basic(challenge);
    }
    const challenge_values asked = read_challenge(challenge);
    const auto algorithm = asked.find("algorithm");
    return algorithm == asked.end() || equal_without_case(algorithm->second, "MD5");
}

} // namespace

void login_choose(std::string& challenge, std::string_view offered) {
    constexpr std::string_view NEXT = ", Digest "; // some servers say all on one line
    while (!offered.empty()) {
        const std::string_view one = offered.substr(0, offered.find(NEXT));
        if (has_answer(one) && !is_digest(challenge)) {
            challenge = one;
        }
        offered.remove_prefix(std::min(one.size() + 2, offered.size()));
    }
}

std::string login_answer(std::string_view challenge, const std::string& user, const std::string& password,
                         const login_request& request) {
    return is_basic(challenge)    ? "Basic " + base64_encode(user + ":" + password)
           : is_digest(challenge) ? digest_answer(challenge, user, password, request)
                                  : "";
}
