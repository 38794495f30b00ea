#pragma once

void vidcfg_upgrade_init(); // "vidcfg_upgrade.cgi", which gives the realms of an old configuration to their
                            // drives
