// wifi_store.h: the stored records, for the sources of this folder.
#pragma once

#include <array>

#include "common/network/wifi/settings/wifi_settings.h"
#include "common/settings/nvram/stored_record.h"

// By interface, a wifi_intf_id_t.
extern std::array<stored_record<wifi_intf_info_t>, WIFI_INTF_NUM> wifi_store;

enum class wifi_apply : bool { no, yes };

// Has the interface's settings applied in 1.75 s, by the configuration thread.
void wifi_intf_apply(std::uint8_t iface);

// Calls `change` with the settings of an interface and stores them. With wifi_apply::yes they are
// applied, too, if they differ now. Ignores other interface numbers.
template <typename Change>
void wifi_intf_change(std::uint8_t iface, wifi_apply apply, Change change)
{
    if (iface >= WIFI_INTF_NUM)
        return;
    wifi_intf_info_t before = *wifi_store[iface];
    wifi_store[iface].change(change);
    if (apply == wifi_apply::yes && std::memcmp(&before, &*wifi_store[iface], sizeof before) != 0)
        wifi_intf_apply(iface);
}

// All defaults, but with that MAC address.
wifi_intf_info_t wifi_intf_defaults(std::uint8_t iface, const std::uint8_t *mac_addr);

// Loads the radio's settings.
void wifi_radio_settings_init();
