#include "sysvars/shared.h"

#include "hub/sysvar.h"
#include "os/timerfn.h"
#include "unit/records.h"
#include "unit/rtcvar.h"
#include "unit/steadytime.h"

namespace {

constexpr int SOFT_OUTPUTS = 16;
constexpr int OWN_BUFFERS = 3;

std::atomic<uint32_t> features;
std::atomic<uint32_t> soft_outputs;
sv_mask terminals;

std::atomic<int32_t> low_size;
std::atomic<int32_t> med_size;
std::atomic<int32_t> high_size;
std::atomic<int32_t> tx_rate;
std::atomic<int32_t> tx_rate_eth1;
std::atomic<int32_t> tx_image_buffers;
std::atomic<int32_t> tx_image_buffers_eth1;
std::atomic<uint32_t> log_connections;

std::atomic<int32_t> run_secs;
std::atomic<int32_t> total_secs;
std::atomic<int32_t> start_julian;
std::atomic<int32_t> last_julian;

sv_text<5> video_standard;
sv_text<32> form_pages;
sv_text<32> web_pages;

// A power cut leaves the last second in the battery-backed store: the next start tells how long the unit ran.
void count_seconds(int32_t seconds, uintptr_t) {
    last_julian = seconds;
    const int32_t run = int32_t(timerfn_now64() / 1000);
    total_secs += run - run_secs.exchange(run);
    rtcvar_set(RTC_TOTAL_SECONDS, uint32_t(total_secs));
    rtcvar_set_run_time(uint32_t(run), seconds);
    steady_time_check();
}

void keep_terminals() {
    rtcvar_set(RTC_TERMINAL_LOW, terminals[0]);
    rtcvar_set(RTC_TERMINAL_HIGH, terminals[1]);
}

} // namespace

void init_safe_sysvars() {
    terminals = {rtcvar_get(RTC_TERMINAL_LOW), rtcvar_get(RTC_TERMINAL_HIGH)};
    start_julian = last_julian = timerfn_seconds();
    total_secs = int32_t(rtcvar_get(RTC_TOTAL_SECONDS));

    create_sysvars<SV_SYSTEM>({
        {"features", features, 0},
        {"formpages", form_pages, "frmpages"},
        {"high_size", high_size, 20000},
        {"last_julian", last_julian, SV_READ_ONLY},
        {"log_connections", log_connections, 0},
        {"low_size", low_size, 6000},
        {"med_size", med_size, 12000},
        {"run_secs", run_secs, SV_READ_ONLY},
        {"total_secs", total_secs, SV_READ_ONLY},
        {"start_julian", start_julian, SV_READ_ONLY},
        {"term_on", terminals, SV_NO_STORE, keep_terminals},
        {"tx_image_buffers", tx_image_buffers, 3, sv_within(1, 1000)},
        {"tx_image_buffers_eth1", tx_image_buffers_eth1, 3, sv_within(1, 1000)},
        {"tx_rate", tx_rate, 1000, sv_within(0, INT32_MAX)},
        {"tx_rate_eth1", tx_rate_eth1, 0, sv_within(0, INT32_MAX)},
        {"vid_std", video_standard, cal_data_in_force().video_standard ? "NTSC" : "PAL", SV_NO_STORE},
        {"webpages", web_pages, "webpages"},
    });
    timerfn_add_second_hook(count_seconds, 0);
}

bool has_feature(unit_feature feature) {
    return features & feature;
}

int32_t safe_get_total_secs() {
    return total_secs;
}

void safe_clear_total_secs() {
    total_secs = 0;
}

std::string safe_get_site_id() {
    return field_text(boot_data_in_force().site_id);
}

int safe_get_tx_buffers(int port) {
    return port == 0 ? OWN_BUFFERS : port == 2 ? tx_image_buffers_eth1.load() : tx_image_buffers.load();
}

int safe_get_tx_rate(int port) {
    return port == 0 ? 0 : port == 2 ? tx_rate_eth1.load() : tx_rate.load();
}

uint32_t safe_get_log_connections() {
    return log_connections;
}

void safe_set_soft_output(int output, bool on) {
    if (output >= 0 && output < SOFT_OUTPUTS) {
        if (on) {
            soft_outputs |= 1u << output;
        } else {
            soft_outputs &= ~(1u << output);
        }
    }
}

uint32_t safe_get_soft_outputs() {
    return soft_outputs;
}
