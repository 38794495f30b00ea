#pragma once

// Settings and states that many modules share.

#include <cstdint>
#include <string>

void init_safe_sysvars(); // and the count of run seconds, which survives a power cut

enum unit_feature : uint32_t { // bits of "features"
    FEATURE_GPS = 0x1,
    FEATURE_MAIL = 0x4,
    FEATURE_SMS = 0x8,
    FEATURE_REPORTS = 0x20,
};
bool has_feature(unit_feature feature);

int32_t safe_get_total_secs(); // of all runs of the unit
void safe_clear_total_secs();

std::string safe_get_site_id();

// Ports: 0 the unit itself, 1 the first network port, 2 the second.
int safe_get_tx_buffers(int port);
int safe_get_tx_rate(int port);

// Where log-ins are told: the bits of "log_connections"
enum connection_log : uint32_t { LOG_VISITORS = 2, LOG_SECURITY = 4, LOG_USERS = 8 };
uint32_t safe_get_log_connections();

void safe_set_soft_output(int output, bool on); // 0 to 15
uint32_t safe_get_soft_outputs();
