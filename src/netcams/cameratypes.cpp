#include "netcams/cameratypes.h"

#include "base/escape.h"
#include "base/format.h"
#include "base/number.h"
#include "base/random.h"
#include "base/sections.h"
#include "base/text.h"
#include "unit/unitclock.h"

#include <algorithm>

namespace {

bool is_on(const std::string& value) {
    return equal_without_case(value, "true") || value == "1";
}

int native_of(const std::string& value) {
    return is_on(value) ? 1 : value == "2" || str_nicmp(value, "comp", 4) == 0 ? 2 : 0;
}

// White space at the ends of a line's value doesn't count: a log-in that has some stands in quotes.
bool needs_quotes(std::string_view login) {
    const bool has_quotes = login.size() > 1 && login.starts_with('"') && login.ends_with('"');
    return str_trimmed(login) != login || (has_quotes && needs_quotes(login.substr(1, login.size() - 2)));
}
std::string login_to_line(const std::string& login) {
    return needs_quotes(login) ? '"' + login + '"' : login;
}
std::string login_of_line(const std::string& value) {
    return needs_quotes(value) ? value.substr(1, value.size() - 2) : value;
}

// The first whose word the key contains
struct key_row {
    const char* word;
    void (*take)(camera_type& type, const std::string& value);
};
void take_jpeg_url(camera_type& type, const std::string& value) {
    type.jpeg_url = value;
    type.mpeg_url = type.mpeg_url.empty() ? value : type.mpeg_url;
}
void take_user(camera_type& type, const std::string& value) {
    type.user = login_of_line(value);
}
void take_password(camera_type& type, const std::string& value) {
    type.password = login_of_line(value);
}
constexpr key_row keys[] = {
    {"name", [](camera_type& type, const std::string& value) { type.name = value; }},
    {"mpeg_image_url", [](camera_type& type, const std::string& value) { type.mpeg_url = value; }},
    {"image_url", take_jpeg_url}, // of "jpeg_image_url", too
    {"init_url", [](camera_type& type, const std::string& value) { type.init_url = value; }},
    {"high", [](camera_type& type, const std::string& value) { type.resolutions[0] = value; }},
    {"med", [](camera_type& type, const std::string& value) { type.resolutions[1] = value; }},
    {"low", [](camera_type& type, const std::string& value) { type.resolutions[2] = value; }},
    {"user", take_user},
    {"pass", take_password},
    {"multiple", [](camera_type& type, const std::string& value) { type.has_resolutions = is_on(value); }},
    {"zarno", [](camera_type& type, const std::string& value) { type.native = native_of(value); }},
    {"stream",
     [](camera_type& type, const std::string& value) {
         type.is_raw = str_copy_lower(value).find("jfif-raw") != value.npos;
     }},
};

const key_row* row_of(std::string_view key) {
    const std::string lower = str_copy_lower(key);
    const auto row = std::ranges::find_if(
        keys, [&lower](const key_row& one) { return lower.find(one.word) != lower.npos; });
    return row != std::end(keys) ? row : nullptr;
}

bool holds_login(std::string_view line) {
    const key_row* row = row_of(line.substr(0, line.find('=')));
    return line.find('=') != line.npos && row && (row->take == take_user || row->take == take_password);
}

// The time between two pictures in ms, in the steps that some cameras know
int step_of(int rate) {
    constexpr int steps[] = {1000, 1000, 500, 333, 250, 200, 166, 125, 125, 100, 100};
    return rate < 0 || rate > 30 ? 1000 : rate <= 10 ? steps[rate] : rate <= 15 ? 66 : 33;
}

std::string value_of(std::string_view mark, const camera_type& type, const camera_address& of) {
    const int rate = std::max(of.rate, 1);
    if (mark == "ip") {
        return of.host;
    }
    if (mark == "res") {
        return type.resolutions[std::clamp(of.resolution, 0, 2)];
    }
    if (mark == "iqeyefps") {
        return strprintf("%g", 1.0 / rate);
    }
    const std::pair<std::string_view, int64_t> numbers[] = {
        {"rand", lfsr_rand32()}, {"net-time", time_current_secs()}, {"cam", of.number},
        {"fps", of.rate},        {"jvcfps", step_of(of.rate)},      {"canonfps", of.rate * 1000},
        {"bw", of.bandwidth},
    };
    const auto found = std::ranges::find(numbers, mark, [](const auto& row) { return row.first; });
    return found == std::end(numbers) ? "" : std::to_string(found->second);
}

} // namespace

std::vector<camera_type> read_camera_types(std::string_view text) {
    std::vector<camera_type> types;
    for (const text_section& section : read_sections(text)) {
        if (section.name.empty()) {
            continue;
        }
        camera_type& type = types.emplace_back();
        type.name = section.name.substr(0, 31);
        std::ranges::replace(type.name, ' ', '_');
        for (const section_line& line : section.lines) {
            if (const key_row* row = row_of(line.key)) {
                row->take(type, line.value);
            }
        }
    }
    return types;
}

std::string camera_type_text(const camera_type& type) {
    const std::pair<const char*, std::string> lines[] = {
        {"image_url", type.jpeg_url},
        {"mpeg_image_url", type.mpeg_url},
        {"init_url", type.init_url},
        {"high", type.resolutions[0]},
        {"med", type.resolutions[1]},
        {"low", type.resolutions[2]},
        {"user", login_to_line(type.user)},
        {"pass", login_to_line(type.password)},
        {"multiple", type.has_resolutions ? "true" : ""},
        {"zarno", type.native > 0 ? std::to_string(type.native) : ""},
        {"stream", type.is_raw ? "jfif-raw" : ""},
    };
    std::string text = "[" + type.name + "]\n";
    for (const auto& [key, value] : lines) {
        text += value.empty() ? "" : strprintf("%s=%s\n", key, value.c_str());
    }
    return text;
}

std::string change_camera_login(std::string_view text, size_t type, const std::string& user,
                                const std::string& password) {
    std::string changed;
    size_t types = 0;
    bool is_inside = false;
    for (std::string_view line : str_split(text.substr(0, text.find('\0')), "\n")) {
        line = str_trimmed(line);
        const bool begins = line.starts_with('[');
        if (begins || line.starts_with('#') || !is_inside || !holds_login(line)) {
            changed.append(line).append("\n");
        }
        if (begins) {
            const bool has_name = !str_trimmed(line.substr(1, line.find(']') - 1)).empty();
            is_inside = has_name && types == type;
            types += has_name ? 1 : 0;
            changed +=
                is_inside ? "user=" + login_to_line(user) + "\npass=" + login_to_line(password) + "\n" : "";
        }
    }
    str_trim_right(changed);
    return changed + "\n";
}

std::string_view address_scheme(std::string_view address) {
    const size_t end = address.find("://");
    return end < address.find('/') ? address.substr(0, end) : "";
}

std::string_view address_without_scheme(std::string_view address) {
    const std::string_view scheme = address_scheme(address);
    return scheme.empty() ? address : address.substr(scheme.size() + 3);
}

std::string_view address_host(std::string_view address) {
    address = address_without_scheme(address);
    return address.substr(0, address.find('/'));
}

camera_login take_login(std::string& address) {
    const std::string_view host = address_host(address);
    const size_t at = host.rfind('@');
    if (at == host.npos) {
        return {};
    }
    const std::string_view login = host.substr(0, at);
    const size_t colon = std::min(login.find(':'), at);
    const camera_login taken{login_decode(login.substr(0, colon)),
                             login_decode(login.substr(std::min(colon + 1, at)))};
    address.erase(size_t(host.data() - address.data()), at + 1);
    return taken;
}

std::string expand_camera_url(std::string_view url, const camera_type& type, const camera_address& of) {
    std::string text;
    for (size_t begin; (begin = url.find('<')) != url.npos;) {
        text += url.substr(0, begin);
        const size_t end = url.find('>', begin);
        if (end == url.npos) {
            return text;
        }
        text += value_of(url.substr(begin + 1, end - begin - 1), type, of);
        url.remove_prefix(end + 1);
    }
    return text.append(url);
}
