#pragma once

// Discs with an ISO 9660 volume as a file system, "ISO9660": by their plain names, read only. One that was
// taken out and put back goes on as if nothing had happened.

void iso9660_fs_register();
