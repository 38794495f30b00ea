#pragma once

#include <string>
#include <string_view>

std::string gzip(std::string_view text); // empty when there is no memory for it
