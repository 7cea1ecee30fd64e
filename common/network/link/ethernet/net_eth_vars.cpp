// net_eth_vars.cpp: the stored setting of speed and duplex.
#include "common/network/link/ethernet/net_eth_parts.h"
#include "common/settings/nvram/stored_record.h"

namespace {

constexpr std::uint32_t block_version = 1;

struct net_eth_perm_vars_t {
    eth_link_option speed = ETH_LINK_AUTO;
};

struct {
    bool opened = false;
    stored_record<net_eth_perm_vars_t> vars;
} settings;

bool is_valid(const net_eth_perm_vars_t &vars)
{
    return vars.speed <= ETH_LINK_1000_FULL;
}

}  // namespace

void net_eth_vars_init()
{
    settings.vars.open("ETH ", block_version, is_valid);
    settings.opened = true;
}

int net_eth_get_var_speed(eth_link_option *option)
{
    *option = settings.vars->speed;
    return NET_ETH_OK;
}

int net_eth_set_var_speed(eth_link_option option)
{
    if (!settings.opened || !is_valid({option}))
        return NET_ETH_FAIL;
    if (option == settings.vars->speed)
        return NET_ETH_OK;
    settings.vars.change([=](net_eth_perm_vars_t &vars) { vars.speed = option; });
    return eth_mac_apply_config_options(option) == ETH_MAC_OK ? NET_ETH_OK : NET_ETH_FAIL;
}
