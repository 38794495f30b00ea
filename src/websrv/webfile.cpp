#include "websrv/webfile.h"

#include "base/escape.h"
#include "base/files.h"
#include "base/format.h"
#include "base/path.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/paths.h"
#include "hub/sysvar.h"
#include "net/response.h"
#include "net/zqsock.h"
#include "os/log.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"
#include "websrv/filecache.h"
#include "websrv/httprequest.h"
#include "websrv/ssi.h"
#include "websrv/webdate.h"
#include "websrv/webpages.h"

#include <algorithm>
#include <ctime>
#include <vector>

namespace {

constexpr size_t READ_SIZE = 256 * 1024;

std::atomic<uint32_t> enable_dir_listings = 0;

struct content_row {
    const char* extension;
    const char* type;
};

constexpr content_row content_types[] = {
    {"css", "text/css"},
    {"png", "image/png"},
    {"svg", "image/svg+xml"},
    {"asf", "video/x-ms-asf"},
    {"wmv", "video/x-ms-asf"},
    {"wma", "video/x-ms-asf"},
    {"au", "audio/basic"},
    {"bas", "text/plain"},
    {"frm", "text/plain"},
    {"txt", "text/plain"},
    {"bmp", "image/bmp"},
    {"bin", "application/octet-stream"},
    {"out", "application/octet-stream"},
    {"doc", "application/msword"},
    {"exe", "application/x-msdownload"},
    {"gif", "image/gif"},
    {"ico", "image/x-icon"},
    {"jar", "application/java-archive"},
    {"jpg", "image/jpeg"},
    {"js", "application/x-javascript"},
    {"mpg", "video/mpeg"},
    {"pdf", "application/pdf"},
    {"wav", "audio/x-wav"},
    {"zip", "application/zip"},
};

constexpr const char* listed_folders[] = {"gui/", "qnc/", "logs/", "maps/", "media/", "messages/", "files/"};

constexpr std::string_view drive_prefixes[] = {"c/", "hdd", "edd", "mdd", "udd", "rdd", "nvd", "cdd"};

// Where a web path leads, and what it must stay within.
struct web_place {
    std::string path; // canonical
    std::string root;
    bool allowed = false;
};

bool has_folder(const std::string& path, const char* name) {
    const std::string lower = str_copy_lower(path) + "/";
    return lower.find(std::string("/") + name + "/") != std::string::npos;
}

// Settings, accounts and keys stay in the unit, whichever way their path is written.
bool kept_inside(const std::string& path) {
    const std::string data_path = fs_data_path(path);
    return has_folder(data_path, "etc") || has_folder(data_path, "frm_data");
}

bool is_html(std::string_view extension) {
    return str_nicmp(extension, "htm", 3) == 0 || str_nicmp(extension, "sht", 3) == 0;
}

// Who lacks cameras gets what pages are made of: recordings, texts, events and logs are those of all cameras,
// and so are the photographs in other folders, where alarms leave theirs.
bool may_have(const web_client& client, const std::string& path) {
    constexpr std::string_view parts[] = {"css", "js", "png", "svg", "gif", "ico", "bmp"};
    constexpr const char* photographs[] = {"webpages", "gui", "maps", "media"};
    const std::string extension = str_copy_lower(path_extension(path));
    const std::string data_path = fs_data_path(path);
    return client.sees_all || is_html(extension) || std::ranges::find(parts, extension) != std::end(parts) ||
           (extension == "jpg" &&
            std::ranges::any_of(photographs, [&](const char* name) { return has_folder(data_path, name); }));
}

web_place locate(std::string path) {
    std::ranges::replace(path, '\\', '/');
    path.erase(0, path.find_first_not_of('/'));
    if (path.size() > 1 && path[1] == ':') {
        log_printf(LOG_DEBUG, "WEBFILE: WARNING: App has passed me a DOS-style directory (%s)\n",
                   path.c_str());
        path = path.substr(0, 1) + "/" + path.substr(std::min(path.find_first_not_of('/', 2), path.size()));
    }
    const bool names_drive = std::ranges::any_of(
        drive_prefixes, [&](std::string_view prefix) { return str_nicmp(path, prefix, prefix.size()) == 0; });
    const std::string start = names_drive ? "/" + path.substr(0, path.find('/')) : web_root();
    const std::string rest = names_drive ? path.substr(std::min(path.find('/'), path.size())) : "/" + path;
    web_place place;
    if (fs_canonical_path(start.c_str(), place.root) == 0 &&
        fs_canonical_path((start + rest).c_str(), place.path) == 0) {
        const bool inside = str_nicmp(place.path, place.root, place.root.size()) == 0 &&
                            (place.path.size() == place.root.size() || place.path[place.root.size()] == '/');
        place.allowed = inside && !kept_inside(place.path);
    }
    return place;
}

bool includes_others(const std::string& path) {
    return str_nicmp(path_extension(path), "sht", 3) == 0;
}

std::string content_type(const std::string& path) {
    const std::string extension = path_extension(path);
    if (is_html(extension)) {
        return "text/html";
    }
    const auto row = std::ranges::find_if(
        content_types, [&](const content_row& entry) { return str_icmp(entry.extension, extension) == 0; });
    return row == std::end(content_types) ? "*/*" : row->type;
}

int refuse(const std::string& path) {
    log_printf(LOG_DEBUG, "WEBPROC: execute_get_command - forbidden access to directory = %.100s\n",
               path.c_str());
    return 403;
}

std::string list_line(const FS_DSTAT& entry, const std::string& folder) {
    const std::string name = html_encode(entry.name);
    const std::string blanks(entry.name.size() < 32 ? 32 - entry.name.size() : 0, ' ');
    return strprintf("<A HREF=\"%s%s\">%s</A>%s %7lld %9s %s \r\n", link_encode(folder).c_str(),
                     link_encode(entry.name).c_str(), name.c_str(), blanks.c_str(),
                     static_cast<long long>(entry.status.size),
                     entry.status.mode & sys::mode_directory ? "Directory" : "",
                     utc_time_text(entry.status.modified, "%d-%b-%Y  %H:%M").c_str());
}

int http_list_dir(web_answer& to, const std::string& path) {
    log_printf(LOG_DEBUG, "WEBFILE: http_list_dir %.100s\n", path.c_str());
    const std::string folder = path.ends_with('/') ? path : path + "/";
    std::string page =
        strprintf("<HTML><BODY><H2>File list of %s directory</H2>\r\n\r\n<PRE><B>%-32s %-18s Date</B>\r\n"
                  "<hr>\r\n\r\n",
                  html_encode(path).c_str(), "Name", "Size");
    FS_DSTAT entry;
    for (int found = fs_findfirst(entry, (folder + "*").c_str()); found == 0; found = fs_findnext(entry)) {
        if (entry.name != "." && entry.name != "..") {
            page += list_line(entry, folder);
        }
    }
    fs_findclose(entry);
    page += "</PRE><P><I>Powered by Zarno Connected</A></I></BODY></HTML>";
    return to.html(page);
}

int get_folder(web_answer& to, const web_place& place, const std::string& path) {
    const std::string shown = place.path.substr(std::min(place.root.size() + 1, place.path.size())) + "/";
    const bool listed = enable_dir_listings || std::ranges::any_of(listed_folders, [&](const char* prefix) {
                            return str_nicmp(shown, prefix, std::char_traits<char>::length(prefix)) == 0;
                        });
    return listed ? http_list_dir(to, place.path) : refuse(path);
}

// What is too large to be kept in memory, up to the size that the header tells. False when it can't be read,
// and nothing was sent.
bool send_large_file(web_answer& to, const std::string& path, const std::string& header, int64_t size) {
    const int file = sys::open(path.c_str(), sys::open_read);
    std::vector<char> piece(READ_SIZE);
    const auto read = [&] {
        return sys::read(file, piece.data(), size_t(std::min<int64_t>(size, READ_SIZE)));
    };
    ssize_t have = read();
    const bool readable = have >= std::min<int64_t>(size, 1);
    bool sent = readable && zq_write(to.connection(), header) >= 0;
    while (sent && have > 0) {
        sent = zq_write(to.connection(), piece.data(), size_t(have)) >= 0;
        size -= have;
        have = sent && size > 0 ? read() : 0;
    }
    sys::close(file);
    return readable;
}

// A page with directives. What it shows changes without the file: it has no date.
int send_page(web_answer& to, std::string_view page) {
    const zq_collect together(to.connection());
    to.begin({"text/html"});
    ssi_send_page(to, page);
    return 200;
}

// By the date alone a browser would keep a page that is newer than the file, as after an upgrade that was
// undone.
bool has_file(const http_request& request, int64_t modified, const std::string& version) {
    int64_t known = 0;
    return request.if_none_match.empty()
               ? parse_web_date(request.if_modified_since, known) && modified <= known
               : request.if_none_match.find(version) != std::string::npos;
}

int send_file(web_answer& to, const std::string& path, const sys::file_status& status,
              const http_request& request) {
    const std::string version =
        '"' + std::to_string(status.modified) + "-" + std::to_string(status.size) + '"';
    const std::shared_ptr<const memory_file> contents = file_contents(path, status);
    if (contents && has_file(request, status.modified, version)) { // recordings change without a new date
        return 304;
    }
    http_header head = {200, "", content_type(path), web_date(status.modified), status.size};
    head.version = version;
    const std::string header = http_header_text(head);
    if (contents) {
        zq_write_file(to.connection(), header, *contents);
        return 200;
    }
    return send_large_file(to, path, header, status.size) ? 200 : 503;
}

} // namespace

std::string web_root() {
    sys::file_status status;
    return sys::stat("/webdrive", &status) == 0 ? "/webdrive" : "/appdrive";
}

std::string web_object_name(const std::string& path) {
    const std::string place = locate(path).path;
    const std::string web_drive = locate("").root + "/";
    const bool below = str_nicmp(place, web_drive, web_drive.size()) == 0;
    return place.substr(below ? web_drive.size() : std::min<size_t>(1, place.size()));
}

int execute_get_command(web_answer& to, const std::string& path, const http_request& request) {
    const web_place place = locate(path);
    sys::file_status status;
    if (!place.allowed || !may_have(to.client(), place.path)) {
        return refuse(path);
    }
    if (sys::stat(place.path.c_str(), &status) != 0) {
        log_printf(LOG_DEBUG, "WEBPROC: execute_get_command - could not open file = %.100s\n", path.c_str());
        return 404;
    }
    if (status.mode & sys::mode_directory) {
        return get_folder(to, place, path);
    }
    if (!includes_others(place.path)) {
        return send_file(to, place.path, status, request);
    }
    const std::shared_ptr<const memory_file> page = file_contents(place.path, status);
    return page ? send_page(to, page->view()) : 503;
}

void execute_respond_command(web_answer& to, const std::string& path) {
    const web_place place = locate(path);
    sys::file_status status;
    if (!place.allowed || !may_have(to.client(), place.path) || sys::stat(place.path.c_str(), &status) != 0) {
        log_printf(LOG_DEBUG, "WEBPROC: execute_respond_command - could not open file = %s\n", path.c_str());
        return;
    }
    const std::shared_ptr<const memory_file> contents = file_contents(place.path, status);
    if (!contents) {
        send_large_file(to, place.path, "", status.size);
    } else if (includes_others(place.path)) {
        ssi_send_page(to, contents->view());
    } else {
        to.write(contents->view());
    }
}

std::string message_page(const char* title, const char* text, const std::string& link,
                         const char* link_text) {
    return strprintf(R"(<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>%s</title>
<link rel="icon" href="/icon.svg">
<style>body { font: 16px/1.5 system-ui, sans-serif; }</style>
<link rel="stylesheet" href="/style.css">
</head>
<body><main><h1>%s</h1><p>%s</p><p><a href="%s">%s</a></p></main></body>
</html>
)",
                     title, title, text, link.c_str(), link_text);
}

void web_send_missing(web_answer& to) {
    sys::file_status status;
    const std::string path = locate("missing.html").path;
    const std::shared_ptr<const memory_file> page =
        sys::stat(path.c_str(), &status) == 0 ? file_contents(path, status) : nullptr;
    if (page) {
        to.html(page->view(), 404);
    }
}

void web_send_safe_mode(web_answer& to) {
    const auto page = std::ranges::find(web_pages(), std::string_view("safemode.html"), &web_page::name);
    send_page(to, page->contents);
}

void webfile_sysvars_init() {
    create_sysvar(SV_NETWORK, {"web_enable_dir_listings", enable_dir_listings, 0, sv_on_off});
}
