#include "archive/archivecommands.h"

#include "archive/archiver.h"
#include "archive/automatic.h"
#include "hub/command.h"
#include "hub/config.h"

namespace {

template <archive_place PLACE> void start_archive(tn_session&) {
    constexpr const char* names[ARCHIVE_PLACES] = {"FTP", "CD", "drv"};
    console_printf("Starting %s archive\r\n", names[int(PLACE)]);
    archive_trigger(PLACE);
}

// What a person wants archived is asked for by manual_archive.cgi.
template <archive_place PLACE> void announce_manual(tn_session&) {
    constexpr const char* names[ARCHIVE_PLACES] = {"FTP", "CD", "drv"};
    console_printf("Starting Manual %s archive\r\n", names[int(PLACE)]);
}

} // namespace

void archive_commands_init() {
    if (!config.recorder) {
        return;
    }
    tn_cmd_add("ARCHFTP", start_archive<archive_place::ftp>, "Start FTP Archive\r\n");
    tn_cmd_add("AMANFTP", announce_manual<archive_place::ftp>, "Start Manual FTP Archive\r\n");
    tn_cmd_add("ARCHCD", start_archive<archive_place::disc>, "Start CD Archive\r\n");
    tn_cmd_add("AMANCD", announce_manual<archive_place::disc>, "Start Manual CD Archive\r\n");
    tn_cmd_add("ARCHDRV", start_archive<archive_place::drive>, "Start drive Archive\r\n");
    tn_cmd_add("AMANDRV", announce_manual<archive_place::drive>, "Start Manual Drive Archive\r\n");
    tn_cmd_add(
        "XXX", [](tn_session&) { pause_continuous(); }, "Set arch dest to drive\r\n");
}
