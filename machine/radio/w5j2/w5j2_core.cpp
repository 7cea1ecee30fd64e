#include "machine/radio/w5j2/w5j2_core.h"

#include <algorithm>
#include <utility>

#include "machine/core/bus.h"

namespace machine {
namespace {

constexpr std::uint32_t command_mark = 0xF00DFACE;
constexpr std::uint16_t answer_bit = 0x8000;
constexpr std::size_t command_header_size = 8;

constexpr std::uint16_t antenna = 0x0020, antenna_get = 12;  // elsewhere a get is 0
constexpr std::uint16_t nap_time = 0x0068;

// Actions of the command for sleep, and one of the modes that it sets.
constexpr std::uint16_t sleep_enable = 0xFF, sleep_disable = 0xFE, sleep_confirm = 5;
constexpr std::uint16_t station_rests = 0x10;
constexpr std::uint16_t event_awake = 10, event_wants_rest = 11;
constexpr auto idle_time = 200ms;

constexpr int noise = -95;  // dBm

// What a get returns as long as nothing was set. Each begins with the action (2).
const std::map<std::uint16_t, bytes> defaults = {
    {0x001E, {0, 0, 15, 0, 18, 5}},  // transmit power (2), highest, lowest, in dBm
    {0x00D1, {0, 0, 0, 0, 0, 0,  0, 0, 0x54, 0x01, 16, 0,  // transmit power by rates, in dBm:
              0, 0, 3, 1, 5, 18, 0, 0,                     // kind, first, last, step, least, most
              7, 0, 7, 1, 5, 16, 0, 0}},
    {0x00D6, {0,    0,    0,    0,    0x53, 0x01, 20,   0,    0x0F, 0x00, 0xFF, 0x00,
              0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
              0xFF, 0xFF, 0xFF, 0x3F, 0x51, 0x01, 4,    0,    0,    0,    0,    0}},  // all rates
    {0x00D9, {0, 0, 0x00, 0x08}},  // size of the transmit buffers
};

}  // namespace

// common/network/wifi/w5j2/commands/command_codes.h has the names that the driver gives them. Those
// that are only stored or acknowledged have no effect here, but for `wake_conditions`.
constexpr w5j2_core::command_row w5j2_core::commands[] = {
    {0x0003, &w5j2_core::describe_hardware},
    {0x0006, &w5j2_core::scan},
    {0x000B, &w5j2_core::tell_statistics},
    {0x0010, &w5j2_core::set_groups},
    {0x0012, &w5j2_core::associate},
    {0x0016, &w5j2_core::store, 2, 2},
    {0x0019, &w5j2_core::store, 2, 2},
    {0x001A, &w5j2_core::store, 2, 2},
    {0x001B, &w5j2_core::store, 2, 2},
    {0x001C, &w5j2_core::store},
    {0x001D, &w5j2_core::store},
    {0x001E, &w5j2_core::store},
    {antenna, &w5j2_core::store},
    {0x0024, &w5j2_core::leave},
    {0x0028, &w5j2_core::set_filter},
    {0x002B, &w5j2_core::start_adhoc},
    {0x002C, &w5j2_core::join_adhoc},
    {0x0040, &w5j2_core::stop_adhoc},
    {0x004D, &w5j2_core::set_address},
    {0x0059, &w5j2_core::read_eeprom},
    {0x005B, &w5j2_core::store},
    {0x005D, &w5j2_core::store},
    {0x005E, &w5j2_core::set_keys},
    {0x005F, &w5j2_core::store},
    {0x0060, &w5j2_core::store},
    {0x0061, &w5j2_core::store},
    {0x0062, &w5j2_core::acknowledge},
    {0x0063, &w5j2_core::acknowledge},
    {0x0066, &w5j2_core::store},
    {nap_time, &w5j2_core::set_nap_time},
    {0x006E, &w5j2_core::acknowledge},
    {0x006F, &w5j2_core::acknowledge},
    {0x0070, &w5j2_core::acknowledge},
    {0x0071, &w5j2_core::acknowledge},
    {0x007F, &w5j2_core::tell_rate},
    {0x0081, &w5j2_core::store},
    {0x0083, &w5j2_core::store},
    {0x0086, &w5j2_core::store, 4, 4},
    {0x008A, &w5j2_core::store},
    {0x008F, &w5j2_core::acknowledge},
    {0x0094, &w5j2_core::store},
    {0x0097, &w5j2_core::tell_version},
    {0x00A4, &w5j2_core::tell_signal},
    {0x00A9, &w5j2_core::acknowledge},
    {0x00AA, &w5j2_core::acknowledge},
    {0x00AE, &w5j2_core::acknowledge},
    {0x00AF, &w5j2_core::reset_access_point},
    {0x00B0, &w5j2_core::configure_access_point},
    {0x00B1, &w5j2_core::start_access_point},
    {0x00B2, &w5j2_core::stop_access_point},
    {0x00B3, &w5j2_core::list_stations},
    {0x00B5, &w5j2_core::throw_out},
    {0x00C4, &w5j2_core::store},
    {0x00C5, &w5j2_core::store},
    {0x00CD, &w5j2_core::store},
    {0x00CE, &w5j2_core::decline_block_acknowledgement},
    {0x00CF, &w5j2_core::answer_block_acknowledgement},
    {0x00D0, &w5j2_core::end_block_acknowledgement},
    {0x00D1, &w5j2_core::store_power},
    {0x00D5, &w5j2_core::acknowledge},
    {0x00D6, &w5j2_core::store},
    {0x00D9, &w5j2_core::store},
    {0x00DA, &w5j2_core::store},
    {0x00DD, &w5j2_core::store},
    {0x00DF, &w5j2_core::store},
    {0x00E4, &w5j2_core::configure_sleep},
    {wake_conditions, &w5j2_core::store, 0, 1},
    {0x00EA, &w5j2_core::store, 2, 2},
    {0x00EB, &w5j2_core::store},
    {0x00EC, &w5j2_core::acknowledge},
    {0x00ED, &w5j2_core::store, 2, 2},
    {0x00F2, &w5j2_core::store},
    {0x00F4, &w5j2_core::acknowledge},
    {0x00F7, &w5j2_core::store},
    {0x00FB, &w5j2_core::store},
    {0x0103, &w5j2_core::store},
    {0x0124, &w5j2_core::store},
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
    if (!in.failed() && size >= command_header_size)
        asked.body = copy_of(in.bytes(size - command_header_size));
    if (mark != command_mark || size < command_header_size || in.failed() || in.left() > 1) {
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
    append_le32(written, command_mark);
    append_le16(written, asked.code | answer_bit);
    append_le16(written, command_header_size + body.size());
    written.insert(written.end(), {asked.sequence, asked.interface});
    append_le16(written, result);
    append(written, body);
    host_.give(w5j2_command_port, std::move(written));
}

void w5j2_core::report(interface_type from, std::uint16_t id, frame_view body)
{
    bytes written;
    append_le32(written, w5j2_event_mark);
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

void w5j2_core::store(command &in)
{
    const command_row &row = *std::ranges::find(commands, in.code, &command_row::code);
    if (in.body.size() < std::max<std::size_t>(row.key_offset + row.key_size, 1))
        return answer(in, in.body, refused);
    bytes key{static_cast<std::uint8_t>(in.code), static_cast<std::uint8_t>(in.code >> 8)};
    append(key, frame_view{in.body}.subspan(row.key_offset, row.key_size));
    bool is_get = in.body[0] == 0 || (in.code == antenna && in.body[0] == antenna_get);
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
        stored_.erase({static_cast<std::uint8_t>(in.code), 0});
}

//     0 (8) | address (6) | region (2) | antennas (2) | release (4) | 0 (12)
//         | bands, from bit 8 on (4) | abilities of 802.11n (4) | MCS | 0 (2)
//         | slots for elements (2)
void w5j2_core::describe_hardware(command &in)
{
    constexpr std::uint32_t bands_2_4_ghz = 0xB, band_5_ghz = 0x4;
    constexpr std::uint32_t short_guard_interval = 1 << 23;
    bytes body(8);
    append(body, address_);
    append_le16(body, 0x10);
    append_le16(body, 2);
    append_le32(body, 0x0E0B0102);
    body.resize(body.size() + 12);
    append_le32(body, (bands_2_4_ghz | (claims_5_ghz_ ? band_5_ghz : 0)) << 8);
    append_le32(body, short_guard_interval);
    body.insert(body.end(), {0x11, 0, 0});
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
        is_station ? make_station(given) : make_access_point(given);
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
// Modes are added and taken away one by one. Action 0 asks for them. With sleep_confirm the driver
// agrees that the station rests now.
void w5j2_core::configure_sleep(command &in)
{
    byte_reader body{in.body};
    std::uint16_t action = body.le16(), modes = body.le16();
    if (action == sleep_enable)
        sleep_modes_ |= modes;
    if (action == sleep_disable)
        sleep_modes_ &= static_cast<std::uint16_t>(~modes);
    if (action == sleep_confirm && station_->is_joined()) {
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
        report(station_interface, event_awake);
}

void w5j2_core::ask_for_rest()
{
    if (sleep_modes_ & station_rests && station_->is_joined())
        report(station_interface, event_wants_rest);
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
    auto kept = stored_.find({nap_time, 0});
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
        report(station_interface, event_awake);
    begin_nap();
}

}  // namespace machine
