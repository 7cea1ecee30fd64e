// net_eth_cmd.cpp: the command "eth".
#include "common/base/shell/cmd.h"
#include "common/network/link/ethernet/net_eth_parts.h"
#include "common/system/power/pwr_mgr.h"

namespace {

int show_link(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    eth_link_option link;
    net_eth_get_link_speed(&link);
    cmd_printf("Link up=%d status=0x%08x\n", link != ETH_LINK_DOWN, link);
    return CMD_OK;
}

template <pwr_mgr_level_t level, pwr_mgr_command_t command>
int set_power(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    net_eth_power_save(level, command);
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"eth", "Ethernet layer-related commands", nullptr, nullptr, nullptr},
    {"eth link", "Ethernet link-related commands", nullptr, nullptr, nullptr},
    {"eth link status", "Display the status of the ethernet link", "", nullptr, show_link,
     cmd_harmless},
    {"eth power", "Ethernet power-related commands", nullptr, nullptr, nullptr},
    {"eth power on", "Turn the ethernet hw power on", "", nullptr,
     set_power<pwr_mgr_on_e, pwr_mgr_power_up_e>},
    {"eth power off", "Turn the ethernet hw power off", "", nullptr,
     set_power<pwr_mgr_off_e, pwr_mgr_power_down_e>},
    {"eth power reduced", "Turn the ethernet hw power to a reduced power mode", "", nullptr,
     set_power<pwr_mgr_reduced_power_e, pwr_mgr_power_up_e>},
};

}  // namespace

void net_eth_register_dbg_cmds()
{
    cmd_register_all(commands);
}
