// device_controller.h: the chip's USB 2.0 device controller, which works from queue heads and
// chains of transfer descriptors (dTD) in memory. common/devices/usb/usb_registers.h describes
// both.
//
// The model's own choices: it has 16 endpoints; priming and flushing take no time, so the tripwires
// never trip; a setup packet flushes endpoint 0; only a dTD that asks for an interrupt ends with a
// zero-length packet. There are no data toggles, frames or isochronous transfers.
#pragma once

#include <array>
#include <functional>
#include <vector>

#include "machine/core/bus.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

using usb_setup_packet = std::array<std::uint8_t, 8>;

enum class usb_handshake { ack, nak, stall, silence };

struct usb_endpoint {
    unsigned number = 0;
    bool is_in = false;

    // The number of its bit in the controller's registers.
    unsigned bit() const { return number + (is_in ? 16 : 0); }
    // The number of its queue at the host: control transfers of both directions wait in queue 0.
    unsigned queue_number() const { return number == 0 ? 0 : bit(); }
};

class usb_device_controller : public device {
public:
    static constexpr std::uint32_t window_size = 0x200;
    static constexpr unsigned endpoints = 16;

    explicit usb_device_controller(interrupt_line interrupt) : interrupt_{interrupt} {}

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

    // --- for the cable

    // `changed` is called when the firmware has done something that the host may notice. It gets
    // the bits of the endpoints that may answer otherwise now.
    void on_change(std::function<void(std::uint32_t endpoint_bits)> changed)
    {
        changed_ = std::move(changed);
    }

    // Whether a host can see the device.
    bool is_running() const;
    void begin_reset();
    // Whether the firmware has acknowledged the reset's interrupt.
    bool reset_was_noticed() const;
    // Returns whether the port works at high speed.
    bool end_reset(bool host_has_high_speed);
    void disconnect();

    // The longest packet that the endpoint takes or gives, 0 while it isn't enabled.
    unsigned packet_size(usb_endpoint endpoint) const;
    void take_setup(const usb_setup_packet &packet);
    // A packet for an OUT endpoint. Silence: the endpoint isn't enabled, or the packet is too long.
    usb_handshake take_packet(unsigned number, std::span<const std::uint8_t> packet);
    // Appends the next packet of an IN endpoint to `data`.
    usb_handshake give_packet(unsigned number, std::vector<std::uint8_t> &data);

private:
    // The dTD that an endpoint works on.
    struct transfer {
        std::uint32_t descriptor = 0;
        std::uint32_t token = 0;
        std::array<std::uint32_t, 5> pages{};
        std::uint32_t offset = 0;  // from the start of the first page

        std::uint32_t bytes_left() const { return token >> 16 & 0x7FFF; }
    };

    void write_command(std::uint32_t value);
    void write_endpoint_control(unsigned number, std::uint32_t value);
    std::uint32_t status() const;
    void update_interrupt();

    // The endpoint's half of ENDPTCTRL, in the low 16 bits.
    std::uint32_t control_bits(usb_endpoint endpoint) const;
    std::uint32_t queue_head(usb_endpoint endpoint) const;
    usb_handshake readiness(usb_endpoint endpoint);
    void load(usb_endpoint endpoint, std::uint32_t descriptor);
    template <typename Copy>
    void move(usb_endpoint endpoint, std::uint32_t count, Copy copy);
    void retire(usb_endpoint endpoint, std::uint32_t error_bits = 0);

    struct registers {
        std::uint32_t command = 0, status = 0, interrupt_enable = 0, address = 0, list_address = 0;
        std::uint32_t burst_size = 0, nak = 0, nak_enable = 0, port = 0, mode = 0;
        std::uint32_t setup_status = 0, primed = 0, complete = 0;
        std::array<std::uint32_t, endpoints> control{};
    };

    interrupt_line interrupt_;
    std::function<void(std::uint32_t)> changed_ = [](std::uint32_t) {};
    registers registers_;
    std::array<transfer, 2 * endpoints> transfers_;  // by endpoint bit
};

}  // namespace machine
