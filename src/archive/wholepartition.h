#pragma once

// A partition that ends where its data end. On the disk older recordings lie behind them, and the index last.

#include "fs/filesys.h"

int open_whole_partition(const std::string& partition, std::unique_ptr<open_file>& file);
