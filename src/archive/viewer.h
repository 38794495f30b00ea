#pragma once

// The page that shows archived recordings on any computer. It goes along with discs and drives.

#include <string>
#include <vector>

void viewer_provision();                 // puts the page that the program brings where it is copied from
std::vector<std::string> viewer_files(); // with their paths
