#include "common/network/wifi/arvo2100/system/management_frames.h"

#include "common/network/wifi/arvo2100/data/data.h"

void arvo_write_mgmt_header(byte_writer &out, const arvowifi_vif &vif, wifi_frame_kind kind,
                            const wifi_address &to, const wifi_address &bssid)
{
    out.u8(kind);
    out.fill(3);  // flags and duration
    out.bytes(to);
    out.bytes(vif.mac_addr);
    out.bytes(bssid);
    out.le16(0);  // sequence control
}

void arvowifi_send_deauth(arvowifi_vif &vif, const wifi_address &to, wifi_deauth_reason reason,
                          wifi_frame_kind kind)
{
    std::vector<std::uint8_t> frame(wifi_mgmt_header_size + 2);
    byte_writer out{frame};
    arvo_write_mgmt_header(out, vif, kind, to, vif.is_station() ? vif.bss.bssid : vif.mac_addr);
    out.le16(reason);
    arvowifi_tx(vif, std::move(frame));
}
