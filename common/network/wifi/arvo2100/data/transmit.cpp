// transmit.cpp: the queues of frames that are to be sent, and those that the module has.
#include <algorithm>
#include <deque>
#include <optional>
#include <utility>

#include "common/devices/ethernet/eth_frame.h"
#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/data/links.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/transport/transport.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/interface/wifi_driver.h"
#include "kits/kernel/guards.h"

namespace {

// How many frames of an interface may wait, in all queues together. Each guest that dozes has as
// many places of its own, so what it doesn't fetch keeps nobody else waiting.
constexpr std::size_t capacity = 64;
// The interface counts as full from the first number on, until no more than the second wait.
constexpr std::size_t full_at = capacity - 1, free_at = capacity / 2;
constexpr std::size_t longest_frame = 1640;     // what a transfer takes
constexpr std::size_t most_header_growth = 32;  // more than 802.11 needs beyond Ethernet
constexpr std::uint32_t life_ticks = 500, flush_ticks = 100;

constexpr std::uint8_t legacy_rate = 13, ht_rate = 21;  // in wsm_rates: 54 and 65 Mbit/s
constexpr std::uint32_t flag_ht = 0x01, flag_short_guard = 0x04, flag_management = 0x10,
                        flag_wants_confirm = 0x100;

// In a confirm: the receiver dozes, so the frame is to wait once more.
constexpr std::uint32_t status_requeue = 11;
constexpr std::uint8_t may_requeue = 1 << 1;

enum queue_id : std::uint8_t { voice, video, best_effort, background, queue_count };

struct {
    std::deque<arvo_tx_frame> queues[queue_count];  // the most urgent one first
    std::deque<arvo_tx_frame> unconfirmed;
    std::optional<arvo_tx_frame> current;  // being copied into a transfer
    bool is_full[arvo_vifs] = {};
    std::uint16_t last_number = 0;  // in packet ids
} tx;

queue_id queue_of(std::uint8_t tid)
{
    constexpr queue_id queues[] = {best_effort, background, background, best_effort,
                                   video,       video,      voice,      voice};
    return queues[tid & 7];
}

// A packet id: number (16 bits) | queue (4) | interface (4) | link (4), from bit 0 on.
std::uint32_t next_packet_id(const arvo_tx_frame &frame)
{
    ++tx.last_number;
    return tx.last_number | unsigned{queue_of(frame.tid)} << 16 | unsigned{frame.if_id} << 20 |
           unsigned{frame.link_id} << 24;
}

// The dozing guest that the frame is for, or 0.
unsigned sleeper_of(const arvo_tx_frame &frame)
{
    bool is_for_guest = frame.if_id == WIFI_INTF_UAP && frame.link_id != arvo_no_link;
    return is_for_guest && arvo_link_of(frame.link_id).is_asleep ? frame.link_id : 0;
}

// How many frames wait for that sleeper, or, without one, for all who are awake.
std::size_t count_waiting(unsigned if_id, unsigned sleeper = 0)
{
    irq_guard masked;
    std::size_t count = 0;
    for (const auto &queue : tx.queues)
        count += std::ranges::count_if(queue, [=](const arvo_tx_frame &frame) {
            return frame.if_id == if_id && sleeper_of(frame) == sleeper;
        });
    return count;
}

// --- into a queue

void arvowifi_queue_put(arvo_tx_frame frame)
{
    queue_id queue = queue_of(frame.tid);
    std::uint8_t if_id = frame.if_id;
    unsigned sleeper = sleeper_of(frame);
    bool waits_for_beacon = frame.is_group ? arvo_any_link_sleeps() : sleeper != 0;
    {
        irq_guard masked;
        if (count_waiting(if_id, sleeper) >= capacity || frame.mpdu.size() > longest_frame) {
            WIFI_LOG(LOG_INFO, "tx drop ret=%d \n", frame.mpdu.size());
            return;
        }
        frame.packet_id = next_packet_id(frame);
        frame.queued_at = tx_time_get();
        tx.queues[queue].push_back(std::move(frame));
    }
    arvo_tx_update_room(if_id);
    if (if_id == WIFI_INTF_UAP && waits_for_beacon)
        arvo_set_tim(arvo_access_point());
    arvo_bh_wakeup();
}

void arvowifi_tx_h_rate(arvo_tx_frame &frame)
{
    const arvo_link &link = arvo_link_of(frame.link_id);
    bool uses_ht = !frame.is_group && link.has_ht;
    frame.rate = uses_ht ? ht_rate : legacy_rate;
    frame.flags = uses_ht ? flag_ht : 0;
    if (uses_ht && link.has_short_guard)
        frame.flags |= flag_short_guard;
}

// The suite to encipher with, 0 for none; nothing when the frame may not pass. While the handshake
// runs, only EAPOL does.
std::optional<std::uint32_t> suite_for(const arvowifi_vif &vif, const arvo_tx_frame &frame,
                                       bool is_eapol)
{
    std::uint32_t suite = arvowifi_key_suite(vif, !frame.is_group, frame.link_id);
    if (is_eapol)
        return arvo_link_of(frame.link_id).clear_eapol ? 0 : suite;
    if (vif.config.privacy && suite == 0)
        return std::nullopt;
    return suite;
}

// --- out of a queue

bool may_go(const arvo_tx_frame &frame)
{
    if (frame.if_id == WIFI_INTF_STA)
        return !arvo_station().must_be_silent;
    if (frame.link_id == arvo_no_link)
        return true;
    if (frame.is_group)
        return arvo_group_delivery_is_on() || !arvo_any_link_sleeps();
    const arvo_link &link = arvo_link_of(frame.link_id);
    return !link.is_asleep || link.polled || link.triggered;
}

std::optional<arvo_tx_frame> take_next()
{
    irq_guard masked;
    for (auto &queue : tx.queues) {
        auto next = std::ranges::find_if(queue, may_go);
        if (next == queue.end())
            continue;
        arvo_tx_frame frame = std::move(*next);
        queue.erase(next);
        return frame;
    }
    return std::nullopt;
}

// A dozing receiver learns whether it should stay awake for more.
void note_delivery(arvo_tx_frame &frame)
{
    if (frame.if_id != WIFI_INTF_UAP || frame.link_id == arvo_no_link)
        return;
    unsigned link_id = frame.is_group ? arvo_group_frames_link : frame.link_id;
    arvo_link &link = arvo_link_of(link_id);
    bool has_more = arvo_link_has_frames(link_id);
    bool is_for_sleeper = frame.is_group ? arvo_any_link_sleeps() : link.is_asleep;
    if (!is_for_sleeper)
        return;
    if (has_more) {
        frame.mpdu[1] |= WIFI_MORE_DATA;
    } else {
        link.triggered = false;
        if (frame.is_group)
            arvo_set_group_delivery(false);
        arvo_set_tim(arvo_access_point());
    }
    link.polled = false;
}

// The frame has been acknowledged, or given up. Besides management frames, EAPOL comes here too.
void arvowifi_tx_confirm_mgmt(const arvo_tx_frame &frame)
{
    arvowifi_vif &vif = hw_priv.vifs[frame.if_id];
    std::uint8_t kind = frame.mpdu[0];
    byte_reader in{frame.mpdu};
    in.skip(wifi_mgmt_header_size + 2);  // and the capability
    std::uint16_t status = in.le16();
    bool is_admission = (kind == WIFI_ASSOC_RESPONSE || kind == WIFI_REASSOC_RESPONSE) &&
                        status == WIFI_STATUS_SUCCESS && !in.failed();
    if (is_admission && vif.is_access_point())
        arvowifi_wpa_event_queue(vif, ARVO_EVENT_HANDSHAKE_START, [&vif, id = frame.link_id] {
            if (id != arvo_no_link && arvo_link_of(id).in_use)
                apsecd_assoc_answered(vif, id);
        });
    if (frame.options & ARVO_TX_EAP_STATUS)
        arvowifi_wpa_event_queue(vif, ARVO_EVENT_EAP_TX_STATUS, [&vif] { wpa_eapol_sent(vif); });
}

// What tells a station that it has to go, must still reach it.
void keep_management_frames(unsigned link_id)
{
    auto keep = [=](std::deque<arvo_tx_frame> &frames) {
        for (arvo_tx_frame &frame : frames) {
            if (frame.link_id == link_id && frame.flags & flag_management)
                frame.link_id = arvo_no_link;
        }
    };
    irq_guard masked;
    std::ranges::for_each(tx.queues, keep);
    keep(tx.unconfirmed);
}

template <typename Matches>
void drop(Matches matches)
{
    {
        irq_guard masked;
        for (auto &queue : tx.queues)
            std::erase_if(queue, matches);
        std::erase_if(tx.unconfirmed, matches);
    }
    for (unsigned id = 0; id < arvo_vifs; ++id)
        arvo_tx_update_room(id);
}

// Waits until the module has sent them all, for a second at most. Returns whether it has.
template <typename Matches>
bool wait_until_sent(Matches matches)
{
    auto is_waiting = [&] {
        irq_guard masked;
        return std::ranges::any_of(tx.unconfirmed, matches) ||
               (tx.current && matches(*tx.current)) ||
               std::ranges::any_of(tx.queues, [&](const auto &queue) {
                   return std::ranges::any_of(queue, matches);
               });
    };
    for (std::uint32_t ticks = 0; ticks < flush_ticks && !hw_priv.stopped; ++ticks) {
        if (!is_waiting())
            return true;
        tx_thread_sleep(1);
    }
    return false;
}

}  // namespace

void arvowifi_tx_start(arvowifi_vif &vif, byte_span ethernet, unsigned options)
{
    if (ethernet.size() < wifi_ethernet_header)
        return;
    arvo_tx_frame frame{.if_id = vif.id, .options = options};
    wifi_address to;
    std::ranges::copy(ethernet.first(to.size()), to.begin());
    bool is_eapol = wifi_ethernet_type(ethernet) == wifi_eapol_type;
    if (vif.is_access_point()) {
        frame.is_group = wifi_is_group(to);
        frame.link_id = frame.is_group ? 0 : arvowifi_find_link_id(to);
        if (!frame.is_group && frame.link_id == 0)
            return;
    } else if (!vif.assoc_ok) {
        return;
    }
    std::optional<std::uint32_t> suite = suite_for(vif, frame, is_eapol);
    if (!suite)
        return;
    constexpr std::size_t service_byte = 15;  // of IPv4; its upper three bits are the priority
    if (wifi_ethernet_type(ethernet) == ETH_TYPE_IPV4 && ethernet.size() > service_byte)
        frame.tid = ethernet[service_byte] >> 5;
    arvo_cipher_room room = arvo_room_of(*suite);
    frame.mpdu.resize(ethernet.size() + most_header_growth + room.iv + room.icv);
    byte_writer out{frame.mpdu};
    wifi_write_data(out, ethernet,
                    {.bssid = vif.is_station() ? vif.bss.bssid : vif.mac_addr,
                     .way = vif.is_station() ? WIFI_TO_DS : WIFI_FROM_DS,
                     .with_qos = !frame.is_group && arvo_link_of(frame.link_id).has_wmm,
                     .priority = frame.tid,
                     .iv_room = room.iv});
    out.fill(room.icv);
    frame.mpdu.resize(out.written().size());
    if (*suite != 0)
        frame.mpdu[1] |= WIFI_PROTECTED;
    arvowifi_tx_h_rate(frame);
    if (options & ARVO_TX_EAP_STATUS)
        frame.flags |= flag_wants_confirm;
    arvowifi_queue_put(std::move(frame));
}

void arvowifi_tx(arvowifi_vif &vif, std::vector<std::uint8_t> mpdu, unsigned options)
{
    std::optional<wifi_header> header = wifi_read_header(mpdu);
    if (!header)
        return;
    arvo_tx_frame frame{.mpdu = std::move(mpdu),
                        .if_id = vif.id,
                        .flags = flag_management | flag_wants_confirm,
                        .options = options};
    if (vif.is_access_point()) {
        frame.link_id = arvowifi_find_link_id(header->receiver);
        if (frame.link_id == 0)
            frame.link_id = arvo_no_link;
    }
    if (options & ARVO_TX_PROTECTED) {
        constexpr bool is_pairwise = false;  // WEP has one key for all
        arvo_cipher_room room = arvo_room_of(arvowifi_key_suite(vif, is_pairwise, frame.link_id));
        auto body = frame.mpdu.begin() + static_cast<std::ptrdiff_t>(header->length);
        frame.mpdu.insert(body, room.iv, 0);
        frame.mpdu.resize(frame.mpdu.size() + room.icv);
        frame.mpdu[1] |= WIFI_PROTECTED;
    }
    arvowifi_queue_put(std::move(frame));
}

bool arvowifi_tx_is_full(const arvowifi_vif &vif)
{
    return tx.is_full[vif.id];
}

void arvo_tx_update_room(unsigned if_id)
{
    bool &is_full = tx.is_full[if_id];
    bool was_full;
    {
        irq_guard masked;  // else the queues could empty behind the count, and stay "full"
        was_full = is_full;
        std::size_t waiting = count_waiting(if_id);
        is_full = waiting >= full_at || (was_full && waiting > free_at);
    }
    if (was_full && !is_full)
        wifi_intf_tx_ready(static_cast<std::uint8_t>(if_id));
}

void arvo_flush(arvowifi_vif &vif)
{
    auto is_its = [&](const arvo_tx_frame &frame) { return frame.if_id == vif.id; };
    if (!wait_until_sent(is_its))
        drop(is_its);
}

void arvo_flush_eapol(const arvowifi_vif &vif)
{
    wait_until_sent([&](const arvo_tx_frame &frame) {
        return frame.if_id == vif.id && frame.options & ARVO_TX_EAP_STATUS;
    });
}

void arvo_drop_frames(const arvowifi_vif *vif)
{
    drop([=](const arvo_tx_frame &frame) { return !vif || frame.if_id == vif->id; });
    if (!vif)
        tx.current.reset();
}

void arvo_link_close(unsigned link_id)
{
    arvo_link_of(link_id) = {};
    if (link_id != 0) {
        keep_management_frames(link_id);
        drop([=](const arvo_tx_frame &frame) {
            return frame.if_id == WIFI_INTF_UAP && frame.link_id == link_id;
        });
    }
    arvo_set_tim(arvo_access_point());
}

bool arvo_link_has_frames(unsigned link_id)
{
    irq_guard masked;
    return std::ranges::any_of(tx.queues, [=](const auto &queue) {
        return std::ranges::any_of(queue, [=](const arvo_tx_frame &frame) {
            return frame.if_id == WIFI_INTF_UAP &&
                   frame.is_group == (link_id == arvo_group_frames_link) &&
                   frame.link_id == link_id;
        });
    });
}

const arvo_tx_frame *arvo_tx_next()
{
    if (!tx.current) {
        tx.current = take_next();
        if (tx.current)
            note_delivery(*tx.current);
    }
    return tx.current ? &*tx.current : nullptr;
}

void arvo_tx_taken()
{
    if (!tx.current)
        return;
    unsigned if_id = tx.current->if_id;
    {
        irq_guard masked;
        if (tx.current->flags & flag_wants_confirm)
            tx.unconfirmed.push_back(std::move(*tx.current));
        tx.current.reset();
    }
    arvo_tx_update_room(if_id);
}

void arvowifi_tx_confirm(byte_span record)
{
    byte_reader in{record};
    std::uint32_t packet_id = in.le32(), status = in.le32();
    in.skip(2);  // of unknown meaning
    std::uint8_t flags = in.u8();
    bool is_for_sleeper = status == status_requeue && flags & may_requeue;
    arvo_tx_frame frame;
    {
        irq_guard masked;
        auto found = std::ranges::find(tx.unconfirmed, packet_id, &arvo_tx_frame::packet_id);
        if (found == tx.unconfirmed.end())
            return;
        frame = std::move(*found);
        tx.unconfirmed.erase(found);
        if (is_for_sleeper)
            tx.queues[queue_of(frame.tid)].push_front(std::move(frame));
    }
    if (is_for_sleeper)
        arvo_set_tim(arvo_access_point());
    else
        arvowifi_tx_confirm_mgmt(frame);
}

void arvo_tx_expire()
{
    auto is_old = [now = tx_time_get()](const arvo_tx_frame &frame) {
        return now - frame.queued_at >= life_ticks;
    };
    auto has_old = [&](const auto &queue) { return std::ranges::any_of(queue, is_old); };
    {
        irq_guard masked;
        if (!has_old(tx.unconfirmed) && std::ranges::none_of(tx.queues, has_old))
            return;
    }
    drop(is_old);
    arvo_set_tim(arvo_access_point());
}
