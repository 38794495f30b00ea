#pragma once

// The unit's disc writer: an emulated one, or one of the host ("--writer /dev/sr0"). Discs of the emulated
// one are files in the folder "discs": whoever ejects a written one finds it there under its name.

#include "board/chips/discwriter.h"

#include <memory>

std::shared_ptr<disc_station> disc_bay_start(std::string& problem); // null: it can't be used
std::string disc_bay_folder();                                      // empty for one of the host

// What a person does to the emulated one
bool disc_bay_put_in(const std::string& kind); // a blank "cd", "cd-rw" or "dvd", or "none"
void disc_bay_scratch(uint32_t block);
