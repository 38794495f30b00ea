#include "board/resolver.h"

#include "board/options.h"

#include <algorithm>
#include <arpa/nameser.h>
#include <cstring>
#include <mutex>
#include <netdb.h>
#include <netinet/in.h>
#include <resolv.h>

namespace {

constexpr int SECONDS_FOR_AN_ANSWER = 3;
constexpr int ATTEMPTS = 2;

std::mutex& lock = *new std::mutex;
std::vector<uint32_t>& servers = *new std::vector<uint32_t>;
std::string& domain = *new std::string;

resolve_result ask_this_machine(const char* name, uint32_t& address) {
    addrinfo wanted = {};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    const int result = getaddrinfo(name, nullptr, &wanted, &found);
    if (result != 0) {
        return result == EAI_NONAME || result == EAI_NODATA ? resolve_result::unknown
                                                            : resolve_result::failed;
    }
    address = ntohl(reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr.s_addr);
    freeaddrinfo(found);
    return resolve_result::found;
}

// False when nobody has told a server yet.
bool set_up(res_state state) {
    std::lock_guard guard(lock);
    state->nscount = int(std::min(servers.size(), std::size(state->nsaddr_list)));
    for (int i = 0; i < state->nscount; ++i) {
        state->nsaddr_list[i] = {};
        state->nsaddr_list[i].sin_family = AF_INET;
        state->nsaddr_list[i].sin_port = htons(NS_DEFAULTPORT);
        state->nsaddr_list[i].sin_addr.s_addr = htonl(servers[size_t(i)]);
    }
    domain.copy(state->defdname, sizeof state->defdname - 1);
    state->defdname[std::min(domain.size(), sizeof state->defdname - 1)] = '\0';
    state->dnsrch[0] = domain.empty() ? nullptr : state->defdname;
    state->dnsrch[1] = nullptr;
    state->retrans = SECONDS_FOR_AN_ANSWER;
    state->retry = ATTEMPTS;
    return state->nscount > 0;
}

bool first_address(const unsigned char* answer, int size, uint32_t& address) {
    ns_msg message;
    if (ns_initparse(answer, size, &message) != 0) {
        return false;
    }
    for (int i = 0; i < ns_msg_count(message, ns_s_an); ++i) {
        ns_rr record;
        if (ns_parserr(&message, ns_s_an, i, &record) == 0 && ns_rr_type(record) == ns_t_a &&
            ns_rr_rdlen(record) == sizeof address) {
            address = ns_get32(ns_rr_rdata(record));
            return true;
        }
    }
    return false;
}

resolve_result ask_servers(const char* name, uint32_t& address) {
    struct __res_state state = {};
    if (res_ninit(&state) != 0) {
        return resolve_result::failed;
    }
    unsigned char answer[NS_MAXMSG];
    const int size = set_up(&state) ? res_nsearch(&state, name, ns_c_in, ns_t_a, answer, sizeof answer) : -1;
    const int error = state.res_h_errno;
    res_nclose(&state);
    if (size < 0) {
        return error == HOST_NOT_FOUND || error == NO_DATA ? resolve_result::unknown : resolve_result::failed;
    }
    return first_address(answer, std::min(size, int(sizeof answer)), address) ? resolve_result::found
                                                                              : resolve_result::unknown;
}

} // namespace

resolve_result host_resolve(const char* name, uint32_t& address) {
    return options.own_network.empty() ? ask_this_machine(name, address) : ask_servers(name, address);
}

void host_resolver_use(const std::vector<uint32_t>& those, const std::string& local_domain) {
    std::lock_guard guard(lock);
    servers = those;
    domain = local_domain;
}
