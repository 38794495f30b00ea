#pragma once

// Writes files onto the blank disc of the writer "CD0:", or of the one that the first target names, and reads
// them back. False when anything failed.

#include <string>
#include <vector>

bool file_op_burn_cd(const std::vector<std::string>& sources, const std::vector<std::string>& targets,
                     const std::string& volume);
