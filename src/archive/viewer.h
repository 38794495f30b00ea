#pragma once

// The page that shows archived recordings on any computer. It goes along with discs and drives.

#include <string>

void viewer_provision();           // puts the page that the program brings where it is copied from
std::string download_viewer_dir(); // where that is
