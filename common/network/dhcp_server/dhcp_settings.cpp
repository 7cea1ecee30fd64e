#include "common/network/dhcp_server/dhcp_settings.h"

#include <algorithm>

#include "common/network/dhcp_server/dhcp_server.h"
#include "common/settings/nvram/stored_record.h"

namespace {

constexpr std::uint32_t block_version = 3;

stored_record<dhcpd_info_t> shadow_dhcpd_info;
bool is_loaded = false;
void (*settings_changed)() = nullptr;

int dhcpd_var_nvram_init(nvram_init_type_t init_type, std::uint32_t, void *location, std::uint32_t,
                         std::uintptr_t)
{
    plat_check_restore_pending(&init_type);
    return init_type == NVRAM_OK ? shadow_dhcpd_info.take(location)
                                 : shadow_dhcpd_info.put(net_dhcpd_oem_get_config(), location);
}

bool is_free(const dhcpd_reservation_t &slot)
{
    return slot.ip_index == 0;
}

}  // namespace

dhcpd_info_t dhcpd_var_get()
{
    return is_loaded ? *shadow_dhcpd_info : net_dhcpd_oem_get_config();
}

void dhcpd_var_change(const std::function<void(dhcpd_info_t &)> &change)
{
    dhcpd_info_t before = *shadow_dhcpd_info;
    shadow_dhcpd_info.change(change);
    if (settings_changed && std::memcmp(&before, &*shadow_dhcpd_info, sizeof before) != 0)
        settings_changed();
}

void dhcpd_var_move_network(std::uint32_t server_address)
{
    dhcpd_var_change([=](dhcpd_info_t &info) {
        info.serverAddress = server_address;
        info.startAddress = dhcpd_address_beside(server_address, info.first_host());
        info.gateway = dhcpd_address_beside(server_address, info.gateway >> 24);
    });
}

void dhcpd_var_restore_all()
{
    if (is_loaded)
        shadow_dhcpd_info.change([](dhcpd_info_t &info) { info = net_dhcpd_oem_get_config(); });
}

int dhcpd_var_register_change_callback(void (*changed)())
{
    if (settings_changed)
        return -1;
    settings_changed = changed;
    return 0;
}

// --- reservations

int dhcpd_var_reserve_list_add(std::uint8_t ip_index, byte_span hw_addr)
{
    bool added = false;
    dhcpd_var_change([&](dhcpd_info_t &info) {
        auto is_taken = [&](const dhcpd_reservation_t &slot) {
            return slot.ip_index == ip_index || std::ranges::equal(slot.hw_addr(), hw_addr);
        };
        auto *slot = std::ranges::find_if(info.ip_table, is_free);
        if (slot == std::end(info.ip_table) || ip_index == 0 ||
            hw_addr.size() > sizeof slot->hw_addr_data ||
            std::ranges::any_of(info.ip_table, is_taken))
            return;
        slot->ip_index = ip_index;
        slot->hw_addr_len = static_cast<std::uint8_t>(hw_addr.size());
        std::ranges::copy(hw_addr, slot->hw_addr_data);
        added = true;
    });
    dhcpd_load_reservations();
    return added ? 0 : -1;
}

void dhcpd_var_reserve_list_remove(std::uint8_t ip_index)
{
    dhcpd_var_change([=](dhcpd_info_t &info) {
        for (dhcpd_reservation_t &slot : info.ip_table) {
            if (slot.ip_index == ip_index)
                slot = {};
        }
    });
    dhcpd_load_reservations();
}

void dhcpd_var_reserve_list_flush()
{
    dhcpd_var_change(
        [](dhcpd_info_t &info) { std::ranges::fill(info.ip_table, dhcpd_reservation_t{}); });
    dhcpd_load_reservations();
}

void dhcpd_var_init()
{
    shadow_dhcpd_info.open("DHCD", block_version, dhcpd_var_nvram_init);
    is_loaded = true;
}
