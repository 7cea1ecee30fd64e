// wifi_names.cpp: the names and the passphrase of the printer's own network, and what a reset of
// the Wi-Fi settings also does.
#include <cstring>

#include "common/base/debug/dbg.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/settings/nvram/stored_record.h"
#include "common/system/platform/platform.h"
#include "common/system/uuid/uuid.h"
#include "oem/brivan/common/wifi/wifi_setup.h"

namespace {

// Factories may store another passphrase for each machine.
struct product_settings {
    char default_passphrase[65] = "60718293";
};
stored_record<product_settings> product;

constexpr struct {
    std::uint8_t machine_type;
    const char *name;
} series_names[] = {
    {series_k4300, " K4300 Series"},   {series_k4100, " K4100 Series"},
    {series_k4150, " K4150 Series"},   {series_ks4000, " KS4000 Series"},
    {series_ks4150, " KS4150 Series"}, {series_k4200, " K4200 Series"},
    {series_ks4200, " KS4200 Series"},
};

}  // namespace

void wifi_oem_init()
{
    product.open("WIFD", 1);
    acl_wifi_init();
}

const char *wifi_oem_default_passphrase()
{
    return product->default_passphrase;
}

const char *wifi_oem_series_name()
{
    for (auto [machine_type, name] : series_names)
        if (machine_type == plat_get_machine_type())
            return name;
    return " XXX Series";
}

// Two digits of the UUID tell printers of one model apart.
void wifi_oem_default_uap_names()
{
    wifi_intf_info_t info = wifi_intf_get_info(WIFI_INTF_UAP);
    if (info.ssid_prefix[0] == 0) {
        char uuid[uuid_text_size] = {}, prefix[sizeof info.ssid_prefix];
        uuid_to_string(uuid, sizeof uuid);
        dbg_snprintf(prefix, sizeof prefix, "DIRECT-%c%c-Brivan", uuid[0], uuid[1]);
        wifi_intf_set_text(WIFI_INTF_UAP, WIFI_SSID_PREFIX, prefix);
    }
    if (info.ssid[0] == 0)
        wifi_intf_set_text(WIFI_INTF_UAP, WIFI_SSID, wifi_oem_series_name());
}

// By default, the second configuration of the printer's own network is off.
void wifi_oem_restore_hook(std::uint8_t iface, std::uint8_t group)
{
    if (iface == WIFI_INTF_UAP_PRI0 && (group == wifi_all_groups || group == wifi_is_enabled_group))
        wifi_uap_set_active_config(WIFI_INTF_UAP);
}

void wifi_oem_hw_defaults_hook(std::uint8_t)
{
    wifi_intf_set_var_hw_enable(true);
}
