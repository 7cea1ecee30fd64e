// hal.cpp: the module comes and goes.
#include <algorithm>

#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/control/api.h"
#include "common/network/wifi/arvo2100/control/control.h"
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/transport/transport.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "kits/board/entropy.h"
#include "kits/tcpip/address.h"

namespace {

constexpr std::uint8_t locally_administered = 2;  // a bit in a MAC address' first byte

void forget_last_module()
{
    arvo_drop_frames();
    arvo_forget_keys();
    arvo_scan_reset();
    arvo_radio_test_reset();
    for (unsigned id = 0; id <= arvo_max_links; ++id)
        arvo_link_of(id) = {};
    for (std::uint8_t id = 0; id < arvo_vifs; ++id)
        hw_priv.vifs[id] = {.id = id};
}

// The station has the module's own address. If that is zero behind its first byte, the module has
// none, and the last three bytes become random ones. The access point's differs from it in one bit.
void arvo_set_mac_address()
{
    wifi_address mac{};
    wsm_read_mib(MIB_MAC_ADDRESS, mac, WIFI_INTF_STA);
    if (std::ranges::all_of(byte_span{mac}.subspan(1), [](std::uint8_t b) { return b == 0; })) {
        for (unsigned i = 3; i < mac.size(); ++i)
            mac[i] = static_cast<std::uint8_t>(board_random_word());
    }
    for (arvowifi_vif &vif : hw_priv.vifs) {
        vif.mac_addr = mac;
        if (vif.id == WIFI_INTF_UAP)
            vif.mac_addr[0] ^= locally_administered;
        wifi_intf_set_var_mac_addr(vif.id, vif.mac_addr.data());
        WIFI_LOG(LOG_INFO, "MAC Addr[%d]:[%s]\n", vif.id, mac_addr_to_text(vif.mac_addr).c_str());
    }
}

// Only writes the module's fuses to the log.
void wsm_get_efuse_data()
{
    std::array<std::uint8_t, 15> data{};
    if (wsm_read_mib(MIB_EFUSE, data, WIFI_INTF_STA) < 0) {
        WIFI_LOG(LOG_WARNING, "wsm_get_efuse_data error\n");
        return;
    }
    for (unsigned i = 0; i < data.size(); ++i)
        WIFI_LOG(LOG_INFO, "efuse data [%d] is 0x%x\n", i, data[i]);
}

// The configuration request:
//
//     512 (4) | 512 (4) | 1000 (4) | size of what begins here (2) | 1 (2) | MAC address | 5 (2)
//
// What the other numbers mean, here and in MIB_1009, is the maker's secret.
void arvowifi_set_default_config()
{
    constexpr std::uint8_t mib_1009[] = {13, 0, 0, 16}, no_test[] = {0};
    for (arvowifi_vif &vif : hw_priv.vifs) {
        arvo_set_edca(vif, {});
        wsm_write_mib(MIB_1009, mib_1009, vif.id);
    }
    wsm_request(WSM_CONFIGURATION, WIFI_INTF_STA, [](byte_writer &out) {
        out.le32(512);
        out.le32(512);
        out.le32(1000);
        out.le16(12);
        out.le16(1);
        out.bytes(arvo_station().mac_addr);
        out.le16(5);
    });
    for (arvowifi_vif &vif : hw_priv.vifs)
        wsm_write_mib(MIB_ETF_MODE, no_test, vif.id);
}

}  // namespace

void arvo_wifi_register()
{
    arvo_transport_register();
    arvo_radio_test_register();
}

int Arvowifi_halEntry()
{
    WIFI_LOG(LOG_INFO, "arvo: Arvowifi_halEntry() ===>\n");
    forget_last_module();
    wsm_init();
    wsm_start_session();
    if (int error = arvo_load_firmware(); error != 0) {
        WIFI_LOG(LOG_ERR, "%s DownLoad FwErr,Pls check\n", __func__);
        return error;
    }
    hw_priv.stopped = false;
    arvo_events_start();
    arvo_bh_start();
    if (!wsm_wait_for_startup()) {
        WIFI_LOG(LOG_ERR, "arvo: Arvowifi_halEntry() <===error\n");
        return -1;
    }
    arvo_set_mac_address();
    wsm_get_efuse_data();
    arvowifi_set_default_config();
    if (hw_priv.stopped)
        return -1;
    hw_priv.ready = true;
    arvo_control_attach();
    WIFI_LOG(LOG_INFO, "arvo: Arvowifi_halEntry() <===\n");
    return 0;
}

void Arvowifi_halExit()
{
    hw_priv.stopped = true;
    wsm_fail_pending();
    if (hw_priv.ready)
        wifi_chip_detach();
    hw_priv.ready = false;
    arvo_events_stop();
    arvo_bh_stop();
    if (arvo_station().is_up())
        arvowifi_stop_sta(arvo_station());
    if (arvo_access_point().is_up())
        arvowifi_stop_ap(arvo_access_point());
    forget_last_module();
}
