#include "services/snmp.h"

#include "base/format.h"
#include "base/text.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "net/netmgr.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/thread.h"
#include "services/snmpobjects.h"
#include "websrv/guessing.h"

#include <net-snmp/net-snmp-config.h>

#include <net-snmp/net-snmp-includes.h>

#include <net-snmp/agent/net-snmp-agent-includes.h>

#include <net-snmp/agent/agent_callbacks.h>

#include <algorithm>
#include <cstring>

#undef LOG_DEBUG // the host's name for something else

extern "C" {
void init_system_mib(void);
void init_ifTable(void);
}

namespace {

constexpr uint16_t PORT = 161;
constexpr oid UNIT_OBJECTS[] = {1, 3, 6, 1, 4, 1, 32473}; // the number that is reserved for examples
constexpr oid DEBUGGING[] = {2, 100, 4, 0};               // the only one that can be written

sv_text<64> community;

using object_name = std::span<const oid>;

object_name below_ours(object_name name) {
    const bool ours = name.size() > std::size(UNIT_OBJECTS) &&
                      std::equal(std::begin(UNIT_OBJECTS), std::end(UNIT_OBJECTS), name.begin());
    return ours ? name.subspan(std::size(UNIT_OBJECTS)) : object_name();
}

bool is_debugging_switch(object_name name) {
    return std::ranges::equal(below_ours(name), DEBUGGING);
}

uint32_t sender_of(const netsnmp_pdu& pdu) {
    ip_endpoint peer;
    if (pdu.transport_data_length == int(sizeof peer)) {
        std::memcpy(&peer, pdu.transport_data, sizeof peer);
    }
    return peer.address;
}

// A wrong word gets no answer, which tells a guesser as much as a refusal would.
bool knows_word(const netsnmp_pdu& pdu) {
    const std::string known = community.get();
    const std::string_view given(reinterpret_cast<const char*>(pdu.community), pdu.community_len);
    if (known.empty() || given != known) {
        guess_was_wrong(sender_of(pdu), guess_way::datagram);
        return false;
    }
    return guess_was_right(sender_of(pdu), "", guess_way::datagram);
}

// Who asks and what he may. A request comes first as a whole, then for each object.
int check_access(int, int, void* argument, void*) {
    auto& asked = *static_cast<view_parameters*>(argument);
    const netsnmp_pdu& pdu = *asked.pdu;
    asked.errorcode = VACM_SUCCESS; // the agent's own rules, of which there are none, have refused it
    if (pdu.version == SNMP_VERSION_3 || !knows_word(pdu)) {
        asked.errorcode = VACM_NOSECNAME;
    } else if (pdu.command == SNMP_MSG_SET && asked.name &&
               !is_debugging_switch({asked.name, asked.namelen})) {
        asked.errorcode = VACM_NOTINVIEW;
    }
    return 0;
}

// The agent's packets go the way of all others, so that the firewall and the port offset hold for them.

int receive(netsnmp_transport* transport, void* buffer, int size, void** peer, int* peer_size) {
    ip_endpoint from;
    const ssize_t received = socket_receive_from(transport->sock, buffer, size_t(size), from, 0);
    if (received >= 0) {
        *peer = malloc(sizeof from);
        std::memcpy(*peer, &from, sizeof from);
        *peer_size = sizeof from;
    }
    return int(received);
}

int answer(netsnmp_transport* transport, const void* data, int size, void** peer, int* peer_size) {
    ip_endpoint to;
    if (!peer || !*peer || *peer_size != int(sizeof to)) {
        return -1;
    }
    std::memcpy(&to, *peer, sizeof to);
    return int(socket_reply(transport->sock, data, size_t(size), to));
}

int close_transport(netsnmp_transport* transport) {
    socket_close(transport->sock);
    transport->sock = -1;
    return 0;
}

// A name that begins so keeps the host's own lists of who may connect out of it.
char* name_of_peer(netsnmp_transport*, const void*, int) {
    return strdup("callback");
}

bool listen() {
    auto* transport = static_cast<netsnmp_transport*>(calloc(1, sizeof(netsnmp_transport)));
    transport->domain = netsnmpUDPDomain;
    transport->domain_length = int(netsnmpUDPDomain_len);
    transport->sock = socket_udp(PORT);
    transport->msgMaxSize = 65507;
    transport->f_recv = receive;
    transport->f_send = answer;
    transport->f_close = close_transport;
    transport->f_fmtaddr = name_of_peer;
    return transport->sock >= 0 && netsnmp_register_agent_nsap(transport) != 0;
}

// The unit's objects

void give(netsnmp_request_info* request, object_name name, const snmp_value& value) {
    std::vector<oid> whole(std::begin(UNIT_OBJECTS), std::end(UNIT_OBJECTS));
    whole.insert(whole.end(), name.begin(), name.end());
    snmp_set_var_objid(request->requestvb, whole.data(), whole.size());
    if (const auto* number = std::get_if<int32_t>(&value)) {
        snmp_set_var_typed_integer(request->requestvb, ASN_INTEGER, *number);
    } else {
        const auto& text = std::get<std::string>(value);
        snmp_set_var_typed_value(request->requestvb, ASN_OCTET_STR, text.data(), text.size());
    }
}

void get(netsnmp_agent_request_info* about, netsnmp_request_info* request, const snmp_object_list& objects) {
    const object_name name = below_ours({request->requestvb->name, request->requestvb->name_length});
    const auto found = objects.find({name.begin(), name.end()});
    if (found == objects.end()) {
        netsnmp_set_request_error(about, request, SNMP_NOSUCHINSTANCE);
    } else {
        give(request, name, found->second);
    }
}

// Without one the agent goes on behind the unit's objects.
void get_next(netsnmp_request_info* request, const snmp_object_list& objects) {
    const object_name name = below_ours({request->requestvb->name, request->requestvb->name_length});
    const auto next = objects.upper_bound({name.begin(), name.end()});
    if (next != objects.end()) {
        give(request, next->first, next->second);
    }
}

void set(netsnmp_agent_request_info* about, netsnmp_request_info* request) {
    const netsnmp_variable_list& value = *request->requestvb;
    if (!is_debugging_switch({value.name, value.name_length})) {
        netsnmp_set_request_error(about, request, SNMP_ERR_NOTWRITABLE);
    } else if (value.type != ASN_INTEGER) {
        log_printf(LOG_DEBUG, "write to versionDoDebugging not ASN_INTEGER\n");
        netsnmp_set_request_error(about, request, SNMP_ERR_WRONGTYPE);
    } else if (about->mode == MODE_SET_COMMIT) {
        snmp_set_do_debugging(int(*value.val.integer));
    }
}

int handle(netsnmp_mib_handler*, netsnmp_handler_registration*, netsnmp_agent_request_info* about,
           netsnmp_request_info* requests) {
    const bool reads = about->mode == MODE_GET || about->mode == MODE_GETNEXT;
    snmp_object_list objects = reads ? snmp_objects() : snmp_object_list();
    objects[{std::begin(DEBUGGING), std::end(DEBUGGING)}] = snmp_get_do_debugging();
    for (netsnmp_request_info* request = requests; request; request = request->next) {
        if (request->processed) {
            continue;
        }
        if (about->mode == MODE_GET) {
            get(about, request, objects);
        } else if (reads) {
            get_next(request, objects);
        } else {
            set(about, request);
        }
    }
    return SNMP_ERR_NOERROR;
}

int take_log_line(int, int, void* argument, void*) {
    const auto& line = *static_cast<snmp_log_message*>(argument);
    if (line.priority <= LOG_ERR) { // and not which definitions of others it misses
        log_printf(LOG_DEBUG, "SNMP: %s", line.msg);
    }
    return 0;
}

void configure(const char* token, std::string value) {
    std::ranges::replace_if(value, is_control, ' ');
    std::string line = std::string(token) + " " + value;
    netsnmp_config(line.data());
}

// It knows nothing but what is said here: no file of the host, and no MIB that others wrote.
bool start_agent() {
    for (const int off : {NETSNMP_DS_LIB_DONT_READ_CONFIGS, NETSNMP_DS_LIB_DISABLE_PERSISTENT_LOAD,
                          NETSNMP_DS_LIB_DISABLE_PERSISTENT_SAVE, NETSNMP_DS_LIB_DONT_PERSIST_STATE,
                          NETSNMP_DS_LIB_DISABLE_V3}) { // which answers before it knows who asks
        netsnmp_ds_set_boolean(NETSNMP_DS_LIBRARY_ID, off, 1);
    }
    netsnmp_set_mib_directory("");
    set_persistent_directory("/dev/null");
    snmp_enable_calllog();
    snmp_register_callback(SNMP_CALLBACK_LIBRARY, SNMP_CALLBACK_LOGGING, take_log_line, nullptr);
    init_agent("unit");
    for (const int check : {SNMPD_CALLBACK_ACM_CHECK, SNMPD_CALLBACK_ACM_CHECK_INITIAL}) {
        netsnmp_register_callback(SNMP_CALLBACK_APPLICATION, check, check_access, nullptr,
                                  NETSNMP_CALLBACK_LOWEST_PRIORITY);
    }
    init_system_mib();
    init_ifTable();
    netsnmp_register_handler(netsnmp_create_handler_registration(
        "unit", handle, UNIT_OBJECTS, std::size(UNIT_OBJECTS), HANDLER_CAN_RWRITE));
    init_snmp("unit");
    configure("sysName", net_system_name_get());
    configure("sysDescr", config.product_name + " " + config.version);
    configure("sysObjectID", ".1.3.6.1.4.1.32473");
    configure("sysContact", "");
    configure("sysLocation", "");
    return listen();
}

} // namespace

void snmp_init() {
    create_sysvars<SV_NETWORK>({{"snmp_community", community, SV_NO_ECHO}});
    cpu_load_init();
}

void snmp_start() {
    zqthread_create("SNMP", [] {
        if (!start_agent()) {
            log_printf(LOG_ERROR, "SNMP: the agent can't be started\n");
            return;
        }
        for (;;) {
            agent_check_and_process(1);
        }
    });
}
