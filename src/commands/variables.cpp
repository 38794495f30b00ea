// SVARS, PARSEFORM and WRITEFORM.

#include "base/path.h"
#include "base/text.h"
#include "commands/builtin.h"
#include "hub/cmdline.h"
#include "hub/command.h"
#include "hub/sysvarlist.h"
#include "logs/logfolder.h"
#include "sysvars/forms.h"

#include <algorithm>
#include <cstring>

namespace {

struct type_name {
    sv_type type;
    const char* name;
};
constexpr type_name type_names[] = {
    {SV_INT, "SIGNED INTEGER"},        {SV_UINT, "UNSIGNED INTEGER"}, {SV_SHORT, "SIGNED SHORT"},
    {SV_USHORT, "UNSIGNED SHORT"},     {SV_INT8, "SIGNED CHAR"},      {SV_UINT8, "UNSIGNED CHAR"},
    {SV_STRING, "SIGNED CHAR PTR"},    {SV_ACTION, "FUNCTION"},       {SV_IP_NUMBER, "IP ADDRESS"},
    {SV_F_UINT, "FUNCTION"},           {SV_F_UINT_ARRAY, "FUNCTION"}, {SV_F_STRING, "FUNCTION"},
    {SV_IP_TEXT, "IP ADDRESS STRING"}, {SV_HEX, "HEX STRING"},
};

struct flag_name {
    uint32_t flags;
    const char* name;
};
constexpr flag_name flag_names[] = {
    {SV_NO_STORE, "No Store"}, {SV_INDEXED | SV_INDEXED_WHOLE, "Indexed"},
    {SV_NO_ECHO, "No echo"},   {SV_READ_ONLY, "Read only"},
    {SV_STICKY, "Sticky"},     {SV_PERIPHERAL, "Peripheral"},
    {SV_VOLATILE, "Volatile"},
};

constexpr const char* USAGE = "Usage: svars [-A] [-G] [-g group] [-v name [-n value]] [-f file]\r\n"
                              "       svars groups | group | name [value]\r\n"
                              "\tflags: [-AG] A list all variables, G list groups \r\n";

const char* name_of(sv_type type) {
    const auto found = std::find_if(std::begin(type_names), std::end(type_names),
                                    [type](const type_name& row) { return row.type == type; });
    return found == std::end(type_names) ? "" : found->name;
}

std::string shown_value(sysvar& variable, int index) {
    std::string value;
    if (variable.hidden()) {
        return "Non-Echo variable";
    }
    if (sysvar_refresh(variable) != 0) {
        return "undefined";
    }
    if (index >= 0 || !variable.indexed()) {
        sysvar_append_element(variable, std::max(index, 0), sv_style::bare, value);
    } else {
        sysvar_append_value(variable, sv_style::plain, value);
    }
    return value;
}

std::string listing_line(sysvar& variable) {
    std::string name = variable.name;
    std::string flags;
    for (const flag_name& row : flag_names) {
        if (variable.flags & row.flags) {
            flags += std::string(", ") + row.name;
        }
    }
    if (variable.indexed()) {
        name += "[" + std::to_string(variable.count) + "]";
    }
    char columns[160];
    std::snprintf(columns, sizeof columns, "%-34s %-14s %s%s%s: ", name.c_str(),
                  sysvar_group_name(variable.group).c_str(), variable.indexed() ? "Array of " : "",
                  name_of(variable.type), flags.c_str());
    return columns + (variable.listed() ? shown_value(variable, -1) : "Non-Echo variable") + "\r\n";
}

std::string listing(const std::vector<sysvar*>& variables) {
    std::string text;
    for (sysvar* variable : variables) {
        text += listing_line(*variable);
    }
    return text;
}

std::string group_listing() {
    std::string text;
    for (int group = 0; group < sysvar_group_count(); ++group) {
        char line[96];
        std::snprintf(line, sizeof line, "Group %-15s, contains %d system variables\r\n",
                      sysvar_group_name(group).c_str(), int(build_group_svar_list(group).size()));
        text += line;
    }
    return text;
}

std::string one_group(const std::string& name) {
    const int group = find_sysvar_group(str_copy_upper(name));
    return group < 0 ? name + " not found\r\n\n" : listing(build_group_svar_list(group));
}

std::string value_line(const std::string& name) {
    int index = 0;
    sysvar* variable = find_sysvar(name, &index);
    if (!variable) {
        return name + " not found\r\n\n";
    }
    const bool whole = name.find('[') == std::string::npos;
    return name + " = " + shown_value(*variable, whole ? -1 : std::max(index, 0)) + "\r\n\n";
}

std::string set_and_show(const std::string& name, const std::string& value) {
    const sysvar* variable = find_sysvar(name);
    std::string remark;
    const bool is_quoted = value.size() > 1 && value.starts_with('"') && value.ends_with('"');
    const bool is_one_text = variable && variable->type == SV_STRING && !variable->indexed();
    const std::string text = is_quoted && is_one_text ? value.substr(1, value.size() - 2) : value;
    if (variable && set_sysvar_whole(name, text) != 0) {
        const bool is_cut = variable->type == SV_STRING && set_sysvar(name.c_str(), text.c_str()) == 0;
        remark = name + (is_cut ? " takes only the beginning of this\r\n" : " can't be set to this\r\n");
    } else if (variable && variable->stored() && !forms_are_kept()) {
        remark = name + " can't be saved now: it lasts until the next start\r\n";
    }
    return remark + value_line(name);
}

// The line behind the variable's name, with its quotes, which separate the texts of an array.
std::string value_behind(const char* line, size_t words) {
    for (; words > 0; --words) {
        line += std::strcspn(line, " ");
        line += std::strspn(line, " ");
    }
    return line;
}

struct svars_options {
    bool all = false;
    bool groups = false;
    std::string group;
    std::string name;
    std::string value;
    bool has_value = false;
    std::string file;
    bool bad = false;
};

svars_options parse_options(const std::vector<std::string>& words) {
    svars_options options;
    cmd_getopt_state state;
    for (int letter; (letter = cmd_getopt(state, words, "Af:Gg:n:v:?")) != -1;) {
        switch (letter) {
        case 'A':
            options.all = true;
            break;
        case 'G':
            options.groups = true;
            break;
        case 'g':
            options.group = state.argument;
            break;
        case 'v':
            options.name = state.argument;
            break;
        case 'n':
            options.value = state.argument;
            options.has_value = true;
            break;
        case 'f':
            options.file = state.argument;
            break;
        default:
            options.bad = true;
        }
    }
    return options;
}

void print(const std::string& text) {
    console_printf("%s", text.c_str());
}

void write_or_print(const std::string& name, const std::string& text) {
    write_or_show("/datadrive", name, text);
}

void run_options(const std::vector<std::string>& words) {
    const svars_options options = parse_options(words);
    if (options.bad) {
        print(USAGE);
    } else if (options.groups) {
        write_or_print(options.file, group_listing());
    } else if (!options.group.empty()) {
        write_or_print(options.file, one_group(options.group));
    } else if (options.all) {
        write_or_print(options.file, listing(sysvar_list()));
    } else if (!options.name.empty()) {
        write_or_print(options.file, options.has_value ? set_and_show(options.name, options.value)
                                                       : value_line(options.name));
    } else {
        console_printf("Missing parameter\r\n%s", USAGE);
    }
}

void svars_command(tn_session& session) {
    const std::vector<std::string> words = cmd_words(session.line);
    if (words.size() < 2) {
        print(listing(sysvar_list()));
    } else if (str_copy_upper(words[1]) == "GROUPS") {
        print(group_listing());
    } else if (words[1].starts_with('-')) {
        run_options(words);
    } else if (words.size() > 2) {
        print(set_and_show(words[1], value_behind(session.line, 2)));
    } else {
        print(find_sysvar(words[1]) ? value_line(words[1]) : one_group(words[1]));
    }
}

// A form keeps passwords, so it belongs into the folder that nobody serves.
std::string form_path(const std::string& name) {
    std::string path = "/appdrive/frm_data/" + path_file_part(name);
    return path.ends_with(".sfm") ? path : path + ".sfm";
}

void parse_form_command(tn_session& session) {
    const std::vector<std::string> words = cmd_words(session.line);
    if (words.size() < 2) {
        console_printf("Usage: parseform <filename>\r\n");
        return;
    }
    const int result =
        dfile(words[1].find('/') == std::string::npos ? form_path(words[1]).c_str() : words[1].c_str());
    console_printf(result == 0 ? "Settings of %s submitted\r\n" : "%s can't be read\r\n", words[1].c_str());
}

void write_form_command(tn_session& session) {
    const std::vector<std::string> words = cmd_words(session.line);
    if (words.size() < 2) {
        console_printf("Usage: writeform <filename>\r\n");
        return;
    }
    const std::string path = form_path(words[1]);
    console_printf(write_form_file(path.c_str()) == 0 ? "Settings written to %s\r\n"
                                                      : "%s can't be written\r\n",
                   path.c_str());
}

} // namespace

void variable_commands_init() {
    tn_cmd_add("PARSEFORM", parse_form_command, "<filename> submit the settings in a form file\r\n");
    tn_cmd_add("WRITEFORM", write_form_command, "Write sys_vars to a form file\r\n");
    tn_cmd_add("SVARS", svars_command, "Find & list system variables\r\n");
}
