#include "board/options.h"

board_options options;
