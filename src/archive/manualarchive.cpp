#include "archive/manualarchive.h"

#include "archive/archiver.h"
#include "archive/archivesettings.h"
#include "archive/cdrw.h"
#include "archive/room.h"
#include "base/format.h"
#include "base/path.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/cgi.h"
#include "hub/userlog.h"
#include "os/log.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <utility>

namespace {

constexpr size_t MOST_WAITING = 500; // stretches for one kind of target

enum manual_code : int {
    MANUAL_DONE = 0,
    MANUAL_PROGRESS = 1,
    MANUAL_ID_PROGRESS = 2,
    MANUAL_UNKNOWN_PLACE = 3,
    MANUAL_BUSY = 4,
    MANUAL_UNKNOWN_REQUEST = 5,
    MANUAL_FAILED = 6,
    MANUAL_MEDIUM = 7,
    MANUAL_NOT_READY = 8,
};

constexpr web_argument arguments[] = {
    {"format", "csv"},    {"request", "check"}, {"id", "0"},       {"ranges"},
    {"watermark", "yes"}, {"unprotect", "yes"}, {"verify", "yes"}, {"destination", "ftp"},
    {"eject", "no"},      {"endtime", "0"},     {"viewer", "yes"},
};
using query = web_query<arguments>;

int reply(web_answer& to, const std::string& text) {
    return to.text("MANARCH:" + text);
}

bool is_yes(const std::string& text) {
    return equal_without_case(text, "yes") || leading_number(text) == 1;
}

uint32_t options_of(const query& ask) {
    const std::pair<const std::string&, archive_option> asked[] = {
        {ask["watermark"], ARCHIVE_WITH_WATERMARK}, {ask["unprotect"], ARCHIVE_ENDS_PROTECTION},
        {ask["verify"], ARCHIVE_VERIFIED},          {ask["eject"], ARCHIVE_EJECTED},
        {ask["viewer"], ARCHIVE_WITH_VIEWER},
    };
    uint32_t options = 0;
    for (const auto& [answer, option] : asked) {
        options |= is_yes(answer) ? uint32_t(option) : 0;
    }
    return options;
}

std::optional<archive_place> place_named(const std::string& text) {
    constexpr const char* names[ARCHIVE_PLACES] = {"ftp", "cd", "drive"};
    for (int place = 0; place < ARCHIVE_PLACES; ++place) {
        if (equal_without_case(text, names[place]) || text == std::to_string(place)) {
            return archive_place(place);
        }
    }
    return {};
}

// "start-end-0xLOW-0xHIGH,...": what makes no sense is skipped.
std::vector<user_event> read_ranges(const query& ask, archive_place place) {
    const auto now = uint32_t(time_current_secs());
    std::vector<user_event> wanted;
    for (const std::string_view range : str_split(ask["ranges"], ",")) {
        unsigned start, end, low, high;
        if (std::sscanf(std::string(range).c_str(), "%u-%u-0x%x-0x%x", &start, &end, &low, &high) != 4 ||
            start > end || end > INT32_MAX || (low | high) == 0) {
            continue;
        }
        // Each attempt would close the recording that is being written. A clock that was ahead leaves later
        // ones.
        end = start <= now ? std::min(end, now) : end;
        user_event event;
        event.cameras = mask64(low, high);
        event.start = int32_t(start);
        event.duration = int32_t(end - start);
        event.place = place;
        event.id = uint32_t(ask.number("id", 0, UINT32_MAX));
        event.options = options_of(ask);
        wanted.push_back(std::move(event));
    }
    log_printf(LOG_DEBUG, "Num Ranges is %zu - request is >%s<\n", wanted.size(), ask["request"].c_str());
    const auto has_all = [](const user_event& event) { return event.chosen_cameras().empty(); };
    if (std::ranges::all_of(wanted, has_all)) {
        std::ranges::for_each(wanted, [](user_event& event) { event.cameras = {}; });
    }
    return wanted;
}

void tell_user_log(const web_client& client, const user_event& event) {
    constexpr const char* names[ARCHIVE_PLACES] = {"FTP", "CD/DVD", "USB"};
    const mask64 cameras = event.chosen_cameras();
    const std::string who = cameras.empty()        ? "all cameras"
                            : cameras.count() == 1 ? "camera " + mask64_to_list(cameras)
                                                   : "cameras " + mask64_to_list(cameras);
    user_log(user_log_category::archive_mode, client.user.c_str(), "%s archived to %s from time %s to %s",
             who.c_str(), names[size_t(event.place)], local_time_text(event.start, "%c").c_str(),
             local_time_text(event.end(), "%c").c_str());
}

int refuse_as_busy(web_answer& to, int id) {
    return reply(to, strprintf("%d:%d:0:0:Busy(%d)\r\n", MANUAL_BUSY, id, id));
}

// Requests of the same second would write over each other's files.
std::string new_name() {
    static std::mutex lock;
    static int32_t second = 0;
    static int number = 0;
    std::lock_guard guard(lock);
    const int32_t now = time_current_secs();
    number = std::exchange(second, now) == now ? number + 1 : 0;
    return local_time_text(now, "USER_%H%M%S") + strprintf("_%02d", number);
}

int start_archive(web_answer& to, std::vector<user_event> wanted) {
    if (const auto running = archive_running()) {
        log_printf(LOG_DEBUG,
                   "DOWNLOAD: An archive is already taking place - arch in prog=%d, reqman_arch=%d(%d)\n",
                   int(running->place) + 1, 0, int(running->id));
        return refuse_as_busy(to, int(running->id));
    }
    if (user_events_waiting(wanted[0].place).size() + wanted.size() > MOST_WAITING) {
        return refuse_as_busy(to, 0);
    }
    const std::string file = path_cat(archive_local_folder(wanted[0].place), "download.ini");
    std::string text;
    for (user_event& event : wanted) {
        event.name = new_name();
        text += user_event_text(event);
    }
    fs_mktree(file.c_str());
    if (!write_whole_file(file.c_str(), text)) {
        return reply(to, strprintf("%d:0:0:0:File IO Error\r\n", MANUAL_FAILED));
    }
    for (const user_event& event : wanted) {
        tell_user_log(to.client(), event);
    }
    archive_request(wanted);
    return reply(to, strprintf("%d:0:0:0:OK\r\n", MANUAL_DONE));
}

int check(web_answer& to, const std::vector<user_event>& wanted) {
    constexpr int64_t MB = 1 << 20;
    const int megabytes = int((archive_size(wanted) + MB - 1) / MB); // 0 is nothing
    return reply(to, strprintf("%d:1:%d:0:USED %d MB\r\n", MANUAL_DONE, megabytes, megabytes));
}

int show_disc(web_answer& to, const query&) {
    const medium_room disc = disc_room();
    return reply(to,
                 strprintf("%d:%u:%u:%u:Media flags %08X, media capacity (kb) %u, video capacity (kb) %u\r\n",
                           MANUAL_MEDIUM, disc.flags, disc.all, disc.for_video, disc.flags, disc.all,
                           disc.for_video));
}

int show_drive(web_answer& to, const query&) {
    const medium_room drive = drive_room();
    return reply(to,
                 strprintf("%d:%u:%u:%u:Space (kb) %u, media capacity (kb) %u, video capacity (kb) %u\r\n",
                           MANUAL_MEDIUM, drive.free, drive.all, drive.for_video, drive.free, drive.all,
                           drive.for_video));
}

int show_progress(web_answer& to, const query&) {
    const auto running = archive_running();
    const int place = running ? int(running->place) + 1 : 0;
    const int id = running ? int(running->id) : 0;
    const int percent = running ? running->percent : 0;
    return reply(to, strprintf("%d:%d:%d:%d:In Progress %d, id %d, percent %d\r\n", MANUAL_PROGRESS, place,
                               id, percent, place, id, percent));
}

int show_progress_of(web_answer& to, const query& ask) {
    const archive_report report = archive_report_of(uint32_t(ask.number("id", 0, UINT32_MAX)));
    const int state = int(report.state);
    return reply(to, strprintf("%d:%d:%d:%d:State %d, code %d, percent %d\r\n", MANUAL_ID_PROGRESS, state,
                               report.result, report.percent, state, report.result, report.percent));
}

int abort(web_answer& to, const query& ask) {
    if (archive_abort(uint32_t(ask.number("id", 0, UINT32_MAX)))) {
        return reply(to, strprintf("%d:0:0:0: Aborted current FTP archive\r\n", MANUAL_DONE));
    }
    return reply(to, strprintf("%d:0:0:0: %s\r\n", MANUAL_FAILED,
                               archive_running() ? "Only an FTP archive maybe aborted."
                                                 : "No current archive to abort."));
}

int forget(web_answer& to, const query& ask) {
    const bool waited = archive_forget(*place_named(ask["destination"]));
    return reply(to, strprintf("%d:0:0:0:%s\r\n", waited ? MANUAL_DONE : MANUAL_FAILED,
                               waited ? "Forgotten" : "No such archive waits"));
}

int32_t end_of_filling(const query& ask) {
    const int64_t end = ask.number("endtime", 0, INT32_MAX);
    return end ? int32_t(end) : time_current_secs();
}

int fill_disc(web_answer& to, const query& ask) {
    const long end = end_of_filling(ask);
    const long start = start_of_filling(int32_t(end), disc_room().for_video);
    return reply(
        to, strprintf("%d:%ld:%ld:0: Start time %ld end time %ld\r\n", MANUAL_DONE, start, end, start, end));
}

int fill_drive(web_answer& to, const query& ask) {
    const unsigned end = unsigned(end_of_filling(ask));
    const unsigned start = unsigned(start_of_filling(int32_t(end), drive_room().for_video));
    return reply(to,
                 strprintf("%d:%u:%u:0: Start time %u end time %u\r\n", MANUAL_DONE, start, end, start, end));
}

int eject(web_answer& to, const query&) {
    constexpr const char* DRIVE = "CD0:";
    constexpr int IS_BUSY = -1; // the drive itself would give a disc away that is being written
    const auto running = archive_running();
    const bool is_needed = running && running->place == archive_place::disc;
    const int status = is_needed ? IS_BUSY : cdrw_eject(cdrw_open(DRIVE));
    log_printf(LOG_DEBUG, "Ejected %s - status %d, drive %s\n", status == 0 ? "disc" : "nothing", status,
               DRIVE);
    return reply(to, strprintf("%d:0:0:0:%s\r\n", status == 0 ? MANUAL_DONE : MANUAL_FAILED,
                               cdrw_status_text(status)));
}

constexpr struct {
    std::string_view name;
    int (*answer)(web_answer& to, const query& ask);
} requests[] = {
    {"cd_media_info", show_disc},
    {"drive_media_info", show_drive},
    {"progress", show_progress},
    {"id_progress", show_progress_of},
    {"abort", abort},
    {"forget", forget},
    {"fill_media", fill_disc},
    {"fill_drive_media", fill_drive},
    {"cdeject", eject},
};

int manual_archive(web_answer& to, const query& ask) {
    if (!archive_is_ready()) {
        return reply(to, strprintf("%d:0:0:0:Archiving system not initialised\n", MANUAL_NOT_READY));
    }
    const auto place = place_named(ask["destination"]);
    if (!place) {
        return reply(to, strprintf("%d:0:0:0:Destination %s unknown\n", MANUAL_UNKNOWN_PLACE,
                                   ask["destination"].c_str()));
    }
    const std::string& wish = ask["request"];
    std::vector<user_event> wanted = read_ranges(ask, *place);
    if (wish == "archive" && !wanted.empty()) {
        return start_archive(to, std::move(wanted));
    }
    if (wish == "check") {
        return check(to, wanted);
    }
    const auto row = std::ranges::find(requests, wish, [](const auto& request) { return request.name; });
    return row != std::end(requests) ? row->answer(to, ask)
                                     : reply(to, strprintf("%d:0:0:0:Invalid request %s\r\n",
                                                           MANUAL_UNKNOWN_REQUEST, wish.c_str()));
}

} // namespace

void manual_archive_init() {
    web_cgi_register("manual_archive.cgi", manual_archive);
}
