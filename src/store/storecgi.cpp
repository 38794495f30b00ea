#include "store/storecgi.h"

#include "base/format.h"
#include "base/text.h"
#include "hub/cgi.h"
#include "os/log.h"
#include "store/partitionreader.h"
#include "store/protection.h"
#include "store/reading.h"
#include "store/realmsetup.h"
#include "store/timelist.h"
#include "store/totals.h"

#include <openssl/evp.h>

#include <algorithm>
#include <array>
#include <climits>
#include <memory>
#include <vector>

namespace {

constexpr int REALMS = 32;

// partition_info.cgi

constexpr web_argument format_alone[] = {{"format", "csv"}};

int partition_info_cgi(web_answer& to, const web_query<format_alone>& ask) {
    int32_t earliest = 0; // protected
    for (const stored_partition& stored : fs_partitions_between(domain_selector::any, 0, INT32_MAX)) {
        if (stored.record.protect > PROTECT_RESERVED && earliest == 0) {
            earliest = stored.record.start_time;
        }
    }
    const store_totals totals = fs_get_totals();
    const bool has_domains = totals.of_domain[1] > 0;
    if (ask["format"] == "csv") {
        std::string text = strprintf("%d, %d, %d, %d, %d, %d", totals.storage_mb, totals.partitions,
                                     totals.max_protected, totals.protected_now, totals.reserved, earliest);
        if (has_domains) {
            text += strprintf("%d, %d", totals.of_domain[0], totals.of_domain[1]);
        }
        return to.text(text + "\n\n");
    }
    std::string text =
        strprintf("Video storage = %d MB\nVideo Partitions = %d\nMax protected partitions = %d\n"
                  "Protected partitions = %d\nReserved partitions = %d\nEarliest protected = %d\n",
                  totals.storage_mb, totals.partitions, totals.max_protected, totals.protected_now,
                  totals.reserved, earliest);
    if (has_domains) {
        text += strprintf("Primary Domain Video Partitions = %d\nSecondary Domain Video Partitions = %d\n",
                          totals.of_domain[0], totals.of_domain[1]);
    }
    return to.text(text);
}

// vrealms.cgi

constexpr std::string_view REALM_SCRIPT =
    "var realm_data = new realm_data_array();\r\nfunction realm_data_entry(realm, drive, path, nfiles "
    ")\r\n{\r\n"
    " this.realm = realm;\r\n this.drive = drive;\r\n this.path = path;\r\n this.nfiles = nfiles;\r\n return "
    "this;\r\n}\r\nfunction realm_data_array()\r\n{\r\n\tthis.length = 0;\r\n";

std::string script_end(int length) {
    return strprintf("\tthis.length = %d;\r\n\treturn this;\r\n}\r\n", length);
}

int vrealms_cgi(web_answer& to, const web_query<format_alone>& ask) {
    log_printf(LOG_DEBUG, "FSIMAGEP: Uploading index data...\n");
    const std::vector<realm_facts> realms = fs_get_realms();
    if (ask["format"] == "js") {
        std::string text(REALM_SCRIPT);
        int length = 0;
        for (const realm_facts& realm : realms) {
            if (realm.nfiles > 0) {
                text += strprintf("\tthis[%d] = new realm_data_entry(%d, \"%s\", \"%s\", %d );\r\n", ++length,
                                  realm.number, realm.drive.c_str(), realm.path.c_str(), realm.nfiles);
            }
        }
        return to.text(text + script_end(length));
    }
    std::array<realm_facts, REALMS> slots; // unused ones too
    for (const realm_facts& realm : realms) {
        slots[size_t(realm.number)] = realm;
    }
    std::string text;
    for (int number = 0; number < REALMS; ++number) {
        const realm_facts& realm = slots[size_t(number)];
        text += strprintf("%d, %s, %s, %d\n", number, realm.drive.c_str(), realm.path.c_str(), realm.nfiles);
    }
    return to.text(text);
}

// vindex.cgi

constexpr web_argument index_arguments[] = {{"format", "csv"}, {"realm", "0"}, {"fileno", "0"}};

int vindex_cgi(web_answer& to, const web_query<index_arguments>& ask) {
    const partition_place place = {int(ask.number("realm", -1, REALMS)),
                                   int(ask.number("fileno", -1, INT_MAX))};
    if (place.realm < 0 || place.realm >= REALMS) {
        log_printf(LOG_DEBUG, "FSIMAGE: Bad realm no %d for vindex.cgi\n", place.realm);
        return 404;
    }
    partition_record record;
    partition_reader partition;
    const std::string path = fs_partition_path(place);
    if (!fs_get_partition(place, record) || record.start_time == 0 || partition.open(path) != 0) {
        log_printf(LOG_DEBUG, "FSIMAGEP: vindex_cgi - Error opening next read partition num %d(%s)\n",
                   place.file, path.c_str());
    }
    if (ask["format"] != "csv") {
        return to.text("");
    }
    log_printf(LOG_DEBUG, "FSIMAGEP: Uploading index data...\n");
    const int entries = partition.is_open() ? partition.entries() : 0;
    std::string list;
    index_info info;
    for (int entry = 0; entry < entries && partition.get_index_info(entry, info); ++entry) {
        if (to.client().replay_cameras.has(info.camera)) {
            list += strprintf("%d, %d, 0x%02X, %d, %d, %u\n", entry, info.camera, info.flags, info.time,
                              info.ms, info.offset);
        }
    }
    const int status = to.text(list);
    log_printf(LOG_DEBUG, "FSIMAGEP: Upload complete\n");
    return status;
}

// vparts.cgi

constexpr web_argument parts_arguments[] = {
    {"mode", "read"},       {"time", "0"},      {"range", "2147483647"}, {"expiry", "0"},
    {"watermark", "false"}, {"wmarkstep", "1"}, {"format", "js"},        {"listlength", "100"},
    {"pathstyle", "short"}, {"filter", "none"}, {"domain", "any"},
};
using parts_query = web_query<parts_arguments>;

// The masks in the entries are numbers.
constexpr std::string_view SCRIPT_PARAMETERS =
    "filename, start_time, end_time, expiry_time, n_entries, cam_mask, watermark )";
constexpr std::string_view SCRIPT_FIELDS =
    " this.file = filename;\r\n this.start_time = start_time;\r\n this.end_time = end_time;\r\n "
    "this.expiry_time = "
    "expiry_time;\r\n this.n_entries = n_entries;\r\n this.cam_mask = cam_mask;\r\n this.watermark = "
    "watermark;\r\n "
    "return this;\r\n}\r\nfunction partition_data_array()\r\n{\r\n\tthis.length = 0;\r\n";

std::string parts_script(bool with_path) {
    std::string text = "var partition_data = new partition_data_array();\r\nfunction partition_data_entry(";
    text += with_path ? "realm_path, " : "";
    text += SCRIPT_PARAMETERS;
    text += "\r\n{\r\n";
    text += with_path ? " this.realm = realm_path;\r\n" : "";
    return text += SCRIPT_FIELDS;
}

// A digest of every n-th block, by which anybody who has the file can tell that it is as it was recorded.
// None while it is written.
std::string watermark_of(partition_place place, int step, web_answer& to) {
    partition_reader partition;
    if (partition.open(fs_partition_path(place)) != 0 || partition.is_written()) {
        return "";
    }
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> digest(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    EVP_DigestInit_ex(digest.get(), EVP_sha256(), nullptr);
    index_info info;
    std::vector<uint8_t> block;
    for (int entry = 0; partition.get_index_info(entry, info) && to.connected(); entry += step) {
        if (partition.read_block(info, block) == 0) {
            EVP_DigestUpdate(digest.get(), block.data(), block.size());
        }
    }
    uint8_t sum[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    EVP_DigestFinal_ex(digest.get(), sum, &size);
    std::string text;
    for (const uint8_t byte : std::span(sum, size)) {
        text += hex_byte(byte);
    }
    return text;
}

struct wanted_span {
    domain_selector domain;
    int32_t from;
    int32_t to;
};

wanted_span span_of(const parts_query& ask) {
    const std::string& domain = ask["domain"];
    const int64_t from = ask.number("time", 0, INT32_MAX);
    const int64_t to = std::min<int64_t>(from + ask.number("range", 0, INT32_MAX), INT32_MAX);
    return {domain == "primary"     ? domain_selector::primary
            : domain == "secondary" ? domain_selector::secondary
                                    : domain_selector::any,
            int32_t(from), int32_t(to)};
}

int list_partitions(web_answer& to, const parts_query& ask) {
    const wanted_span span = span_of(ask);
    const bool is_script = ask["format"] == "js";
    const bool with_path = ask["pathstyle"] == "long";
    const int64_t most = ask.number("listlength", 0, INT_MAX);
    const int step = int(ask.number("wmarkstep", 1, INT_MAX));
    std::vector<std::string> realm_paths(REALMS);
    for (const realm_facts& realm : fs_get_realms()) {
        realm_paths[size_t(realm.number)] = realm.path;
    }
    std::string list = is_script ? parts_script(with_path) : "";
    int length = 0;
    for (const auto& [place, record] : fs_partitions_between(span.domain, span.from, span.to)) {
        const mask64 cameras = record.camera_mask & to.client().replay_cameras;
        if (cameras.empty() && !record.camera_mask.empty()) {
            continue;
        }
        if (length >= most || !to.connected()) {
            break;
        }
        ++length;
        const char* quote = is_script ? "\"" : "";
        const std::string path = with_path ? quote + realm_paths[size_t(place.realm)] + quote + ", " : "";
        const std::string mark = ask["watermark"] == "true" ? watermark_of(place, step, to) : "";
        const std::string fields =
            strprintf("%s%sDIR%05d/VID%05d.PAR%s, %d, %d, %d, %d, 0x%08X%08X, %s%s%s", path.c_str(), quote,
                      place.file >> 6, place.file, quote, record.start_time, record.end_time,
                      record.protect > PROTECT_RESERVED ? record.protect : 0, record.entries, cameras.high,
                      cameras.low, quote, mark.c_str(), quote);
        list += is_script ? strprintf("\tthis[%d] = new partition_data_entry(", length) + fields + " );\r\n"
                          : fields + "\n";
    }
    return to.text(is_script ? list + script_end(length) : list);
}

int protect_partitions(web_answer& to, const parts_query& ask) {
    const wanted_span span = span_of(ask);
    const auto partitions = fs_partitions_between(domain_selector::primary, span.from, span.to);
    if (partitions.empty()) {
        return 404;
    }
    const int32_t until = int32_t(ask.number("expiry", INT32_MIN, INT32_MAX));
    const bool protects = until < 0 || until > PROTECT_RESERVED;
    const int32_t first = std::max(span.from, partitions[0].record.start_time);
    const int32_t from = protects ? fs_key_time(domain_selector::primary, first) : first;
    switch (const int result = fs_protect(from, span.to, until)) {
    case PROTECT_UNSAVED:
        return to.text("A disk can't be written: don't rely on this change.", 503);
    case PROTECT_NO_ROOM:
        return to.text("Not all of this is protected: the room for protected recordings is full. "
                       "The settings of \"Recording\" can give them more.",
                       503);
    default:
        return result < 0 ? 503 : to.html("Image protection in progress<br><br>");
    }
}

int vparts_cgi(web_answer& to, const parts_query& ask) {
    const std::string& mode = ask["mode"];
    log_printf(LOG_DEBUG, "FSIMAGEP: mode = %s, filter=%s\n", mode.c_str(), ask["filter"].c_str());
    if (mode != "protect" && mode != "reinitialise") {
        return list_partitions(to, ask);
    }
    if (!to.client().sees_all) { // a partition holds pictures of all cameras
        return 403;
    }
    if (mode == "protect") {
        return protect_partitions(to, ask);
    }
    for (const realm_facts& realm : fs_get_realms()) {
        fs_reinitialise_realm(realm.path);
    }
    return 200;
}

} // namespace

void storecgi_init() {
    web_cgi_register("partition_info.cgi", partition_info_cgi, cgi_effect::reads);
    web_cgi_register("vrealms.cgi", vrealms_cgi, cgi_effect::reads);
    web_cgi_register("vindex.cgi", vindex_cgi, cgi_effect::reads);
    web_cgi_register("vparts.cgi", vparts_cgi, cgi_effect::changes, cgi_mark::harmless);
}
