// startup.cpp: the commands that bring up the module and its interfaces, one interface after
// another, and what the module says of itself.
#include <algorithm>
#include <utility>

#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/commands/operations.h"
#include "common/network/wifi/w5j2/data/ht_capabilities.h"
#include "common/network/wifi/w5j2/station/regions.h"

namespace {

struct {
    std::uint8_t if_index = 0;
    std::uint16_t last_code = 0;  // when this one is answered, the next interface's turn comes
    dlan_request_rec *reset_req_parked = nullptr;  // completed at the end of a warm reset
} start;

bool issue(dlan_priv_rec &priv, const dlan_command_order &order)
{
    return wlan_issue_command(priv, order) == DLAN_PENDING;
}

bool wlan_adapter_init_commands(dlan_priv_rec &priv)
{
    return issue(priv, {.code = WLAN_CMD_FUNC_INIT}) &&
           issue(priv, {.code = WLAN_CMD_HARDWARE_SPEC}) &&
           issue(priv, {.code = WLAN_CMD_TX_BUFFER,
                        .action = dlan_action_set,
                        .data = dlan_bytes_of(dlan_adapter.txbuf_cfg_size)}) &&
           (!dlan_adapter.power_save_mode || issue(priv, {.code = WLAN_CMD_PS_MODE,
                                                          .action = wlan_ps_enable,
                                                          .sub_id = SLEEP_BETWEEN_BEACONS}));
}

// Returns the last command's code, or 0 when one couldn't be queued. None asks for the station's
// address, since that comes with the module's specification.
std::uint16_t wlan_ops_sta_init_commands(dlan_priv_rec &priv)
{
    constexpr std::uint32_t amsdu_setting = 1;  // what it means is the module's secret
    bool is_queued = issue(priv, {.code = WLAN_CMD_TX_RATE_CONFIG}) &&
                     issue(priv, {.code = WLAN_CMD_TX_POWER_LEVEL}) &&
                     issue(priv, {.code = WLAN_CMD_AMSDU_SETTINGS,
                                  .action = dlan_action_set,
                                  .data = dlan_bytes_of(amsdu_setting)}) &&
                     issue(priv, {.code = WLAN_CMD_PACKET_FILTER,
                                  .action = dlan_action_set,
                                  .data = dlan_bytes_of(priv.rx_filter_bits)});
    return is_queued ? WLAN_CMD_PACKET_FILTER : 0;
}

bool start_interface(std::uint8_t index)
{
    dlan_priv_rec &priv = dlan_adapter.ifaces[index];
    start.if_index = index;
    start.last_code =
        priv.is_station() ? wlan_ops_sta_init_commands(priv) : wlan_uap_init_commands(priv);
    return start.last_code != 0;
}

// --- what the module can do

// The bands that the station's own ad hoc networks use, and their channel.
void choose_adhoc_band(dlan_priv_rec &priv)
{
    std::uint8_t bands = dlan_adapter.chip_band_set;
    dlan_adapter.ibss_11n_on = bands & WLAN_BANDS_HT;
    if (bands & WLAN_BAND_A) {
        dlan_adapter.adhoc_band_set =
            bands & WLAN_BAND_AN ? WLAN_BAND_A | WLAN_BAND_AN : WLAN_BAND_A;
        priv.ibss_channel = wlan_usual_5ghz_channel;
        return;
    }
    priv.ibss_channel = wlan_usual_2ghz_channel;
    dlan_adapter.adhoc_band_set = bands & WLAN_BAND_GN  ? WLAN_BAND_B | WLAN_BAND_G | WLAN_BAND_GN
                                  : bands & WLAN_BAND_G ? WLAN_BAND_B | WLAN_BAND_G
                                                        : WLAN_BAND_B;
}

void take_bands(dlan_priv_rec &priv, std::uint32_t capabilities)
{
    std::uint8_t bands = capabilities >> 8 & 0xF;  // a set of wlan_band
    if (bands == 0)
        bands = WLAN_BAND_B;
    if (bands & WLAN_BAND_A && bands & WLAN_BAND_GN)
        bands |= WLAN_BAND_AN;
    dlan_adapter.fw_capabilities = capabilities;
    dlan_adapter.chip_band_set = dlan_adapter.sta_band_set = bands;
    choose_adhoc_band(priv);
}

// A code that the driver doesn't know counts as the USA's.
void take_region(std::uint16_t code)
{
    dlan_adapter.region_id = wlan_region_is_known(code) ? code : wifi_region_us;
    dlan_adapter.region_id_bg = dlan_adapter.region_id_a =
        static_cast<std::uint8_t>(dlan_adapter.region_id);
}

// --- the module's specification:
//
//     unknown (8) | address (6) | region (2) | antennas (2) | firmware release (4) | unknown (12)
//         | capabilities (4), with the bands in bits 8 to 11 | 802.11n (4) | MCS (1) | unknown (2)
//         | number of custom elements (2)

constexpr std::size_t specification_size = 47;

bool wlan_cmd_hardware_spec(dlan_priv_rec &priv, const dlan_command_order &, byte_writer &body)
{
    body.fill(8);
    body.bytes(priv.mac_addr);
    body.fill(specification_size - body.size());
    return true;
}

bool wlan_ret_hardware_spec(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *)
{
    // What is used of 802.11n until somebody changes it.
    constexpr std::uint32_t user_2_4_ghz = DLAN_HT_SHORT_GUARD_20_MHZ | DLAN_HT_RECEIVES_STBC;
    constexpr std::uint32_t user_5_ghz = user_2_4_ghz | DLAN_HT_40_MHZ | DLAN_HT_SHORT_GUARD_40_MHZ;
    body.skip(8);
    byte_span address = body.bytes(6);
    std::uint16_t region = body.le16();
    dlan_adapter.antenna_count = body.le16();
    dlan_adapter.fw_release = body.le32();
    body.skip(12);
    std::uint32_t capabilities = body.le32();
    dlan_adapter.ht_cap_chip = body.le32();
    dlan_adapter.ht_mcs_chip = dlan_adapter.ht_rx_mcs_bytes = body.u8();
    body.skip(2);
    std::uint16_t custom_elements = body.le16();
    if (body.failed())
        return false;
    if (priv.mac_addr == wifi_broadcast)
        std::ranges::copy(address, priv.mac_addr.begin());
    dlan_adapter.ht_cap_user_bg = dlan_adapter.ht_cap_chip & user_2_4_ghz;
    dlan_adapter.ht_cap_user_a = dlan_adapter.ht_cap_chip & user_5_ghz;
    if (custom_elements != 0)  // otherwise the usual number stays
        dlan_adapter.max_custom_ie_index = custom_elements;
    take_bands(priv, capabilities);
    take_region(region);
    return wlan_region_apply() == 0;
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_HARDWARE_SPEC, wlan_cmd_hardware_spec, wlan_ret_hardware_spec},
    {WLAN_CMD_FUNC_INIT,
     [](dlan_priv_rec &, const dlan_command_order &, byte_writer &) {
         if (dlan_adapter.hw_status == DLAN_RESET)
             dlan_adapter.hw_status = DLAN_INITIALISING;
         return true;
     },
     nullptr},
    {WLAN_CMD_FUNC_SHUTDOWN,
     [](dlan_priv_rec &, const dlan_command_order &, byte_writer &) {
         dlan_adapter.hw_status = DLAN_RESET;
         return true;
     },
     nullptr},
};

}  // namespace

std::span<const dlan_command_row> wlan_startup_commands()
{
    return rows;
}

int dlan_start_chip_firmware()
{
    dlan_adapter.hw_status = DLAN_INITIALISING;
    if (!wlan_adapter_init_commands(dlan_station()) || !start_interface(0))
        return -1;
    return dlan_run_main_loop();
}

namespace {

void end_start(int status)
{
    dlan_adapter.hw_status = status == 0 ? DLAN_READY : DLAN_NOT_READY;
    dlan_request_rec *request = std::exchange(start.reset_req_parked, nullptr);
    if (!request)
        return wosl_init_done(status);
    if (status != 0)
        request->result = DLAN_COMMAND_FAILED;
    wosl_ioctl_complete(*request, status);
}

// The module has forgotten everything, and so does the driver.
void start_anew()
{
    dlan_attach_adapter();
    if (!wlan_adapter_init_commands(dlan_station()) || !start_interface(0))
        end_start(-1);
}

}  // namespace

void wlan_go_on_starting(std::uint16_t answered_code)
{
    if (answered_code == WLAN_CMD_FUNC_SHUTDOWN && start.reset_req_parked)
        return start_anew();
    if (answered_code != start.last_code)
        return;
    if (start.if_index + 1u >= dlan_interfaces)
        end_start(0);
    else if (!start_interface(start.if_index + 1))
        end_start(-1);
}

void wlan_fail_start()
{
    end_start(-1);
}

// --- starting anew

void dlan_attach_adapter()
{
    dlan_adapter_rec fresh;  // GCC 14 takes parts of a nameless one for uninitialised
    dlan_adapter = std::move(fresh);
    dlan_adapter.removed = false;
    dlan_adapter.hw_status = DLAN_INITIALISING;
    for (std::uint8_t index = 0; index < dlan_interfaces; ++index) {
        dlan_priv_rec &priv = dlan_adapter.ifaces[index];
        priv.if_index = index;
        priv.if_type = priv.if_role = static_cast<dlan_role>(index);
    }
    wlan_station_reset();
    wlan_data_reset();
}

// Only shuts the module's functions down. start_anew() does the rest when that is answered: in the
// main loop, since nobody else may replace the state that it works with.
int wlan_misc_ioctl_warm_reset(dlan_request_rec &request)
{
    wlan_cancel_all_commands();
    if (!issue(dlan_station(), {.code = WLAN_CMD_FUNC_SHUTDOWN}))
        return request.fail(DLAN_COMMAND_FAILED);
    dlan_adapter.hw_status = DLAN_INITIALISING;
    start.last_code = 0;
    start.reset_req_parked = &request;
    return DLAN_PENDING;
}

void wlan_forget_warm_reset(const dlan_request_rec &request)
{
    if (start.reset_req_parked == &request)
        start.reset_req_parked = nullptr;
}

int wlan_misc_func_init_shutdown(dlan_priv_rec &priv, dlan_request_rec &request)
{
    switch (request.get(dlan_first_value)) {
    case DLAN_START_FUNCTIONS:
        dlan_adapter.hw_status = DLAN_READY;  // no other command follows, unlike at a start
        return wlan_issue_command(priv, {.code = WLAN_CMD_FUNC_INIT}, &request);
    case DLAN_END_FUNCTIONS:
        return wlan_issue_command(priv, {.code = WLAN_CMD_FUNC_SHUTDOWN, .action = dlan_action_set},
                                  &request);
    default:
        return request.fail(DLAN_BAD_ARGUMENT);
    }
}
