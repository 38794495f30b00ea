#include "gps/nmea.h"

#include "base/format.h"
#include "base/number.h"
#include "base/text.h"

#include <cmath>
#include <cstdlib>
#include <ctime>

namespace {

constexpr double MOST = 1e9; // no field holds more

// Takes the fields one after the other. Empty ones read 0.
class field_reader {
  public:
    explicit field_reader(std::string_view sentence) {
        const size_t star = sentence.find('*');
        if (star == sentence.npos || !sentence.starts_with('$')) {
            return;
        }
        const std::string_view body = sentence.substr(1, star - 1);
        uint8_t sum = 0;
        for (const char c : body) {
            sum ^= uint8_t(c);
        }
        good = leading_number<uint32_t>(sentence.substr(star + 1), 16) == sum;
        fields = str_split(body, ",");
    }

    bool complete() const { return good; } // all that was asked for was there
    bool at_end() const { return next >= fields.size(); }

    std::string_view text() {
        good = good && !at_end();
        return good ? fields[next++] : std::string_view();
    }
    char letter() {
        const std::string_view field = text();
        return field.empty() ? '\0' : field[0];
    }
    int32_t number() { return leading_number<int32_t>(text()).value_or(0); }
    double real() {
        const double value = std::strtod(std::string(text()).c_str(), nullptr);
        return std::abs(value) < MOST ? value : 0; // not for what is no number, too
    }

  private:
    std::vector<std::string_view> fields;
    size_t next = 1; // behind the sentence's name
    bool good = false;
};

template <class T> std::optional<T> if_complete(const field_reader& fields, const T& record) {
    return fields.complete() ? std::optional(record) : std::nullopt;
}

double with_sign(double value, char letter) {
    const char upper = upper_case(letter);
    return upper == 'N' || upper == 'E' ? value : -value;
}

std::string coordinate_text(double value, char letter, int degree_digits) {
    constexpr int64_t MINUTE = 6000; // hundredths of a second
    const auto hundredths =
        int64_t(std::floor(value / 100)) * 60 * MINUTE + std::llround(std::fmod(value, 100) * double(MINUTE));
    return strprintf("%0*d:%02d:%05.2f", degree_digits, int(hundredths / MINUTE / 60),
                     int(hundredths / MINUTE % 60), double(hundredths % MINUTE) / 100) +
           (letter ? std::string(1, letter) : "");
}

} // namespace

std::optional<gps_fix> gps_parse_rmc(std::string_view sentence) {
    field_reader fields(sentence);
    gps_fix fix = {};
    gps_rmc_t& record = fix.record;
    record.utc_time = int32_t(fields.real());
    record.nav_warning = uint8_t(fields.letter());
    record.latitude = float(fix.latitude = fields.real());
    record.latitude_heading = uint8_t(fields.letter());
    record.longitude = float(fix.longitude = fields.real());
    record.longitude_heading = uint8_t(fields.letter());
    record.speed = float(fields.real());
    record.course = float(fields.real());
    record.utc_date = fields.number();
    record.magnetic_variation = float(fields.real());
    record.mv_heading = fields.at_end() ? 0 : uint8_t(fields.letter());
    const bool is_on_earth =
        fix.latitude >= 0 && fix.latitude <= 9000 && fix.longitude >= 0 && fix.longitude <= 18000;
    return is_on_earth ? if_complete(fields, fix) : std::nullopt;
}

std::optional<gps_gsa_t> gps_parse_gsa(std::string_view sentence) {
    field_reader fields(sentence);
    gps_gsa_t record;
    record.mode = fields.letter();
    record.fix_type = fields.number();
    for (int32_t& satellite : record.satellite_prn) {
        satellite = fields.number();
    }
    record.position_dop = float(fields.real());
    record.horizontal_dop = float(fields.real());
    record.vertical_dop = float(fields.real());
    return if_complete(fields, record);
}

std::optional<gps_gga_t> gps_parse_gga(std::string_view sentence) {
    field_reader fields(sentence);
    gps_gga_t record;
    record.utc_time = int32_t(fields.real());
    record.latitude = float(fields.real());
    record.latitude_hemisphere = fields.letter();
    record.longitude = float(fields.real());
    record.longitude_hemisphere = fields.letter();
    record.gps_quality = fields.number();
    record.number_of_satellites = fields.number();
    record.horizontal_dop = float(fields.real());
    record.antenna_height = float(fields.real());
    fields.text(); // its unit
    record.geoidal_height = float(fields.real());
    fields.text();
    record.diff_data_age = float(fields.real());
    record.diff_reference = fields.number();
    return if_complete(fields, record);
}

std::optional<gps_rmt_t> gps_parse_rmt(std::string_view sentence) {
    constexpr size_t LONGEST_VERSION = 79;
    field_reader fields(sentence);
    gps_rmt_t record;
    record.version = fields.text().substr(0, LONGEST_VERSION);
    for (char& state : record.states) {
        state = fields.letter();
    }
    record.temperature = fields.number();
    record.config_data = fields.letter();
    return if_complete(fields, record);
}

double gps_parse_coord(double value, char letter) {
    return with_sign(std::floor(value / 100) + std::fmod(value, 100) / 60, letter);
}

double gps_coord_minutes(double value, char letter) {
    return with_sign(std::floor(value / 100) * 60 + std::fmod(value, 100), letter);
}

std::string gps_latitude_text(double value, char letter) {
    return coordinate_text(value, letter, 2);
}

std::string gps_longitude_text(double value, char letter) {
    return coordinate_text(value, letter, 3);
}

std::optional<int64_t> gps_seconds(const gps_rmc_t& record) {
    if (record.utc_date <= 0) {
        return {};
    }
    std::tm time = {};
    time.tm_year = 100 + record.utc_date % 100;
    time.tm_mon = record.utc_date / 100 % 100 - 1;
    time.tm_mday = record.utc_date / 10000;
    time.tm_hour = record.utc_time / 10000;
    time.tm_min = record.utc_time / 100 % 100;
    time.tm_sec = record.utc_time % 100;
    return timegm(&time);
}
