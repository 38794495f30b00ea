#include "websrv/shutdown.h"

#include "base/files.h"
#include "base/format.h"
#include "base/text.h"
#include "board/process.h"
#include "hub/cgi.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "os/log.h"
#include "os/os.h"
#include "unit/restart.h"
#include "unit/rtcvar.h"
#include "websrv/formdata.h"

namespace {

void restore_defaults(web_answer& to, const std::string& form) {
    to.write("</tr><tr><td>Restoring factory defaults\n</td></tr>");
    factory_reset.tell();
    if (str_icmp(form, "default.sfm") == 0) {
        return;
    }
    log_printf(LOG_DEBUG, "WEB_GETF: switch from default.sfm to %s\n", form.c_str());
    if (replace_default_form(form)) {
        log_printf(LOG_DEBUG, "WEB_GETF: successfully switched to new default: %s\n", form.c_str());
    } else {
        log_printf(LOG_ERROR, "WEB_GETF: failed to switch to new default: %s\n", form.c_str());
    }
}

constexpr web_argument asked[] = {{"restart", "false"}, {"restore", "false"}, {"sfmfile", "default.sfm"}};

int web_shutdown(web_answer& to, const web_query<asked>& ask) {
    log_printf(LOG_DEBUG, "Web Shutdown CGI submitted - restart => '%s' restore = '%s' sfmfile = '%s'\n",
               ask["restart"].c_str(), ask["restore"].c_str(), ask["sfmfile"].c_str());
    const bool stays_off = str_icmp(ask["restart"], "true") == 0;
    if (!to.within_page()) {
        to.write("<html><body><div><center><table><tr>");
    }
    if (str_icmp(ask["restore"], "true") == 0) {
        restore_defaults(to, ask["sfmfile"]);
    }
    rtcvar_clear_reboot_count();
    to.write("</tr><tr><td>Shutting down video recording.....\n</td></tr>");
    const int32_t down = 0;
    system_up_state_update(&down);
    const char* unit = config.product_name.c_str();
    to.write(strprintf("<tr><td>Flushing data to drives....\n</td></tr>"
                       "<tr><td>It is safe to shut down your %s when the HDD light turns off\n</td></tr>"
                       "<tr><td></td></tr>",
                       unit));
    if (!stays_off) {
        to.write(strprintf("<tr><td>The %s will restart automatically in 30 seconds if the power is not "
                           "removed\n</td></tr>",
                           unit));
    }
    to.write("</table></center></div></body></html>");
    to.finish();
    system_close(RESTART_BY_USER);
    sys::sync();
    if (stays_off) {
        board_halt();
    }
    OS_THREAD_SLEEP(30 * OS_TICKS_PER_SECOND());
    system_restart(RESTART_BY_USER);
}

} // namespace

void shutdown_page_init() {
    web_cgi_register("shutdown.cgi", web_shutdown);
}
