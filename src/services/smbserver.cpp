#include "services/smbserver.h"

#include "base/ip4.h"
#include "base/text.h"
#include "board/hostfile.h"
#include "board/hostview.h"
#include "board/options.h"
#include "board/smbd.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "net/daemon.h"
#include "net/firewall.h"
#include "net/listener.h"
#include "net/netmgr.h"
#include "net/socket.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"
#include "services/smbview.h"
#include "websrv/viewers.h"

#include <algorithm>
#include <atomic>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr const char* INI = "/appdrive/etc/smbconf.ini";
constexpr const char* COMMENT = "Zarno Connected";
constexpr size_t LONGEST_NAME = 15;
constexpr size_t MOST_CLIENTS = 50; // each costs a process
constexpr int VIEW_THREADS = 8;
constexpr uint16_t NAME_PORT = 137;
constexpr auto LOOK_INTERVAL = 5s;

sv_text<16> workgroup;
viewer_room& clients = *new viewer_room(MOST_CLIENTS);

std::string network_name(std::string name, const char* usual) {
    name.resize(std::min(name.size(), LONGEST_NAME));
    for (char& c : name) {
        c = is_digit(c) || (lower_case(c) >= 'a' && lower_case(c) <= 'z') ? c : c == '_' ? c : '-';
    }
    str_strip_set(name, "-");
    return name.empty() ? usual : name;
}

// In share mode a drive with a password has an account of its name.
smbd_plan plan_for(const smb_config& config) {
    smbd_plan plan;
    plan.server_name = network_name(net_system_name_get(), "KWV_SMB_SRV");
    plan.workgroup = network_name(workgroup.get(), "KWV");
    plan.comment = COMMENT;
    plan.guests = config.lets_guests_in();
    plan.guests_see_shares = config.user_mode ? config.guest : config.ipc_password.empty();
    const auto add_account = [&](const std::string& name, const std::string& password) {
        if (smbd_takes_name(name)) {
            plan.accounts.push_back({str_copy_lower(name), password});
        } else {
            log_printf(LOG_ERROR, "SMB_SRV: nobody can log in as \"%s\"\n", name.c_str());
        }
    };
    if (config.user_mode) {
        for (const smb_user& user : config.users) {
            add_account(user.name, user.password);
        }
    }
    for (const smb_share& share : config.shares) {
        const bool fits = smbd_takes_name(share.name);
        if (!fits) {
            log_printf(LOG_ERROR, "SMB_SRV: no share can be called \"%s\"\n", share.name.c_str());
        } else if (!config.user_mode && !share.password.empty()) {
            add_account(share.name, share.password);
        }
        plan.shares.push_back({fits ? share.name : "", share.comment, share.case_sensitive});
    }
    if (!config.user_mode && !config.ipc_password.empty()) {
        plan.accounts.push_back({"ipc$", config.ipc_password});
    }
    return plan;
}

void serve(daemon_connection& connection) {
    const web_client client = {.address = connection.peer.address};
    const viewer_place place(web_answer(connection.socket, client), clients);
    if (!place) {
        log_printf(LOG_ERROR, "SMB_SRV: too many clients\n");
    } else {
        const only_waiting waits;
        socket_keep_alive(connection.socket);
        std::string problem;
        if (!smbd_serve(connection.socket, problem)) {
            log_printf(LOG_ERROR, "SMB_SRV: %s\n", problem.c_str());
        }
    }
}

// A program that serves all clients. It is started again when it ends.
class helper {
  public:
    explicit helper(const char* purpose) : purpose(purpose) {}

    void keep(const program_order& order) {
        std::string problem;
        if (!program.runs() && !program.start(order, problem) && !std::exchange(complained, true)) {
            log_printf(LOG_ERROR, "SMB_SRV: %s: %s\n", purpose, problem.c_str());
        }
    }
    void end() { program.end(); }

  private:
    const char* purpose;
    host_program program;
    bool complained = false;
};

// The one that tells names has sockets of its own, so it runs only while the firewall leaves its port open.
void keep_helpers() {
    static std::atomic<bool> moved = false;
    net_connect_handler_add([](const std::string&) { moved = true; });
    helper lister("no list of shares"), namer("no name in the network");
    for (;;) {
        lister.keep(smbd_lister());
        if (moved.exchange(false)) {
            namer.end(); // it looks for new addresses only now and then
        }
        if (!options.own_network.empty() && net_device_ready("eth0") == 1 &&
            firewall_udp_port_is_open(NAME_PORT)) {
            namer.keep(smbd_namer());
        } else {
            namer.end();
        }
        os_sleep_for(LOOK_INTERVAL);
    }
}

void make_folders(const smb_config& config) {
    for (const smb_share& share : config.shares) {
        if (share.create) {
            fs_mktree((share.path + "/x").c_str());
        }
    }
}

void log_start() {
    net_addresses own;
    net_eth_addrs_get("eth0", own);
    log_printf(LOG_DEBUG, "SMB_SRV: Starting SMB server on %s/%s\n", ip4_text(own.address).c_str(),
               ip4_text(own.mask).c_str());
}

} // namespace

void smb_srv_init() {
    create_sysvars<SV_NETWORK>({{"workgroup", workgroup}});
}

void smb_srv_start() {
    std::vector<text_section> sections;
    if (!read_section_file(INI, sections)) {
        log_printf(LOG_DEBUG, "SMB_SRV: SMB configuration file (%s) not found, do not run server\n", INI);
        return;
    }
    const smb_config config = read_smb_config(sections);
    smb_view_set(config);
    make_folders(config);
    std::string problem;
    if (!smbd_prepare(plan_for(config), problem) || !host_view_mount(smbd_view_folder(), smb_view, problem)) {
        host_say("There are no network drives: " + problem + ".");
        return;
    }
    log_start();
    stop_hook_add("network drives", host_view_unmount);
    for (int i = 0; i < VIEW_THREADS; ++i) {
        zqthread_create("SMB_task", host_view_serve);
    }
    zqthread_create("SMB_SRV", keep_helpers);
    daemon_serve("smb", serve);
    if (!options.own_network.empty()) {
        daemon_serve("netbios", serve);
    }
}
