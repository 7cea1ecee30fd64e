/*
 * Acts as the Ethernet controller: registers, rings of descriptors in memory, and frames that take
 * their time on the wire. A register write or an arriving frame begins a transfer, which books an
 * event; the finishing half then gives the descriptors back, advances the ring's pointer, raises
 * status bits and begins the next frame. The status register keeps only the raised events, and
 * dma_status adds the summary and state bits whenever it is asked. A received frame stays in the
 * PHY until it is stored or dropped, so a full ring delays it without losing it.
 */
#include "machine/soc/ethernet_mac.h"

#include <algorithm>
#include <cstring>

#include <zlib.h>

#include "machine/core/memory.h"
#include "machine/network/packets.h"
#include "machine/soc/ethernet_frames.h"
#include "machine/soc/low_power_receiver.h"

namespace machine {
namespace {

constexpr char name[] = "Ethernet MAC";

enum mac_register : std::uint32_t {
    configuration = 0x0000,
    frame_filter = 0x0004,
    hash_high = 0x0008,
    hash_low = 0x000C,
    mdio_control = 0x0010,
    mdio_data = 0x0014,
    first_addresses = 0x0040,  // 16 pairs of words: the address's last two bytes, its first four
    more_addresses = 0x0800,   // and 16 more
    bus_mode = 0x1000,
    transmit_poll = 0x1004,
    receive_poll = 0x1008,
    receive_list = 0x100C,
    transmit_list = 0x1010,
    status = 0x1014,
    operation_mode = 0x1018,
    interrupt_enable = 0x101C,
    transmit_descriptor = 0x1048,
    receive_descriptor = 0x104C,
    transmit_buffer = 0x1050,
    receive_buffer = 0x1054,
};

enum configuration_bit : std::uint32_t {
    receiver_on = 1 << 2,
    transmitter_on = 1 << 3,
    checks_checksums = 1 << 10,
    speed_100 = 1 << 14,
};

constexpr std::uint32_t filter_hashes_multicast = 1 << 2;
constexpr unsigned address_slots = 32;
constexpr unsigned slots_in_a_bank = 16;
constexpr std::uint32_t address_enabled = 1u << 31;
constexpr unsigned address_mask_shift = 24;  // a bit for each byte that isn't compared

constexpr std::uint32_t mdio_busy = 1 << 0;
constexpr std::uint32_t mdio_writes = 1 << 1;
constexpr unsigned mdio_register_shift = 6;
constexpr unsigned mdio_phy_shift = 11;
constexpr std::uint32_t mdio_field = 0x1F;
constexpr microseconds mdio_time = 26us;  // 64 bits at 2.5 MHz

constexpr std::uint32_t software_reset = 1 << 0;     // of bus_mode
constexpr std::uint32_t receive_started = 1 << 1;    // of operation_mode
constexpr std::uint32_t transmit_started = 1 << 13;  // of operation_mode

// Bits of the status and of the interrupt enable register.
enum dma_event : std::uint32_t {
    transmitted = 1 << 0,
    transmit_stopped = 1 << 1,
    transmit_ring_empty = 1 << 2,
    frame_received = 1 << 6,
    receive_ring_full = 1 << 7,
    receive_stopped = 1 << 8,
    abnormal_summary = 1 << 15,
    normal_summary = 1 << 16,
};
// An enabled event outside this set counts as abnormal in the summary.
constexpr std::uint32_t normal_events = transmitted | transmit_ring_empty | frame_received;

// What the DMA engine is doing, in the status register.
enum process_state : std::uint32_t {
    transmit_running = 2 << 20,
    transmit_suspended = 6 << 20,
    receive_waiting = 3 << 17,
    receive_suspended = 4 << 17,
};

// The first word of a descriptor.
enum descriptor_status : std::uint32_t {
    rx_bad_payload = 1 << 0,
    rx_bad_header_or_giant = 1 << 7,
    rx_last = 1 << 8,
    rx_first = 1 << 9,
    tx_no_carrier = 1 << 10,
    error_summary = 1 << 15,
    owned_by_dma = 1u << 31,
};
constexpr unsigned rx_length_shift = 16;

// The second word of a descriptor.
enum descriptor_control : std::uint32_t {
    // One descriptor holds up to 2047 bytes, so a frame cut off at watchdog_length needs at least
    // two.
    buffer_size = 0x7FF,
    end_of_ring = 1 << 25,
    tx_last = 1 << 30,
    tx_interrupts = 1u << 31,
};

constexpr std::size_t crc_size = 4;
constexpr std::size_t shortest_frame = 60;
constexpr std::size_t longest_frame = 1514;
constexpr std::size_t watchdog_length = 2048;  // the receiver cuts a frame off here
// 8 bytes of preamble and 12 of gap between frames.
constexpr std::size_t preamble_and_gap = 20;
constexpr std::size_t most_segments = 64;  // ends the walk in a ring that is malformed

// The low six bits of the address's CRC, in reverse.
unsigned hash_of(const mac_address &address)
{
    // Bit 0 of the CRC ends up highest: if its low six bits are 000001, the hash is 100000, or 32.
    // The result, 0 to 63, picks a bit of the hash table in passes_filter.
    auto crc = crc32(0, address.data(), mac_size);
    unsigned hash = 0;
    for (unsigned bit = 0; bit < 6; ++bit)
        hash = hash << 1 | (crc >> bit & 1);
    return hash;
}

void write_memory(std::uint32_t address, frame_view bytes)
{
    auto size = static_cast<std::uint32_t>(bytes.size());
    // Main memory takes the bytes in one copy. Elsewhere they go one at a time, and the first that
    // fails ends the write.
    if (is_memory(address, size)) {
        std::memcpy(device_memory(name, address, size).data(), bytes.data(), size);
        return;
    }
    for (std::uint8_t byte : bytes) {  // on-chip memory
        if (!device_write(name, address++, byte, 1))
            return;
    }
}

}  // namespace

ethernet_mac::ethernet_mac(ethernet_phy &phy, interrupt_line interrupt)
    : phy_{phy}, interrupt_{interrupt}
{
    // The callback keeps `this`, so the MAC has to stay where it is for as long as the PHY may
    // call it.
    phy_.on_arrival([this] { begin_receive(); });
}

// --- registers

std::uint32_t ethernet_mac::read(std::uint32_t offset)
{
    return offset == status ? dma_status() : reg(offset);
}

void ethernet_mac::write(std::uint32_t offset, std::uint32_t value)
{
    switch (offset) {
    case bus_mode:
        reg(offset) = value;
        // The reset also wipes the bit that asked for it, so firmware that waits for the bit to
        // clear goes on at once.
        if (value & software_reset)
            reset();
        break;
    case status:
        // Writing a 1 clears that event, and a 0 leaves it alone.
        reg(status) &= ~value;
        break;
    case operation_mode:
        set_operation_mode(value);
        break;
    case receive_list:
        // The list is where the ring starts again after its last descriptor; the descriptor
        // register is the current place in it. A new list sets both.
        reg(receive_list) = reg(receive_descriptor) = value;
        break;
    case transmit_list:
        reg(transmit_list) = reg(transmit_descriptor) = value;
        break;
    case mdio_control:
        reg(offset) = value;
        if (value & mdio_busy)
            mdio_ends_.after(mdio_time);
        break;
    default:
        reg(offset) = value;
    }
    // The new value is stored by now, and the begin functions look at the registers themselves and
    // do nothing while a transfer is under way, so calling them too often is harmless.
    bool may_start = offset == operation_mode || offset == configuration;
    if (may_start || offset == transmit_poll)
        begin_transmit();
    if (may_start || offset == receive_poll)
        begin_receive();
    update_interrupt();
}

void ethernet_mac::reset()
{
    registers_ = {};
    receive_suspended_ = false;
    mdio_ends_.cancel();
    transmit_ends_.cancel();
    // A frame that had been held back for lack of room is timed again. Unless the receiver is on
    // by then, finish_receive drops it, and it doesn't block those behind it.
    begin_receive();
}

// A transmission that is stopped halfway leaves its descriptors to the DMA, and is made again.
void ethernet_mac::set_operation_mode(std::uint32_t mode)
{
    // The bits that go from 1 to 0: from 0x2002 to 0x0002 leaves 0x2000, so only the transmitter
    // stops. Setting a bit again that is already set stops nothing.
    std::uint32_t stopped = reg(operation_mode) & ~mode;
    reg(operation_mode) = mode;
    if (stopped & transmit_started) {
        transmit_ends_.cancel();
        raise(transmit_stopped);
    }
    if (stopped & receive_started) {
        receive_suspended_ = false;
        raise(receive_stopped);
    }
}

std::uint32_t ethernet_mac::dma_status()
{
    std::uint32_t word = reg(status);
    // Only enabled events count towards the summaries, though all raised ones show in the word.
    std::uint32_t enabled = word & reg(interrupt_enable);
    if (enabled & normal_events)
        word |= normal_summary;
    if (enabled & ~normal_events)
        word |= abnormal_summary;
    if (reg(operation_mode) & transmit_started)
        word |= transmit_ends_.pending() ? transmit_running : transmit_suspended;
    if (reg(operation_mode) & receive_started)
        word |= receive_suspended_ ? receive_suspended : receive_waiting;
    return word;
}

void ethernet_mac::raise(std::uint32_t events)
{
    reg(status) |= events;
    update_interrupt();
}

void ethernet_mac::update_interrupt()
{
    // Two enable bits are needed: that of the event, without which dma_status sets no summary, and
    // that of the summary itself.
    interrupt_.set(dma_status() & reg(interrupt_enable) & (normal_summary | abnormal_summary));
}

void ethernet_mac::finish_mdio()
{
    std::uint32_t command = reg(mdio_control);
    reg(mdio_control) &= ~mdio_busy;
    // For 0x881, the PHY address is 0x881 >> 11 = 1 and the register is 0x22 & 0x1F = 2. An
    // address where nobody answers reads as all ones, and a write to it is lost.
    bool answers = (command >> mdio_phy_shift & mdio_field) == ethernet_phy::mdio_address;
    unsigned number = command >> mdio_register_shift & mdio_field;
    if (!(command & mdio_writes))
        reg(mdio_data) = answers ? phy_.read(number) : 0xFFFF;
    else if (answers)
        phy_.write(number, static_cast<std::uint16_t>(reg(mdio_data)));
}

// --- both directions

std::optional<ethernet_mac::descriptor> ethernet_mac::fetch_owned(std::uint32_t address)
{
    // A word that can't be read counts as 0. For the first word this means that the DMA doesn't
    // own the descriptor, so a bad address ends the walk like a full or empty ring.
    auto word = [&](unsigned index) {
        return device_read(name, address + 4 * index, 4).value_or(0);
    };
    std::uint32_t first = word(0);
    if (!(first & owned_by_dma))
        return std::nullopt;
    return descriptor{address, first, word(1), word(2), word(3)};
}

std::uint32_t ethernet_mac::following(const descriptor &current, std::uint32_t list)
{
    return current.control & end_of_ring ? list : current.chain;
}

nanoseconds ethernet_mac::wire_time(std::size_t length) const
{
    // A frame of 60 bytes occupies the wire for 84 byte times: 6.72 us at 100 Mbit/s, 67.2 us at
    // 10.
    nanoseconds byte_time = phy_.is_100_mbit() ? 80ns : 800ns;
    return byte_time * (length + crc_size + preamble_and_gap);
}

// While the two speeds differ, finish_transmit passes nothing to the PHY and finish_receive drops
// what arrives.
bool ethernet_mac::has_speed_of_phy()
{
    return phy_.is_100_mbit() == ((reg(configuration) & speed_100) != 0);
}

// --- transmit

void ethernet_mac::begin_transmit()
{
    if (transmit_ends_.pending() || !(reg(operation_mode) & transmit_started) ||
        !(reg(configuration) & transmitter_on))
        return;
    outgoing_.clear();
    outgoing_descriptors_.clear();
    // This register moves on only in finish_transmit. If the walk below meets a descriptor that
    // isn't ready, the partial frame is forgotten and the next poll gathers it from the start.
    std::uint32_t address = reg(transmit_descriptor);
    do {
        auto segment = fetch_owned(address);
        if (!segment || outgoing_descriptors_.size() == most_segments) {
            raise(transmit_ring_empty);
            return;
        }
        auto bytes = device_memory(name, segment->buffer, segment->control & buffer_size);
        auto *first = reinterpret_cast<const std::uint8_t *>(bytes.data());
        outgoing_.insert(outgoing_.end(), first, first + bytes.size());
        outgoing_descriptors_.push_back(*segment);
        reg(transmit_buffer) = segment->buffer;
        address = following(*segment, reg(transmit_list));
    } while (!(outgoing_descriptors_.back().control & tx_last));
    // Pads a short frame to the minimum of 64 bytes on the wire, counting the CRC, which isn't
    // part of the buffer.
    outgoing_.resize(std::max(outgoing_.size(), shortest_frame));
    transmit_ends_.after(wire_time(outgoing_.size()));
}

void ethernet_mac::finish_transmit()
{
    const descriptor &last = outgoing_descriptors_.back();
    // Writing 0 clears the owner bit, which gives the descriptors back to the driver before the
    // interrupt tells it so. Without a link, the last one is then overwritten with the error.
    for (const descriptor &segment : outgoing_descriptors_)
        device_write(name, segment.address, 0, 4);
    if (!phy_.has_link())
        device_write(name, last.address, error_summary | tx_no_carrier, 4);
    else if (has_speed_of_phy())
        phy_.transmit(outgoing_);
    reg(transmit_descriptor) = following(last, reg(transmit_list));
    if (last.control & tx_interrupts)
        raise(transmitted);
    // Has to come last, since it clears the vector that `last` refers to.
    begin_transmit();
}

// --- receive

void ethernet_mac::begin_receive()
{
    // Only looks at the frame and leaves it in the PHY. It is timed even if the receiver is off,
    // because finish_receive decides whether to keep it.
    const frame *next = phy_.waiting();
    if (next && !receive_ends_.pending())
        receive_ends_.after(wire_time(next->size()));
}

void ethernet_mac::finish_receive()
{
    const frame *next = phy_.waiting();
    if (!next)
        return;
    bool heard = reg(configuration) & receiver_on && has_speed_of_phy() && passes_filter(*next);
    // With this ring the core sleeps, and the low-power processor decides what is kept.
    bool screened = heard && reg(receive_list) == low_power_ring;
    bool kept = heard && (!screened || low_power_receiver_keeps(*next));
    if (kept) {
        descriptors room = find_room(std::min(next->size() + crc_size, watchdog_length));
        // The frame stays in the PHY and no new event is booked. A receive poll, or a write to the
        // configuration or operation mode, tries again once the driver has made room.
        if (room.empty())
            return;
        store(phy_.take(), room);
    } else {
        // Unwanted frames have to be taken as well, or the same one would be found waiting again.
        phy_.take();
    }
    if (screened)
        low_power_receiver_count(kept);
    begin_receive();
}

bool ethernet_mac::passes_filter(frame_view received)
{
    mac_address to = ethernet_destination(received);
    if (to == broadcast_mac)
        return true;
    for (unsigned slot = 0; slot < address_slots; ++slot) {
        if (matches_address(slot, received))
            return true;
    }
    // The hash table serves only group addresses; a unicast frame needs a matching slot.
    if (!is_group(to) || !(reg(frame_filter) & filter_hashes_multicast))
        return false;
    // Hashes from 32 up lie in hash_high: 32 is its bit 0.
    return (std::uint64_t{reg(hash_high)} << 32 | reg(hash_low)) >> hash_of(to) & 1;
}

// Slot 0 holds the station's address, and is always on.
bool ethernet_mac::matches_address(unsigned slot, frame_view received)
{
    // Slot 17 lies in the second bank at 0x800 + 8 * 1 = 0x808.
    std::uint32_t bank = slot < slots_in_a_bank ? first_addresses : more_addresses;
    std::uint32_t offset = bank + 8 * (slot % slots_in_a_bank);
    std::uint32_t high = reg(offset);
    if (slot != 0 && !(high & address_enabled))
        return false;
    // The first byte is lowest: 02:11:22:33:44:55 is kept as 0x33221102 in the low word and 0x5544
    // in the high one. Shifting by 8 * i gives byte i, and bit 24 + i of the high word leaves it
    // out of the comparison.
    std::uint64_t address = std::uint64_t{high} << 32 | reg(offset + 4);
    for (unsigned i = 0; i < mac_size; ++i) {
        bool ignored = high >> (address_mask_shift + i) & 1;
        if (!ignored && received[i] != (address >> 8 * i & 0xFF))
            return false;
    }
    return true;
}

// Empty while the DMA is stopped, or hasn't enough descriptors for the whole frame.
ethernet_mac::descriptors ethernet_mac::find_room(std::size_t length)
{
    if (!(reg(operation_mode) & receive_started))
        return {};
    descriptors room;
    std::uint32_t address = reg(receive_descriptor);
    // Gathers room for the whole frame before anything is written: 1518 bytes need three buffers
    // of 600. The limit on segments also ends a walk through buffers of size 0, which never add
    // up.
    for (std::size_t size = 0; size < length;) {
        auto next = fetch_owned(address);
        if (!next || room.size() == most_segments) {
            // The event is raised once when the ring runs full, not again at each poll that still
            // finds no room.
            if (!receive_suspended_) {
                receive_suspended_ = true;
                raise(receive_ring_full);
            }
            return {};
        }
        room.push_back(*next);
        size += next->control & buffer_size;
        address = following(*next, reg(receive_list));
    }
    receive_suspended_ = false;
    return room;
}

std::uint32_t ethernet_mac::receive_errors(frame_view received)
{
    // The size is compared without the CRC, so this has to run before store appends it.
    if (received.size() > longest_frame)
        return error_summary | rx_bad_header_or_giant;
    checksum_verdict verdict =
        reg(configuration) & checks_checksums ? verify_checksums(received) : checksum_verdict::good;
    if (verdict == checksum_verdict::bad_header)
        return error_summary | rx_bad_header_or_giant;
    return verdict == checksum_verdict::bad_payload ? error_summary | rx_bad_payload : 0;
}

// The cable never damages a frame and no driver reads its CRC, so zeros stand in for that.
void ethernet_mac::store(frame received, const descriptors &room)
{
    std::uint32_t errors = receive_errors(received);
    received.resize(std::min(received.size() + crc_size, watchdog_length));
    auto length = static_cast<std::uint32_t>(received.size());

    frame_view rest = received;
    for (const descriptor &segment : room) {
        std::size_t share = std::min<std::size_t>(rest.size(), segment.control & buffer_size);
        write_memory(segment.buffer, rest.first(share));
        rest = rest.subspan(share);
        // The front and back may be the same descriptor, which then gets both marks: a good frame
        // of 60 bytes in one buffer gives 64 << 16 | 0x300 = 0x400300.
        std::uint32_t result = &segment == &room.front() ? std::uint32_t{rx_first} : 0;
        if (&segment == &room.back())
            result |= rx_last | errors | length << rx_length_shift;
        // This also clears the owner bit, so it follows the copy: the driver may read the buffer
        // from now on.
        device_write(name, segment.address, result, 4);
    }
    reg(receive_buffer) = room.back().buffer;
    reg(receive_descriptor) = following(room.back(), reg(receive_list));
    raise(frame_received);
}

}  // namespace machine
