/*
 * Turns text files of sections and lines into realm settings and camera masks, and writes a
 * realm's own file. The realm file and the list of named realms share take_line, so a setting is
 * read the same way in both. Settings start from what the caller or the defaults hold, and lines
 * change them in the order they come. Masks go another way: a "domain" line picks the domain that
 * the mask lines after it fill.
 */
#include "store/realmconfig.h"

#include "base/files.h"
#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "os/log.h"

namespace {

std::string config_path(const std::string& realm) {
    return realm + "/realm.vidcfg.ini";
}

constexpr int SMALLEST_PARTITION = 1 << 20;

// Ties a name in the file to the int member it sets. Without a log text the value is taken
// silently.
struct number_key {
    const char* name;
    int realm_config::*field;
    const char* log = nullptr;
};
constexpr number_key number_keys[] = {
    {"max_blocks", &realm_config::nfiles},
    {"file_size", &realm_config::filesize, "FSIMAGEP: filesize = %d\n"},
    {"cluster_offset", &realm_config::cluster_offset},
    {"disk_offset", &realm_config::part_offset, "FSIMAGEP: disk_offset = %d\n"},
    {"day_mask", &realm_config::daymask},
    {"month_mask", &realm_config::monthmask},
};

void take_line(const section_line& line, realm_config& config) {
    const std::optional<int> number = leading_number(line.value);
    for (const number_key& key : number_keys) {
        // A value that doesn't start with a number leaves the field as it was.
        if (line.has(key.name) && number) {
            config.*key.field = *number;
            if (key.log) {
                log_printf(LOG_DEBUG, key.log, *number);
            }
        }
    }
    if (line.has("write_type")) {
        // Any other value switches buffering off again, so the last write_type line counts.
        config.buffered_write = line.value == "buffered";
    }
    // An empty number equals neither 1 nor 2, so a missing or other value keeps the domain set
    // before.
    if (line.has("record_domain") && (number == 1 || number == 2)) {
        config.record_domain = domain_number(*number);
    }
    // The value isn't looked at, and no later line takes the flag back.
    config.read_only = config.read_only || line.has("read_only");
    config.disabled = config.disabled || line.has("disabled");
}

// "camera_mask 0F", with blanks or an equals sign between
bool take_value(std::string_view line, std::string_view name, std::string_view& value) {
    if (!line.starts_with(name)) {
        return false;
    }
    value = line.substr(name.size());
    // With nothing but blanks left the search gives npos. The min turns that into the full length,
    // as removing more than the view holds is undefined. "camera_mask = 0x0F" ends as "0F".
    value.remove_prefix(std::min(value.find_first_not_of(" \t="), value.size()));
    if (value.starts_with("0x")) {
        value.remove_prefix(2);
    }
    return true;
}

void take_masks(const text_section& section, all_domain_masks& domains) {
    // Mask lines before any "domain" line belong to domain 1, and each section starts there again.
    domain_masks* domain = &domains[0];
    for (const section_line& line : section.lines) {
        std::string_view value;
        if (take_value(line.text, "domain", value)) {
            const int number = leading_number(value).value_or(0);
            if (number < 1 || number > RECORD_DOMAINS) {
                log_printf(LOG_DEBUG, "FSIMAGEP: parse_domain_file() - illegal record domain value %d\n",
                           number);
                // The rest of the section is dropped, since its masks would otherwise land in the
                // domain before. Masks taken so far stay.
                return;
            }
            domain = &domains[size_t(number - 1)];
        } else if (take_value(line.text, "camera_mask", value)) {
            domain->cameras = mask64_from_hex(value);
            log_printf(LOG_DEBUG, "FSIMAGEP: domain %d, cameras %x\n", int(domain - &domains[0]) + 1,
                       domain->cameras.low);
        } else if (take_value(line.text, "audio_mask", value)) {
            domain->audio = mask64_from_hex(value);
            log_printf(LOG_DEBUG, "FSIMAGEP: domain %d, audio %x\n", int(domain - &domains[0]) + 1,
                       domain->audio.low);
        }
    }
}

} // namespace

bool read_realm_config(const std::string& realm, realm_config& config) {
    std::vector<text_section> sections;
    if (!read_section_file(config_path(realm).c_str(), sections)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: unable to locate realm configuration file %s, use defaults\n",
                   config_path(realm).c_str());
        return false;
    }
    // Section names don't matter here; lines of all sections are taken.
    for (const text_section& section : sections) {
        for (const section_line& line : section.lines) {
            take_line(line, config);
        }
    }
    // Also catches zero and negative sizes, which must not reach the divisions by filesize when
    // files are counted. file_size=500000 becomes 10485760.
    if (config.filesize < SMALLEST_PARTITION) {
        config.filesize = realm_config().filesize;
    }
    config.self_configured = true;
    return true;
}

bool write_realm_config(const std::string& realm, const realm_config& config) {
    const std::string path = config_path(realm);
    log_printf(LOG_DEBUG, "FSAIMGEP: create realm.vidcfg.ini for %s\n", realm.c_str());
    fs_mktree(path.c_str());
    // max_blocks is written as -1 whatever config.nfiles holds, so that a later build fits as many
    // files as the drive takes. Settings not written here come back as defaults.
    return write_whole_file(path.c_str(),
                            strprintf("[Custom Realm]\r\nmax_blocks=-1\r\nfile_size=%d\r\n"
                                      "disk_offset=%d\r\nrecord_domain=%d\r\n",
                                      config.filesize, config.part_offset, int(config.record_domain)));
}

all_domain_masks read_domain_masks() {
    constexpr const char* path = "/appdrive/etc/vidcfg/domain_mask.ini";
    all_domain_masks domains = {};
    std::vector<text_section> sections;
    if (!read_section_file(path, sections)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: parse_domain_file() - no config file %s, setting defaults\n", path);
    }
    for (const text_section& section : sections) {
        take_masks(section, domains);
    }
    return domains;
}

bool read_video_configuration(const std::string& path, std::vector<named_realm>& realms) {
    std::vector<text_section> sections;
    if (!read_section_file(path.c_str(), sections)) {
        return false;
    }
    for (const text_section& section : sections) {
        // Compares just the 9 letters of the word, without case, so "Partition2" counts too.
        if (str_nicmp(section.name, "partition", 9) != 0) {
            continue;
        }
        named_realm realm;
        for (const section_line& line : section.lines) {
            if (line.has("path")) {
                realm.path = line.value;
            } else {
                take_line(line, realm.config);
            }
        }
        // A section without a path is left out. The others are added behind what the list already
        // holds.
        if (!realm.path.empty()) {
            realms.push_back(realm);
        }
    }
    return true;
}
