// asic_power_schema.cpp: how the ASIC saves power, by the interfaces in use.
#include <cstddef>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "common/network/interface/net_iface.h"
#include "common/network/link/net_link.h"
#include "common/system/power/pwr_log.h"
#include "common/system/power/pwr_schema.h"

namespace {

// In each limit: awake_percent and iowake_min.
constexpr asic_power_schema usb = {
    .name = "usbd", .warn = {30, 0}, .under = {45, 0}, .target = {60, 0}, .over = {0, 0}};
constexpr asic_power_schema ethernet = {
    .name = "eth", .warn = {20, 200}, .under = {30, 200}, .target = {50, 100}, .over = {0, 40}};
constexpr asic_power_schema wifi_half_watt = {.name = "wifi 1/2W",
                                              .warn = {30, 200},
                                              .under = {70, 200},
                                              .target = {80, 100},
                                              .over = {0, 40}};
constexpr asic_power_schema access_point = {.name = "wifi uap",
                                            .warn = {20, 200},
                                            .under = {30, 200},
                                            .target = {50, 100},
                                            .over = {0, 40}};
constexpr asic_power_schema wifi_and_ethernet = {.name = "wifi eth",
                                                 .warn = {30, 200},
                                                 .under = {50, 200},
                                                 .target = {60, 100},
                                                 .over = {0, 40}};

// By the kinds of interfaces that must go on working, as a mask of asic_iface_kind. Ethernet and
// the station share one interface, so they never come together.
constexpr const asic_power_schema *schemas[] = {
    &usb,                // none
    &ethernet,           // asic_iface_ethernet
    &wifi_half_watt,     // asic_iface_wlan
    nullptr,             // asic_iface_wlan | asic_iface_ethernet
    &access_point,       // asic_iface_access_point
    &wifi_and_ethernet,  // asic_iface_access_point | asic_iface_ethernet
    &access_point,       // asic_iface_access_point | asic_iface_wlan
    nullptr,             // all three
};

unsigned kinds_in_use()
{
    unsigned kinds = 0;
    for (unsigned slot = 0; slot < net_iface_get_count(); ++slot)
        kinds |= asic_pwr_iface_type(net_iface_enum_to_index(slot));
    return kinds;
}

}  // namespace

unsigned asic_pwr_iface_type(unsigned interface)
{
    static constexpr struct {
        const char *link;
        asic_iface_kind kind;
    } kinds[] = {{net_link_name_ethernet, asic_iface_ethernet},
                 {net_link_name_wlan, asic_iface_wlan},
                 {net_link_name_uap, asic_iface_access_point}};
    unsigned link;
    char name[net_link_name_size];
    if (net_iface_get_link_index(interface, &link) != 0)
        return 0;
    net_link_get_name(link, name, sizeof name);
    for (const auto &[known, kind] : kinds) {
        if (std::strncmp(name, known, sizeof name) == 0)
            return kind;
    }
    return 0;
}

int asic_pwr_get_power_schema(const asic_power_schema **power_config)
{
    DBG_ASSERT(NULL != power_config);
    std::uint32_t events;
    if (pwr_schema_get_wake_on_events(&events) == -1)
        return -1;
    unsigned kinds = kinds_in_use();
    if (!(events & PWR_WAKE_WIFI))
        kinds &= ~(asic_iface_wlan | asic_iface_access_point);
    if (!(events & PWR_WAKE_ETHERNET))
        kinds &= ~asic_iface_ethernet;
    const asic_power_schema *schema = schemas[kinds];
    if (!schema)
        dbg_printf("%s: unknown schema \n", __func__);
    DBG_ASSERT_TEXT("0", schema);
    LOG_LINE(power_log_id, LOG_DEBUG, "%s: schema %s\n", __func__, schema->name);
    dbg_printf("$$$=>%s: schema %s\n", __func__, schema->name);
    *power_config = schema;
    return 0;
}
