#pragma once

// The page that stops the unit, on request after a return to its factory settings.

void shutdown_page_init();
