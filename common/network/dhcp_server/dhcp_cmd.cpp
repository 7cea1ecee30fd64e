/*
 * Implements the shell's `dhcpd` commands. A command checks its arguments, then reads a copy of
 * the stored settings with dhcpd_var_get() or changes them through the dhcpd_var functions. The
 * stored setting and the running server are separate things: enabling, disabling and a new range
 * deal with both, while the status command shows the setting alone. The table at the end ties the
 * names to the functions, and dhcpd_cmd_register() hands it to the shell.
 */
#include "common/network/dhcp_server/dhcp_cmd.h"

#include <algorithm>

#include "common/base/shell/cmd.h"
#include "common/base/text/printable.h"
#include "common/base/text/str.h"
#include "common/network/dhcp_server/dhcp_server.h"
#include "common/network/dhcp_server/dhcp_settings.h"
#include "common/network/dhcp_server/leases.h"
#include "kits/tcpip/address.h"

namespace {

// Addresses of other lengths are fitted to six bytes: a shorter one is filled up with zeros, and a
// longer one is cut.
std::string mac_text(byte_span bytes)
{
    tm_mac_addr mac{};
    std::copy_n(bytes.begin(), std::min(bytes.size(), mac.size()), mac.begin());
    return mac_addr_to_text(mac);
}

// Changes the stored setting only; starting or stopping the server is left to the callers.
void set_enable(bool enable)
{
    dhcpd_var_change([=](dhcpd_info_t &info) { info.enable = enable; });
}

int enable(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    set_enable(true);
    // A server that is running already is left alone, so repeating the command doesn't restart it.
    if (!dhcpd_server_is_running())
        DHCPD_Server_Start();
    return CMD_OK;
}

int disable(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    dhcpd_server_stop();
    set_enable(false);
    return CMD_OK;
}

// Tells what is stored, which may differ from what the server does at the moment; `dhcpd info`
// shows the latter.
int show_status(int, char **)
{
    // The misplaced dots are kept.
    cmd_printf(dhcpd_var_get().enable ? "DHCPD server is enabled\n."
                                      : "DHCPD server is disabled\n.");
    return CMD_OK;
}

// --- what the server does now

void show_leases()
{
    cmd_printf("  Client list:\n");
    int count = 0;
    // The count numbers the lines from 1, and still being 0 afterwards tells that there was no
    // lease.
    dhcpd_for_each_lease([&](const dhcpd_lease &lease) {
        cmd_printf("    (%d) %-15s %s%s (%s)\n", ++count,
                   inet_addr_to_text(lease.ipAddress).c_str(),
                   lease.state == dhcpd_state::in_use ? "in use by  " : "offered to ",
                   mac_text(as_byte_span(lease.hw_addr)).c_str(),
                   lease.hostname.empty() ? "no hostname" : str_printable(lease.hostname).c_str());
    });
    if (count == 0)
        cmd_printf("    (empty)\n");
}

void show_reservations(const dhcpd_info_t &info)
{
    cmd_printf("  Reserved list:\n");
    int count = 0;
    for (const dhcpd_reservation_t &each : info.ip_table) {
        // An index of 0 marks a free slot. Used slots may come after it, so the loop goes on.
        if (each.ip_index == 0)
            continue;
        // A reservation stores only the host's number; the rest of the address comes from the
        // server's own. Moving the server to another network therefore moves the reservations,
        // too.
        std::uint32_t address = dhcpd_address_beside(info.serverAddress, each.ip_index);
        cmd_printf("IP Index is %d IP Address: %s - MAC Address %s\n", each.ip_index,
                   inet_addr_to_text(address).c_str(), mac_text(each.hw_addr()).c_str());
        ++count;
    }
    if (count == 0)
        cmd_printf("    (empty)\n");
}

int show_info(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // One copy serves the whole output, so the address, the range and the reservations belong
    // together.
    dhcpd_info_t info = dhcpd_var_get();
    cmd_printf("DHCPD server is: %s\n", dhcpd_server_is_running() ? "running" : "stopped");
    cmd_printf("Server is using: %s\n", inet_addr_to_text(info.serverAddress).c_str());
    cmd_printf("Serving addresses: %d - %d\n", info.first_host(), info.last_host());
    show_leases();
    show_reservations(info);
    return CMD_OK;
}

// --- the network

int server_address(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    // Without an argument the address stays 0, which is no host's, and the command just displays.
    // An address that can't be a host's is likewise not stored.
    std::uint32_t address = argc == 2 ? inet_addr_or_zero(argv[1]) : 0;
    if (tm_is_host_address(address))
        dhcpd_var_move_network(address);
    // Read again from the settings, so the answer is the address in force and not the one that was
    // typed.
    cmd_append_result("%s\n", inet_addr_to_text(dhcpd_var_get().serverAddress).c_str());
    return CMD_OK;
}

int range(int argc, char **argv)
{
    // These zeros stand for a call without arguments: they fail the range check below, so nothing
    // is changed.
    std::uint32_t first = 0, last = 0;
    if (argc != 1 &&
        (argc != 3 || str_to_u32(argv[1], &first) != 0 || str_to_u32(argv[2], &last) != 0))
        return CMD_USAGE_ERROR;
    // The range needs at least two addresses. The largest, 1 to 255, has 255 of them, which still
    // fits the 8 bits of the count.
    if (0 < first && first < last && last < 256) {
        dhcpd_var_change([=](dhcpd_info_t &info) {
            // For 10 and 20 this stores the address with host number 10 and a count of 20 - 10 + 1
            // = 11.
            info.startAddress = dhcpd_address_beside(info.serverAddress, first);
            info.numAddresses = static_cast<std::uint8_t>(last - first + 1);
        });
        if (dhcpd_server_is_running())
            DHCPD_Server_Start();  // with the new range
    }
    // After a refused range this shows the old one, which is how the user learns that nothing has
    // changed.
    dhcpd_info_t info = dhcpd_var_get();
    cmd_append_result("%d,%d", info.first_host(), info.last_host());
    return CMD_OK;
}

// --- reservations

bool read_index(const char *text, std::uint8_t *ip_index)
{
    std::uint32_t number;
    // Larger numbers are refused, since the cast would cut them: 257 would become 1.
    if (str_to_u32(text, &number) != 0 || number > UINT8_MAX)
        return false;
    *ip_index = static_cast<std::uint8_t>(number);
    return true;
}

int add_reservation(int argc, char **argv)
{
    std::uint8_t ip_index;
    if (argc != 3 || !read_index(argv[1], &ip_index))
        return CMD_USAGE_ERROR;
    constexpr int mac_size = 6;
    std::uint8_t mac[mac_size + 1];  // one more, to notice a longer address
    // hex_to_bytes() must yield exactly six bytes. With room for only six, a longer address might
    // pass as a whole one.
    if (hex_to_bytes(argv[2], mac, sizeof mac) != mac_size)
        return CMD_OK;
    // The refusal of a duplicate has the same text.
    if (dhcpd_var_reserve_list_add(ip_index, {mac, mac_size}) != 0)
        cmd_printf("Reserved list is full.\n");
    else
        cmd_printf("Add IP index %s MAC %s to the reserved list.\n", argv[1], argv[2]);
    return CMD_OK;
}

int remove_reservation(int argc, char **argv)
{
    std::uint8_t ip_index;
    if (argc != 2 || !read_index(argv[1], &ip_index))
        return CMD_USAGE_ERROR;
    dhcpd_var_reserve_list_remove(ip_index);
    cmd_printf("Remove IP index %s from the reserved list.\n", argv[1]);
    return CMD_OK;
}

int flush_reservations(int, char **)
{
    dhcpd_var_reserve_list_flush();
    cmd_printf("Flush the reserved list.\n");
    return CMD_OK;
}

void dump_address(const char *name, std::uint32_t address)
{
    cmd_printf("  .%s = %s\n", name, inet_addr_to_text(address).c_str());
}

// Shows the stored fields as they are, where `dhcpd info` derives host numbers and skips free
// slots.
int dump_dhcpd_nvram(int, char **)
{
    dhcpd_info_t info = dhcpd_var_get();
    // The heading contains this function's name, so renaming the function changes the output.
    cmd_printf("==================%s start=================\n", __func__);
    cmd_printf("  .enable = %d\n", info.enable);
    cmd_printf("  .iface = %s\n", info.iface);
    dump_address("serverAddress", info.serverAddress);
    dump_address("subnetMask", info.subnetMask);
    dump_address("gateway", info.gateway);
    cmd_printf("  .domainName = %s\n", info.domainName);
    cmd_printf("  .numDNSServers = %d\n", info.numDNSServers);
    // Both slots are shown, whatever number of servers is stored above.
    dump_address("dnsServer[0]", info.dnsServer[0]);
    dump_address("dnsServer[1]", info.dnsServer[1]);
    dump_address("startAddress", info.startAddress);
    cmd_printf("  .numAddresses = %d\n", info.numAddresses);
    cmd_printf("  .leaseTimeSecs = %d s\n", info.leaseTimeSecs);
    dump_address("next_addr", info.next_addr);
    // A sample: two of the reservations, and the first bytes of their addresses.
    for (int i = 0; i < 2; ++i) {
        const dhcpd_reservation_t &slot = info.ip_table[i];
        const std::uint8_t *data = slot.hw_addr_data;
        cmd_printf("  .ip_table[%d].ip_index = %d\n", i, slot.ip_index);
        cmd_printf("  .ip_table[%d].hw_addr_len = %d\n", i, slot.hw_addr_len);
        cmd_printf("  .ip_table[%d].hw_addr_data = %d %d %d %d\n", i, data[0], data[1], data[2],
                   data[3]);
    }
    cmd_printf("=================%s end==================\n", __func__);
    cmd_printf("dump the var in nvram.\n");
    return CMD_OK;
}

// The first entry has no function and only describes the group. Those marked cmd_harmless just
// display; `server_addr` and `range` lack the mark because they change settings when given
// arguments.
constexpr cmd_definition commands[] = {
    {"dhcpd", "DHCP-related commands", nullptr, nullptr, nullptr, cmd_harmless},
    {"dhcpd enable", "Enables the DHCP server", "", nullptr, enable},
    {"dhcpd disable", "Disables the DHCP server", "", nullptr, disable},
    {"dhcpd status", "Show the running status of the DHCP server", "", nullptr, show_status,
     cmd_harmless},
    {"dhcpd info", "Display Configuration and current client list", "", nullptr, show_info,
     cmd_harmless},
    {"dhcpd server_addr", "Display or, optionally, set the server's address",
     "[ <www.xxx.yyy.zzz> ]", nullptr, server_address},
    {"dhcpd range", "Display or, optionally, set min and max address to offer", "[ <min> <max> ]",
     "min and max are optional parameters.  min is a value between 1 and 254, max is a value "
     "between min and 255.",
     range},
    {"dhcpd reserve_list_add", "Add IP index and MAC address pair to the reserved list",
     "<ip_index> <aa:bb:cc:dd:ee:ff>", nullptr, add_reservation},
    {"dhcpd reserve_list_remove",
     "Remove IP index and MAC address pair from the reserved list, using a given IP index",
     "<ip_index>", nullptr, remove_reservation},
    {"dhcpd reserve_list_flush", "Clean up the reserved list", "", nullptr, flush_reservations},
    {"dhcpd nvram_dump", "NVRAM DUMP", "dhcpd nvram_dump", nullptr, dump_dhcpd_nvram, cmd_harmless},
};

}  // namespace

void dhcpd_cmd_register()
{
    // The table has static storage, so it outlives this call.
    cmd_register_all(commands);
}
