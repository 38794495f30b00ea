#include "websrv/https.h"

#include "fs/wholefile.h"
#include "net/zqsock.h"
#include "platform/log.h"
#include "platform/sysvar.h"
#include "websrv/provision.h"
#include "websrv/request.h"

#include <algorithm>

namespace {

std::shared_ptr<tls_identity> identity; // set once, before the service starts
sv_text<9> pass_phrase;

void https_connection(daemon_connection& connection) {
    auto session = std::make_shared<tls_session>(connection.socket, identity);
    {
        const awaiting_request waiting(connection);
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(connection.accepted + REQUEST_TIME -
                                                                       std::chrono::steady_clock::now());
        if (!session->handshake(int(std::max<int64_t>(left.count(), 0)))) {
            log_printf(LOG_DEBUG, "HTTPS: no handshake on sock %d\n", connection.socket);
            return;
        }
    }
    sock_assign_ssl(connection.socket, session);
    web_connection(connection);
    sock_remove_ssl(connection.socket);
    session->close();
}

} // namespace

void https_sysvars_init() {
    create_sysvar("https_pass_phrase", pass_phrase, SV_NO_ECHO, SV_NETWORK);
}

int https_init() {
    std::string certificate;
    std::string parameters;
    std::string problem = "PEM";
    if (read_whole_file(SERVER_PEM, certificate) && read_whole_file(DH_PEM, parameters)) {
        identity = tls_identity::load(certificate, parameters, pass_phrase.get(), problem);
    }
    if (!identity) {
        log_printf(LOG_ERROR, "HTTPS: Error initialising context: %s can't be used\n", problem.c_str());
        return -1;
    }
    log_printf(LOG_DEBUG, "HTTPS: Server initialised\n");
    daemon_serve("https", https_connection);
    return 0;
}
