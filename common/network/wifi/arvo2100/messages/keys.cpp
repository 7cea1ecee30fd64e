// keys.cpp: the keys in the module, and the host's copy of each, by which it is removed again.
//
//     type (1), entry (1), 0 (2) | 40 bytes that differ by type:
//     wep_group        key index, length, 0 (2), key (16)
//     wep_pairwise     peer (6), 0, length, key (16)
//     tkip_group       key (16), MIC key to receive (8), key index, 0 (3), counter (8)
//     tkip_pairwise    peer (6), 0 (2), key (16), MIC key to receive (8), to send (8)
//     ccmp_group       key (16), key index, 0 (3), counter (8)
//     ccmp_pairwise    peer (6), 0 (2), key (16)
#include <algorithm>

#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/frames/security_elements.h"
#include "common/network/wifi/keys/eapol_key.h"

namespace {

constexpr std::size_t request_size = 44, max_wep_key = 16;

enum key_type : std::uint8_t {
    wep_group,
    wep_pairwise,  // never used: WEP has one key for all
    tkip_group,
    tkip_pairwise,
    ccmp_group,
    ccmp_pairwise,
    no_type = 255,
};

struct key_buffer {
    bool in_use = false;
    key_type type = wep_group;
    std::uint8_t link_id = 0, if_id = 0;
    bool is_pairwise = false;
    std::uint32_t suite = 0;
    std::array<std::uint8_t, request_size> request{};
};
std::array<key_buffer, 13> keys;  // by the entry in the module

std::uint32_t arvowifi_key_cipher(const arvowifi_vif &vif, bool is_pairwise)
{
    return is_pairwise ? vif.pending_key.pairwise_suite : vif.pending_key.group_suite;
}

key_type arvowifi_key_type(std::uint32_t suite, bool is_pairwise)
{
    switch (suite) {
    case ARVO_SUITE_WEP40:
    case ARVO_SUITE_WEP104:
        return wep_group;
    case ARVO_SUITE_TKIP:
        return is_pairwise ? tkip_pairwise : tkip_group;
    case ARVO_SUITE_CCMP:
        return is_pairwise ? ccmp_pairwise : ccmp_group;
    default:
        return no_type;
    }
}

// The key that is in the module, or null. WEP's serves for everything.
key_buffer *arvowifi_find_key(const arvowifi_vif &vif, bool is_pairwise, std::uint8_t link_id)
{
    auto found = std::ranges::find_if(keys, [&](const key_buffer &key) {
        if (!key.in_use || key.if_id != vif.id)
            return false;
        return key.type == wep_group ||
               (key.is_pairwise == is_pairwise && (!is_pairwise || key.link_id == link_id));
    });
    return found == keys.end() ? nullptr : &*found;
}

void write_key(byte_writer &out, key_type type, const arvo_pending_key &key,
               const wifi_address &peer)
{
    byte_span data{key.data};
    auto peer_and_key = [&] {
        out.bytes(peer);
        out.le16(0);
        out.bytes(data.first(16));
    };
    switch (type) {
    case wep_group:
        out.u8(key.index);
        out.u8(key.length);
        out.le16(0);
        out.bytes(data.first(key.length));
        break;
    case tkip_group:
        out.bytes(data.first(24));  // the key and a MIC key
        out.u8(key.index);
        break;
    case tkip_pairwise:
        peer_and_key();
        out.bytes(data.subspan(24, 8));  // the MIC key to receive
        out.bytes(data.subspan(16, 8));  // and the one to send
        break;
    case ccmp_group:
        out.bytes(data.first(16));
        out.u8(key.index);
        break;
    case ccmp_pairwise:
        peer_and_key();
        break;
    default:
        break;
    }
}

bool has_link(const arvowifi_vif &vif, std::uint8_t link_id)
{
    return vif.is_station() || (link_id != 0 && link_id <= arvo_max_links);
}

}  // namespace

std::uint32_t arvowifi_key_suite(const arvowifi_vif &vif, bool is_pairwise, std::uint8_t link_id)
{
    const key_buffer *key = arvowifi_find_key(vif, is_pairwise, vif.is_station() ? 0 : link_id);
    return key ? key->suite : 0;
}

int arvowifi_set_key(arvowifi_vif &vif, bool is_pairwise, std::uint8_t link_id)
{
    if (!has_link(vif, link_id))
        return ARVO_ENOTSUPP;
    link_id = vif.is_station() ? 0 : link_id;
    std::uint32_t suite = arvowifi_key_cipher(vif, is_pairwise);
    key_type type = arvowifi_key_type(suite, is_pairwise);
    if (type == no_type)
        return ARVO_ENOTSUPP;
    if (type == wep_group && vif.pending_key.length > max_wep_key)
        return ARVO_EINVAL;
    key_buffer *key = arvowifi_find_key(vif, is_pairwise, link_id);
    if (!key) {
        auto free = std::ranges::find(keys, false, &key_buffer::in_use);
        if (free == keys.end()) {
            WIFI_LOG(LOG_ERR, "<ERROR>arvowifi_get_key_buff  key FULL!!!!\n");
            return ARVO_ENOTSUPP;
        }
        key = &*free;
    }
    key_buffer next{.in_use = true,
                    .type = type,
                    .link_id = link_id,
                    .if_id = vif.id,
                    .is_pairwise = is_pairwise,
                    .suite = suite};
    byte_writer out{next.request};
    out.u8(type);
    out.u8(static_cast<std::uint8_t>(key - keys.data()));
    out.le16(0);
    write_key(out, type, vif.pending_key,
              vif.is_station() ? vif.bss.bssid : arvo_link_of(link_id).mac);
    int error = wsm_cmd_send(WSM_ADD_KEY, next.request, vif.id);
    if (error == 0)
        *key = next;
    return error;
}

void arvowifi_del_key(arvowifi_vif &vif, bool is_pairwise, std::uint8_t link_id)
{
    key_buffer *key = arvowifi_find_key(vif, is_pairwise, vif.is_station() ? 0 : link_id);
    // The others still need the WEP key when a guest leaves.
    if (!key || (key->type == wep_group && is_pairwise))
        return;
    wsm_cmd_send(WSM_REMOVE_KEY, key->request, vif.id);
    *key = {};
}

void arvo_forget_keys()
{
    keys = {};
}

int arvowifi_set_wep_key(arvowifi_vif &vif, const char *key, std::uint32_t cipher,
                         std::uint8_t key_index, std::uint8_t link_id)
{
    if (cipher == WIFI_CIPHER_NONE)
        return 0;
    if (cipher != WIFI_CIPHER_WEP40 && cipher != WIFI_CIPHER_WEP104)
        return -1;
    arvo_pending_key &pending = vif.pending_key;
    pending.pairwise_suite = pending.group_suite =
        cipher == WIFI_CIPHER_WEP40 ? ARVO_SUITE_WEP40 : ARVO_SUITE_WEP104;
    pending.length = static_cast<std::uint8_t>(eapol_key_length(cipher));
    pending.index = key_index;
    std::copy_n(key, pending.length, pending.data);
    arvowifi_set_key(vif, false, link_id);
    return 0;
}

int arvowifi_set_wep_default_key(arvowifi_vif &vif)
{
    return wsm_write_mib(MIB_WEP_DEFAULT_KEY, {&vif.pending_key.index, 1}, vif.id);
}
