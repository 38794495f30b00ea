// Modbus for scripts, as master and slave, over TCP and serial lines. A session is a record of the script
// whose first word is its number here.

#include "base/errors.h"
#include "base/ip4.h"
#include "base/text.h"
#include "board/socketpairs.h"
#include "drivers/uart.h"
#include "net/browsersign.h"
#include "net/socket.h"
#include "os/thread.h"
#include "script/qnc/run.h"
#include "unit/serial.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>
#include <modbus/modbus.h>
#include <utility>

namespace {

constexpr int USUAL_PORT = 502;
constexpr int LOOK_MS = 100; // within which a run that has to end does so
constexpr int MOST_VALUES = 2000;
constexpr uint32_t LATE_US = 20'000; // so much later a byte may come than its line allows
constexpr uint32_t SILENT_BITS = 44; // between messages: four bytes
constexpr int MOST_UNREAD = 100;

uint32_t place(const host_value& value) {
    return uint32_t(value.number);
}

// Moves bytes between a serial port and the socket that the protocol works with.
class serial_bridge {
  public:
    ~serial_bridge() {
        ended = true;
        worker.join();
        if (port >= 0) {
            cw_uart_close(port);
        }
        socket_close(ends[1]);
    }

    bool open(const std::string& device, const serial_data& line) {
        port = host_socket_pair(ends) ? cw_uart_open(device.substr(device.rfind('/') + 1).c_str()) : -1;
        return port >= 0 && ser_set_apply_port(port + 1) == 0 && cw_uart_set_line(port, &line) == 0 &&
               worker.start("modbus", [this] { move(); });
    }
    int socket() const { return ends[0]; } // its user closes it

  private:
    void move() {
        uint8_t bytes[256];
        while (!ended) {
            const ssize_t sent = socket_receive(ends[1], bytes, sizeof bytes, 0);
            if (sent > 0) {
                cw_uart_write(port, size_t(sent), bytes);
            }
            if (const int first = cw_uart_getc_timeout(port, 1); first >= 0) {
                bytes[0] = uint8_t(first);
                size_t count = 1;
                for (int next; count < sizeof bytes && (next = cw_uart_getc(port)) >= 0; count++) {
                    bytes[count] = uint8_t(next);
                }
                socket_send(ends[1], bytes, count);
            }
        }
    }

    std::array<int, 2> ends = {-1, -1};
    int port = -1;
    std::atomic<bool> ended = false;
    joined_thread worker;
};

class field_bus {
  public:
    field_bus(modbus_t* made, ip_endpoint at) : context(made), peer(at) {}
    field_bus(modbus_t* made, std::string port, const serial_data& settings)
        : context(made), device(std::move(port)), line(settings) {}
    ~field_bus() {
        close();
        if (listener >= 0) {
            socket_close(listener);
        }
        modbus_free(context);
    }

    bool connect() {
        close();
        if (!device.empty()) {
            bridge = std::make_unique<serial_bridge>();
            const bool is_open = bridge->open(device, line);
            if (use(bridge->socket()) && is_open) {
                return true;
            }
            close();
            return false;
        }
        int opened = socket_connect(peer);
        if (opened < 0 && sys::error() == sys::econnrefused) {
            opened = socket_connect_named(peer); // perhaps it is a slave of this machine
        }
        return use(opened);
    }

    // The next master; a script serves one at a time.
    bool accept(script_run& run) {
        listener = listener >= 0 ? listener : socket_listen(peer.port, 4);
        for (ip_endpoint from; listener >= 0 && !run.stop;) {
            if (const int client = socket_accept(listener, from, LOOK_MS); client >= 0) {
                close();
                return use(client);
            }
        }
        return false;
    }

    // The next question, whomever it is for: its first byte tells the script. On a serial line the answers of
    // others pass by, too, and look like broken questions. Below 0: the master has left.
    int take_question(uint8_t* question) {
        if (!bridge) {
            const int size = modbus_receive(context, question);
            const std::string_view bytes(reinterpret_cast<char*>(question), size_t(std::max(size, 0)));
            return browser.seen_in(bytes) ? -1 : size;
        }
        // What waits longer for the rest of a broken one takes the beginning of the next.
        modbus_set_byte_timeout(context, 0, LATE_US + SILENT_BITS * 1'000'000 / std::max(line.baud, 110u));
        modbus_set_slave(context, host_socket_next_byte(socket));
        return std::max(modbus_receive(context, question), 0);
    }

    void forget_waiting() { // what came too late
        uint8_t unread[MODBUS_MAX_ADU_LENGTH];
        for (int i = 0; i < MOST_UNREAD && socket_receive(socket, unread, sizeof unread, 0) > 0; i++) {
        }
    }

    void close() {
        if (socket >= 0) {
            socket_close(std::exchange(socket, -1));
            modbus_set_socket(context, -1);
        }
        bridge.reset();
    }

    modbus_t* const context;
    int socket = -1;

  private:
    bool use(int opened) {
        browser = {};
        socket = opened < 0 ? -1 : host_socket_low(opened);
        return socket >= 0 && modbus_set_socket(context, socket) == 0;
    }

    ip_endpoint peer;
    std::string device;
    serial_data line = {};
    std::unique_ptr<serial_bridge> bridge;
    int listener = -1;
    browser_sign browser;
};

std::shared_ptr<field_bus> session(script_run& run, const host_value& record) {
    int32_t number;
    memcpy(&number, run.memory.at(place(record), 4), 4);
    return run.find<field_bus>(number);
}

host_value keep(script_run& run, const host_value& record, std::shared_ptr<field_bus> made) {
    const int32_t number = made->context ? run.keep(std::move(made)) : 0;
    memcpy(run.memory.at(place(record), 4), &number, 4);
    return host_number(number ? 0 : -1);
}

host_value init_tcp(script_run& run, const host_value* a, int) {
    const std::string host = a[1].number ? run.memory.text(place(a[1])) : "";
    uint32_t address = 0;
    if (!host.empty()) {
        net_resolve(host.c_str(), address);
    }
    const uint16_t port = uint16_t(a[2].number ? a[2].number : USUAL_PORT);
    return keep(run, a[0],
                std::make_shared<field_bus>(modbus_new_tcp(nullptr, port), ip_endpoint{address, port}));
}

host_value init_rtu(script_run& run, const host_value* a, int) {
    const std::string parity = str_copy_upper(run.memory.text(place(a[3])));
    serial_data line = {uint32_t(a[2].number), uint32_t(a[4].number), uint32_t(a[5].number), "none", "none"};
    strcpy(line.parity, parity.starts_with('O') ? "odd" : parity.starts_with('E') ? "even" : "none");
    // The context opens no device itself, but wants to hear of one.
    modbus_t* const context = modbus_new_rtu("/dev/null", std::max(a[2].number, 1),
                                             parity.empty() ? 'N' : parity[0], a[4].number, a[5].number);
    return keep(run, a[0], std::make_shared<field_bus>(context, run.memory.text(place(a[1])), line));
}

// The session, about to ask a slave; null without a connection
std::shared_ptr<field_bus> asking(script_run& run, const host_value* a) {
    std::shared_ptr<field_bus> used = session(run, a[0]);
    if (!used || used->socket < 0) {
        return nullptr;
    }
    run.will_wait();
    used->forget_waiting();
    modbus_set_slave(used->context, a[1].number);
    return used;
}

// The values lie in the script's memory, each in so many bytes.
template <class VALUE, int (*ASK)(modbus_t*, int, int, VALUE*)>
host_value ask(script_run& run, const host_value* a, int) {
    const auto used = asking(run, a);
    if (!used || a[3].number < 1 || a[3].number > MOST_VALUES) {
        return host_number(-1);
    }
    std::vector<VALUE> values(size_t(a[3].number));
    uint8_t* const data = run.memory.at(place(a[4]), uint32_t(values.size() * sizeof(VALUE)));
    memcpy(values.data(), data, values.size() * sizeof(VALUE));
    const int result = ASK(used->context, a[2].number, a[3].number, values.data());
    memcpy(data, values.data(), values.size() * sizeof(VALUE));
    return host_number(result);
}

int write_bits(modbus_t* context, int address, int count, uint8_t* values) {
    return modbus_write_bits(context, address, count, values);
}
int write_registers(modbus_t* context, int address, int count, uint16_t* values) {
    return modbus_write_registers(context, address, count, values);
}

template <bool IS_BIT> host_value write_one(script_run& run, const host_value* a, int) {
    const auto used = asking(run, a);
    if (!used) {
        return host_number(-1);
    }
    return host_number(IS_BIT ? modbus_write_bit(used->context, a[2].number, a[3].number)
                              : modbus_write_register(used->context, a[2].number, uint16_t(a[3].number)));
}

host_value report_slave(script_run& run, const host_value* a, int) {
    const auto used = asking(run, a);
    uint8_t answer[MODBUS_MAX_PDU_LENGTH];
    if (!used) {
        return host_number(-1);
    }
    const int size = modbus_report_slave_id(used->context, sizeof answer, answer);
    if (size > 0) {
        memcpy(run.memory.at(place(a[2]), uint32_t(size)), answer, size_t(size));
    }
    return host_number(size);
}

// What a slave offers: four counts, then where the values lie
struct mapping_record {
    int32_t coils, inputs, input_registers, holding_registers;
    uint32_t coil_values, input_values, input_register_values, holding_register_values;
};
static_assert(sizeof(mapping_record) == 32);

host_value new_mapping(script_run& run, const host_value* a, int) {
    mapping_record record = {a[1].number, a[2].number, a[4].number, a[3].number, 0, 0, 0, 0};
    const std::pair<int32_t, uint32_t*> tables[] = {
        {record.coils, &record.coil_values},
        {record.inputs, &record.input_values},
        {record.input_registers * 2, &record.input_register_values},
        {record.holding_registers * 2, &record.holding_register_values}};
    for (const auto& [size, table] : tables) {
        if (size < 0 || size > 0x20000 || !(*table = run.memory.allocate(uint32_t(std::max(size, 1))))) {
            return host_number(-1);
        }
        memset(run.memory.at(*table, uint32_t(size)), 0, size_t(size));
    }
    memcpy(run.memory.at(place(a[0]), sizeof record), &record, sizeof record);
    return host_number(0);
}

host_value free_mapping(script_run& run, const host_value* a, int) {
    mapping_record record;
    memcpy(&record, run.memory.at(place(a[0]), sizeof record), sizeof record);
    for (const uint32_t table : {record.coil_values, record.input_values, record.input_register_values,
                                 record.holding_register_values}) {
        run.memory.release(table);
    }
    memset(run.memory.at(place(a[0]), sizeof record), 0, sizeof record);
    return host_number(0);
}

// The next question of a master, and its length
host_value listen(script_run& run, const host_value* a, int) {
    const auto used = session(run, a[0]);
    uint8_t query[MODBUS_MAX_ADU_LENGTH];
    int32_t size = -1;
    run.will_wait();
    for (bool is_there = used && used->socket >= 0; is_there && !run.stop && size <= 0;) {
        if (socket_readable(used->socket, LOOK_MS)) {
            size = used->take_question(query);
            is_there = size >= 0;
        }
    }
    if (size > 0) {
        memcpy(run.memory.at(place(a[1]), uint32_t(size)), query, size_t(size));
    }
    memcpy(run.memory.at(place(a[2]), 4), &size, 4);
    return host_number(size > 0 ? 0 : -1);
}

host_value answer(script_run& run, const host_value* a, int) {
    const auto used = session(run, a[0]);
    if (!used || used->socket < 0 || a[2].number < 1 || a[2].number > MODBUS_MAX_ADU_LENGTH) {
        return host_number(-1);
    }
    mapping_record record;
    memcpy(&record, run.memory.at(place(a[3]), sizeof record), sizeof record);
    const auto table = [&](uint32_t values, int32_t count, uint32_t size) {
        return count > 0 ? run.memory.at(values, uint32_t(std::min(count, 0x10000)) * size) : nullptr;
    };
    modbus_mapping_t mapping = {};
    mapping.nb_bits = record.coils;
    mapping.nb_input_bits = record.inputs;
    mapping.nb_input_registers = record.input_registers;
    mapping.nb_registers = record.holding_registers;
    mapping.tab_bits = table(record.coil_values, record.coils, 1);
    mapping.tab_input_bits = table(record.input_values, record.inputs, 1);
    mapping.tab_input_registers =
        reinterpret_cast<uint16_t*>(table(record.input_register_values, record.input_registers, 2));
    mapping.tab_registers =
        reinterpret_cast<uint16_t*>(table(record.holding_register_values, record.holding_registers, 2));
    if (std::max({record.coils, record.inputs, record.input_registers, record.holding_registers}) > 0x10000 ||
        std::min({record.coils, record.inputs, record.input_registers, record.holding_registers}) < 0) {
        return host_number(-1);
    }
    return host_number(modbus_reply(used->context, run.memory.at(place(a[1]), uint32_t(a[2].number)),
                                    a[2].number, &mapping));
}

host_value bits_from_byte(script_run& run, const host_value* a, int) {
    modbus_set_bits_from_byte(run.memory.at(place(a[0]) + uint32_t(a[1].number), 8), 0, uint8_t(a[2].number));
    return host_number(0);
}

host_value bits_from_bytes(script_run& run, const host_value* a, int) {
    const uint32_t count = uint32_t(std::clamp(a[2].number, 0, 0x10000));
    modbus_set_bits_from_bytes(run.memory.at(place(a[0]) + uint32_t(a[1].number), count), 0, count,
                               run.memory.at(place(a[3]), (count + 7) / 8));
    return host_number(0);
}

host_value byte_from_bits(script_run& run, const host_value* a, int) {
    const uint32_t count = uint32_t(std::clamp(a[2].number, 0, 8));
    return host_number(
        modbus_get_byte_from_bits(run.memory.at(place(a[0]) + uint32_t(a[1].number), count), 0, count));
}

const host_function FIELD_BUS[] = {
    {"modbus_init_tcp", "ppi", 'i', init_tcp},
    {"modbus_init_rtu", "ppipii", 'i', init_rtu},
    {"modbus_connect", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         const auto used = session(run, a[0]);
         run.will_wait();
         return host_number(used && used->connect() ? 0 : -1);
     }},
    {"modbus_close", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         const auto used = session(run, a[0]);
         if (used) {
             used->close();
         }
         return host_number(used ? 0 : -1);
     }},
    {"modbus_init_listen_tcp", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         const auto used = session(run, a[0]);
         run.will_wait();
         return host_number(used && used->accept(run) ? used->socket : -1);
     }},
    {"modbus_set_error_handling", "pi", 'i',
     [](script_run& run, const host_value* a, int) {
         const auto used = session(run, a[0]);
         return host_number(
             used ? modbus_set_error_recovery(used->context, a[1].number ? MODBUS_ERROR_RECOVERY_PROTOCOL
                                                                         : MODBUS_ERROR_RECOVERY_NONE)
                  : -1);
     }},
    // What passes would go to the terminal of whoever started the unit.
    {"modbus_set_debug", "pi", 'i', [](script_run&, const host_value*, int) { return host_number(0); }},
    {"read_coil_status", "piiip", 'i', ask<uint8_t, modbus_read_bits>},
    {"read_input_status", "piiip", 'i', ask<uint8_t, modbus_read_input_bits>},
    {"read_holding_registers", "piiip", 'i', ask<uint16_t, modbus_read_registers>},
    {"read_input_registers", "piiip", 'i', ask<uint16_t, modbus_read_input_registers>},
    {"force_multiple_coils", "piiip", 'i', ask<uint8_t, write_bits>},
    {"preset_multiple_registers", "piiip", 'i', ask<uint16_t, write_registers>},
    {"force_single_coil", "piii", 'i', write_one<true>},
    {"preset_single_register", "piii", 'i', write_one<false>},
    {"report_slave_id", "pip", 'i', report_slave},
    {"modbus_mapping_new", "piiii", 'i', new_mapping},
    {"modbus_mapping_free", "p", 'i', free_mapping},
    {"modbus_listen", "ppp", 'i', listen},
    {"modbus_manage_query", "ppip", 'i', answer},
    {"set_bits_from_byte", "pii", 'i', bits_from_byte},
    {"set_bits_from_bytes", "piip", 'i', bits_from_bytes},
    {"get_byte_from_bits", "pii", 'i', byte_from_bits},
};

} // namespace

const host_functions FIELD_BUS_FUNCTIONS = {FIELD_BUS, std::size(FIELD_BUS)};
