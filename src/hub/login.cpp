#include "hub/login.h"

#include "board/options.h"

namespace {

std::atomic<const login_provider*> provider = nullptr;

} // namespace

notice<> first_web_account("first account for the pages");
notice<const std::string&, const std::string&> account_changed("account changed or deleted");
std::atomic<uint32_t> unit_let_in = 0;

void login_set_provider(const login_provider& answers) {
    provider = &answers;
}

login_state login_required(login_kind kind) {
    const login_provider* accounts = provider;
    return accounts ? accounts->state(kind) : login_state::open;
}

bool login_known(login_kind kind, const char* user) {
    const login_provider* accounts = provider;
    return !accounts || accounts->known(kind, user);
}

bool login_check(login_kind kind, const char* user, const char* password, int socket) {
    const login_provider* accounts = provider;
    return !accounts || accounts->check(kind, user, password, socket);
}

void login_record(const login_attempt& attempt) {
    if (const login_provider* accounts = provider) {
        accounts->record(attempt);
    }
}

std::string login_open_to_all() {
    constexpr struct {
        login_kind kind;
        const char* name;
    } SERVICES[] = {
        {login_kind::web, "web pages"}, {login_kind::telnet, "console"}, {login_kind::ftp, "files"}};
    std::string text;
    if (options.bind.starts_with("127.")) {
        return text;
    }
    std::string last;
    for (const auto& service : SERVICES) {
        if (login_required(service.kind) == login_state::open) {
            text += (text.empty() ? "" : ", ") + last;
            last = service.name;
        }
    }
    return text.empty() ? last : text + " and " + last;
}
