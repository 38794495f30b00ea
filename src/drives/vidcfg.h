#pragma once

// The video-disk configurations on the application drive: which drives the recording store uses, and for
// which record domains.

#include <cstdint>
#include <string>

void vidcfg_sysvars_init();
void vidcfg_load(); // lists them, and reads the active one

std::string vidcfg_path(); // of the active one
int get_record_domains(
    uint32_t& domains); // how many partitions name a domain, and the domains (bit n: domain n)
