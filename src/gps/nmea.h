#pragma once

// Sentences of a GPS receiver: "$GPRMC,...*6A". One whose checksum is wrong or missing, or that lacks fields,
// gives nothing.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Where the receiver was, as it is also stored. Letters stand in the first byte of their words.
struct gps_rmc_t {
    int32_t utc_time = 0;     // hhmmss
    uint32_t nav_warning = 0; // A: valid, V: no fix
    float latitude = 0;       // ddmm.mmmm
    uint32_t latitude_heading = 0;
    float longitude = 0; // dddmm.mmmm
    uint32_t longitude_heading = 0;
    float speed = 0;      // knots
    float course = 0;     // degrees
    int32_t utc_date = 0; // ddmmyy
    float magnetic_variation = 0;
    uint32_t mv_heading = 0; // 0 when the sentence ends before it
};
static_assert(sizeof(gps_rmc_t) == 44);

struct gps_fix {
    gps_rmc_t record;
    double latitude; // as they were sent
    double longitude;
};
std::optional<gps_fix> gps_parse_rmc(std::string_view sentence);

struct gps_gsa_t {
    char mode = 0;
    int32_t fix_type = 0;
    std::array<int32_t, 12> satellite_prn = {};
    float position_dop = 0;
    float horizontal_dop = 0;
    float vertical_dop = 0;
    bool operator==(const gps_gsa_t&) const = default;
};
std::optional<gps_gsa_t> gps_parse_gsa(std::string_view sentence);

struct gps_gga_t {
    int32_t utc_time = 0;
    float latitude = 0;
    char latitude_hemisphere = 0;
    float longitude = 0;
    char longitude_hemisphere = 0;
    int32_t gps_quality = 0;
    int32_t number_of_satellites = 0;
    float horizontal_dop = 0;
    float antenna_height = 0;
    float geoidal_height = 0;
    float diff_data_age = 0;
    int32_t diff_reference = 0;
    bool operator==(const gps_gga_t&) const = default;
};
std::optional<gps_gga_t> gps_parse_gga(std::string_view sentence);

struct gps_rmt_t { // what the receiver is, and how it is
    std::string version;
    std::array<char, 6> states = {}; // of its ROM, radio, stored data, clock, oscillator and data collection
    int32_t temperature = 0;
    char config_data = 0;
    bool operator==(const gps_rmt_t&) const = default;
};
std::optional<gps_rmt_t> gps_parse_rmt(std::string_view sentence);

// A coordinate as it was sent, and the letter of its hemisphere: south and west are negative.
double gps_parse_coord(double value, char letter);   // degrees
double gps_coord_minutes(double value, char letter); // of arc; one of latitude is a nautical mile

std::string gps_latitude_text(double value, char letter);  // "48:07:02.28N"
std::string gps_longitude_text(double value, char letter); // "011:31:00.00E"

std::optional<int64_t> gps_seconds(const gps_rmc_t& record); // since 1970 UTC; nothing without a date
