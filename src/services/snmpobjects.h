#pragma once

// What the unit tells monitoring systems of itself, in the order of the objects' numbers.

#include <cstdint>
#include <map>
#include <string>
#include <variant>
#include <vector>

using snmp_value = std::variant<int32_t, std::string>;
using snmp_object_list = std::map<std::vector<unsigned long>, snmp_value>; // numbers below the unit's own arc

snmp_object_list snmp_objects(); // at most a second old

void cpu_load_init();
