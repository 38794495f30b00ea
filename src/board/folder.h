#pragma once

#include "board/options.h"

// Makes the data folder if it is missing, sees whether it is to be prepared, and locks it for this unit.
// Returns an empty text, or one sentence that says what to do.
std::string data_folder_take(board_options& options);

// Everything in a new folder has been made.
void data_folder_prepared();
