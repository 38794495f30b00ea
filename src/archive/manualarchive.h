#pragma once

void manual_archive_init(); // manual_archive.cgi
