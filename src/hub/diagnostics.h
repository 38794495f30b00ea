#pragma once

void diagnostics_register(); // the commands PROFILE, PROFEN and SUB_HEAP
