#include "websrv/formdata.h"

#include "base/escape.h"
#include "base/files.h"
#include "base/format.h"
#include "base/path.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/sysvarlist.h"
#include "os/log.h"
#include "sysvars/formfile.h"

#include <algorithm>
#include <cctype>
#include <cstring>

namespace {

constexpr const char* FORMS = "/appdrive/frm_data/";
constexpr int MOST_FORMS = 100; // so that nobody fills the card with them
constexpr size_t LARGEST_FORM = 65536;
constexpr const char* OWN_FORMS[] = {"safevars", "master", "default", "zq_boot_ver", "web_ver", "pc_app_ver"};

struct setting {
    std::string name;
    std::string value;
};

struct submitted_form {
    std::vector<setting> settings;
    std::string response; // the page to go on with
    bool keep = true;
};

submitted_form read_pieces(const std::vector<std::string>& pieces) {
    submitted_form form;
    for (const std::string& piece : pieces) {
        const size_t equals = std::min(piece.find('='), piece.size());
        const std::string name(str_trimmed(piece.substr(0, equals)));
        const std::string value = piece.substr(std::min(equals + 1, piece.size()));
        if (str_icmp(name, "RESPONSE") == 0) {
            form.response = value;
        } else if (str_icmp(name, "NOCACHE") == 0) {
            form.keep = false;
        } else if (!name.empty() && std::ranges::none_of(name, is_control)) {
            form.settings.push_back({name, value});
        }
    }
    return form;
}

bool plain_form_name(std::string_view name) {
    return !name.empty() && name.size() <= 64 && name[0] != '.' && std::ranges::all_of(name, [](char c) {
        return std::isalnum(uint8_t(c)) || std::strchr("_-. ", c);
    }) && std::ranges::none_of(OWN_FORMS, [&](const char* own) { return str_icmp(name, own) == 0; });
}

std::string form_text(const std::vector<setting>& settings) {
    std::string text;
    for (const setting& row : settings) {
        text += row.name + "=" + form_encode(row.value) + "\r\n";
    }
    return text;
}

bool has_room_for(const std::string& path) {
    sys::file_status status;
    if (sys::stat(path.c_str(), &status) == 0) {
        return true;
    }
    int forms = 0;
    FS_DSTAT entry;
    for (int found = fs_findfirst(entry, (std::string(FORMS) + "*.sfm").c_str()); found == 0;
         found = fs_findnext(entry)) {
        ++forms;
    }
    fs_findclose(entry);
    return forms < MOST_FORMS;
}

bool write_form(const std::string& name, const std::string& text) {
    const std::string path = FORMS + name + ".sfm";
    sys::mkdir("/appdrive/frm_data");
    return text.size() <= LARGEST_FORM && has_room_for(path) && replace_whole_file(path.c_str(), text);
}

// Empty when all are buttons
std::string first_variable(const std::vector<setting>& settings) {
    const auto row =
        std::ranges::find_if(settings, [](const setting& each) { return find_sysvar(each.name) != nullptr; });
    return row == settings.end() ? "" : row->name;
}

std::string why_refused(const sysvar& variable, const std::string& value) {
    if (variable.flags & SV_READ_ONLY) {
        return " can't be set";
    }
    if (variable.limits) {
        return " takes " + variable.limits->text();
    }
    if (variable.type != SV_STRING) {
        return " doesn't take this";
    }
    const auto* store = static_cast<const sv_text_store*>(variable.storage);
    return store && value.size() >= store->size()
               ? strprintf(" takes at most %zu bytes of text", store->size() - 1)
           : variable.test.suits ? " doesn't take this"
                                 : " takes no text of this length";
}

// Forms also send their buttons: a name that is no variable is passed over.
std::string apply(const std::vector<setting>& settings) {
    std::string refused;
    for (const setting& row : settings) {
        const sysvar* variable = find_sysvar(row.name);
        if (!variable) {
            log_printf(LOG_DEBUG, "WEB_GETF: %s is no variable\n", row.name.c_str());
        } else if (set_sysvar_whole(row.name, row.value) != 0) {
            refused += (refused.empty() ? "" : ", ") + row.name + why_refused(*variable, row.value);
        }
    }
    return refused;
}

int go_on_with(web_answer& to, std::string page) {
    page.erase(0, std::min(page.find_first_not_of("/\\"), page.size()));
    return to.html(strprintf("<HTML><HEAD><META HTTP-EQUIV=REFRESH CONTENT=\"0;URL=/%s\"></HEAD></HTML>\r\n",
                             html_encode(page).c_str()));
}

} // namespace

int log_form_data(web_answer& to, const std::string& path, const std::vector<std::string>& pieces) {
    std::string name = path_file_part(path);
    name.resize(std::min(name.rfind('.'), name.size()));
    if (!plain_form_name(name)) {
        return 403;
    }
    const submitted_form form = read_pieces(pieces);
    const bool limited = !to.client().sees_all;
    if (const std::string name = limited ? first_variable(form.settings) : ""; !name.empty()) {
        return to.text("Your account is limited to some cameras, so it may not change " + name + "\r\n", 403);
    }
    const std::string refused = apply(form.settings);
    if (!refused.empty()) {
        return to.text("Not changed: " + refused + "\r\n", 400);
    }
    if (form.keep && !limited && !write_form(name, form_text(form.settings))) {
        return to.text("The settings are in force, but the form could not be kept\r\n", 503);
    }
    return form.response.empty() ? 200 : go_on_with(to, form.response);
}

bool replace_default_form(const std::string& name) {
    std::string text;
    return plain_form_name(name) && read_form_file((FORMS + name + ".sfm").c_str(), text) == 0 &&
           write_form("default", text);
}
