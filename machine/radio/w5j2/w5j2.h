// w5j2.h: the W5J2, a Wi-Fi module that does the 802.11 itself.
//
// The driver loads the firmware in numbered blocks over the command port, endpoint 1. The module
// answers each with a 32-bit 0, refuses damaged and misplaced ones, and reports when the firmware
// runs. From then on endpoint 1 carries commands, answers and events, and endpoint 2 data.
#pragma once

#include <memory>

#include "machine/radio/w5j2/w5j2_core.h"
#include "machine/usb/host_port.h"

namespace machine {

class w5j2 : public usb_module {
public:
    w5j2(air &around, const mac_address &address) : air_{around}, address_{address} {}

    std::span<const std::uint8_t> device_descriptor() const override;
    std::span<const std::uint8_t> configuration_descriptor() const override;
    usb_result control(const usb_setup_packet &setup, std::span<const std::uint8_t> data) override;
    bool take(unsigned endpoint, std::span<const std::uint8_t> transfer) override;
    void power(bool on) override;
    void suspend(bool suspended) override;

    // For tests.
    unsigned blocks_to_refuse = 0;  // from the next one on
    bool starts_silently = false;   // the firmware doesn't report that it runs
    bool claims_5_ghz = false;      // the firmware reports the 5 GHz band, which isn't in the air

    // The running firmware, or null.
    w5j2_core *core() { return core_.get(); }

private:
    bool take_block(frame_view transfer);
    void start_core();

    air &air_;
    const mac_address address_;
    std::uint32_t next_block_ = 0, next_address_ = 0;
    std::unique_ptr<w5j2_core> core_;
    event starting_{[this] { start_core(); }};
};

}  // namespace machine
