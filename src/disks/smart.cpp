/*
 * Decodes the block of SMART data that a disk returns, rates the disk's health from it and prints
 * both on the console. smart_attributes turns the raw table into a list, which smart_print shows
 * row by row with names and readable raw values. The same list goes to smart_health for the
 * percentage at the end. Status bytes behind the table are turned into text by small lookup
 * functions. Nothing is kept between calls.
 */
#include "disks/smart.h"

#include "base/format.h"
#include "hub/command.h"

#include <algorithm>
#include <cstring>

namespace {

// The table follows two bytes of revision. 30 rows of 12 bytes end at 2 + 360 = 362, which is
// where smart_print finds the status of the offline data collection.
constexpr size_t FIRST_ATTRIBUTE = 2;
constexpr size_t ATTRIBUTE_SIZE = 12;
constexpr size_t ATTRIBUTES = 30;

const char* attribute_name(uint8_t id) {
    struct row {
        uint8_t id;
        const char* name;
    };
    static constexpr row rows[] = {
        {1, "Raw_Read_Error_Rate"},      {2, "Throughput_Performance"},    {3, "Spin_Up_Time"},
        {4, "Start_Stop_Count"},         {5, "Reallocated_Sector_Ct"},     {6, "Read_Channel_Margin"},
        {7, "Seek_Error_Rate"},          {8, "Seek_Time_Performance"},     {9, "Power_On_Hours"},
        {10, "Spin_Retry_Count"},        {11, "Calibration_Retry_Count"},  {12, "Power_Cycle_Count"},
        {183, "Runtime_Bad_Block"},      {184, "End-to-End_Error"},        {187, "Reported_Uncorrect"},
        {188, "Command_Timeout"},        {189, "High_Fly_Writes"},         {190, "Airflow_Temperature_Cel"},
        {191, "G-Sense_Error_Rate"},     {192, "Power-Off_Retract_Count"}, {193, "Load_Cycle_Count"},
        {194, "Temperature_Celsius"},    {195, "Hardware_ECC_Recovered"},  {196, "Reallocated_Event_Count"},
        {197, "Current_Pending_Sector"}, {198, "Offline_Uncorrectable"},   {199, "UDMA_CRC_Error_Count"},
        {200, "Multi_Zone_Error_Rate"},  {201, "Soft_Read_Error_Rate"},    {240, "Head_Flying_Hours"},
        {241, "Total_LBAs_Written"},     {242, "Total_LBAs_Read"},
    };
    const row* found =
        std::find_if(std::begin(rows), std::end(rows), [&](const row& r) { return r.id == id; });
    return found == std::end(rows) ? "Unknown_Attribute" : found->name;
}

std::string raw_text(const smart_attribute& a) {
    // The six raw bytes are read as 16-bit numbers with the low byte first.
    const unsigned first = a.raw[0] | a.raw[1] << 8, second = a.raw[2] | a.raw[3] << 8;
    char text[64];
    switch (a.id) {
    case 3:
        // The second number is shown only if there is one: bytes 0x88 0x13 0xA0 0x0F give "5000
        // (Average 4000)". With the short format the extra argument is ignored.
        snprintf(text, sizeof text, second ? "%u (Average %u)" : "%u", first, second);
        break;
    case 5:
    case 196:
        snprintf(text, sizeof text, second ? "%u (%u, %u)" : "%u", first, second, a.raw[4] | a.raw[5] << 8);
        break;
    case 190:
    case 194: {
        // The two extremes may come in either order, so they are sorted. Bytes 35 0 48 0 17 0 give
        // "35 (Min/Max 17/48)". If both are 0, only the temperature is shown.
        const int low = std::min(a.raw[2], a.raw[4]), high = std::max(a.raw[2], a.raw[4]);
        snprintf(text, sizeof text, high ? "%d (Min/Max %d/%d)" : "%d", a.raw[0], low, high);
        break;
    }
    default:
        snprintf(text, sizeof text, "%llu", static_cast<unsigned long long>(a.raw_number()));
    }
    return text;
}

const char* collection_text(uint8_t status) {
    // The top bit is not part of the state, so 0x82 and 0x02 both mean completed.
    switch (status & 0x7F) {
    case 0:
        return "was never started";
    case 2:
        return "was completed without error";
    case 3:
        return "is in progress";
    case 4:
        return "was suspended by an interrupting command from host";
    case 5:
        return "was aborted by an interrupting command from host";
    case 6:
        return "was aborted by the device with a fatal error";
    }
    return "is in a vendor specific state";
}

const char* self_test_text(uint8_t status) {
    static constexpr const char* texts[] = {
        "completed without error, or no self-test has ever been run",
        "was aborted by the host",
        "was interrupted by the host with a hard or soft reset",
        "could not complete: a fatal or unknown error occurred",
        "completed having a test element that failed",
        "completed having the electrical element of the test failed",
        "completed having the servo element of the test failed",
        "completed having the read element of the test failed",
        "completed having a test element that failed, and the device may have handling damage",
    };
    // The result is in the high four bits; the low four are dropped. 0xF9 gives 15, in progress.
    // Codes 9 to 14 have no text and count as reserved.
    const size_t code = status >> 4;
    return code < std::size(texts) ? texts[code] : code == 15 ? "is in progress" : "is in a reserved state";
}

// What is left of 100 % for a count: nothing bad costs nothing, and beyond the limit only the rest remains.
int factor(uint64_t count, int limit, int rest) {
    // Each count costs 2 %. The cap at 100 also keeps huge raw values from overflowing the int
    // below.
    const uint64_t loss = std::min<uint64_t>(2 * count, 100);
    // With limit 69 and rest 30, a count of 34 loses 68 and leaves 32; a count of 35 loses 70 and
    // leaves the rest of 30, as does any higher one.
    return loss > uint64_t(limit) ? rest : int(100 - loss);
}

} // namespace

uint64_t smart_attribute::raw_number() const {
    uint64_t number = 0;
    // The lowest byte comes first in the data, so the number is built from the last one down: 0x34
    // 0x12 followed by zeros is 0x1234.
    for (int i = 5; i >= 0; --i) {
        number = number << 8 | raw[i];
    }
    return number;
}

std::vector<smart_attribute> smart_attributes(const smart_data& smart) {
    std::vector<smart_attribute> list;
    for (size_t i = 0; i < ATTRIBUTES; ++i) {
        const uint8_t* row = smart.data.data() + FIRST_ATTRIBUTE + i * ATTRIBUTE_SIZE;
        // An id of 0 marks an unused row. Used rows may follow it, so the loop doesn't stop here.
        if (row[0] == 0) {
            continue;
        }
        // A row is the id, two bytes of flags with the low one first, the value, the worst value
        // and six raw bytes. That makes 11; the twelfth is not kept.
        smart_attribute attribute = {row[0], uint16_t(row[1] | row[2] << 8), row[3], row[4], {}};
        memcpy(attribute.raw, row + 5, sizeof attribute.raw);
        list.push_back(attribute);
    }
    return list;
}

// Multiplies what is left for each critical attribute, starting from 100. A raw value of 3 for id
// 5 leaves 94 %, and 10 for id 197 leaves 80 %, so the result is 94 * 80 / 100 = 75, rounded down.
// Attributes the disk doesn't report cost nothing.
int smart_health(const std::vector<smart_attribute>& attributes) {
    struct row {
        uint8_t id;
        int limit, rest;
    };
    // In each row the rest is 99 minus the limit, so a factor falls in steps of 2 and then stays
    // at its floor without a jump. A new row should keep to this, with an odd limit.
    static constexpr row rows[] = {{5, 69, 30},   {10, 49, 50},  {184, 49, 50}, {196, 39, 60},
                                   {197, 39, 60}, {198, 69, 30}, {201, 19, 80}};
    int health = 100;
    for (const row& r : rows) {
        for (const smart_attribute& a : attributes) {
            if (a.id == r.id) {
                health = health * factor(a.raw_number(), r.limit, r.rest) / 100;
            }
        }
    }
    return health;
}

void smart_print(const smart_data& smart, bool exceeded) {
    const auto& data = smart.data;
    if (exceeded) {
        console_printf("SMART WARNING - exceeded design/usage lifetime or expected to fail\r\n");
    }
    console_printf("SMART Data Structure Revision: 0x%2.2x 0x%2.2x\r\n", data[0], data[1]);
    console_printf(
        "ID   Name                     Flags  Value  Vendor Specific                  Raw Value\r\n");
    console_printf(
        "---- ------------------------ ------ ------ -------------------------------- ---------\r\n");
    const auto attributes = smart_attributes(smart);
    for (const smart_attribute& a : attributes) {
        // The vendor columns are the worst value, the six raw bytes and a fixed 0 in place of the
        // byte that smart_attributes doesn't keep.
        console_printf("0x%2.2x %-24s 0x%4.4x %3d    %3d %3d %3d %3d %3d %3d %3d %3d  (%s)\r\n", a.id,
                       attribute_name(a.id), a.flags, a.value, a.worst, a.raw[0], a.raw[1], a.raw[2],
                       a.raw[3], a.raw[4], a.raw[5], 0, raw_text(a).c_str());
    }
    console_printf("Offline data collection %s\r\n", collection_text(data[362]));
    console_printf("The previous self-test routine %s\r\n", self_test_text(data[363]));
    // Two bytes, the low one first: 0x58 0x02 is 600 seconds. The polling times below are single
    // bytes and end at 255 minutes.
    console_printf("Offline collection duration:     %d seconds\r\n", data[364] | data[365] << 8);
    console_printf("Offline collection capabilities: 0x%2.2x\r\n", data[367]);
    console_printf("SMART capabilities:              0x%4.4x\r\n", data[368] | data[369] << 8);
    console_printf("Short self-test polling time:    %d minutes\r\n", data[372]);
    console_printf("Extended self-test polling time: %d minutes\r\n", data[373]);
    console_printf("\r\nSMART Health %d%%\r\n\r\n", smart_health(attributes));
}
