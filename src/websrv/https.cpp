#include "websrv/https.h"

#include "fs/wholefile.h"
#include "hub/sysvar.h"
#include "net/daemon.h"
#include "net/zqsock.h"
#include "os/log.h"
#include "websrv/provision.h"
#include "websrv/request.h"

#include <algorithm>

namespace {

std::shared_ptr<tls_identity> identity; // set once, before the service starts
sv_text<9> pass_phrase;

void https_connection(daemon_connection& connection) {
    auto session = std::make_shared<tls_session>(connection.socket, identity);
    if (!session->handshake(request_time_left(connection))) {
        log_printf(LOG_DEBUG, "HTTPS: no handshake on sock %d\n", connection.socket);
        return;
    }
    sock_assign_ssl(connection.socket, session);
    web_connection(connection);
    if (connection.socket < 0) {
        return; // whoever has taken it ends it
    }
    sock_remove_ssl(connection.socket);
    session->close();
}

} // namespace

void https_sysvars_init() {
    create_sysvar(SV_NETWORK, {"https_pass_phrase", pass_phrase, SV_NO_ECHO});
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
