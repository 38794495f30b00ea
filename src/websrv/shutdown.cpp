#include "websrv/shutdown.h"

#include "base/files.h"
#include "base/text.h"
#include "board/process.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "net/zqsock.h"
#include "os/log.h"
#include "os/os.h"
#include "unit/restart.h"
#include "unit/rtcvar.h"
#include "websrv/formdata.h"
#include "websrv/response.h"

namespace {

void restore_defaults(int socket, const std::string& form) {
    zq_write(socket, "</tr><tr><td>Restoring factory defaults\n</td></tr>");
    factory_hooks_run();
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

void web_shutdown(int socket, int, const char* const* argv) {
    log_printf(LOG_DEBUG, "Web Shutdown CGI submitted - restart => '%s' restore = '%s' sfmfile = '%s'\n",
               argv[0], argv[1], argv[2]);
    const bool stays_off = str_icmp(argv[0], "true") == 0;
    if (web_current_request().expects_header) {
        web_send_header(socket, 200, "text/html");
        zq_write(socket, "<html><body><div><center><table><tr>");
    }
    if (str_icmp(argv[1], "true") == 0) {
        restore_defaults(socket, argv[2]);
    }
    rtcvar_clear_reboot_count();
    zq_write(socket, "</tr><tr><td>Shutting down video recording.....\n</td></tr>");
    const int32_t down = 0;
    system_up_state_update(&down);
    const char* unit = config.product_name.c_str();
    zq_printf(socket,
              "<tr><td>Flushing data to drives....\n</td></tr>"
              "<tr><td>It is safe to shut down your %s when the HDD light turns off\n</td></tr>"
              "<tr><td></td></tr>",
              unit);
    if (!stays_off) {
        zq_printf(
            socket,
            "<tr><td>The %s will restart automatically in 30 seconds if the power is not removed\n</td></tr>",
            unit);
    }
    zq_write(socket, "</table></center></div></body></html>");
    zq_finish(socket);
    stop_hooks_run();
    sys::sync();
    if (stays_off) {
        board_halt();
    }
    OS_THREAD_SLEEP(30 * OS_TICKS_PER_SECOND());
    system_restart(RESTART_BY_USER);
}

} // namespace

void shutdown_page_init() {
    static constexpr const char* names[] = {"restart", "restore", "sfmfile", nullptr};
    static constexpr const char* defaults[] = {"false", "false", "default.sfm", nullptr};
    web_cgi_register("shutdown.cgi", web_shutdown, names, defaults);
}
