#include "gps/gps.h"

#include "../patience.h"
#include "base/bytes.h"
#include "base/files.h"
#include "base/text.h"
#include "gps/routes.h"
#include "gps/tracklog.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

std::string with_checksum(const std::string& body) {
    uint8_t sum = 0;
    for (const char c : body) {
        sum ^= uint8_t(c);
    }
    return "$" + body + "*" + hex_byte(sum);
}

TEST(GpsSentence, is_stored_with_these_bytes) {
    const auto fix = gps_parse_rmc("$GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230324,003.1,W*61");
    ASSERT_TRUE(fix);
    EXPECT_EQ(gps_seconds(fix->record), 1711197319);
    EXPECT_EQ(gps_latitude_text(fix->latitude, 'N'), "48:07:02.28N");
    EXPECT_EQ(gps_longitude_text(fix->longitude, 'E'), "011:31:00.00E");
    const uint8_t stored[] = {0x7f, 0xe2, 0x01, 0x00, 0x41, 0x00, 0x00, 0x00, 0x4e, 0x38, 0x96,
                              0x45, 0x4e, 0x00, 0x00, 0x00, 0x00, 0x60, 0x8d, 0x44, 0x45, 0x00,
                              0x00, 0x00, 0x33, 0x33, 0xb3, 0x41, 0xcd, 0xcc, 0xa8, 0x42, 0xb4,
                              0x83, 0x03, 0x00, 0x66, 0x66, 0x46, 0x40, 0x57, 0x00, 0x00, 0x00};
    static_assert(sizeof stored == sizeof fix->record);
    EXPECT_EQ(std::memcmp(&fix->record, stored, sizeof stored), 0);
}

TEST(GpsSentence, that_is_damaged_is_refused) {
    const std::string good = with_checksum("GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394,003.1");
    EXPECT_TRUE(gps_parse_rmc(good)); // the last field may lack
    EXPECT_TRUE(
        gps_parse_rmc(str_copy_lower(good.substr(good.size() - 2)).insert(0, good, 0, good.size() - 2)));
    for (size_t length = good.size() - 1; length > 0; --length) {
        EXPECT_FALSE(gps_parse_rmc(good.substr(0, length))) << good.substr(0, length);
    }
    EXPECT_FALSE(gps_parse_rmc(with_checksum("GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394")));
    EXPECT_FALSE(gps_parse_gga(with_checksum("GPGGA,,,,,,")));
    for (const char* nowhere : {"9001,N,01131,E", "4807,N,18001,E", "4807,N,-1,E"}) {
        EXPECT_FALSE(gps_parse_rmc(
            with_checksum(std::string("GPRMC,123519,A,") + nowhere + ",022.4,084.4,230394,003.1,W")))
            << nowhere;
    }
    const auto strange = gps_parse_rmc(with_checksum("GPRMC,inf,A,nan,N,1e99,E,x,,99999999999,,"));
    ASSERT_TRUE(strange);
    EXPECT_EQ(strange->latitude, 0);
    EXPECT_EQ(strange->longitude, 0);
    EXPECT_FALSE(gps_seconds(strange->record));
}

TEST(GpsCoordinates, are_converted) {
    EXPECT_NEAR(gps_parse_coord(5058.7456, 'n'), 50.97909, 1e-5);
    EXPECT_NEAR(gps_parse_coord(1131.0, 'W'), -11.516666, 1e-5);
    EXPECT_NEAR(gps_coord_minutes(4807.038, 'N'), 48 * 60 + 7.038, 1e-9);
    EXPECT_EQ(gps_latitude_text(4859.99999, 'S'), "49:00:00.00S");
}

TEST(GpsRoute, zone_is_the_strip_along_its_line) {
    const gps_route_t route = {
        "R", {{"diagonal", 1, {{0, 0}, {10, 10}}}, {"east", 0.5, {{0, 0}, {0, 20}}}, {"none", 9, {}}}};
    struct {
        gps_point place;
        const char* zone;
    } const cases[] = {
        {{5, 5}, "diagonal"}, {{-5, -5}, ""},  {{5.6, 5}, "diagonal"},   {{7, 5}, ""},
        {{0.1, 15}, "east"},  {{0, 20.6}, ""}, {{0.2, 0.2}, "diagonal"}, {{10.5, 10.5}, "diagonal"}};
    for (const auto& row : cases) {
        const gps_zone_t* zone = gps_find_zone(route, row.place);
        EXPECT_EQ(zone ? zone->name : "", row.zone) << row.place.latitude << " " << row.place.longitude;
    }
}

TEST(GpsTrack, line_tells_its_time) {
    bool begins = false;
    EXPECT_EQ(gps_track_line_time("T,48.1,11.5,23/03/2024,12:35:19,1,Start track", begins), 1711197319);
    EXPECT_TRUE(begins);
    EXPECT_EQ(gps_track_line_time("T,48.1,11.5,23/03/2024,12:35:19,0,1.0,0,00:00:05", begins), 1711197319);
    EXPECT_FALSE(begins);
    EXPECT_EQ(gps_track_line_time("T,48.1,11.5,23/03/2050,12:35:19,0", begins), -1);
    EXPECT_EQ(gps_track_line_time("T,nonsense", begins), -1);
    EXPECT_EQ(gps_extract_track(0, 10, "../../appdrive/etc/routes.ini"), 0);
}

} // namespace
