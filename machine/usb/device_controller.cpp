/*
 * Plays the device side of USB between the firmware, which uses registers and memory, and a host,
 * which hands over packets. Priming an endpoint makes load() copy a descriptor from memory into
 * transfers_. take_packet() and give_packet() then ask readiness(), let move() copy the data, and
 * call retire() at the end of a transfer, which loads the next descriptor of the chain. The bits
 * in registers_.primed tell which entries of transfers_ are valid. Changes to the status end in
 * update_interrupt(), and changed_ tells the host side when to look again.
 */
#include "machine/usb/device_controller.h"

#include <algorithm>

namespace machine {

namespace {

constexpr const char *name = "USB device controller";

enum register_offset : std::uint32_t {
    caplength = 0x100,
    dccparams = 0x124,
    usbcmd = 0x140,
    usbsts = 0x144,
    usbintr = 0x148,
    deviceaddr = 0x154,
    endpointlistaddr = 0x158,
    burstsize = 0x160,
    endptnak = 0x178,
    endptnaken = 0x17C,
    portsc1 = 0x184,
    usbmode = 0x1A8,
    endptsetupstat = 0x1AC,
    endptprime = 0x1B0,
    endptflush = 0x1B4,
    endptstatus = 0x1B8,
    endptcomplete = 0x1BC,
    endptctrl0 = 0x1C0,
};

constexpr std::uint32_t command_run = 1 << 0, command_reset = 1 << 1;
constexpr std::uint32_t status_transfer = 1 << 0, status_error = 1 << 1,
                        status_port_change = 1 << 2, status_bus_reset = 1 << 6,
                        status_nak = 1 << 16;
// Of the port's bits, the firmware changes only the writable ones.
constexpr std::uint32_t port_connected = 1 << 0, port_in_reset = 1 << 8, port_high_speed = 1 << 9,
                        port_force_full_speed = 1 << 24, port_writable = 0x018F0000;
// Bits of each half of ENDPTCTRL.
constexpr std::uint32_t control_stall = 1 << 0, control_toggle_reset = 1 << 6,
                        control_enable = 1 << 7;

// Offsets in a queue head, whose first word holds the packet size and the zero-length flag.
constexpr std::uint32_t head_size = 64, head_current = 4, head_next = 8, head_token = 12,
                        head_setup = 40;
constexpr std::uint32_t head_no_zero_length = 1 << 29;
constexpr std::uint32_t descriptor_token = 4, descriptor_pages = 8, terminate = 1,
                        link_mask = ~0x1Fu;
constexpr std::uint32_t token_buffer_error = 0x20, token_halted = 0x40, token_active = 0x80,
                        token_interrupt = 0x8000;
constexpr std::uint32_t page_size = 0x1000;

// Registers have OUT endpoints in their lower half, and IN endpoints in the upper.
constexpr std::uint32_t in_both_halves(std::uint32_t bits)
{
    return bits << 16 | bits;
}

// A failed read gives 1, which stops work wherever it lands: as a link it ends the chain, as a
// token it isn't active, and as a head's first word it means packet size 0.
std::uint32_t fetch(std::uint32_t address)
{
    return device_read(name, address, 4).value_or(terminate);
}

void store(std::uint32_t address, std::uint32_t value)
{
    device_write(name, address, value, 4);
}

}  // namespace

std::uint32_t usb_device_controller::read(std::uint32_t offset)
{
    // The window ends at 0x200, so the index runs from 0 to 15, one for each endpoint.
    if (offset >= endptctrl0)
        return registers_.control[(offset - endptctrl0) / 4];
    switch (offset) {
    case caplength:
        // The distance from the capability registers to the command register, 0x40.
        return usbcmd - caplength;
    case dccparams:
        return endpoints;
    case usbcmd:
        return registers_.command;
    case usbsts:
        return status();
    case usbintr:
        return registers_.interrupt_enable;
    case deviceaddr:
        return registers_.address;
    case endpointlistaddr:
        return registers_.list_address;
    case burstsize:
        return registers_.burst_size;
    case endptnak:
        return registers_.nak;
    case endptnaken:
        return registers_.nak_enable;
    case portsc1:
        return registers_.port;
    case usbmode:
        return registers_.mode;
    case endptsetupstat:
        return registers_.setup_status;
    case endptstatus:
        // Priming and flushing are finished within their write, so their own registers read as 0
        // and the result shows here.
        return registers_.primed;
    case endptcomplete:
        return registers_.complete;
    default:
        return 0;
    }
}

void usb_device_controller::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset >= endptctrl0)
        return write_endpoint_control((offset - endptctrl0) / 4, value);
    switch (offset) {
    case usbcmd:
        write_command(value);
        break;
    case usbsts:
        // Writing a 1 clears that bit. The NAK, setup and complete registers work alike.
        registers_.status &= ~value;
        // The host side may be waiting for reset_was_noticed() to turn true.
        if (value & status_bus_reset)
            changed_(0);
        break;
    case usbintr:
        registers_.interrupt_enable = value;
        break;
    case deviceaddr:
        registers_.address = value;
        break;
    case endpointlistaddr:
        registers_.list_address = value;
        break;
    case burstsize:
        registers_.burst_size = value;
        break;
    case endptnak:
        registers_.nak &= ~value;
        break;
    case endptnaken:
        registers_.nak_enable = value;
        break;
    case portsc1:
        // Connection, reset and speed are the model's to set, so a write leaves them as they are.
        registers_.port = (registers_.port & ~port_writable) | (value & port_writable);
        break;
    case usbmode:
        registers_.mode = value;
        break;
    case endptsetupstat:
        registers_.setup_status &= ~value;
        break;
    case endptprime:
        // Bits 0 to 15 are the OUT endpoints and 16 to 31 the IN ones: bit 17 is endpoint 1 IN. An
        // endpoint that is already primed is skipped, or its running transfer would be replaced by
        // the one in its head.
        for (unsigned bit = 0; bit < 2 * endpoints; ++bit) {
            usb_endpoint endpoint{bit % endpoints, bit >= endpoints};
            if ((value & ~registers_.primed) >> bit & 1)
                load(endpoint, fetch(queue_head(endpoint) + head_next));
        }
        // Comes after the loading, so that a host that tries again at once finds the endpoints
        // primed.
        changed_(value);
        break;
    case endptflush:
        // The transfer is dropped without a write to its descriptor, which stays active in memory.
        registers_.primed &= ~value;
        break;
    case endptcomplete:
        registers_.complete &= ~value;
        break;
    default:
        break;
    }
    update_interrupt();
}

// A reset clears the run bit with all other registers, so it also stops a running controller. A
// stopped port loses its connection, reset and speed bits. The host side hears of it only when the
// run bit has changed.
void usb_device_controller::write_command(std::uint32_t value)
{
    bool was_running = is_running();
    if (value & command_reset)
        registers_ = {};
    else
        registers_.command = value;
    if (!is_running())
        registers_.port &= port_writable;
    if (is_running() != was_running)
        changed_(0);
}

void usb_device_controller::write_endpoint_control(unsigned number, std::uint32_t value)
{
    // The toggle reset bit isn't kept and reads back as 0, as there are no toggles to reset.
    registers_.control[number] = value & ~in_both_halves(control_toggle_reset);
    // Either direction may have been enabled, stalled or released: for endpoint 1 the bits are
    // 0x00020002.
    changed_(in_both_halves(1u << number));
}

// The NAK bit is worked out at each call and isn't stored. It goes away when the NAK bits or their
// enable bits are cleared, not by a write to USBSTS.
std::uint32_t usb_device_controller::status() const
{
    return registers_.status | (registers_.nak & registers_.nak_enable ? status_nak : 0);
}

void usb_device_controller::update_interrupt()
{
    interrupt_.set(status() & registers_.interrupt_enable);
}

// --- the port

bool usb_device_controller::is_running() const
{
    return registers_.command & command_run;
}

// Starts a bus reset: the port shows a connection, the former speed is forgotten and all endpoints
// lose their transfers. The status bit stays set until the firmware clears it, which
// reset_was_noticed() reports.
void usb_device_controller::begin_reset()
{
    registers_.port = (registers_.port & port_writable) | port_connected | port_in_reset;
    registers_.status |= status_bus_reset;
    registers_.primed = 0;
    update_interrupt();
}

bool usb_device_controller::reset_was_noticed() const
{
    return !(registers_.status & status_bus_reset);
}

// The firmware's force bit wins over a host with high speed.
bool usb_device_controller::end_reset(bool host_has_high_speed)
{
    bool is_high_speed = host_has_high_speed && !(registers_.port & port_force_full_speed);
    registers_.port = (registers_.port & ~port_in_reset) | (is_high_speed ? port_high_speed : 0);
    registers_.status |= status_port_change;
    update_interrupt();
    return is_high_speed;
}

void usb_device_controller::disconnect()
{
    // A second call must not report another port change.
    if (!(registers_.port & port_connected))
        return;
    registers_.port &= port_writable;
    // A reset that the firmware hasn't acknowledged yet is withdrawn along with the connection.
    registers_.status = (registers_.status & ~status_bus_reset) | status_port_change;
    update_interrupt();
}

// --- packets

std::uint32_t usb_device_controller::control_bits(usb_endpoint endpoint) const
{
    return registers_.control[endpoint.number] >> (endpoint.is_in ? 16 : 0);
}

// Heads lie in pairs, OUT before IN. Endpoint 1 IN has index 3, so its head is 192 bytes into the
// list.
std::uint32_t usb_device_controller::queue_head(usb_endpoint endpoint) const
{
    return registers_.list_address + (2 * endpoint.number + endpoint.is_in) * head_size;
}

unsigned usb_device_controller::packet_size(usb_endpoint endpoint) const
{
    // Endpoint 0 works without its enable bit.
    bool is_enabled = endpoint.number == 0 || control_bits(endpoint) & control_enable;
    return is_enabled ? fetch(queue_head(endpoint)) >> 16 & 0x7FF : 0;
}

// The order matters: a disabled endpoint is silent even if stalled, and a stalled one answers so
// even if primed. A NAK is recorded, so that firmware that has enabled it gets an interrupt.
usb_handshake usb_device_controller::readiness(usb_endpoint endpoint)
{
    if (packet_size(endpoint) == 0)
        return usb_handshake::silence;
    if (control_bits(endpoint) & control_stall)
        return usb_handshake::stall;
    if (registers_.primed >> endpoint.bit() & 1)
        return usb_handshake::ack;
    registers_.nak |= 1u << endpoint.bit();
    update_interrupt();
    return usb_handshake::nak;
}

void usb_device_controller::load(usb_endpoint endpoint, std::uint32_t descriptor)
{
    // Cleared first and set again at the very end, so each early return leaves the endpoint
    // without a transfer.
    registers_.primed &= ~(1u << endpoint.bit());
    if (descriptor & terminate)
        return;
    transfer &current = transfers_[endpoint.bit()];
    current.descriptor = descriptor & link_mask;
    current.token = fetch(current.descriptor + descriptor_token);
    if (!(current.token & token_active))
        return;
    for (unsigned page = 0; page < current.pages.size(); ++page)
        current.pages[page] = fetch(current.descriptor + descriptor_pages + 4 * page);
    // The first page pointer also says where in the page the data starts: 0x20001234 gives offset
    // 0x234.
    current.offset = current.pages[0] % page_size;
    store(queue_head(endpoint) + head_current, current.descriptor);
    store(queue_head(endpoint) + head_token, current.token);
    registers_.primed |= 1u << endpoint.bit();
}

// Calls `copy` with each piece of memory that the next `count` bytes are in.
template <typename Copy>
void usb_device_controller::move(usb_endpoint endpoint, std::uint32_t count, Copy copy)
{
    transfer &current = transfers_[endpoint.bit()];
    // The bytes left are in the token from bit 16 on. With 512 left, 64 bytes turn 0x02008080 into
    // 0x01C08080. `count` mustn't exceed bytes_left(), or the subtraction would borrow from the
    // bits above.
    current.token -= count << 16;
    store(queue_head(endpoint) + head_token, current.token);
    while (count > 0) {
        if (current.offset / page_size >= current.pages.size())
            return report_misuse(name, "a transfer is longer than its descriptor's five pages");
        // A piece ends at a page boundary, as the next page may be elsewhere in memory. From
        // offset 0xFF0, 64 bytes are split into 16 and 48.
        std::uint32_t within = current.offset % page_size,
                      size = std::min(count, page_size - within);
        copy(device_memory(
            name, current.pages[current.offset / page_size] / page_size * page_size + within,
            size));
        current.offset += size;
        count -= size;
    }
}

// Writes the final token back to the descriptor and the queue head, then goes on with the chain. A
// descriptor that doesn't ask for an interrupt finishes without a completion bit, unless there was
// an error.
void usb_device_controller::retire(usb_endpoint endpoint, std::uint32_t error_bits)
{
    const transfer &current = transfers_[endpoint.bit()];
    std::uint32_t token = (current.token & ~token_active) | error_bits;
    store(current.descriptor + descriptor_token, token);
    store(queue_head(endpoint) + head_token, token);
    if (token & token_interrupt || error_bits) {
        registers_.complete |= 1u << endpoint.bit();
        registers_.status |= status_transfer | (error_bits ? status_error : 0);
    }
    // Must follow the stores above, as load() overwrites `current` and the head's token. After an
    // error the chain stops here.
    load(endpoint, error_bits ? terminate : fetch(current.descriptor));
    update_interrupt();
}

// Doesn't ask readiness(): a setup packet is taken even while endpoint 0 is stalled or has no
// transfer. It ends the stall and drops transfers in both directions. The bytes are in memory
// before the status announces them.
void usb_device_controller::take_setup(const usb_setup_packet &packet)
{
    for (unsigned i = 0; i < packet.size(); ++i)
        device_write(name, queue_head({}) + head_setup + i, packet[i], 1);
    registers_.control[0] &= ~in_both_halves(control_stall);
    registers_.primed &= ~in_both_halves(1);
    registers_.setup_status |= 1;
    registers_.status |= status_transfer;
    update_interrupt();
}

usb_handshake usb_device_controller::take_packet(unsigned number,
                                                 std::span<const std::uint8_t> packet)
{
    usb_endpoint endpoint{number, false};
    if (usb_handshake answer = readiness(endpoint); answer != usb_handshake::ack)
        return answer;
    const transfer &current = transfers_[endpoint.bit()];
    if (packet.size() > current.bytes_left()) {
        retire(endpoint, token_buffer_error | token_halted);
        return usb_handshake::silence;
    }
    // Has to be worked out before move(), whose callback shortens `packet`.
    bool is_short = packet.size() < packet_size(endpoint);
    move(endpoint, packet.size(), [&](std::span<std::byte> memory) {
        std::ranges::copy(std::as_bytes(packet.first(memory.size())), memory.begin());
        packet = packet.subspan(memory.size());
    });
    // A short packet ends the transfer even when there is room left. With packets of 64 bytes, 100
    // bytes come as 64 and 36, and the second retires the descriptor. An empty packet counts as
    // short.
    if (is_short || current.bytes_left() == 0)
        retire(endpoint);
    return usb_handshake::ack;
}

usb_handshake usb_device_controller::give_packet(unsigned number, std::vector<std::uint8_t> &data)
{
    usb_endpoint endpoint{number, true};
    if (usb_handshake answer = readiness(endpoint); answer != usb_handshake::ack)
        return answer;
    const transfer &current = transfers_[endpoint.bit()];
    std::uint32_t size = std::min(current.bytes_left(), packet_size(endpoint));
    move(endpoint, size, [&](std::span<std::byte> memory) {
        auto *bytes = reinterpret_cast<const std::uint8_t *>(memory.data());
        data.insert(data.end(), bytes, bytes + memory.size());
    });
    // A last packet of full size doesn't show the host that the data has ended. If 512 bytes go
    // out in a packet of 512, the transfer stays primed with 0 bytes left; the next call gives an
    // empty packet, whose size differs, and retires it.
    bool zero_length_follows = size == packet_size(endpoint) && current.token & token_interrupt &&
                               !(fetch(queue_head(endpoint)) & head_no_zero_length);
    if (current.bytes_left() == 0 && !zero_length_follows)
        retire(endpoint);
    return usb_handshake::ack;
}

}  // namespace machine
