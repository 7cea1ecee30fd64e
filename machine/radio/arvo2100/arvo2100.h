// arvo2100.h: the ARVO2100, a Wi-Fi module that leaves most of 802.11 to its driver.
//
// The driver loads the firmware into the module's two memories with control requests, and releases
// the core. That starts only if both images are intact. From then on the bulk endpoints carry
// messages, which arvo_core understands.
#pragma once

#include <map>
#include <memory>

#include "machine/radio/arvo2100/arvo_core.h"
#include "machine/usb/host_port.h"

namespace machine {

class arvo2100 : public usb_module {
public:
    // What control requests reach: two memories, which can be written while the core is held, and
    // not read; and registers, of which only `core_control` has a meaning here.
    static constexpr std::uint32_t instructions_start = 0x00010000, instructions_size = 0x20000;
    static constexpr std::uint32_t data_start = 0x00800000, data_size = 0x8000;
    static constexpr std::uint32_t core_control = 0x16101000, core_is_held = 0x100;

    // Bulk endpoints.
    static constexpr unsigned bulk_in = 1, bulk_out = 2;

    arvo2100(air &around, const mac_address &address) : air_{around}, address_{address} {}

    std::span<const std::uint8_t> device_descriptor() const override;
    std::span<const std::uint8_t> configuration_descriptor() const override;
    usb_result control(const usb_setup_packet &setup, std::span<const std::uint8_t> data) override;
    bool take(unsigned endpoint, std::span<const std::uint8_t> transfer) override;
    void power(bool on) override;
    void suspend(bool suspended) override;

    // The running firmware, or null.
    arvo_core *core() { return core_.get(); }

private:
    struct memory {
        std::uint32_t start;
        bytes cells;
    };

    std::uint32_t read(std::uint32_t address) const;
    bool write(std::uint32_t address, frame_view data);
    bool is_held() const;
    void start_core();

    air &air_;
    const mac_address address_;
    memory instructions_, data_;
    std::map<std::uint32_t, std::uint32_t> registers_;
    std::unique_ptr<arvo_core> core_;
    event starting_{[this] { start_core(); }};
};

}  // namespace machine
