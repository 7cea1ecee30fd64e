// What a W5J2 reports: networks, answers, events and frames, whatever strangers make of them.
//
// An input is a list of: kind (1) | length (2) | bytes. There is no module, so all commands wait.
#include <algorithm>

#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/data/data.h"
#include "common/network/wifi/w5j2/station/station_parts.h"
#include "testing/bare_board.h"

namespace {

void read_answer(dlan_priv_rec &priv, byte_reader in)
{
    const dlan_command_row *row = wlan_find_command(priv, in.le16());
    if (!row || !row->answer)
        return;
    dlan_request_rec request{WLAN_REQ_SCAN, DLAN_GET};
    bool has_request = in.left() % 2;  // answers come with and without one
    row->answer(priv, byte_reader{in.rest()}, has_request ? &request : nullptr);
}

void read_event(dlan_priv_rec &priv, byte_reader in)
{
    dlan_adapter.event_code = in.le16();
    dlan_adapter.event_data.assign(in.rest().begin(), in.rest().end());
    wlan_ops_sta_process_event(priv);
}

void read_transfer(byte_span bytes)
{
    dlan_buffer transfer = wlan_alloc_buffer(bytes.size(), 0, DLAN_DATA);
    std::ranges::copy(bytes, transfer->data().begin());
    wlan_dispatch_rx(std::move(transfer));
}

void read_network(dlan_priv_rec &priv, byte_span descriptor)
{
    std::optional<bss_entry> network = wlan_parse_bss_descriptor(descriptor);
    if (!network)
        return;
    network->frequency = 2437;  // a channel that the region has
    for (wlan_bss_mode mode : {WLAN_INFRASTRUCTURE, WLAN_IBSS})
        (void)wlan_is_network_usable(priv, *network, mode);
    station_state.target = *network;
    wlan_issue_command(priv, {.code = WLAN_CMD_ASSOCIATE, .action = dlan_action_set});
    wlan_issue_command(priv, {.code = WLAN_CMD_ADHOC_JOIN, .action = dlan_action_set});
    wlan_cancel_all_commands();
}

// A station in a network with 802.11n, and a session of block acknowledgement.
void begin()
{
    // The access point asks for the session: ../data/block_ack.cpp has the form.
    constexpr std::uint8_t ask[] = {0, 2, 0, 0, 0, 0, 1, 1, 2, 4, 0, 0, 0, 0};
    dlan_stop_adapter();
    dlan_adapter = {};
    dlan_adapter.removed = false;
    dlan_adapter.sta_band_set = dlan_adapter.adhoc_band_set = dlan_adapter.chip_band_set =
        WLAN_BANDS_2GHZ;
    dlan_uap().if_index = 1;
    dlan_uap().if_type = dlan_uap().if_role = DLAN_UAP;
    wlan_station_reset();
    wlan_data_reset();
    wlan_region_apply();
    dlan_priv_rec &priv = dlan_station();
    priv.mac_addr = {2, 0, 0, 0, 2, 1};
    priv.joined_bss.bssid = {2, 0, 0, 0, 0, 1};
    priv.dot11d_state = true;
    priv.link_up = true;
    wlan_ba_peer_request(priv, ask);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    start_bare_board();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    enum : std::uint8_t { network, answer, event, transfer, kinds };
    begin();
    dlan_priv_rec &priv = dlan_station();
    for (byte_reader in{{data, size}}; in.left() > 3;) {
        std::uint8_t kind = in.u8() % kinds;
        byte_span bytes = in.bytes(std::min<std::size_t>(in.le16(), in.left()));
        if (kind == network)
            read_network(priv, bytes);
        else if (kind == answer)
            read_answer(priv, byte_reader{bytes});
        else if (kind == event)
            read_event(priv, byte_reader{bytes});
        else
            read_transfer(bytes);
    }
    return 0;
}
