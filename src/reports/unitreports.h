#pragma once

// What the unit tells of itself by mail, text message and to the receiving centres: that it has started, and
// which cameras fail or give pictures again.

void unit_reports_start(); // once the unit is up
