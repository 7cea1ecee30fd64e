// receive.cpp: a frame that the module has received, as message WSM_RECEIVE:
//
//     status (4) | channel (2) | rate (1) | signal (1) | flags (4) | 0 (4) | frame
//
// Bits 0 to 2 of the flags are the cipher. The frame is deciphered, but still has the room of IV
// and MIC.
#include <algorithm>

#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/data/dhcp_trace.h"
#include "common/network/wifi/arvo2100/data/links.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/system/management_frames.h"
#include "common/network/wifi/arvo2100/transport/transport.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/interface/wifi_driver.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr unsigned scan_interface = 2;
constexpr std::uint32_t status_ok = 0;
// Indexed by the cipher in the flags: none, WEP, TKIP, CCMP.
constexpr arvo_cipher_room rooms[] = {{}, arvo_wep_room, arvo_tkip_room, arvo_ccmp_room};
constexpr std::uint32_t stranger_ticks = 10;  // from one answer to strangers to the next

std::uint32_t stranger_told_at = 0;  // in ticks

// A received frame, and whose it is.
struct rx_frame {
    arvowifi_vif &vif;
    wifi_header header;
    byte_span body;
    bool is_protected;
    unsigned link_id;  // 0 for the station's access point, and for strangers
};

// To a station its access point is known before the association is complete: the network's first
// EAPOL frame may come while the event thread is still busy with the association response, and
// waits there for its turn.
bool is_known(const rx_frame &frame)
{
    if (frame.vif.is_access_point())
        return frame.link_id != 0;
    return frame.vif.join_status == ARVO_JOINED && frame.header.transmitter == frame.vif.bss.bssid;
}

// Notes the frame, and returns whether it is a repetition of the last one.
bool rx_retry(const rx_frame &frame)
{
    if (wifi_is_group(frame.header.receiver))
        return false;
    unsigned priority = frame.header.is_qos() ? frame.header.tid : arvo_link::no_priority;
    std::uint16_t &last = arvo_link_of(frame.link_id).last_sequence[priority];
    bool is_repeated = frame.header.flags & WIFI_RETRY && last == frame.header.sequence_control;
    last = frame.header.sequence_control;
    return is_repeated;
}

// --- the access point's dozing stations

void arvowifi_rx_pspoll(arvowifi_vif &vif, unsigned link_id)
{
    arvo_link_of(link_id).polled = true;
    if (arvo_link_has_frames(link_id)) {
        arvo_bh_wakeup();
        return;
    }
    std::vector<std::uint8_t> null(wifi_mgmt_header_size);
    byte_writer out{null};
    out.u8(WIFI_NULL);
    out.u8(WIFI_FROM_DS);
    out.le16(0);
    out.bytes(arvo_link_of(link_id).mac);
    out.bytes(vif.mac_addr);
    out.bytes(vif.mac_addr);
    arvowifi_tx(vif, std::move(null));
}

void arvowifi_rx_ps(const rx_frame &frame)
{
    if (!frame.vif.is_access_point() || frame.link_id == 0)
        return;
    arvo_link &link = arvo_link_of(frame.link_id);
    if (frame.header.kind == WIFI_PS_POLL) {
        arvowifi_rx_pspoll(frame.vif, frame.link_id);
        return;
    }
    bool may_trigger = link.is_asleep && link.uapsd_queues != 0 && frame.header.is_qos();
    bool wants_to_sleep = frame.header.flags & WIFI_POWER_SAVE;
    if (wants_to_sleep || frame.header.is_data())
        arvowifi_sta_set_ps(frame.link_id, wants_to_sleep);
    if (may_trigger && wants_to_sleep && arvo_link_has_frames(frame.link_id)) {
        link.triggered = true;
        arvo_bh_wakeup();
    }
}

// --- data

void arvo_wifi_rx_pkt(arvowifi_vif &vif, const wifi_msdu &msdu)
{
    if (!vif.net_up)
        return;
    std::uint8_t *buffer;
    int size;
    void *context;
    wifi_intf_get_rx_buffer(&buffer, &size, &context);
    if (!buffer)
        return;
    if (msdu.ethernet_size() > static_cast<std::size_t>(size)) {
        WIFI_LOG(LOG_WARNING, "arvo_wifi_rx_pkt() len error %d, %d\n", msdu.ethernet_size(), size);
        wifi_intf_free_rx_buffer(context);
        return;
    }
    byte_writer out{{buffer, static_cast<std::size_t>(size)}};
    msdu.write(out);
    arvo_trace_received(out.written());
    wifi_intf_rx(vif.id, buffer, static_cast<int>(out.written().size()), context);
}

std::vector<std::uint8_t> ethernet_of(const wifi_msdu &msdu)
{
    std::vector<std::uint8_t> frame(msdu.ethernet_size());
    byte_writer out{frame};
    msdu.write(out);
    return frame;
}

// Returns whether the printer itself gets the frame.
bool arvowifi_ap_rx_bridge(arvowifi_vif &vif, const wifi_msdu &msdu)
{
    bool is_group = wifi_is_group(msdu.destination);
    bool is_for_station = !is_group && arvowifi_find_link_id(msdu.destination) != 0;
    if (is_group || is_for_station)
        arvowifi_tx_start(vif, ethernet_of(msdu));
    return !is_for_station;
}

void arvowifi_deliver_8023(const rx_frame &frame, const wifi_msdu &msdu)
{
    arvowifi_vif &vif = frame.vif;
    if (msdu.type == wifi_eapol_type) {
        arvo_link_of(frame.link_id).clear_eapol = !frame.is_protected;
        arvowifi_wpa_event_queue(vif, ARVO_EVENT_EAP_RX, [&vif, ethernet = ethernet_of(msdu)] {
            wpa_rx_eapol(vif, ethernet);
        });
        return;
    }
    if (vif.config.privacy && !frame.is_protected)
        return;
    if (!vif.is_access_point() || arvowifi_ap_rx_bridge(vif, msdu))
        arvo_wifi_rx_pkt(vif, msdu);
}

void receive_data(const rx_frame &frame)
{
    const wifi_header &header = frame.header;
    std::uint8_t way = header.flags & (WIFI_TO_DS | WIFI_FROM_DS);
    bool is_right_way = way == (frame.vif.is_access_point() ? WIFI_TO_DS : WIFI_FROM_DS);
    bool is_echo = header.source() == frame.vif.mac_addr;
    if (!is_right_way || is_echo || !is_known(frame) || rx_retry(frame))
        return;
    for (const wifi_msdu &msdu : wifi_read_data(header, frame.body))
        arvowifi_deliver_8023(frame, msdu);
}

// A station that has missed the end of its association would otherwise go on sending, and never
// join again. Several of its frames may come before it hears the answer, so one answer serves for a
// while.
void turn_away_stranger(arvowifi_vif &vif, const wifi_header &header)
{
    bool is_stranger = vif.join_status == ARVO_AP_STARTED && !header.is_management() &&
                       header.receiver == vif.mac_addr && !wifi_is_group(header.transmitter) &&
                       arvowifi_find_link_id(header.transmitter) == 0;
    if (!is_stranger || tx_time_get() - stranger_told_at < stranger_ticks)
        return;
    stranger_told_at = tx_time_get();
    arvowifi_send_deauth(vif, header.transmitter, WIFI_REASON_NOT_ASSOCIATED);
}

// --- management

void receive_management(arvowifi_vif &vif, byte_span mpdu, std::int8_t signal)
{
    arvowifi_wpa_event_queue(
        vif, ARVO_EVENT_RX_PKG,
        [&vif, signal, copy = std::vector<std::uint8_t>{mpdu.begin(), mpdu.end()}] {
            if (vif.is_access_point())
                arvowifi_rx_ap_mgmtframe(vif, copy);
            else
                arvowifi_rx_sta_mgmtframe(vif, copy, signal);
        });
}

}  // namespace

int wsm_receive_indication(unsigned if_id, byte_span content)
{
    byte_reader in{content};
    std::uint32_t status = in.le32();
    in.skip(3);
    auto signal = static_cast<std::int8_t>(in.u8());
    unsigned cipher = in.le32() & 7;
    in.skip(4);
    if (in.failed())
        return ARVO_EINVAL;
    byte_span mpdu = in.rest();
    std::optional<wifi_header> header = wifi_read_header(mpdu);
    arvowifi_vif *vif = arvo_vif(if_id);
    if (vif && header)  // whatever the status: the module has no keys of a stranger
        turn_away_stranger(*vif, *header);
    if (status != status_ok || !header || cipher >= std::size(rooms)) {
        WIFI_LOG(LOG_DEBUG, "[RX] fail: %d\n", status);
        return 0;
    }
    if (if_id == scan_interface) {
        receive_management(arvo_station(), mpdu, signal);
        return 0;
    }
    arvo_cipher_room room = rooms[cipher];
    if (!vif || !vif->is_up() || mpdu.size() < header->length + room.iv + room.icv)
        return 0;
    byte_span body = mpdu.subspan(header->length + room.iv);
    unsigned link_id = vif->is_access_point() ? arvowifi_find_link_id(header->transmitter) : 0u;
    rx_frame frame{.vif = *vif,
                   .header = *header,
                   .body = body.first(body.size() - room.icv),
                   .is_protected = cipher != 0,
                   .link_id = link_id};
    if (is_known(frame))
        arvo_link_of(frame.link_id).signal = signal;
    arvowifi_rx_ps(frame);
    if (header->has_payload()) {
        receive_data(frame);
    } else if (header->is_management()) {
        // Leave out the room of IV and MIC. Only one kind has it: the answer to the challenge of a
        // shared-key authentication.
        byte_span header_bytes = mpdu.first(header->length);
        std::vector<std::uint8_t> clear{header_bytes.begin(), header_bytes.end()};
        clear.insert(clear.end(), frame.body.begin(), frame.body.end());
        receive_management(*vif, clear, signal);
    }
    return 0;
}
