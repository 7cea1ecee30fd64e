#include "common/network/wifi/w5j2/commands/core.h"

dlan_adapter_rec dlan_adapter;

dlan_buffer wlan_alloc_buffer(std::size_t length, std::size_t headroom, dlan_buffer_kind kind)
{
    auto buffer = std::make_unique<dlan_buffer_rec>();
    buffer->memory.resize(headroom + length);
    buffer->offset = headroom;
    buffer->length = length;
    buffer->kind = kind;
    return buffer;
}

dlan_priv_rec *wlan_find_priv_by_bss(std::uint8_t if_number, std::uint8_t if_type)
{
    auto found = std::ranges::find_if(dlan_adapter.ifaces, [=](const dlan_priv_rec &priv) {
        return priv.if_number == if_number && priv.if_type == if_type;
    });
    return found == std::end(dlan_adapter.ifaces) ? nullptr : found;
}

// --- the stations of an interface

peer_entry *wlan_peer_find(dlan_priv_rec &priv, const wifi_address &mac_addr)
{
    auto found = std::ranges::find(priv.peers, mac_addr, &peer_entry::mac_addr);
    return found == priv.peers.end() ? nullptr : &*found;
}

peer_entry &wlan_peer_add(dlan_priv_rec &priv, const wifi_address &mac_addr)
{
    if (peer_entry *known = wlan_peer_find(priv, mac_addr))
        return *known;
    return priv.peers.emplace_back(peer_entry{.mac_addr = mac_addr});
}

void wlan_peer_delete(dlan_priv_rec &priv, const wifi_address &mac_addr)
{
    std::erase_if(priv.peers, [&](const peer_entry &peer) { return peer.mac_addr == mac_addr; });
}
