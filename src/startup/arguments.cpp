#include "startup/arguments.h"

#include "base/ip4.h"
#include "base/number.h"
#include "base/text.h"
#include "net/socket.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <string_view>

const char* const usage_text = R"(Usage: recorder [hxr2|wmt5] [options]

  hxr2                    the recorder (the default); wmt5: the camera
  --data DIR              folder for everything that lasts (data/hxr2)
  --port-offset N         added to every port: 80 becomes 8080 (8000)
  --bind ADDRESS          where its servers listen (127.0.0.1)
  --own-network NAME      a network of its own, whose port eth0 is joined to the
                          new interface NAME of this machine; needs root
  --camera N=SOURCE       test, test:WIDTHxHEIGHT, a video file, a V4L2 device,
                          an address, or none; it stays for later starts
  --microphone N=SOURCE   tone, a sound file, alsa:DEVICE or an address, for sound
                          input N: 1 is the first one of the unit itself
  --loudspeaker N=TARGET  FILE.wav or alsa:DEVICE, for sound output N: 0 plays what
                          other units send, 1 messages and the monitor's sound
  --disk N=FILE[:SIZE]    image file or block device of hard disk N, as in
                          --disk 1=more.img:8G, or none
  --card FILE[:SIZE]      image file of the memory card, or none
  --plugged DIR           folder whose image files, and links to drives of this
                          machine, are plugged USB drives
  --writer DEVICE         this machine's disc writer, as in --writer /dev/sr0;
                          without it discs are files in DIR/discs
  --serial N=DEVICE       a port of this machine as COM N, as in
                          --serial 4=/dev/ttyUSB0; others are in DIR/serial
  --keyboard N=DEVICE     a keyboard of this machine for scripts, as in
                          --keyboard 1=/dev/input/event3
  --no-supervisor         run in this process, for a debugger
  --movable-time          for tests: "time +SECONDS" on board.sock lets time pass
)";

namespace {

constexpr int MOST_CAMERAS = 32;
constexpr int LAST_SOUND_CHANNEL = 1;
constexpr int MOST_DISKS = 20;
constexpr int MOST_SERIAL = 9;
constexpr int MOST_KEYBOARDS = 16;

// Bytes, or with K, M, G or T behind the number.
std::optional<int64_t> image_size(std::string_view text) {
    constexpr std::string_view units = "KMGT";
    int shift = 0;
    if (!text.empty()) {
        const size_t unit = units.find(text.back());
        if (unit != units.npos) {
            shift = 10 * (int(unit) + 1);
            text.remove_suffix(1);
        }
    }
    const std::optional<int64_t> count = whole_number<int64_t>(text);
    if (!count || *count <= 0 || *count > INT64_MAX >> shift) {
        return std::nullopt;
    }
    return *count << shift;
}

std::string absolute(std::string_view path) {
    if (path.empty() || path[0] == '/') {
        return std::string(path);
    }
    char* here = realpath(".", nullptr);
    std::string full = std::string(here ? here : ".") + "/" + std::string(path);
    free(here);
    return full;
}

// "FILE" or "FILE:SIZE"; a colon that no size follows belongs to the name.
image_option image(std::string_view text) {
    const size_t colon = text.rfind(':');
    if (colon != text.npos) {
        if (const std::optional<int64_t> size = image_size(text.substr(colon + 1))) {
            return {absolute(text.substr(0, colon)), *size};
        }
    }
    return {absolute(text), 0};
}

image_option image_or_none(std::string_view text) {
    return text == "none" ? image_option{} : image(text);
}

// "N=REST" with N from lowest to highest.
bool numbered(std::string_view text, int lowest, int highest, int& index, std::string_view& rest) {
    const size_t equals = text.find('=');
    if (equals == text.npos || equals + 1 == text.size()) {
        return false;
    }
    const std::optional<int64_t> value = whole_number<int64_t>(text.substr(0, equals));
    if (!value || *value < lowest || *value > highest) {
        return false;
    }
    index = int(*value);
    rest = text.substr(equals + 1);
    return true;
}

std::string camera_source(std::string_view source) {
    const bool named = source == "none" || source.starts_with("test") || source.find("://") != source.npos;
    return named ? std::string(source) : absolute(source);
}

std::string sound_place(std::string_view place) {
    const bool named =
        place == "none" || place == "tone" || place.starts_with("alsa:") || place.find("://") != place.npos;
    return named ? std::string(place) : absolute(place);
}

bool is_interface_name(std::string_view name) {
    constexpr size_t LONGEST = 15;
    return name.size() <= LONGEST && name != "lo" && std::ranges::all_of(name, [](char c) {
               return is_digit(c) || (lower_case(c) >= 'a' && lower_case(c) <= 'z') || c == '-' || c == '_';
           });
}

std::string parse_value(std::string_view option, std::string_view value, board_options& out) {
    int index = 0;
    std::string_view rest;
    if (option == "--data") {
        out.data = absolute(value);
    } else if (option == "--port-offset") {
        const std::optional<int64_t> offset = whole_number<int64_t>(value);
        if (!offset || *offset < 0 || *offset > 60000) {
            return "--port-offset takes a number from 0 to 60000.";
        }
        out.port_offset = int(*offset);
    } else if (option == "--bind") {
        out.bind = value;
        if (!ip4_address(value)) {
            return "--bind takes an address, as in --bind 0.0.0.0.";
        }
    } else if (option == "--own-network") {
        if (!is_interface_name(value)) {
            return "--own-network takes the name of a new interface, as in --own-network unit0.";
        }
        out.own_network = value;
    } else if (option == "--camera") {
        if (!numbered(value, 1, MOST_CAMERAS, index, rest)) {
            return "--camera takes a number from 1 to 32 and a source, as in --camera 1=test.";
        }
        out.cameras[index] = camera_source(rest);
    } else if (option == "--microphone" || option == "--loudspeaker") {
        if (!numbered(value, 0, LAST_SOUND_CHANNEL, index, rest)) {
            return std::string(option) + " takes 0 or 1 and a place, as in " + std::string(option) +
                   " 1=alsa:default.";
        }
        (option == "--microphone" ? out.microphones : out.loudspeakers)[index] = sound_place(rest);
    } else if (option == "--disk") {
        if (!numbered(value, 0, MOST_DISKS - 1, index, rest)) {
            return "--disk takes a number from 0 to 19 and a file, as in --disk 1=more.img:8G.";
        }
        out.disks[index] = image_or_none(rest);
    } else if (option == "--serial") {
        if (!numbered(value, 1, MOST_SERIAL, index, rest)) {
            return "--serial takes a number from 1 to 9 and a device, as in --serial 4=/dev/ttyUSB0.";
        }
        out.serial[index] = absolute(rest);
    } else if (option == "--keyboard") {
        if (!numbered(value, 0, MOST_KEYBOARDS - 1, index, rest)) {
            return "--keyboard takes a number from 0 to 15 and a device, as in --keyboard "
                   "1=/dev/input/event3.";
        }
        out.keyboards[index] = absolute(rest);
    } else if (option == "--card") {
        out.card = image_or_none(value);
    } else if (option == "--writer") {
        out.writer = absolute(value);
    } else {
        out.plugged = absolute(value);
    }
    return {};
}

} // namespace

std::string parse_arguments(std::span<const char* const> arguments, board_options& out) {
    constexpr std::string_view with_value[] = {
        "--data",   "--port-offset", "--bind",   "--camera",   "--disk",       "--card",       "--plugged",
        "--serial", "--own-network", "--writer", "--keyboard", "--microphone", "--loudspeaker"};
    if (!arguments.empty() && arguments[0][0] != '-') {
        out.product = arguments[0];
        if (out.product != "hxr2" && out.product != "wmt5") {
            return "There is no product \"" + out.product + "\": name hxr2 or wmt5.";
        }
        arguments = arguments.subspan(1);
    }
    out.data = absolute("data/" + out.product);
    bool card_named = false;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string_view option = arguments[i];
        if (option == "--no-supervisor") {
            out.supervisor = false;
            continue;
        }
        if (option == "--movable-time") {
            out.movable_time = true;
            continue;
        }
        if (std::find(std::begin(with_value), std::end(with_value), option) == std::end(with_value)) {
            return "Unknown option \"" + std::string(option) + "\": --help lists them.";
        }
        if (++i == arguments.size() || arguments[i][0] == '\0') {
            return std::string(option) + " needs a value.";
        }
        card_named |= option == "--card";
        if (std::string problem = parse_value(option, arguments[i], out); !problem.empty()) {
            return problem;
        }
    }

    const auto is_further = [](const auto& camera) { return camera.first > 1 && camera.second != "none"; };
    if (out.product == "wmt5" && std::ranges::any_of(out.cameras, is_further)) {
        return "The camera wmt5 has one sensor: --camera 1=SOURCE says what it sees.";
    }
    if (!out.own_network.empty()) { // nobody else is there who could use its ports
        out.port_offset = 0;
        out.bind = "0.0.0.0";
    }
    if (!out.disks.contains(0)) {
        out.disks[0] = {out.data + "/disk0.img", 0, true};
    }
    std::erase_if(out.disks, [](const auto& disk) { return disk.second.file.empty(); });
    if (!card_named) {
        out.card = {out.data + "/card.img", int64_t(512) << 20, true};
    }
    if (out.plugged.empty()) {
        out.plugged = out.data + "/plugged";
    }
    return {};
}
