/*
 * Takes the driver's bulk messages apart and carries out its requests for two interfaces on one
 * radio. take() checks a transfer, passes frames to take_frame(), and finds the handler of any
 * other request in a table; handlers read their content front to back and answer through
 * confirm(). What goes back is numbered by send_message(), which falls silent after crash(). The
 * handlers share `interfaces_`, whose roles and channels decide what may_use() permits. join() is
 * answered later, by end_joining().
 */
#include "machine/radio/arvo2100/arvo_core.h"

#include <algorithm>
#include <utility>

#include "machine/core/bus.h"

namespace machine {
namespace {

constexpr std::size_t usb_header_size = 8, message_header_size = 4;

constexpr unsigned input_buffers = 32, input_buffer_size = 1632;
constexpr std::size_t efuse_size = 15;  // the address, and more that means nothing here
constexpr unsigned beacons_until_join_fails = 5;

constexpr std::uint8_t repeats_scans = 0x80;  // a flag of choose_channel()

mac_address with_other_local_bit(mac_address address)
{
    // This bit marks an address as locally administered: a first byte of 0 becomes 2. The two
    // interfaces thus differ in it.
    address[0] ^= 2;
    return address;
}

}  // namespace

std::size_t arvo_transfer_size(std::size_t length)
{
    constexpr std::size_t shortest = 1538, packet_size = 512;
    // Rounds up to a multiple of 4, from at least 1538: a message of 20 bytes travels in 1540.
    std::size_t size = (std::max(length, shortest) + 3) / 4 * 4;
    // A bulk transfer ends with a packet that isn't full, so a multiple of 512 gets four more
    // bytes: 2045 is rounded to 2048 and becomes 2052.
    return size % packet_size == 0 ? size + 4 : size;
}

// The number is the exact size of a request's content. Rows without one have 0, which take()
// doesn't check, since their length varies or their handler looks for itself.
constexpr arvo_core::request_row arvo_core::requests[] = {
    {WSM_READ_MIB, &arvo_core::read_setting},
    {WSM_WRITE_MIB, &arvo_core::write_setting},
    {WSM_SCAN, &arvo_core::scan},
    {WSM_CONFIGURATION, &arvo_core::configure, 24},
    {WSM_RESET, &arvo_core::reset, 4},
    {WSM_JOIN, &arvo_core::join, 64},
    {WSM_ADD_KEY, &arvo_core::add_key, 44},
    {WSM_REMOVE_KEY, &arvo_core::remove_key, 44},
    {WSM_SET_PM, &arvo_core::acknowledge, 4},
    {WSM_SET_BSS_PARAMS, &arvo_core::watch_beacons, 8},
    {WSM_SET_EDCA, &arvo_core::acknowledge, 44},
    {WSM_START, &arvo_core::start_access_point, 56},
    {WSM_SET_RX_LIMIT, &arvo_core::acknowledge, 4},
    {WSM_UPDATE_IE, &arvo_core::update_element},
    {WSM_MAP_LINK, &arvo_core::map_link, 8},
    {WSM_SET_CHANNEL_TYPE, &arvo_core::choose_channel, 8},
};

arvo_core::arvo_core(air &around, const mac_address &address, arvo_host host)
    : air_{around}, host_{std::move(host)}
{
    interfaces_[0].address = address;
    interfaces_[1].address = with_other_local_bit(address);
    air_.join(*this);
}

arvo_core::~arvo_core()
{
    air_.leave(*this);
}

// The order of the fields is what the driver reads by position. The capabilities are split: the
// low half comes before the type, the high half after the label and 16 more bytes.
void arvo_core::report_start(const arvo_version &running)
{
    constexpr unsigned chip = 2100, variant = 1, status_started = 0;
    bytes content;
    for (unsigned value :
         {input_buffers, input_buffer_size, chip, variant, status_started,
          running.capabilities & 0xFFFF, unsigned{running.type}, unsigned{running.api},
          unsigned{running.build}, unsigned{running.version}})
        append_le16(content, value);
    append(content, running.label);
    content.resize(content.size() + 16);  // addresses that mean nothing to a driver
    append_le16(content, running.capabilities >> 16);
    append_le16(content, 0);
    send_message(WSM_STARTUP, 0, content);
}

void arvo_core::crash()
{
    constexpr std::size_t registers_size = 19 * 4, text_size = 32;
    bytes content(registers_size + text_size);
    std::ranges::copy(std::string_view{"ordered by a test"}, content.begin() + registers_size);
    send_message(WSM_EXCEPTION, 0, content);
    // Set last, since send_message() drops everything from then on, the exception included.
    has_crashed_ = true;
}

// --- messages

bool arvo_core::check_transfer(frame_view transfer)
{
    byte_reader in{transfer};
    unsigned mark = in.be32(), size = in.le16(), zero = in.le16(), length = in.le16(),
             id = in.le16();
    unsigned expected_mark = arvo_transfer_mark | (transfers_ & arvo_transfer_count_mask)
                                                      << arvo_transfer_count_shift;
    // The length counts both headers, so it is at least 12, and the transfer's size must follow
    // from it. A transfer that fails is dropped without moving the counts.
    if (in.failed() || length < usb_header_size + message_header_size ||
        size != arvo_transfer_size(length) || transfer.size() != size || zero != 0) {
        report_misuse("arvo2100", "message of %u bytes in a transfer of %u, which has %zu", length,
                      size, transfer.size());
        return false;
    }
    // A wrong count is reported, but the message is still carried out.
    if (mark != expected_mark || id >> arvo_count_shift != (received_ & arvo_count_mask))
        report_misuse("arvo2100",
                      "message 0x%04x (expected count %u) begins with 0x%08x, not 0x%08x", id,
                      received_ & arvo_count_mask, mark, expected_mark);
    // Right or wrong, the next message is counted on from here.
    transfers_ = (mark >> arvo_transfer_count_shift) + 1;
    received_ = (id >> arvo_count_shift) + 1;
    return true;
}

bool arvo_core::take(frame_view transfer)
{
    // Refused before the counts are touched, so the same transfer can be offered again with its
    // old number.
    if (in_flight_ >= input_buffers) {
        has_refused_ = true;
        return false;
    }
    // True means that the transfer was taken off the bus, even if nothing comes of it.
    if (has_crashed_ || !check_transfer(transfer))
        return true;
    byte_reader in{transfer};
    in.skip(usb_header_size);
    std::size_t length = in.le16();
    unsigned id = in.le16();
    unsigned interface = id >> wsm_if_id_shift & arvo_interface_mask;
    if ((id & wsm_message_mask) == WSM_TRANSMIT) {
        // Cut to the message's length, without the padding of the transfer.
        take_frame(interface, transfer.first(length));
        return true;
    }
    // The content begins behind the 12 bytes of headers just read and ends at the message's
    // length.
    request asked{id & wsm_message_mask, interface,
                  byte_reader{transfer.first(length).subspan(in.position())}};
    auto row = std::ranges::find(requests, asked.id, &request_row::id);
    if (row == std::end(requests)) {
        report_misuse("arvo2100", "unknown request 0x%04x", asked.id);
        confirm(asked, refused);
    } else if (row->size != 0 && asked.content.left() != row->size) {
        report_misuse("arvo2100", "request 0x%04x with %zu bytes", asked.id, asked.content.left());
        confirm(asked, refused);
    } else if (interface >= interfaces) {
        // This must be ruled out before a handler runs, since handlers use the number as an index
        // into `interfaces_`.
        confirm(asked, accepted);  // of the scans' own interface nothing is kept
    } else {
        (this->*row->handle)(asked);
    }
    return true;
}

void arvo_core::send_message(unsigned id, unsigned interface, frame_view content)
{
    if (has_crashed_)
        return;
    bytes message;
    append_le16(message, content.size() + message_header_size);
    // The count moves only for messages that are really given to the host, so the driver sees no
    // gaps.
    append_le16(message, id | interface << wsm_if_id_shift |
                             (sent_++ & arvo_count_mask) << arvo_count_shift);
    append(message, content);
    host_.give(std::move(message));
}

void arvo_core::confirm(const request &answered, std::uint32_t status, frame_view more)
{
    bytes content;
    append_le32(content, status);
    append(content, more);
    send_message(answered.id | wsm_confirm_bit, answered.interface, content);
}

void arvo_core::report_event(unsigned interface, arvo_event id, std::uint32_t data)
{
    bytes content;
    append_le32(content, id);
    append_le32(content, data);
    send_message(WSM_EVENT, interface, content);
}

// For requests that change nothing here; the driver still waits for their confirm.
void arvo_core::acknowledge(request &in)
{
    confirm(in, accepted);
}

// --- settings

void arvo_core::read_setting(request &in)
{
    unsigned id = in.content.le16();
    bytes value;
    // Both settings begin with the address, and the longer one is filled up with zeros to 15
    // bytes. An unknown id leaves the value empty, which is refused with a length of 0.
    if (id == MIB_MAC_ADDRESS || id == MIB_EFUSE)
        value = copy_of(interfaces_[0].address);
    if (id == MIB_EFUSE)
        value.resize(efuse_size);
    bytes content;
    append_le16(content, id);
    append_le16(content, value.size());
    append(content, value);
    confirm(in, value.empty() ? refused : accepted, content);
}

void arvo_core::write_setting(request &in)
{
    interface_state &own = interfaces_[in.interface];
    unsigned id = in.content.le16();
    // The nested reader ends where the setting does, so a handler can't read beyond it unnoticed.
    // Settings not named below are accepted without effect.
    byte_reader value = in.content.nested(in.content.le16());
    if (value.failed()) {
        report_misuse("arvo2100", "setting 0x%04x is longer than its message", id);
        return confirm(in, refused);
    }
    if (id == MIB_WEP_DEFAULT_KEY)
        own.wep_key = value.u8();
    if (id == MIB_INACTIVITY)
        own.most_silence = std::chrono::seconds{value.u8()};
    if (id == MIB_TEMPLATE_FRAME) {
        unsigned kind = value.u8();
        value.skip(1);  // the rate
        own.templates[kind] = copy_of(value.bytes(value.le16()));
    }
    confirm(in, value.failed() ? refused : accepted);
}

void arvo_core::configure(request &in)
{
    bytes content = copy_of(interfaces_[0].address);
    content.resize(content.size() + 2 + 7 * 4);  // the band, and figures that mean nothing here
    confirm(in, accepted, content);
}

// --- stations

bool arvo_core::may_use(unsigned interface, unsigned channel) const
{
    // This works because there are exactly two interfaces, 0 and 1.
    const interface_state &other = interfaces_[1 - interface];
    // One radio serves both, so the second one in use has to take the channel of the first. An
    // idle neighbour leaves the choice free.
    if (channel >= 1 && channel <= air::channel_count &&
        (other.role_now == role::idle || other.channel == channel))
        return true;
    report_misuse("arvo2100", "interface %u on channel %u, while the other one has %u", interface,
                  channel, other.channel);
    return false;
}

void arvo_core::reset(request &in)
{
    interface_state &own = interfaces_[in.interface];
    // Templates and settings outlive a reset; role, links, TIM and both timers don't.
    own.role_now = role::idle;
    own.links.clear();
    own.tried.clear();
    own.tim.clear();
    beacons_lost_[in.interface].cancel();
    beacon_due_[in.interface].cancel();
    confirm(in, accepted);
}

//     kind of network | band | channel (2) | BSSID (6) | 6 bytes | length of the name (4)
//         | name (32) | beacon interval (4) | basic rates (4) | 802.11n (4)
void arvo_core::join(request &in)
{
    interface_state &own = interfaces_[in.interface];
    in.content.skip(2);
    unsigned channel = in.content.le16();
    mac_address bssid;
    std::ranges::copy(in.content.bytes(bssid.size()), bssid.begin());
    in.content.skip(6 + 4 + 32);
    own.beacon_interval =
        std::clamp<unsigned>(in.content.le32(), shortest_beacon_interval, longest_beacon_interval);
    in.content.skip(8);
    // Only one join can wait at a time, since `joining_` holds a single request.
    if (in.content.failed() || joining_ || !may_use(in.interface, channel))
        return confirm(in, refused);
    own.role_now = role::joining;
    own.channel = channel;
    own.bssid = bssid;
    // Only the id and the interface are kept for the confirm. The content is left empty, as it
    // points into a transfer that is gone by then.
    joining_ = request{in.id, in.interface, byte_reader{{}}};
    // An interval of 100 gives the network 5 * 100 = 500 time units to be heard.
    join_is_late_.after(beacons_until_join_fails * own.beacon_interval * time_unit);
}

// A network that isn't heard can't be joined.
void arvo_core::end_joining(bool heard)
{
    join_is_late_.cancel();
    // Nothing waits if the join has been answered already, and a request gets one confirm.
    if (!joining_)
        return;
    // The interface is read before the exchange below empties `joining_`, and the role is set
    // before the driver hears of it.
    interfaces_[joining_->interface].role_now = heard ? role::station : role::idle;
    constexpr std::size_t figures_size = 8;  // which mean nothing to a driver
    confirm(*std::exchange(joining_, std::nullopt), heard ? accepted : refused,
            bytes(figures_size));
}

//     0 | beacons until the network counts as lost | association id (2) | rates (4)
void arvo_core::watch_beacons(request &in)
{
    in.content.skip(1);
    interfaces_[in.interface].most_lost_beacons = in.content.u8();
    // Starts the deadline at once, so a network that has already fallen silent is noticed too.
    note_beacon(in.interface);
    confirm(in, accepted);
}

void arvo_core::note_beacon(unsigned interface)
{
    const interface_state &own = interfaces_[interface];
    // Setting the timer again moves the deadline, so it runs out only after that many intervals
    // without a beacon. A limit of 0 starts no watch.
    if (own.role_now == role::station && own.most_lost_beacons > 0)
        beacons_lost_[interface].after(own.most_lost_beacons * own.beacon_interval * time_unit);
}

//     0 | flags | channel (2) | its type (4)
void arvo_core::choose_channel(request &in)
{
    interface_state &own = interfaces_[in.interface];
    in.content.skip(1);
    scans_for_ever_ = in.content.u8() & repeats_scans;
    unsigned channel = in.content.le16();
    if (!may_use(in.interface, channel))
        return confirm(in, refused);
    // An idle interface has no network to move, so the channel is kept apart from its state.
    // Otherwise the network's own channel changes.
    if (own.role_now == role::idle)
        test_channel_ = channel;
    else
        own.channel = channel;
    confirm(in, accepted);
}

}  // namespace machine
