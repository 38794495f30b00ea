#include "board/smbd.h"

#include "base/format.h"
#include "base/text.h"
#include "base/utf8.h"
#include "board/hostfile.h"
#include "board/options.h"

#include <algorithm>
#include <filesystem>
#include <openssl/evp.h>
#include <openssl/provider.h>

namespace {

constexpr const char* SERVER = "/usr/sbin/smbd";
constexpr const char* NAMER = "/usr/sbin/nmbd";
constexpr const char* LISTER = "/usr/libexec/samba/samba-dcerpcd";
constexpr const char* OWNER = "the-unit-itself";
constexpr int FIRST_ACCOUNT = 1000;
constexpr size_t LONGEST_FOLDER = 75; // its sockets lie below, and their paths have at most 107 letters

std::string folder() {
    return options.data + "/smb";
}

std::string state(const char* name) {
    return folder() + "/state/" + name;
}

// Its own words in texts begin with "%", and a line that ends with "\" goes on in the next.
std::string plain(const std::string& text) {
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        const bool is_word = text[i] == '%' && i + 1 < text.size() && text[i + 1] != ' ';
        result += is_word || is_control(text[i]) ? ' ' : text[i];
    }
    str_strip_right_set(result, "\\ ");
    return result;
}

// The firmware changes files too, so clients must keep nothing of them: hence no oplocks and leases. Nor are
// they told of changes: each connection starts a process of its own for that, and fails when it is late.
constexpr const char* ALWAYS = R"([global]
server role = standalone
security = user
log level = 0
max log size = 100
deadtime = 15
rpc start on demand helpers = no
usershare max shares = 0
load printers = no
disable spoolss = yes
printing = bsd
printcap name = /dev/null
unix extensions = no
nt acl support = no
ea support = no
store dos attributes = no
map archive = yes
map readonly = yes
oplocks = no
smb2 leases = no
change notify = no
posix locking = no
)";

std::string settings(const smbd_plan& plan) {
    std::string text = ALWAYS;
    const auto set = [&](const char* name, const std::string& value) {
        text += name + (" = " + value) + "\n";
    };
    set("netbios name", plain(plan.server_name));
    set("netbios aliases", "*SMBSERVER"); // for clients that know only the address
    set("workgroup", plain(plan.workgroup));
    set("server string", plain(plan.comment));
    set("map to guest", plan.guests ? "bad user" : "never");
    set("guest account", SMB_GUEST);
    set("restrict anonymous", plan.guests_see_shares ? "0" : "2");
    set("passdb backend", "smbpasswd:" + state("accounts"));
    set("log file", state("log"));
    set("ncalrpc dir", state("rpc"));
    for (const char* kind :
         {"private dir", "lock directory", "state directory", "cache directory", "pid directory"}) {
        set(kind, folder() + "/state");
    }
    for (size_t i = 0; i < plan.shares.size(); ++i) {
        const smb_shown_share& share = plan.shares[i];
        if (share.name.empty()) {
            continue;
        }
        text += "\n[" + share.name + "]\n";
        set("comment", plain(share.comment));
        set("path", smbd_view_folder() + "/%u/" + std::to_string(i));
        set("read only", "no");
        set("guest ok", plan.guests ? "yes" : "no");
        set("case sensitive", share.case_sensitive ? "yes" : "no");
    }
    return text;
}

// What a client proves to know: MD4 of the password in UTF-16, as the protocol has it.
bool password_mark(const std::string& password, std::string& mark) {
    static OSSL_LIB_CTX* const old_digests = [] {
        OSSL_LIB_CTX* context = OSSL_LIB_CTX_new();
        OSSL_PROVIDER_load(context, "legacy");
        return context;
    }();
    std::string text;
    const auto add = [&](uint32_t unit) { text += {char(unit), char(unit >> 8)}; };
    for (std::string_view rest = password; !rest.empty();) {
        uint32_t c;
        int used = utf8_to_codepoint(rest, &c);
        if (used == 0) { // a file in Latin-1
            c = uint8_t(rest[0]);
            used = 1;
        }
        rest.remove_prefix(size_t(used));
        if (c >= 0x10000) {
            add(0xD800 + ((c - 0x10000) >> 10));
        }
        add(c >= 0x10000 ? 0xDC00 + (c & 0x3FF) : c);
    }
    uint8_t digest[16];
    size_t size = 0;
    if (!EVP_Q_digest(old_digests, "MD4", nullptr, text.data(), text.size(), digest, &size)) {
        return false;
    }
    mark.clear();
    for (const uint8_t byte : digest) {
        mark += hex_byte(byte);
    }
    return true;
}

program_order order(std::vector<std::string> words) {
    words.push_back("--configfile=" + state("settings"));
    return {std::move(words),
            {"LD_PRELOAD=libnss_wrapper.so:libuid_wrapper.so", "NSS_WRAPPER_PASSWD=" + state("users"),
             "NSS_WRAPPER_GROUP=" + state("groups"), "UID_WRAPPER=1", "UID_WRAPPER_ROOT=1",
             "_NO_WINBINDD=1"}};
}

} // namespace

std::string smbd_view_folder() {
    return folder() + "/view";
}

bool smbd_takes_name(const std::string& name) {
    constexpr const char* TAKEN[] = {"global", "homes", "printers", "print$", "ipc$", OWNER, SMB_GUEST};
    return !name.empty() && name[0] != ' ' && name.back() != ' ' &&
           std::ranges::all_of(name, [](char c) { return c >= ' ' && c < 0x7F; }) &&
           name.find_first_of("%<>*?|/\\+=;:\",[]@#") == std::string::npos &&
           name.find_first_not_of('.') != name.npos &&
           std::ranges::none_of(TAKEN, [&](const char* taken) { return equal_without_case(name, taken); });
}

bool smbd_prepare(const smbd_plan& plan, std::string& problem) {
    if (!host_exists(SERVER)) {
        problem = "the package samba is not installed";
        return false;
    }
    if (options.data.size() > LONGEST_FOLDER) {
        problem = "the path of the data folder is too long for them";
        return false;
    }
    std::error_code ignored; // what an earlier start left speaks of processes that are gone
    std::filesystem::remove_all(folder() + "/state", ignored);
    std::string users =
        strprintf("%s:x:0:0::/:\n%s:x:%d:%d::/:\n", OWNER, SMB_GUEST, FIRST_ACCOUNT, FIRST_ACCOUNT);
    std::string accounts;
    int number = FIRST_ACCOUNT;
    for (const smb_account& account : plan.accounts) {
        std::string mark;
        if (!password_mark(account.password, mark)) {
            problem = "OpenSSL's old digests are missing";
            return false;
        }
        users += strprintf("%s:x:%d:%d::/:\n", account.name.c_str(), ++number, FIRST_ACCOUNT);
        accounts += strprintf("%s:%d:%s:%s:[U          ]:LCT-00000001:\n", account.name.c_str(), number,
                              std::string(32, 'X').c_str(), mark.c_str());
    }
    const std::string groups = strprintf("%s:x:0:\nusers:x:%d:\n", OWNER, FIRST_ACCOUNT);
    const bool written = host_make_folder(folder() + "/state") && host_replace(state("users"), users) &&
                         host_replace(state("groups"), groups) && host_replace(state("accounts"), accounts) &&
                         host_replace(state("settings"), settings(plan));
    if (!written) {
        problem = host_problem();
    }
    return written;
}

bool smbd_serve(int socket, std::string& problem) {
    program_order server = order({SERVER, "--no-process-group"});
    server.input = socket;
    host_program program;
    if (!program.start(server, problem)) {
        return false;
    }
    program.wait();
    return true;
}

program_order smbd_lister() {
    // smbd asks it through files. With an interface it would also open ports of its own to everybody.
    return order({LISTER, "--foreground", "--no-process-group", "--libexec-rpcds",
                  "--option=interfaces=0.0.0.0", "--option=bind interfaces only=yes"});
}

program_order smbd_namer() {
    return order({NAMER, "--foreground", "--no-process-group"});
}
