// What a W5J2 reports: networks, answers, events and frames, whatever strangers make of them.
//
// An input is a list of: kind (1) | length (2) | bytes. The functions below stand for the module
// and for the Wi-Fi layer.
#include <algorithm>

#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_driver.h"
#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/commands/timers.h"
#include "common/network/wifi/w5j2/data/data.h"
#include "common/network/wifi/w5j2/station/station_parts.h"
#include "common/network/wifi/wifi_intf.h"
#include "kits/kernel/guards.h"

namespace {

const dlan_command_row *find_command(std::uint16_t code)
{
    for (auto table : {wlan_station_commands(), wlan_data_commands()})
        for (const dlan_command_row &row : table)
            if (row.code == code)
                return &row;
    return nullptr;
}

void read_answer(dlan_priv_rec &priv, byte_reader in)
{
    const dlan_command_row *row = find_command(in.le16());
    if (!row || !row->answer)
        return;
    dlan_request_rec request{0x10001, DLAN_GET};
    row->answer(priv, byte_reader{in.rest()}, in.left() % 2 ? &request : nullptr);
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
    network->frequency = 2437;
    for (wlan_bss_mode mode : {WLAN_INFRASTRUCTURE, WLAN_IBSS})
        (void)wlan_is_network_usable(priv, *network, mode);
    station_state.target = *network;
    wlan_issue_command(priv, {.code = 0x0012, .action = dlan_set});
    wlan_issue_command(priv, {.code = 0x002C, .action = dlan_set});
}

// A station in a network with 802.11n, and a session of block acknowledgement.
void begin()
{
    constexpr std::uint8_t ask[] = {0, 2, 0, 0, 0, 0, 1, 1, 2, 4, 0, 0, 0, 0};
    dlan_adapter = {};
    dlan_adapter.removed = false;
    dlan_adapter.sta_band_set = dlan_adapter.chip_band_set = 0x0B;
    dlan_adapter.adhoc_band_set = 0x0B;
    dlan_adapter.ifaces[1].if_index = dlan_adapter.ifaces[1].if_type = 1;
    dlan_adapter.ifaces[1].if_role = DLAN_UAP;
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

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    begin();
    dlan_priv_rec &priv = dlan_station();
    for (byte_reader in{{data, size}}; in.left() > 3;) {
        std::uint8_t kind = in.u8() % 4;
        byte_span bytes = in.bytes(std::min<std::size_t>(in.le16(), in.left()));
        if (kind == 0)
            read_network(priv, bytes);
        else if (kind == 1)
            read_answer(priv, byte_reader{bytes});
        else if (kind == 2)
            read_event(priv, byte_reader{bytes});
        else
            read_transfer(bytes);
    }
    return 0;
}

// --- stand-ins

int wlan_issue_command(dlan_priv_rec &priv, const dlan_command_order &order, dlan_request_rec *)
{
    static std::uint8_t command[5120];
    byte_writer body{command};
    const dlan_command_row *row = find_command(order.code);
    bool is_built = !row || !row->build || row->build(priv, order, body);
    return is_built && !body.failed() ? DLAN_PENDING : DLAN_FAILED;
}

dlan_write wlan_write_data_async(dlan_buffer &buffer, unsigned)
{
    buffer.reset();
    return dlan_write::started;
}

dlan_request_rec::dlan_request_rec(std::uint32_t, dlan_op wanted) : op{wanted}, payload(768) {}

std::uint32_t dlan_request_rec::get(std::size_t at, unsigned width) const
{
    std::uint32_t value = 0;
    if (at + width <= payload.size())
        std::copy_n(&payload[at], width, reinterpret_cast<std::uint8_t *>(&value));
    return value;
}

void dlan_request_rec::set(std::size_t at, std::uint32_t value, unsigned width)
{
    if (at + width <= payload.size())
        std::copy_n(reinterpret_cast<const std::uint8_t *>(&value), width, &payload[at]);
}

std::span<std::uint8_t> dlan_request_rec::bytes(std::size_t at, std::size_t count)
{
    at = std::min(at, payload.size());
    return std::span{payload}.subspan(at, std::min(count, payload.size() - at));
}

std::optional<int> wlan_issue_mapped_request(dlan_priv_rec &, dlan_request_rec &)
{
    return std::nullopt;
}

bool wlan_has_commands()
{
    return false;
}
bool wlan_send_next_scan()
{
    return false;
}
void wlan_flush_scan_pending() {}
int wlan_send_report_request(dlan_priv_rec &, dlan_measurement, dlan_request_rec *)
{
    return DLAN_FAILED;
}
byte_span wlan_measurement_report()
{
    static constexpr std::uint8_t report[28] = {};
    return report;
}
int wlan_misc_ioctl_warm_reset(dlan_request_rec &)
{
    return DLAN_FAILED;
}
int wlan_misc_func_init_shutdown(dlan_priv_rec &, dlan_request_rec &)
{
    return DLAN_FAILED;
}

void wlan_raise_os_event(dlan_priv_rec &, std::uint32_t, byte_span) {}
void wosl_send_done(dlan_buffer, int) {}
int wosl_receive_frame(dlan_priv_rec &, byte_span)
{
    return 0;
}
void wifi_sta_set(wifi_sta_state_t) {}
void wifi_intf_sta_set_link_status(wifi_intf_link_event_t) {}
bool wifi_intf_is_wps_running()
{
    return false;
}
void wifi_sta_badwepkey_start() {}
void w5j2_set_sta_target_channel(std::uint8_t) {}

void dlan_timer::start(std::uint32_t, void (*)()) {}
void dlan_timer::stop() {}
std::uint32_t tx_time_get()
{
    static std::uint32_t now;
    return ++now;
}
bool cpu_irq_masked()
{
    return false;
}
void cpu_set_irq_masked(bool) {}
std::uint32_t logger_levels[LOG_MODULES][LOG_LEVELS];
int dbg_printf(const char *, ...)
{
    return 0;
}
