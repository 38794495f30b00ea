#pragma once

// What a drive's SMART data says.

#include "disks/device.h"

#include <string>
#include <vector>

struct smart_attribute {
    uint8_t id;
    uint16_t flags;
    uint8_t value, worst;
    uint8_t raw[6];

    uint64_t raw_number() const;
};

std::vector<smart_attribute> smart_attributes(const smart_data& smart);
int smart_health(const std::vector<smart_attribute>& attributes); // percent
void smart_print(const smart_data& smart, bool exceeded);         // to the console
