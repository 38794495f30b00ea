#include "websrv/ssi.h"

#include "base/escape.h"
#include "hub/sysvarlist.h"
#include "os/log.h"
#include "unit/eventlog.h"
#include "websrv/cgicall.h"
#include "websrv/webfile.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace {

constexpr int MAX_DEPTH = 8; // of files that include each other
thread_local int depth = 0;

void exec_cgi(web_answer& to, std::string_view argument) {
    const size_t mark = std::min(argument.find('?'), argument.size());
    const std::string_view name = argument.substr(0, mark);
    if (const cgi_row* row = web_cgi_find(name)) {
        cgi_call(to, *row, argument.substr(std::min(mark + 1, argument.size())));
        return;
    }
    log_printf(LOG_DEBUG, "WEBPROC: SSI function <%s>not found\n", std::string(name).c_str());
    seclog_printf("SSI does not exist %s", std::string(name).c_str());
}

// A text made safe for the page; those of a whole array stand in quotes between commas.
void echo_variable(web_answer& to, std::string_view argument) {
    const std::string name(argument);
    std::string value;
    const sysvar* variable = find_sysvar(name);
    if (variable && variable->is_private() && !to.client().sees_all) {
        return;
    }
    if (!variable || variable->hidden() || !variable->indexed() || name.find('[') != std::string::npos) {
        echo_ssi_var(name.c_str(), value);
        to.write(html_encode(value));
        return;
    }
    const bool texts = variable->type == SV_STRING;
    for (int index = 0; index < variable->count; ++index) {
        std::string element;
        sysvar_append_element(*variable, index, sv_style::bare, element);
        value += index > 0 ? "," : "";
        value += texts ? '"' + html_encode(element) + '"' : element;
    }
    to.write(value);
}

void include_file(web_answer& to, std::string_view argument) {
    log_printf(LOG_DEBUG, "WEBPROC: include file %s\n", std::string(argument).c_str());
    if (depth < MAX_DEPTH) {
        ++depth;
        execute_respond_command(to, std::string(argument));
        --depth;
    }
}

constexpr struct {
    const char* word;
    void (*run)(web_answer& to, std::string_view argument);
} directives[] = {
    {"#exec cgi=\"/", exec_cgi}, {"#echo var=\"", echo_variable}, {"#include file=\"", include_file}};

} // namespace

int ssi_line(web_answer& to, std::string_view line) {
    const size_t start = line.find("<!--");
    if (start == std::string_view::npos) {
        return 0;
    }
    const std::string_view inner = line.substr(start + 4);
    for (const auto& directive : directives) {
        const size_t word = inner.find(directive.word);
        const size_t end = inner.find('>', word);
        if (word != inner.find_first_not_of(' ') || word == std::string_view::npos) {
            continue;
        }
        if (end == std::string_view::npos) {
            log_printf(LOG_DEBUG, "WEBPROC: Error: include format missing trailing >\n");
            return 0;
        }
        const std::string_view argument = inner.substr(word + std::strlen(directive.word), end - word);
        to.write(line.substr(0, start));
        directive.run(to, argument.substr(0, argument.find('"')));
        const std::string_view rest = inner.substr(end + 1);
        if (ssi_line(to, rest) == 0) {
            to.write(rest);
        }
        return 1;
    }
    const size_t behind = start + 4; // another comment: a directive may follow it on the line
    if (line.find("<!--", behind) == std::string_view::npos) {
        return 0;
    }
    to.write(line.substr(0, behind));
    if (ssi_line(to, line.substr(behind)) == 0) {
        to.write(line.substr(behind));
    }
    return 1;
}

void ssi_send_page(web_answer& to, std::string_view page) {
    web_answer inside(to.connection(), to.client(), true);
    while (!page.empty()) {
        const std::string_view line = page.substr(0, std::min(page.find('\n'), page.size() - 1) + 1);
        if (ssi_line(inside, line) == 0) {
            inside.write(line);
        }
        page.remove_prefix(line.size());
    }
}
