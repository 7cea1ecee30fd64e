// ethernet_mac.h: the Ethernet MAC: address filter, receive checksums, MDIO, and a DMA engine with
// a ring of descriptors for each direction.
//
// Each frame takes its time on the wire. One that finds no free descriptor waits in the cable until
// the driver demands a poll. Frames are lost while MAC and PHY are set to different speeds.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/soc/ethernet_phy.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class ethernet_mac : public device {
public:
    static constexpr std::uint32_t window_size = 0x2000;

    ethernet_mac(ethernet_phy &phy, interrupt_line interrupt);
    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    struct descriptor {
        std::uint32_t address;                         // where it lies in memory
        std::uint32_t status, control, buffer, chain;  // its four words
    };
    using descriptors = std::vector<descriptor>;

    std::uint32_t &reg(std::uint32_t offset) { return registers_[offset / 4]; }
    void reset();
    void set_operation_mode(std::uint32_t mode);
    std::uint32_t dma_status();
    void raise(std::uint32_t events);
    void update_interrupt();
    void finish_mdio();

    static std::optional<descriptor> fetch_owned(std::uint32_t address);
    static std::uint32_t following(const descriptor &current, std::uint32_t list);
    nanoseconds wire_time(std::size_t length) const;
    bool has_speed_of_phy();

    void begin_transmit();
    void finish_transmit();

    void begin_receive();
    void finish_receive();
    bool passes_filter(frame_view received);
    bool matches_address(unsigned slot, frame_view received);
    descriptors find_room(std::size_t length);
    std::uint32_t receive_errors(frame_view received);
    void store(frame received, const descriptors &room);

    ethernet_phy &phy_;
    interrupt_line interrupt_;
    std::array<std::uint32_t, window_size / 4> registers_{};

    frame outgoing_;
    descriptors outgoing_descriptors_;
    bool receive_suspended_ = false;

    event mdio_ends_{[this] { finish_mdio(); }};
    event transmit_ends_{[this] { finish_transmit(); }};
    event receive_ends_{[this] { finish_receive(); }};
};

}  // namespace machine
