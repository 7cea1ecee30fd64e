// usb_phys.h: the registers of the USB PHYs and their PLL. They only keep their values, but for the
// bit that says that the PLL is ready. The boot loader has left the PLL and both PHYs running.
#pragma once

#include <array>

#include "machine/core/bus.h"

namespace machine {

class usb_phys : public device {
public:
    static constexpr std::uint32_t window_size = 0x100;

    usb_phys()
    {
        words_[pll_setup / 4] = pll_enable;
        for (std::uint32_t phy : {device_phy, wifi_phy})
            words_[(phy + phy_control) / 4] = phy_power;
    }

    std::uint32_t read(std::uint32_t offset) override
    {
        std::uint32_t value = words_[offset / 4];
        return offset == pll_setup && value & pll_enable ? value | pll_ready : value;
    }
    void write(std::uint32_t offset, std::uint32_t value) override { words_[offset / 4] = value; }

private:
    static constexpr std::uint32_t pll_setup = 0x04, pll_enable = 1 << 21, pll_ready = 1 << 23;
    static constexpr std::uint32_t device_phy = 0x40, wifi_phy = 0x80;
    static constexpr std::uint32_t phy_control = 0x0C, phy_power = 1 << 15;

    std::array<std::uint32_t, window_size / 4> words_{};
};

}  // namespace machine
