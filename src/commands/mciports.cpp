// Network, dial-up and serial ports.

#include "base/number.h"
#include "base/text.h"
#include "commands/mci.h"
#include "commands/mcigroups.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "net/line/modems.h"
#include "os/log.h"
#include "unit/records.h"
#include "unit/serial.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace {

using handler = std::function<int(const mci_message&)>;

// Takes so many numbers up to 255 from these pieces; otherwise answers and returns why.
int take_bytes(const std::vector<std::string_view>& pieces, size_t first, std::span<uint8_t> bytes,
               int base = 10) {
    for (size_t i = 0; i < bytes.size(); ++i) {
        if (first + i >= pieces.size()) {
            return mci_missing(base == 16 ? int(i) + 1 : 1);
        }
        const auto number = mci_number(pieces[first + i], base);
        if (!number || *number < 0 || *number > UINT8_MAX) {
            return mci_invalid(int(i) + 1);
        }
        bytes[i] = uint8_t(*number);
    }
    return 0;
}

// "M\BASE_IP\10\0\0\1", or with the last field "10.0.0.1"
int take_address(const mci_message& message, ip4_bytes& address) {
    if (message.text.find('.') == message.text.npos) {
        return take_bytes(message.fields, 2, address);
    }
    std::vector<std::string_view> pieces = str_split(message.fields.back(), ".");
    const auto is_number = [](std::string_view piece) { return leading_number(piece).has_value(); };
    pieces.erase(std::ranges::find_if_not(pieces, is_number), pieces.end());
    return pieces.size() < sizeof address ? mci_refuse(4, "MISSING ARGUMENT")
                                          : take_bytes(pieces, 0, address);
}

handler address(ip4_bytes boot_data::*field) {
    return [=](const mci_message& message) {
        ip4_bytes address;
        if (const int result = take_address(message, address)) {
            return result;
        }
        boot_address_set(field, load_be<uint32_t>(address));
        return mci_ok();
    };
}

handler mac_address(int port, uint8_t (cal_data::*field)[6]) {
    return [=](const mci_message& message) {
        uint8_t mac[6];
        if (const int result = take_bytes(message.fields, 2, mac, 16)) {
            return result;
        }
        log_printf(LOG_DEBUG, "MCI: Setting MAC %d address %02X%02X%02X%02X%02X%02X\n", port, mac[0], mac[1],
                   mac[2], mac[3], mac[4], mac[5]);
        cal_data_edit([&](cal_data& cal) { std::memcpy(cal.*field, mac, sizeof mac); });
        return mci_ok();
    };
}

int set_ethernet_port(const mci_message& message) {
    const auto port_text = mci_get_field(message, 2);
    const auto speed_text = mci_get_field(message, 3);
    if (!port_text || !speed_text) {
        return mci_missing(port_text ? 2 : 1);
    }
    const auto port = leading_number(*port_text);
    const auto speed = leading_number(*speed_text);
    if (!port) {
        return mci_invalid(1);
    }
    if (!speed || *port < 0 || *port >= config.ethernet_ports) {
        return mci_invalid(2);
    }
    const bool half = equal_without_case(mci_get_field(message, 4).value_or(""), "HALF");
    const uint32_t rate = *speed == 10 ? 1 : *speed == 100 ? 2 : *speed == 1000 ? 3 : 0;
    const uint32_t mode = rate == 0 || half ? rate : rate + 4;
    const int shift = 8 + 3 * *port;
    boot_data_edit([=](boot_data& boot) {
        boot.ether_mask = (boot.ether_mask & ~(7u << shift)) | mode << shift;
        log_printf(LOG_DEBUG, "MCI: eth_enable_mask %x\n", boot.ether_mask);
    });
    return mci_ok();
}

// Dial-up: a record for each of the ports 1 to 3

constexpr int DIAL_PORTS = std::extent_v<decltype(boot_data::dial)>;

int set_phone(const mci_message& message) {
    const auto port_text = mci_get_field(message, 2);
    const auto phone = mci_get_field(message, 3, 20);
    if (!port_text) {
        return mci_missing(1);
    }
    const auto port = leading_number(*port_text);
    if (!port) {
        return mci_invalid(1, 2, "NOT A NUMBER");
    }
    if (*port < 1 || *port > DIAL_PORTS) {
        return mci_invalid(1, 3, "OUT OF RANGE");
    }
    if (!phone) {
        return mci_missing(2);
    }
    boot_data_edit([&](boot_data& boot) { set_field(boot.dial[*port - 1].phone, *phone); });
    return mci_ok();
}

int set_arc_address(const mci_message& message) {
    const auto port_text = mci_get_field(message, 2);
    if (!port_text) {
        return mci_missing(1);
    }
    const auto port = leading_number(*port_text);
    if (!port || *port < 1 || *port > DIAL_PORTS) {
        return mci_invalid(1, port ? 3 : 2);
    }
    ip4_bytes address;
    if (const int result = take_bytes(message.fields, 3, address)) {
        return result;
    }
    boot_data_edit(
        [&](boot_data& boot) { std::memcpy(boot.dial[*port - 1].arc_ip, address, sizeof address); });
    return mci_ok();
}

int set_modem(const mci_message& message) {
    const auto port_text = mci_get_field(message, 2);
    auto code = mci_get_field(message, 3, 20);
    if (!port_text) {
        return mci_missing(1);
    }
    const auto port = mci_com_port(*port_text, 2);
    if (!port) {
        return mci_invalid(1, 2, "NOT A NUMBER");
    }
    if (*port < 1 || *port > DIAL_PORTS || !(ser_set_ports() >> (*port - 1) & 1)) {
        return mci_invalid(1, 3, "PORT NOT ENABLED");
    }
    if (!code) {
        return mci_missing(2);
    }
    const modem_definition* modem = modem_find(*code);
    if (!modem) {
        code = "HAYES";
        modem = modem_find(*code);
    }
    boot_data_edit([&](boot_data& boot) { set_field(boot.dial[*port - 1].modem, *code); });
    return mci_ok("SELECTED " + modem->code);
}

// Serial ports

int set_serial_mode(const mci_message& message) {
    const auto port_text = mci_get_field(message, 2);
    const auto name = mci_get_field(message, 3);
    if (!port_text) {
        return mci_missing(1);
    }
    const auto port = mci_com_port(*port_text, 6);
    if (!port) {
        return mci_invalid(1, 2, "NOT A NUMBER");
    }
    if (*port < 1 || *port > SERIAL_PORTS) {
        return mci_invalid(1, 3, "OUT OF RANGE");
    }
    if (!name) {
        return mci_missing(2);
    }
    const int mode = ser_mode_from_name(*name);
    if (mode < 0 || !ser_set_allowed(*port, mode)) {
        return mci_refuse(1, "INVALID MODE\\" + *name);
    }
    set_sysvar(("port_type[" + std::to_string(*port - 1) + "]").c_str(), std::to_string(mode).c_str());
    boot_data_edit([=](boot_data& boot) { boot.serial_mode[*port] = uint8_t(mode); });
    return mci_ok("SELECTED " + *name + "/" + std::to_string(mode) + " OPERATION FOR PORT " +
                  std::to_string(*port));
}

int set_access(const mci_message& message) {
    struct word {
        std::string_view begins;
        int value;
    };
    constexpr word ports[] = {{"ENG", 2}, {"DEBUG", 0}}; // the first bit
    constexpr word modes[] = {{"OPEN", ACCESS_OPEN}, {"OFF", ACCESS_OFF}, {"PASS", ACCESS_PASSWORD}};
    const auto find = [](std::span<const word> words, const std::string& text) {
        const auto found = std::ranges::find_if(words, [&](const word& row) {
            return equal_without_case(row.begins, std::string_view(text).substr(0, row.begins.size()));
        });
        return found == words.end() ? -1 : found->value;
    };
    const auto port_text = mci_get_field(message, 2);
    const auto mode_text = mci_get_field(message, 3);
    if (!port_text) {
        return mci_missing(1);
    }
    const int shift = find(ports, *port_text);
    if (shift < 0) {
        return mci_invalid(1, 1);
    }
    if (!mode_text) {
        return mci_missing(2);
    }
    const int mode = find(modes, *mode_text);
    if (mode < 0) {
        return mci_invalid(2, 1);
    }
    boot_data_edit(
        [=](boot_data& boot) { boot.access = uint8_t((boot.access & ~(3 << shift)) | mode << shift); });
    return mci_ok();
}

} // namespace

std::optional<int> mci_com_port(std::string_view text, int most_named) {
    if (str_nicmp(text, "COM", 3) == 0 && text.size() > 3 && text[3] >= '1' && text[3] <= '0' + most_named) {
        return text[3] - '0';
    }
    return leading_number(text);
}

std::optional<int> mci_number(std::string_view text, int base) {
    return str_nicmp(text, "0x", 2) == 0 ? leading_number(text.substr(2), 16) : leading_number(text, base);
}

void mci_port_commands_init() {
    const handler eth0_ip = address(&boot_data::eth0_ip);
    const handler eth0_gateway = address(&boot_data::eth0_gateway);
    const handler eth0_subnet = address(&boot_data::eth0_subnet);
    const handler eth0_mac = mac_address(0, &cal_data::eth0_mac);
    mci_add(mci_table::main, {{"BASE_IP", address(&boot_data::ppp_ip)},
                              {"DNS_PRI", address(&boot_data::dns_primary)},
                              {"DNS_SEC", address(&boot_data::dns_secondary)},
                              {"ETHER_IP", eth0_ip},
                              {"ETH0_IP", eth0_ip},
                              {"GATEWAY", eth0_gateway},
                              {"ETH0_GATEWAY", eth0_gateway},
                              {"SUBNET", eth0_subnet},
                              {"ETH0_SUBNET", eth0_subnet},
                              {"MAC_ID", eth0_mac},
                              {"ETH0_MAC", eth0_mac},
                              {"ETH1_IP", address(&boot_data::eth1_ip)},
                              {"ETH1_GATEWAY", address(&boot_data::eth1_gateway)},
                              {"ETH1_SUBNET", address(&boot_data::eth1_subnet)},
                              {"ETH1_MAC", mac_address(1, &cal_data::eth1_mac)},
                              {"ETHER_PORT", set_ethernet_port},
                              {"PHONE", set_phone},
                              {"ARC_IP", set_arc_address},
                              {"MODEM", set_modem},
                              {"SERIAL_MODE", set_serial_mode},
                              {"SECURITY", set_access}});
}
