#include "gps/gpstest.h"

#include "base/files.h"
#include "base/text.h"
#include "gps/gps.h"
#include "hub/autotest.h"
#include "os/clock.h"
#include "os/log.h"
#include "sysvars/shared.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <string>

namespace {

constexpr auto READING_TIME = std::chrono::milliseconds(200);
int opened_pipe = -1;

constexpr const char* RMC = "GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230324,003.1,W";
constexpr const char* GSA = "GPGSA,A,3,04,05,,09,12,,,24,,,,,2.5,1.3,2.1";
constexpr const char* GGA = "GPGGA,123519,4807.038,N,01131.000,E,1,08,0.9,545.4,M,46.9,M,,";
constexpr const char* RMT = "PGRMT,GPS 25-LVS VER 2.50,P,P,R,R,P,C,31,R";

std::string with_checksum(const std::string& body) {
    uint8_t sum = 0;
    for (const char c : body) {
        sum ^= uint8_t(c);
    }
    return "$" + body + "*" + hex_byte(sum) + "\r\n";
}

void send(const std::string& sentence) {
    if (sys::write(opened_pipe, sentence.data(), sentence.size()) != ssize_t(sentence.size())) {
        autotest_fail("Pipe write", __FILE__, __LINE__);
    }
    os_sleep_for(READING_TIME);
}

void expect(bool good, const char* field) {
    if (!good) {
        autotest_fail(field, __FILE__, __LINE__);
    }
}

void read_position(const std::string& more) {
    send(with_checksum(RMC + more));
    const gps_rmc_t got = gps_last_fix().record;
    expect(got.utc_time == 123519, "utc_time");
    expect(got.nav_warning == 'A', "nav_warning");
    expect(got.latitude == 4807.038F && got.latitude_heading == 'N', "latitude");
    expect(got.longitude == 1131.0F && got.longitude_heading == 'E', "longitude");
    expect(got.speed == 22.4F, "speed");
    expect(got.course == 84.4F, "course");
    expect(got.utc_date == 230324, "utc_date");
    expect(got.magnetic_variation == 3.1F && got.mv_heading == 'W', "magnetic_variation");
}

void read_satellites() {
    send(with_checksum(GSA));
    const gps_gsa_t wanted = {'A', 3, {4, 5, 0, 9, 12, 0, 0, 24}, 2.5F, 1.3F, 2.1F};
    expect(gps_last_received().gsa == wanted, "gps_gsa_t");
}

void read_quality(const std::string& differential, float age, int reference) {
    send(with_checksum(std::string(GGA, std::string_view(GGA).size() - 1) + differential));
    const gps_gga_t wanted = {123519, 4807.038F, 'N',    1131.0F, 'E', 1,
                              8,      0.9F,      545.4F, 46.9F,   age, reference};
    expect(gps_last_received().gga == wanted, "gps_gga_t");
}

void read_receiver() {
    send(with_checksum(RMT));
    const gps_rmt_t wanted = {"GPS 25-LVS VER 2.50", {'P', 'P', 'R', 'R', 'P', 'C'}, 31, 'R'};
    expect(gps_last_received().rmt == wanted, "gps_rmt_t");
}

void expect_refused(const std::string& sentence, const char* what) {
    const uint32_t before = gps_last_received().errors;
    send(sentence);
    expect(gps_last_received().errors == before + 1, what);
}

// And each of its beginnings that still tells the kind of sentence
void refuse_shortened(std::string sentence, const char* what) {
    constexpr size_t KIND = 6;
    for (; sentence.size() >= KIND; sentence.pop_back()) {
        expect_refused(sentence, what);
    }
}

void refuse_bad(const std::string& body) {
    std::string sentence = with_checksum(body);
    sentence.resize(sentence.size() - 2);
    std::string wrong = sentence;
    wrong.back() = wrong.back() == '0' ? '1' : '0';
    expect_refused(wrong, "Checksum");
    sentence.pop_back();
    refuse_shortened(sentence, "Shortened string");
    const std::string kind = "$" + body.substr(0, 5);
    const auto commas = size_t(std::ranges::count(body, ','));
    refuse_shortened(kind + std::string(commas, ','), "Shortened comma string");
    refuse_shortened(kind + std::string(commas, ' '), "Shortened spaces string");
}

void write_other_lines() {
    send("$GPXYZ,1,2*00\r\n");
    send("GPXYZ,1,2*00\r\n");
    send(std::string(256, '$'));
}

int open_pipe() {
    opened_pipe = sys::open("/tool/pipe/GPS", sys::open_write);
    if (opened_pipe < 0) {
        log_printf(LOG_DEBUG, "GPS_DRV_TEST: Error setting up GPS test\n");
    }
    return opened_pipe < 0;
}

} // namespace

void gps_test_register() {
    if (!has_feature(FEATURE_GPS)) {
        return;
    }
    autotest_unit* unit = autotest_add_unit("gps_drv", open_pipe, [] { return sys::close(opened_pipe); });
    constexpr std::pair<const char*, void (*)()> tests[] = {
        {"RMC1", [] { read_position(""); }},
        {"RMC2", [] { refuse_bad(RMC); }},
        {"RMC3", [] { read_position(",A"); }},
        {"GSA1", read_satellites},
        {"GSA2", [] { refuse_bad(GSA); }},
        {"GGA1", [] { read_quality(",", 0, 0); }},
        {"GGA2", [] { read_quality("2.5,17", 2.5F, 17); }},
        {"GGA3", [] { refuse_bad(GGA); }},
        {"RMT1", read_receiver},
        {"RMT2", [] { refuse_bad(RMT); }},
        {"Pipe", write_other_lines},
    };
    for (const auto& [name, test] : tests) {
        autotest_add_function(unit, name, test);
    }
}
