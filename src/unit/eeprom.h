#pragma once

// The two records of factory and site data, kept twice in flash so that a save cut short leaves the other
// copy. Most callers want records.h: the records in force.

#include "base/bytes.h"
#include "base/ip4.h"
#include "base/utf8.h"
#include "drivers/uart.h"

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

// A text field, which may fill its whole array; set_field cuts and fills with zeros.
template <size_t N> std::string field_text(const char (&field)[N]) {
    return std::string(field, strnlen(field, N));
}
template <size_t N> void set_field(char (&field)[N], std::string_view text) {
    const size_t length = utf8_cut(text, N - 1).copy(field, N - 1);
    memset(field + length, 0, N - length);
}

using ip4_bytes = uint8_t[4]; // the first dotted number first
inline std::string address_text(const ip4_bytes& address) {
    return ip4_text(load_be<uint32_t>(address));
}

struct cal_data { // texts are terminated and filled with zeros
    char magic[4];
    char serial_no[20];
    char pcb_serial[21];
    char unused1[21];
    char pin_number[21];
    char operator_id[10];
    char first_cal[10]; // day, month and year: "%d%m%Y"
    char last_cal[10];
    char test_jig[10];
    uint8_t test_stage;
    uint8_t cal_counter;
    uint8_t build_opt0;
    uint8_t build_opt1;
    uint8_t video_standard; // 0 PAL, 1 NTSC
    uint8_t cameras;
    uint8_t eth0_mac[6];
    uint8_t unused2[97];
    char user_name[23];
    uint8_t reserved[78];
    uint8_t eth1_mac[6];
    uint8_t unused3;
};
static_assert(sizeof(cal_data) == 344 && offsetof(cal_data, eth0_mac) == 133 &&
              offsetof(cal_data, user_name) == 236 && offsetof(cal_data, eth1_mac) == 337);

struct dial_data {
    char phone[21];
    ip4_bytes arc_ip;
    char modem[11];
};

enum access_mode : uint8_t { ACCESS_OFF = 0, ACCESS_OPEN = 1, ACCESS_PASSWORD = 2 };

struct boot_data {
    uint32_t reserved1;
    char site_id[41];
    char password[11];
    ip4_bytes ppp_ip;
    ip4_bytes eth0_ip;
    ip4_bytes eth0_gateway;
    ip4_bytes eth0_subnet;
    dial_data dial[3];
    serial_data serial[3]; // COM1 to COM3
    uint8_t fstore;
    char arc_id[32];
    char arc_host[32];
    char arc_profile[32];
    uint8_t access; // bits 0-1 debug port, bits 2-3 engineering telnet: an access_mode each
    uint8_t unused1[6];
    char nvr_drive[8];
    ip4_bytes dns_primary;
    ip4_bytes dns_secondary;
    char timezone[8];
    uint8_t serial_mode[10]; // COM n at index n
    uint8_t unused2[8];
    uint8_t dome[4];
    uint16_t arc_port; // 0: the product's default
    uint8_t unused3[6];
    uint8_t spot_monitor;
    uint8_t advanced_alarms;
    uint8_t raw_alarm;
    char account[7];
    char application[9];
    char app_drive[8];
    char ftp_drive[8];
    char web_drive[8];
    char data_drive[8];
    char temp_drive[8];
    uint8_t unused4[3];
    char serial_usage[4][9]; // COM1 to COM4
    ip4_bytes eth1_ip;
    ip4_bytes eth1_gateway;
    ip4_bytes eth1_subnet;
    uint32_t ether_mask; // bit n: port n enabled; its speed in three bits from bit 8 + 3n
    char marker[3];
    char pc_app_drive[8];
    char product_code[21];
    char dbase_drive[8];
    char log_drive[8];
};
static_assert(sizeof(boot_data) == 584 && offsetof(boot_data, dial) == 72 &&
              offsetof(boot_data, serial) == 180 && offsetof(boot_data, access) == 361 &&
              offsetof(boot_data, serial_mode) == 392 && offsetof(boot_data, arc_port) == 414 &&
              offsetof(boot_data, application) == 432 && offsetof(boot_data, ether_mask) == 532 &&
              offsetof(boot_data, log_drive) == 576);

struct decoder_cal_entry {
    uint8_t request; // 1 on a put: save the block too; 1 on a get: read it again first
    uint8_t inputs;
    uint8_t unused[2];
    uint8_t values[2][4];
};
static_assert(sizeof(decoder_cal_entry) == 12);

void eeprom_get_cal_data(cal_data* out);
int eeprom_get_boot_data(boot_data* out); // -1: there was none and these are the defaults
bool eeprom_modified();                   // a record was made from defaults or a save failed

// 0 saved, -1 failed, 1 nothing to do
int eeprom_save_cal_data(const cal_data* in);
int eeprom_save_boot_data(const boot_data* in);

int eeprom_load_cal_block(); // the copy in use, 0 or 1; -1 without a valid one
int eeprom_save_cal_block();
int eeprom_reset_device(); // neither copy is valid any more

int eeprom_put_decoder_cal(int decoder, int standard, decoder_cal_entry* entry);
int eeprom_get_decoder_cal(int decoder, int standard, decoder_cal_entry* entry);

void board_default_boot_data(boot_data* out);
void eeprom_default_cal_data(cal_data* out);

std::string eeprom_report(); // what was read and why
void eeprom_command_init();  // the console command EEREPORT
