#pragma once

// Forgets recordings that are older than the settings allow, unless somebody reads them now.
void erase_old_recordings();
