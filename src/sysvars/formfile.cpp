#include "sysvars/formfile.h"

#include "base/escape.h"
#include "base/files.h"
#include "base/path.h"
#include "base/text.h"
#include "base/utf8.h"
#include "fs/wholefile.h"
#include "os/log.h"

#include <algorithm>

namespace {

constexpr size_t LARGEST_FILE = 16 << 20;
constexpr size_t SECTOR = 512;
constexpr size_t TRAILER = 12; // of a copy of a file that was saved through "/SAFE_UPD"

// The rest of the file is filled with zeros. Lines behind those follow a hole: then all but the two that it
// has cut are left. Fewer zeros are characters that older programs have written as they were.
bool cut_zeros(std::string& text) {
    bool is_whole = true;
    for (size_t at; (at = text.find(std::string(SECTOR, '\0'))) != text.npos;) {
        const size_t next = text.find_first_not_of('\0', at);
        const size_t line_end = text.find("\r\n", at);
        if (next == text.npos || text.size() - next <= TRAILER || line_end == text.npos) {
            text.resize(at);
            break;
        }
        const size_t line_before = text.rfind("\r\n", at);
        const size_t begin = line_before == text.npos ? 0 : line_before;
        text.erase(begin, line_end - begin);
        is_whole = false;
    }
    std::erase(text, '\0');
    return is_whole;
}

} // namespace

int read_form_file(const char* path, std::string& text) {
    text.clear();
    if (!equal_without_case(path_extension(path), "sfm")) {
        log_printf(LOG_DEBUG, "WEB_GETF: expected .sfm file <%s>\n", path);
        return -2;
    }
    const int file = sys::open(path, sys::open_read);
    if (file < 0) {
        log_printf(LOG_DEBUG, "WEB_GETF: frm file %s could not be opened\n", path);
        return -3;
    }
    std::string buffer(65536, '\0');
    ssize_t got = 0;
    while (text.size() < LARGEST_FILE && (got = sys::read(file, buffer.data(), buffer.size())) > 0) {
        text.append(buffer, 0, size_t(got));
    }
    sys::close(file);
    const bool has_lost_some = clear_lost_sectors(text);
    text.erase(0, utf8_mark_size(text));
    const bool is_whole = cut_zeros(text) && !has_lost_some;
    return got < 0 || !is_whole ? -5 : 0;
}

bool write_form_text(const char* path, const std::string& text) {
    const bool replaces_safely = std::string_view(path).starts_with("/SAFE_UPD/");
    if (!(replaces_safely ? write_whole_file : replace_whole_file)(path, text)) {
        log_printf(LOG_ERROR, "SYS_VARS: failed write of %s (%zu): %s\n", path, text.size(),
                   sys::error_text(sys::error()));
        return false;
    }
    return true;
}

void each_form_line(std::string_view text, const std::function<bool(const form_line&)>& function) {
    for (const std::string_view line : str_split(text, "\r\n")) {
        const size_t equals = line.find('=');
        if (line.starts_with('#') || equals == std::string_view::npos || equals == 0) {
            continue;
        }
        if (line.size() > MAX_FORM_LINE) {
            log_printf(LOG_DEBUG, "WEB_GETF: a form line of %zu characters is left out\n", line.size());
        } else if (!function({line.substr(0, equals), line.substr(equals + 1)})) {
            return;
        }
    }
}

std::string_view form_name(std::string_view name) {
    return name.substr(0, name.find('['));
}

bool form_name_is(std::string_view name, std::string_view wanted) {
    return equal_without_case(form_name(name), wanted);
}

bool set_form_variable(std::string_view text, std::string_view name) {
    bool found = false;
    each_form_line(text, [&](const form_line& line) {
        if (form_name_is(line.name, name)) {
            found = set_sysvar_saved(line.name, line.value) == 0 || found;
        }
        return true;
    });
    return found;
}

void append_form_lines(const sysvar& variable, sv_style style, std::string& out) {
    size_t line = out.size();
    out += variable.name;
    out += variable.indexed() ? "[0]=" : "=";
    std::string element;
    for (int index = 0; index < variable.count; ++index) {
        element.clear();
        sysvar_append_element(variable, index, style, element);
        if (index > 0 && out.size() - line + element.size() >= MAX_FORM_LINE) {
            out += "\r\n";
            line = out.size();
            out += std::string(variable.name) + "[" + std::to_string(index) + "]=";
        } else if (index > 0) {
            out += ',';
        }
        out += element;
    }
    out += "\r\n";
}
