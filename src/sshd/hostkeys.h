#pragma once

// What the unit proves itself with: an Ed25519 and an RSA key, made at the first start and kept on the web
// drive.

#include <string>
#include <vector>

std::vector<std::string> ssh_host_keys(); // as texts; empty when they can neither be read nor kept
