#include "common/network/wifi/w5j2/wifi_direct/wfd_config.h"

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/w5j2/wifi_direct/host_command.h"
#include "common/network/wifi/w5j2/wifi_direct/wfd_parameters.h"
#include "common/network/wifi/wifi_log.h"
#include "common/network/wps/wps_model.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"
#include "common/system/uuid/uuid.h"

wfd_config wfd_config_create()
{
    wfd_config config;
    config.address = dlan_uap_interface().mac_addr;
    config.group_ssid = wifi_network_name(wifi_intf_get_text(WIFI_INTF_WFD, WIFI_SSID_PREFIX),
                                          wifi_intf_get_text(WIFI_INTF_WFD, WIFI_SSID));
    config.device_name = config.model_name = wps_text_of(wps_get_model_name);
    config.model_number = wps_text_of(wps_get_model_number);
    config.manufacturer = wps_text_of(plat_get_manufacturer, wps_longest_manufacturer);
    config.serial_number = wps_text_of(plat_get_serial_number);
    std::uint32_t length = sizeof config.uuid;
    uuid_generate(config.uuid, &length);
    return config;
}

// Sends a custom_ie_list with two entries.
int wfd_configure()
{
    constexpr std::size_t longest = sizeof custom_ie_entry::ie_bytes;
    wfd_attributes attributes = wifidirect_build_config_ies(wfd_config_create());
    if (attributes.p2p.size() > longest || attributes.wps.size() > longest) {
        WIFI_LOG(LOG_ERR, "ERR:IE parameter size exceeds limit.\n");
        return -1;
    }
    std::vector<std::uint8_t> buffer(wfd_largest_command);
    byte_writer out{buffer};
    dlan_begin_custom_ies(out, 2 * DLAN_CUSTOM_IE_HDR_SIZE + attributes.p2p.size() +
                                   attributes.wps.size());
    std::uint16_t index = 0;
    for (const auto &list : {attributes.p2p, attributes.wps})
        dlan_append_custom_ie(out, index++, dlan_all_frames, list);
    if (w5j2_command(wfd_interface, custom_ie_command, 0, buffer.data(),
                     static_cast<std::uint16_t>(out.size())) >= 0)
        return 0;
    WIFI_LOG(LOG_ERR, "ERR:Cannot send configuration wfd_configure!\n");
    return -1;
}

wfd_info wfd_get_info()
{
    wfd_config config = wfd_config_create();
    wfd_info info;
    wifidirect_get_mode(info.status);
    info.channel = config.listen_channel;
    info.dev_name = config.device_name;
    info.ssid = config.group_ssid;
    if (wifi_intf_get_var(WIFI_INTF_UAP, WIFI_IS_ENABLED))
        info.ip_addr = oid_text(OID_WIFI_UAP_DHCP_ADDR);
    return info;
}
