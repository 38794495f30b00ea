#include "fs/fat/folder.h"

#include "base/bytes.h"
#include "base/text.h"
#include "base/utf8.h"
#include "fs/filesys.h"

#include <algorithm>
#include <cstring>

namespace fat {

namespace {

constexpr int PIECE_CHARACTERS = 13;
constexpr int MAX_PIECES = 20;
constexpr size_t LONGEST_NAME = 255; // bytes
constexpr uint8_t LAST_PIECE = 0x40;
constexpr uint8_t piece_places[PIECE_CHARACTERS] = {1, 3, 5, 7, 9, 14, 16, 18, 20, 22, 24, 28, 30};

bool is_printable(unsigned unit) {
    return unit >= 0x20 && unit <= 0x7E;
}

bool fits_short_name(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
           (c != 0 && std::strchr("$%'-_@~`!(){}^#&", c) != nullptr);
}

bool is_ascii(std::string_view name) {
    return std::all_of(name.begin(), name.end(), [](char c) { return uint8_t(c) < 0x80; });
}

// Latin, Greek without accents, and Cyrillic; none becomes a letter of ASCII.
uint32_t capital(uint32_t character) {
    if (character < 0x80)
        return uint8_t(upper_case(char(character)));
    if ((character >= 0xE0 && character <= 0xFE && character != 0xF7) ||
        (character >= 0x3B1 && character <= 0x3C9 && character != 0x3C2) ||
        (character >= 0x430 && character <= 0x44F))
        return character - 32;
    if (character >= 0x450 && character <= 0x45F)
        return character - 80;
    if ((character >= 0x100 && character <= 0x137) || (character >= 0x14A && character <= 0x177))
        return character & ~1u;
    if ((character >= 0x139 && character <= 0x148) || (character >= 0x179 && character <= 0x17E))
        return (character - 1) | 1;
    return character;
}

std::u32string in_capitals(std::string_view name) {
    std::u32string characters = utf8_to_codepoints(name);
    std::transform(characters.begin(), characters.end(), characters.begin(), capital);
    return characters;
}

bool same_name(std::string_view a, std::string_view b) {
    return equal_without_case(a, b) || (!is_ascii(a) && in_capitals(a) == in_capitals(b));
}

uint32_t hash_name(std::string_view name) {
    uint32_t hash = 2166136261;
    if (!is_ascii(name)) {
        for (char32_t character : in_capitals(name))
            hash = (hash ^ character) * 16777619;
        return hash;
    }
    for (char c : name)
        hash = (hash ^ uint8_t(upper_case(c))) * 16777619;
    return hash;
}

uint32_t hash_alias(const short_name& alias) {
    return ~hash_name({alias.data(), alias.size()});
}

uint8_t checksum(const uint8_t* name) {
    uint8_t sum = 0;
    for (int i = 0; i < 11; ++i)
        sum = uint8_t((sum >> 1) + (sum << 7) + name[i]);
    return sum;
}

bool is_file(const uint8_t* entry) {
    bool is_dots = entry[0] == '.' && (entry[1] == ' ' || (entry[1] == '.' && entry[2] == ' '));
    return entry[0] != ENTRY_DELETED && !is_dots && (entry[ENTRY_ATTRIBUTES] & FILE_LABEL) == 0;
}

// As it stands on the disk
std::u16string units_of(std::string_view name) {
    std::u16string units;
    for (char32_t character : utf8_to_codepoints(name)) {
        if (character > 0xFFFF) {
            units += char16_t(0xD7C0 + (character >> 10));
            character = 0xDC00 + (character & 0x3FF);
        }
        units += char16_t(character);
    }
    return units;
}

// Empty when it can't be shown: other systems may have written anything.
std::string shown_name(const std::u16string& units) {
    std::string name;
    for (size_t at = 0; at < units.size();) {
        const bool first = units[at] >= 0xD800 && units[at] < 0xDC00;
        const bool paired =
            first && at + 1 < units.size() && units[at + 1] >= 0xDC00 && units[at + 1] < 0xE000;
        const uint32_t character =
            paired ? 0x10000 + ((units[at] - 0xD800u) << 10) + (units[at + 1] - 0xDC00u) : units[at];
        at += paired ? 2 : 1;
        char bytes[4];
        name.append(bytes, size_t(codepoint_to_utf8(character, bytes)));
    }
    return name.size() <= LONGEST_NAME && is_utf8(name) &&
                   std::none_of(name.begin(), name.end(), is_control) &&
                   name.find_first_of("/\\:") == name.npos
               ? name
               : "";
}

std::string shown_short_name(const uint8_t* entry) {
    std::string name;
    auto add = [&](int from, int to, bool lower) {
        while (to > from && entry[to - 1] == ' ')
            --to;
        for (int i = from; i < to; ++i) {
            char c = is_printable(entry[i]) && entry[i] != '/' && entry[i] != '\\' ? char(entry[i]) : '_';
            name += lower && c >= 'A' && c <= 'Z' ? char(c + 32) : c;
        }
    };
    add(0, 8, (entry[ENTRY_CASE] & 8) != 0);
    if (entry[8] != ' ') {
        name += '.';
        add(8, 11, (entry[ENTRY_CASE] & 16) != 0);
    }
    return name;
}

// A name that is a short name already. Its letters become capitals.
bool as_short_name(std::string_view name, short_name& alias) {
    size_t dot = name.find('.');
    std::string_view base = name.substr(0, dot);
    std::string_view extension = dot == name.npos ? "" : name.substr(dot + 1);
    if (base.empty() || base.size() > 8 || extension.size() > 3 || (dot != name.npos && extension.empty()))
        return false;
    alias.fill(' ');
    std::transform(base.begin(), base.end(), alias.begin(), [](char c) { return upper_case(c); });
    std::transform(extension.begin(), extension.end(), alias.begin() + 8,
                   [](char c) { return upper_case(c); });
    return std::all_of(alias.begin(), alias.begin() + base.size(), fits_short_name) &&
           std::all_of(alias.begin() + 8, alias.begin() + 8 + extension.size(), fits_short_name);
}

struct alias_parts {
    std::string base; // at most six characters
    std::string extension;
};

alias_parts split_name(std::string_view name) {
    name.remove_prefix(std::min(name.find_first_not_of(" ."), name.size()));
    size_t dot = name.rfind('.');
    auto usable = [](std::string_view part, size_t most) {
        std::string result;
        for (char c : part)
            if (c != ' ' && c != '.' && result.size() < most)
                result += fits_short_name(upper_case(c)) ? upper_case(c) : '_';
        return result;
    };
    return {usable(name.substr(0, dot), 6), dot == name.npos ? "" : usable(name.substr(dot + 1), 3)};
}

// Paths come without the dots and blanks that end a name; other systems may have written them.
std::string_view trim_name(std::string_view name) {
    return name.substr(0, name.find_last_not_of(" .") + 1);
}

} // namespace

bool is_valid_name(std::string_view name) {
    return !name.empty() && name.size() <= LONGEST_NAME && name.find_first_of("\"*/:<>?\\|") == name.npos &&
           is_utf8(name) && std::none_of(name.begin(), name.end(), is_control);
}

int folder::first_slot(int slot) const {
    uint8_t sum = checksum(entry(slot));
    for (int piece = 1; piece <= MAX_PIECES && piece <= slot; ++piece) {
        const uint8_t* part = entry(slot - piece);
        if (part[0] == ENTRY_DELETED || part[ENTRY_ATTRIBUTES] != ATTRIBUTES_PIECE ||
            part[PIECE_CHECKSUM] != sum || (part[0] & 0x3F) != piece)
            return slot;
        if (part[0] & LAST_PIECE)
            return slot - piece;
    }
    return slot;
}

std::string folder::name(int slot) const {
    std::u16string units;
    for (int piece = slot - 1, first = first_slot(slot); piece >= first; --piece) {
        for (uint8_t place : piece_places) {
            uint16_t unit = load<uint16_t>(entry(piece) + place);
            if (unit == 0)
                break;
            units += char16_t(unit);
        }
    }
    std::string name = shown_name(units);
    return name.empty() ? shown_short_name(entry(slot)) : name;
}

int folder::next(int slot) const {
    for (; slot < end; ++slot)
        if (is_file(entry(slot)))
            return slot;
    return -1;
}

int folder::find(std::string_view wanted) const {
    auto [from, to] = index.equal_range(hash_name(wanted));
    for (auto match = from; match != to; ++match)
        if (same_name(trim_name(name(match->second)), wanted))
            return match->second;
    return -1;
}

int folder::find_twin(int slot) const {
    std::string wanted = name(slot);
    short_name alias;
    std::memcpy(alias.data(), entry(slot), alias.size());
    for (uint32_t hash : {hash_name(trim_name(wanted)), hash_alias(alias)}) {
        auto [from, to] = index.equal_range(hash);
        for (auto match = from; match != to; ++match) {
            int other = match->second;
            if (other != slot && (std::memcmp(entry(other), alias.data(), alias.size()) == 0 ||
                                  same_name(name(other), wanted)))
                return other;
        }
    }
    return -1;
}

bool folder::has_alias(const short_name& alias) const {
    auto [from, to] = index.equal_range(hash_alias(alias));
    return std::any_of(from, to, [&](auto& match) {
        return std::memcmp(entry(match.second), alias.data(), alias.size()) == 0;
    });
}

void folder::add_to_index(int slot) {
    short_name alias;
    std::memcpy(alias.data(), entry(slot), alias.size());
    index.emplace(hash_name(trim_name(name(slot))), slot);
    index.emplace(hash_alias(alias), slot);
}

void folder::remove_from_index(int slot) {
    short_name alias;
    std::memcpy(alias.data(), entry(slot), alias.size());
    for (uint32_t hash : {hash_name(trim_name(name(slot))), hash_alias(alias)}) {
        auto [from, to] = index.equal_range(hash);
        auto match = std::find_if(from, to, [&](auto& item) { return item.second == slot; });
        if (match != to)
            index.erase(match);
    }
}

void folder::build_index() {
    changed.assign(bytes.size() / SECTOR / 64 + 1, 0);
    index.clear();
    for (end = 0; end < slots() && entry(end)[0] != ENTRY_END; ++end)
        if (is_file(entry(end)))
            add_to_index(end);
    // Nothing counts behind the end, whatever is written there; it must be empty before the end moves.
    for (int slot = end; slot < slots(); ++slot) {
        if (std::any_of(entry(slot), entry(slot) + ENTRY, [](uint8_t byte) { return byte != 0; })) {
            std::memset(entry(slot), 0, ENTRY);
            touch(slot);
        }
    }
}

void folder::grow(cluster_run run, uint32_t cluster_size) {
    if (!runs.empty() && runs.back().end() == run.first)
        runs.back().count += run.count;
    else
        runs.push_back(run);
    bytes.resize(bytes.size() + size_t(run.count) * cluster_size);
    changed.resize(bytes.size() / SECTOR / 64 + 1);
}

int folder::find_room(int count) {
    int found = 0;
    for (int slot = room[size_t(count)]; slot < slots(); ++slot) {
        found = slot >= end || entry(slot)[0] == ENTRY_DELETED ? found + 1 : 0;
        if (found == count) {
            room[size_t(count)] = slot + 1;
            return slot + 1 - count;
        }
    }
    return -1;
}

short_name folder::make_alias(std::string_view name) {
    short_name alias;
    if (as_short_name(name, alias) && !has_alias(alias))
        return alias;
    alias_parts parts = split_name(name);
    int& number = tails.try_emplace(parts.base + '.' + parts.extension, 1).first->second;
    for (;; ++number) {
        std::string tail = '~' + std::to_string(number);
        std::string base = parts.base.substr(0, 8 - tail.size()) + tail;
        alias.fill(' ');
        std::copy(base.begin(), base.end(), alias.begin());
        std::copy(parts.extension.begin(), parts.extension.end(), alias.begin() + 8);
        if (!has_alias(alias))
            return alias;
    }
}

void folder::write_name(int first, std::string_view name, const short_name& alias, const uint8_t* fields) {
    const std::u16string units = units_of(name);
    int pieces = int(units.size()) / PIECE_CHARACTERS + 1;
    uint8_t sum = checksum(reinterpret_cast<const uint8_t*>(alias.data()));
    for (int piece = pieces; piece > 0; --piece) {
        int slot = first + pieces - piece;
        uint8_t* part = entry(slot);
        std::memset(part, 0, ENTRY);
        part[0] = uint8_t(piece | (piece == pieces ? LAST_PIECE : 0));
        part[ENTRY_ATTRIBUTES] = ATTRIBUTES_PIECE;
        part[PIECE_CHECKSUM] = sum;
        size_t at = size_t(piece - 1) * PIECE_CHARACTERS;
        for (uint8_t place : piece_places) {
            store(part + place,
                  at < units.size() ? uint16_t(units[at]) : uint16_t(at == units.size() ? 0 : 0xFFFF));
            ++at;
        }
        touch(slot);
    }
    int slot = first + pieces;
    std::memmove(entry(slot), fields, ENTRY);
    std::memcpy(entry(slot), alias.data(), alias.size());
    entry(slot)[ENTRY_CASE] = 0;
    touch(slot);
    add_to_index(slot);
}

int folder::insert(std::string_view name, const uint8_t* fields) {
    int count = int(units_of(name).size()) / PIECE_CHARACTERS + 2;
    int first = find_room(count);
    if (first < 0)
        return -1;
    end = std::max(end, first + count);
    write_name(first, name, make_alias(name), fields);
    return first + count - 1;
}

void folder::erase(int slot) {
    std::string old_name = name(slot);
    int first = first_slot(slot);
    const char* alias = reinterpret_cast<const char*>(entry(slot));
    if (const char* tail = static_cast<const char*>(std::memchr(alias, '~', 8))) {
        alias_parts parts = split_name(old_name);
        auto hint = tails.find(parts.base + '.' + parts.extension);
        if (hint != tails.end())
            hint->second =
                std::min(hint->second, std::max(1, std::atoi(std::string(tail + 1, alias + 8).c_str())));
    }
    remove_from_index(slot);
    for (int i = first; i <= slot; ++i) {
        entry(i)[0] = ENTRY_DELETED;
        touch(i);
    }
    for (int count = 0; count < int(room.size()); ++count)
        room[size_t(count)] = std::min(room[size_t(count)], std::max(0, first - count + 1));
}

void folder::restore(int first, const std::vector<uint8_t>& old) {
    std::memcpy(entry(first), old.data(), old.size());
    int slot = first + int(old.size() / ENTRY) - 1;
    for (int i = first; i <= slot; ++i)
        touch(i);
    add_to_index(slot);
}

void folder::write_dots(const uint8_t* fields, uint32_t parent) {
    for (int slot : {0, 1}) {
        std::memcpy(entry(slot), fields, ENTRY);
        std::memset(entry(slot), ' ', 11);
        std::memset(entry(slot), '.', size_t(slot) + 1);
        entry(slot)[ENTRY_ATTRIBUTES] = FILE_DIRECTORY;
        store(entry(slot) + ENTRY_SIZE, uint32_t(0));
    }
    set_entry_cluster(entry(0), cluster);
    set_parent(parent);
}

void folder::set_parent(uint32_t parent) {
    set_entry_cluster(entry(1), parent);
    touch(1);
}

bool folder::in_one_sector(int slot) const {
    return first_slot(slot) / ENTRIES_PER_SECTOR == slot / ENTRIES_PER_SECTOR;
}

int folder::insert_over(int slot, std::string_view name) {
    int pieces = int(units_of(name).size()) / PIECE_CHARACTERS + 1;
    if (!in_one_sector(slot) || slot - first_slot(slot) < pieces)
        return -1;
    uint8_t fields[ENTRY];
    std::memcpy(fields, entry(slot), ENTRY);
    erase(slot);
    write_name(slot - pieces, name, make_alias(name), fields);
    return slot;
}

bool folder::is_empty() const {
    return next(0) < 0;
}

} // namespace fat
