#include "unit/eeprom.h"

#include "board/chips/flash.h"
#include "drivers/flashpart.h"
#include "hub/command.h"
#include "hub/config.h"
#include "os/hexdump.h"
#include "os/log.h"
#include "os/os.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <numeric>
#include <span>

namespace {

constexpr size_t DECODER_AREA = 2048;
constexpr size_t FIRST_DECODER = 52;
constexpr size_t DECODER_SIZE = 84;
constexpr size_t REPORT_SIZE = 4096;
constexpr const char* copies[] = {"calibration", "calibration2"};

struct cal_block {
    uint32_t version; // of the save; 0: not valid
    uint32_t modified;
    cal_data cal;
    uint8_t unused1[1704];
    boot_data boot;
    uint8_t unused2[1464];
    uint8_t decoders[2][DECODER_AREA]; // PAL, NTSC
    uint32_t checksum;                 // sum of all bytes before it
};
static_assert(sizeof(cal_block) == 8204 && offsetof(cal_block, boot) == 2056 &&
              offsetof(cal_block, decoders) == 4104);

std::recursive_mutex eeprom_lock;
cal_block block;
int current = -1;
uint32_t last_version;
std::string report = "EEPROM: Initialisation report\r\n"
                     "EEPROM: EEPROM not supported\r\n"
                     "EEPROM: FLASH device used, 2 blocks\r\n";

template <class... T> void add_report(const char* format, T... values) {
    char line[128];
    snprintf(line, sizeof line, format, values...);
    if (report.size() + strlen(line) < REPORT_SIZE) {
        report += line;
    }
}

std::span<uint8_t> bytes_of(cal_block& copy) {
    return {reinterpret_cast<uint8_t*>(&copy), sizeof copy};
}

uint32_t checksum_of(cal_block& copy) {
    const auto summed = bytes_of(copy).first(offsetof(cal_block, checksum));
    return std::accumulate(summed.begin(), summed.end(), uint32_t(0));
}

bool blank(cal_block& copy) {
    const auto bytes = bytes_of(copy);
    return std::all_of(bytes.begin(), bytes.end(), [](uint8_t byte) { return byte == 0xFF; });
}

// A damaged copy is kept for whoever wants to know why.
bool read_copy(int number, cal_block& copy) {
    if (flash_part_read(copies[number], &copy, sizeof copy) != int(sizeof copy)) {
        return false;
    }
    if (copy.checksum == checksum_of(copy)) {
        return copy.version != 0;
    }
    if (!blank(copy)) {
        flash_set_aside(copies[number]);
    }
    return false;
}

template <class T> int save_changed(T& kept, const T* in) {
    std::lock_guard guard(eeprom_lock);
    if (memcmp(&kept, in, sizeof kept) != 0) {
        kept = *in;
        block.modified = 1;
    }
    return block.modified ? eeprom_save_cal_block() : 1;
}

decoder_cal_entry* decoder_entry(int decoder, int standard) {
    const size_t offset = FIRST_DECODER + size_t(decoder) * DECODER_SIZE;
    if (decoder < 0 || offset + sizeof(decoder_cal_entry) > DECODER_AREA) {
        return nullptr;
    }
    return reinterpret_cast<decoder_cal_entry*>(block.decoders[standard != 0] + offset);
}

void report_command(tn_session&) {
    console_printf("\r\n%s", eeprom_report().c_str());
}

// The records in force, but for the password
void hex_command(tn_session&) {
    boot_data boot;
    eeprom_get_boot_data(&boot);
    set_field(boot.password, "**********");
    cal_data calibration;
    eeprom_get_cal_data(&calibration);
    console_printf("Boot data\r\n");
    hex_dump_stream(OS_THREAD_STDOUT_GET(), &boot, sizeof boot, 0, HEX_BYTES);
    console_printf("Calibration data\r\n");
    hex_dump_stream(OS_THREAD_STDOUT_GET(), &calibration, sizeof calibration, 0, HEX_BYTES);
}

} // namespace

int eeprom_load_cal_block() {
    std::lock_guard guard(eeprom_lock);
    static cal_block read[2];
    const bool valid[2] = {read_copy(0, read[0]), read_copy(1, read[1])};
    if (!valid[0] && !valid[1]) {
        add_report("EEPROM: no valid calibration data read\n");
        return current = -1;
    }
    current = valid[0] && (!valid[1] || read[0].version > read[1].version) ? 0 : 1;
    block = read[current];
    last_version = block.version;
    add_report("EEPROM: current cal copy %d, version %u\r\n", current, block.version);
    return current;
}

int eeprom_save_cal_block() {
    std::lock_guard guard(eeprom_lock);
    const int target = current == 0 ? 1 : 0;
    cal_block copy = block;
    copy.version = last_version + 1;
    copy.modified = 0;
    copy.checksum = checksum_of(copy);
    if (flash_part_write(copies[target], &copy, sizeof copy) != int(sizeof copy)) {
        log_printf(LOG_DEBUG, "EEPROM: failed to update %s\n", copies[target]);
        block.modified = 1;
        return -1;
    }
    block = copy;
    last_version = copy.version;
    current = target;
    return 0;
}

int eeprom_reset_device() {
    std::lock_guard guard(eeprom_lock);
    block = {};
    last_version = 0;
    current = -1;
    const bool erased = flash_erase(copies[0], sizeof block) & flash_erase(copies[1], sizeof block);
    return erased ? 0 : -1;
}

void eeprom_get_cal_data(cal_data* out) {
    std::lock_guard guard(eeprom_lock);
    const bool found = block.version != 0 || eeprom_load_cal_block() >= 0;
    if (!found || memcmp(block.cal.magic, "KWV", 3) != 0) {
        add_report("EEPROM: %s default Calibration data\r\n", found ? "Building" : "Setting");
        eeprom_default_cal_data(&block.cal);
        block.modified = 1;
    }
    *out = block.cal;
}

int eeprom_get_boot_data(boot_data* out) {
    std::lock_guard guard(eeprom_lock);
    const bool found = block.version != 0 || eeprom_load_cal_block() >= 0;
    const bool valid = found && memcmp(block.boot.marker, "OK", 2) == 0;
    if (!valid) {
        add_report("EEPROM: %s default Boot data\r\n", found ? "Building" : "Setting");
        board_default_boot_data(&block.boot);
        block.modified = 1;
    }
    *out = block.boot;
    return valid ? 0 : -1;
}

bool eeprom_modified() {
    std::lock_guard guard(eeprom_lock);
    return block.modified != 0;
}

int eeprom_save_cal_data(const cal_data* in) {
    return save_changed(block.cal, in);
}

int eeprom_save_boot_data(const boot_data* in) {
    return save_changed(block.boot, in);
}

int eeprom_put_decoder_cal(int decoder, int standard, decoder_cal_entry* entry) {
    std::lock_guard guard(eeprom_lock);
    decoder_cal_entry* kept = decoder_entry(decoder, standard);
    if (!kept) {
        return -1;
    }
    const bool save = entry->request == 1;
    entry->request = 0;
    *kept = *entry;
    return save ? eeprom_save_cal_block() : 0;
}

int eeprom_get_decoder_cal(int decoder, int standard, decoder_cal_entry* entry) {
    std::lock_guard guard(eeprom_lock);
    const decoder_cal_entry* kept = decoder_entry(decoder, standard);
    if (!kept) {
        return -1;
    }
    int result = 0;
    if (entry->request == 1 && eeprom_load_cal_block() < 0) {
        add_report("EEPROM: Setting default Calibration data\r\n");
        result = -1;
    }
    *entry = *kept;
    return result;
}

void board_default_boot_data(boot_data* out) {
    *out = {};
    set_field(out->password, config.factory_password);
    for (serial_data& port : out->serial) {
        port = {115200, 8, 1, "even", "none"};
    }
    out->access = ACCESS_PASSWORD | ACCESS_PASSWORD << 2;
    set_field(out->nvr_drive, "nvd0");
    std::fill(out->serial_mode + 1, std::end(out->serial_mode), 5);
    out->serial_mode[2] = 1;
    out->arc_port = 26;
    set_field(out->account, "XXX000");
    set_field(out->application, config.application);
    for (auto* drive : {&out->app_drive, &out->ftp_drive, &out->web_drive, &out->data_drive,
                        &out->dbase_drive, &out->log_drive}) {
        set_field(*drive, "mdd0");
    }
    set_field(out->temp_drive, "rdd0");
    for (auto& usage : out->serial_usage) {
        set_field(usage, "GENERAL ");
    }
    set_field(out->serial_usage[1], "DEBUG");
    out->ether_mask = 1;
    set_field(out->marker, "OK");
}

void eeprom_default_cal_data(cal_data* out) {
    add_report("EEPROM: >>>>>>>>>unknown calibration data - setting defaults<<<<<<<<<\n");
    *out = {};
    set_field(out->magic, "KWV");
    set_field(out->serial_no, "Not_Calibrated");
    out->cameras = 1;
    out->reserved[77] = 1;
    constexpr uint8_t mac[6] = {0x00, 0x10, 0x20, 0x30, 0x40, 0x50};
    std::copy(std::begin(mac), std::end(mac), out->eth0_mac);
    std::string text;
    uint8_t own[6];
    if (boot_setting_get("eth0_esa", text) && sscanf(text.c_str(), "%hhx:%hhx:%hhx:%hhx:%hhx:%hhx", own,
                                                     own + 1, own + 2, own + 3, own + 4, own + 5) == 6) {
        std::copy(std::begin(own), std::end(own), out->eth0_mac);
    }
}

std::string eeprom_report() {
    std::lock_guard guard(eeprom_lock);
    return report;
}

void eeprom_command_init() {
    tn_cmd_add("EEREPORT", report_command, "shows EEPROM read information\r\n");
    tn_cmd_add_exact("HEX EEPROM", hex_command, "Show the boot and calibration records byte by byte");
}
