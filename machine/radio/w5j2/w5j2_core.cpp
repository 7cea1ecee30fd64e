#include "machine/radio/w5j2/w5j2_core.h"

#include <algorithm>
#include <utility>

#include "machine/core/bus.h"

namespace machine {
namespace {

constexpr std::uint8_t antenna_get = 12;  // in WLAN_CMD_ANTENNA; elsewhere a get is 0

constexpr auto idle_time = 200ms;

constexpr int noise = -95;  // dBm

// What a get returns as long as nothing was set. Each begins with the action (2).
const std::map<std::uint16_t, bytes> defaults = {
    {WLAN_CMD_TX_POWER_LEVEL, {0, 0, 15, 0, 18, 5}},  // transmit power (2), highest, lowest, in dBm
    // 0 (2) | is fixed (4) | a TLV with groups of rates: class, first and last rate, step, least
    // and greatest power in dBm, 0 (2)
    // clang-format off
    {WLAN_CMD_POWER_TABLE,
     {0, 0, 0, 0, 0, 0, 0, 0,
      WLAN_TLV_POWER_GROUPS & 0xFF, WLAN_TLV_POWER_GROUPS >> 8, 16, 0,
      WLAN_DSSS_RATES, 0, 3, 1, 5, 18, 0, 0,
      WLAN_OFDM_RATES, 0, 7, 1, 5, 16, 0, 0}},
    // 0 (2) | a TLV with a bit for each rate: all may be used | a TLV that is 0 here (4)
    {WLAN_CMD_TX_RATE_CONFIG,
     {0, 0, 0, 0,
      WLAN_TLV_RATE_BITMAPS & 0xFF, WLAN_TLV_RATE_BITMAPS >> 8, 20, 0,
      0x0F, 0x00, 0xFF, 0x00, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
      0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x3F,
      WLAN_TLV_DROP_RATES & 0xFF, WLAN_TLV_DROP_RATES >> 8, 4, 0, 0, 0, 0, 0}},
    // clang-format on
    {WLAN_CMD_TX_BUFFER, {0, 0, 0x00, 0x08}},  // size of the transmit buffers
};

}  // namespace

// Commands that are only stored or acknowledged have no effect here, but for WLAN_CMD_HOST_SLEEP.
constexpr w5j2_core::command_row w5j2_core::commands[] = {
    {WLAN_CMD_HARDWARE_SPEC, &w5j2_core::describe_hardware},
    {WLAN_CMD_SCAN, &w5j2_core::scan},
    {WLAN_CMD_STATISTICS, &w5j2_core::tell_statistics},
    {WLAN_CMD_MULTICAST_LIST, &w5j2_core::set_groups},
    {WLAN_CMD_ASSOCIATE, &w5j2_core::associate},
    {WLAN_CMD_MIB_VALUE, &w5j2_core::store, 2, 2},
    {WLAN_CMD_MAC_REGISTER, &w5j2_core::store, 2, 2},
    {WLAN_CMD_BASEBAND_REGISTER, &w5j2_core::store, 2, 2},
    {WLAN_CMD_RF_REGISTER, &w5j2_core::store, 2, 2},
    {WLAN_CMD_RADIO_CONTROL, &w5j2_core::store},
    {WLAN_CMD_RF_CHANNEL, &w5j2_core::store},
    {WLAN_CMD_TX_POWER_LEVEL, &w5j2_core::store},
    {WLAN_CMD_ANTENNA, &w5j2_core::store},
    {WLAN_CMD_DEAUTHENTICATE, &w5j2_core::leave},
    {WLAN_CMD_PACKET_FILTER, &w5j2_core::set_filter},
    {WLAN_CMD_ADHOC_START, &w5j2_core::start_adhoc},
    {WLAN_CMD_ADHOC_JOIN, &w5j2_core::join_adhoc},
    {WLAN_CMD_ADHOC_STOP, &w5j2_core::stop_adhoc},
    {WLAN_CMD_MAC_ADDRESS, &w5j2_core::set_address},
    {WLAN_CMD_EEPROM_READ, &w5j2_core::read_eeprom},
    {WLAN_CMD_COUNTRY_DOMAIN, &w5j2_core::store},
    {WLAN_CMD_TS_QUERY, &w5j2_core::store},
    {WLAN_CMD_KEY_MATERIAL, &w5j2_core::set_keys},
    {WLAN_CMD_POWER_LIMITS, &w5j2_core::store},
    {WLAN_CMD_PEER_POWER_QUERY, &w5j2_core::store},
    {WLAN_CMD_CHANNEL_SWITCH_NOTICE, &w5j2_core::store},
    {WLAN_CMD_REPORT_REQUEST, &w5j2_core::acknowledge},
    {WLAN_CMD_REPORT_QUERY, &w5j2_core::acknowledge},
    {WLAN_CMD_PM_SLEEP_TIMING, &w5j2_core::store},
    {WLAN_CMD_PM_TIMEOUT, &w5j2_core::set_nap_time},
    {WLAN_CMD_TS_ADD, &w5j2_core::acknowledge},
    {WLAN_CMD_TS_DELETE, &w5j2_core::acknowledge},
    {WLAN_CMD_AC_LIFETIME, &w5j2_core::acknowledge},
    {WLAN_CMD_WMM_STATUS, &w5j2_core::acknowledge},
    {WLAN_CMD_TX_RATE_QUERY, &w5j2_core::tell_rate},
    {WLAN_CMD_PRIORITY_STATS, &w5j2_core::store},
    {WLAN_CMD_NETWORK_STATUS, &w5j2_core::store},
    {WLAN_CMD_MEMORY_ACCESS, &w5j2_core::store, 4, 4},
    {WLAN_CMD_PM_WORDS, &w5j2_core::store},
    {WLAN_CMD_CONFIG_DATA, &w5j2_core::acknowledge},
    {WLAN_CMD_VALUE_LIST, &w5j2_core::store},
    {WLAN_CMD_VERSION_EXT, &w5j2_core::tell_version},
    {WLAN_CMD_SIGNAL_INFO, &w5j2_core::tell_signal},
    {WLAN_CMD_FUNC_INIT, &w5j2_core::acknowledge},
    {WLAN_CMD_FUNC_SHUTDOWN, &w5j2_core::acknowledge},
    {WLAN_CMD_UAP_EMPTY_AE, &w5j2_core::acknowledge},
    {WLAN_CMD_UAP_SYS_RESET, &w5j2_core::reset_access_point},
    {WLAN_CMD_UAP_SYS_CONFIGURE, &w5j2_core::configure_access_point},
    {WLAN_CMD_UAP_BSS_START, &w5j2_core::start_access_point},
    {WLAN_CMD_UAP_BSS_STOP, &w5j2_core::stop_access_point},
    {WLAN_CMD_UAP_STA_LIST, &w5j2_core::list_stations},
    {WLAN_CMD_UAP_STA_DEAUTH, &w5j2_core::throw_out},
    {WLAN_CMD_PMK_CONFIG, &w5j2_core::store},
    {WLAN_CMD_SUPPLICANT_PROFILE, &w5j2_core::store},
    {WLAN_CMD_HT_SETTINGS, &w5j2_core::store},
    {WLAN_CMD_ADDBA_REQUEST, &w5j2_core::decline_block_acknowledgement},
    {WLAN_CMD_ADDBA_RESPONSE, &w5j2_core::answer_block_acknowledgement},
    {WLAN_CMD_DELBA, &w5j2_core::end_block_acknowledgement},
    {WLAN_CMD_POWER_TABLE, &w5j2_core::store_power},
    {WLAN_CMD_EMPTY_D5, &w5j2_core::acknowledge},
    {WLAN_CMD_TX_RATE_CONFIG, &w5j2_core::store},
    {WLAN_CMD_TX_BUFFER, &w5j2_core::store},
    {WLAN_CMD_IDLE_CONFIG, &w5j2_core::store},
    {0x00DD, &w5j2_core::store},  // has no name in the driver
    {WLAN_CMD_AMSDU_SETTINGS, &w5j2_core::store},
    {WLAN_CMD_PS_MODE, &w5j2_core::configure_sleep},
    {WLAN_CMD_HOST_SLEEP, &w5j2_core::store, 0, 1},
    {WFD_CMD_PARAMS_CONFIG, &w5j2_core::store, 2, 2},
    {WFD_CMD_MODE_CONFIG, &w5j2_core::store},
    {WFD_CMD_SERVICE_DISCOVERY, &w5j2_core::acknowledge},
    {WLAN_CMD_AUX_REGISTER, &w5j2_core::store, 2, 2},
    {WLAN_CMD_MGMT_IE_LIST, &w5j2_core::store},
    {WFD_CMD_ACTION_FRAME, &w5j2_core::acknowledge},
    {WLAN_CMD_BSS_MODE, &w5j2_core::store},
    {WLAN_CMD_REGION_POWER, &w5j2_core::store},
    {WLAN_CMD_UAP_BYTE_PAIR, &w5j2_core::store},
    {WLAN_CMD_ENERGY_DETECT, &w5j2_core::store},
};

w5j2_core::w5j2_core(air &around, const mac_address &address, bool claims_5_ghz, w5j2_host host)
    : air_{around}, address_{address}, claims_5_ghz_{claims_5_ghz}, host_{std::move(host)}
{
    make_station(address);
    mac_address second = address;
    second[0] ^= 2;
    make_access_point(second);
}

bool w5j2_core::take(unsigned port, frame_view transfer)
{
    note_activity(true);
    if (port == w5j2_data_port)
        return take_frames(transfer);
    take_command(transfer);
    return true;
}

// --- commands

// A transfer may have one byte too many, so the length in the command counts.
void w5j2_core::take_command(frame_view transfer)
{
    byte_reader in{transfer};
    std::uint32_t mark = in.le32();
    command asked{.code = in.le16()};
    std::size_t size = in.le16();
    asked.sequence = in.u8();
    asked.interface = in.u8();
    in.skip(2);
    if (!in.failed() && size >= wlan_command_header)
        asked.body = copy_of(in.bytes(size - wlan_command_header));
    if (mark != dlan_command_type || size < wlan_command_header || in.failed() || in.left() > 1) {
        report_misuse("w5j2", "command 0x%04x of %zu bytes in a transfer of %zu", asked.code, size,
                      transfer.size());
        return;
    }
    if (is_silent)
        return;
    numbers_[asked.type()] = asked.interface & 0xF;
    auto row = std::ranges::find(commands, asked.code, &command_row::code);
    if (row == std::end(commands))
        return answer(asked, asked.body, refused);
    (this->*row->handle)(asked);
}

void w5j2_core::answer(const command &asked, frame_view body, std::uint16_t result)
{
    bytes written;
    append_le32(written, dlan_command_type);
    append_le16(written, asked.code | wlan_response_bit);
    append_le16(written, wlan_command_header + body.size());
    written.insert(written.end(), {asked.sequence, asked.interface});
    append_le16(written, result);
    append(written, body);
    host_.give(w5j2_command_port, std::move(written));
}

void w5j2_core::report(interface_type from, std::uint16_t id, frame_view body)
{
    bytes written;
    append_le32(written, dlan_event_type);
    append_le16(written, id);
    written.insert(written.end(), {numbers_[from], from});
    append(written, body);
    if (host_sleeps_ && !(wakes_for() & on_event))
        held_events_.push_back(std::move(written));
    else
        host_.give(w5j2_command_port, std::move(written));
}

void w5j2_core::host_sleeps(bool sleeps)
{
    host_sleeps_ = sleeps;
    for (bytes &each : std::exchange(held_events_, {}))
        host_.give(w5j2_command_port, std::move(each));
}

void w5j2_core::acknowledge(command &in)
{
    answer(in, in.body);
}

bytes w5j2_core::stored_key(std::uint16_t code, frame_view selector)
{
    bytes key;
    append_le16(key, code);
    append(key, selector);
    return key;
}

void w5j2_core::store(command &in)
{
    const command_row &row = *std::ranges::find(commands, in.code, &command_row::code);
    if (in.body.size() < std::max<std::size_t>(row.key_offset + row.key_size, 1))
        return answer(in, in.body, refused);
    bytes key = stored_key(in.code, frame_view{in.body}.subspan(row.key_offset, row.key_size));
    bool is_get = in.body[0] == 0 || (in.code == WLAN_CMD_ANTENNA && in.body[0] == antenna_get);
    if (!is_get)
        stored_[key] = in.body;
    auto kept = stored_.find(key);
    auto usual = defaults.find(in.code);
    bytes body = kept != stored_.end()     ? kept->second
                 : usual != defaults.end() ? usual->second
                                           : in.body;
    body[0] = in.body[0];
    answer(in, body);
}

//     action (2) | 0 (2) | is fixed (4) | limits
//
// When the power is set to automatic, it has the usual limits again.
void w5j2_core::store_power(command &in)
{
    store(in);
    if (in.is_set() && in.body.size() >= 8 && in.body[4] == 0)
        stored_.erase(stored_key(in.code));
}

//     0 (8) | address (6) | region (2) | antennas (2) | release (4) | 0 (12)
//         | bands, from bit 8 on (4) | abilities of 802.11n (4) | MCS | 0 (2)
//         | slots for elements (2)
void w5j2_core::describe_hardware(command &in)
{
    constexpr std::uint32_t bands_2_4_ghz = 0xB, band_5_ghz = 0x4;
    constexpr std::uint32_t short_guard_interval = 1 << 23;
    constexpr std::uint8_t region_us = 0x10, antennas = 2;
    constexpr std::uint32_t release = 0x0E0B0102;         // patch 14 of 11.1, build 2
    constexpr std::uint8_t one_stream_in_and_out = 0x11;  // for MCS
    bytes body(8);
    append(body, address_);
    append_le16(body, region_us);
    append_le16(body, antennas);
    append_le32(body, release);
    body.resize(body.size() + 12);
    append_le32(body, (bands_2_4_ghz | (claims_5_ghz_ ? band_5_ghz : 0)) << 8);
    append_le32(body, short_guard_interval);
    body.insert(body.end(), {one_stream_in_and_out, 0, 0});
    append_le16(body, element_slots_.size());
    answer(in, body);
}

void w5j2_core::tell_version(command &in)
{
    bytes body{in.body.empty() ? std::uint8_t{0} : in.body[0]};
    append(body, view_of("w5j2-USB, 14.11.1"));
    body.resize(1 + 128);
    answer(in, body);
}

//     action (2) | offset (2) | count (2) | in the answer: the bytes
//
// Nothing is stored there.
void w5j2_core::read_eeprom(command &in)
{
    constexpr std::size_t most = 256;
    byte_reader body{in.body};
    body.skip(4);
    std::size_t count = body.le16();
    if (body.failed() || count > most)
        return answer(in, in.body, refused);
    bytes told = copy_of(frame_view{in.body}.first(6));
    told.resize(told.size() + count, 0xFF);
    answer(in, told);
}

void w5j2_core::tell_rate(command &in)
{
    answer(in, bytes{highest_mcs, is_11n});
}

//     6 bytes as in the command | four times: signal (2) | noise (2)
//
// They belong to the last data frame, data on average, the last beacon, and beacons on average.
void w5j2_core::tell_signal(command &in)
{
    bytes body = in.body;
    body.resize(6);
    for (int i = 0; i < 4; ++i) {
        append_le16(body, static_cast<std::size_t>(station_->signal()));
        append_le16(body, static_cast<std::size_t>(noise));
    }
    answer(in, body);
}

//     sent to groups | failed | retried: once, more often | received twice | RTS: answered, not
//         | not acknowledged | received | received by groups | damaged | sent | ... (4 each)
//
// Only some of them are counted here; the others stay 0.
void w5j2_core::tell_statistics(command &in)
{
    bytes body;
    for (std::uint32_t count :
         {0u, lost_, 0u, 0u, 0u, 0u, 0u, lost_, received_, 0u, 0u, sent_ - lost_})
        append_le32(body, count);
    body.resize(68);
    answer(in, body);
}

//     action (2) | address (6)
void w5j2_core::set_address(command &in)
{
    if (in.body.size() < 2 + mac_size)
        return answer(in, in.body, refused);
    bool is_station = in.type() == station_interface;
    if (in.is_set()) {
        mac_address given;
        std::ranges::copy(frame_view{in.body}.subspan(2, mac_size), given.begin());
        if (is_station)
            make_station(given);
        else
            make_access_point(given);
    }
    bytes body = copy_of(frame_view{in.body}.first(2));
    append(body, is_station ? station_->address() : point_->address());
    answer(in, body);
}

// The driver goes on without, and doesn't ask again.
void w5j2_core::decline_block_acknowledgement(command &in)
{
    if (in.body.size() < 10)
        return answer(in, in.body, refused);
    // The request has the parameters where the answer has the status.
    bytes body = copy_of(frame_view{in.body}.first(8));
    append_le16(body, status_declined);
    append(body, frame_view{in.body}.subspan(8));
    answer(in, body);
}

// --- rest

//     action (2) | modes (2) | ...
//
// Modes are added and taken away one by one. Action 0 asks for them. With wlan_ps_confirm the
// driver agrees that the station rests now.
void w5j2_core::configure_sleep(command &in)
{
    byte_reader body{in.body};
    std::uint16_t action = body.le16(), modes = body.le16();
    if (action == wlan_ps_enable)
        sleep_modes_ |= modes;
    if (action == wlan_ps_disable)
        sleep_modes_ &= static_cast<std::uint16_t>(~modes);
    if (action == wlan_ps_confirm && station_->is_joined()) {
        rests_ = true;
        idle_.cancel();
        station_->doze(true);
    }
    if (action != 0)
        return answer(in, in.body);
    bytes told(2);
    append_le16(told, sleep_modes_);
    answer(in, told);
}

void w5j2_core::note_activity(bool is_from_host)
{
    idle_.after(idle_time);
    if (!std::exchange(rests_, false))
        return;
    station_->doze(false);
    if (!is_from_host)
        report(station_interface, WLAN_EVENT_AWAKE);
}

void w5j2_core::ask_for_rest()
{
    if (sleep_modes_ & SLEEP_BETWEEN_BEACONS && station_->is_joined())
        report(station_interface, WLAN_EVENT_WANTS_TO_SLEEP);
}

// --- naps
//
// The module tells when one is over. The driver then sends what waits, and marks its last frame.

//     action (2) | milliseconds (2)
void w5j2_core::set_nap_time(command &in)
{
    store(in);
    begin_nap();
}

void w5j2_core::begin_nap()
{
    constexpr unsigned none = 255;  // means no naps, as 0 does
    auto kept = stored_.find(stored_key(WLAN_CMD_PM_TIMEOUT));
    byte_reader in{kept == stored_.end() ? frame_view{} : kept->second};
    in.skip(2);
    unsigned ms = in.le16();
    if (ms == 0 || ms == none)
        nap_.cancel();
    else
        nap_.after(milliseconds{ms});
}

void w5j2_core::end_nap()
{
    if (station_->is_joined())
        report(station_interface, WLAN_EVENT_AWAKE);
    begin_nap();
}

}  // namespace machine
