#pragma once

void archive_commands_init(); // of the console: ARCHFTP and the like
