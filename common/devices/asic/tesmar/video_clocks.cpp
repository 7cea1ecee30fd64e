// video_clocks.cpp: the clocks of the video channels.
#include "common/devices/asic/power/asic_pwr.h"
#include "common/devices/config/video_config.h"
#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t enable_register = 0xF8000020;
constexpr std::uint32_t both_channels = 3;

constexpr std::uint32_t video_clock_register = 0xF9800000;
constexpr std::uint32_t video_clock_divisor = 0xFu << 20;
constexpr std::uint32_t video_clock_undivided = 1u << 20;
constexpr std::uint32_t pixel_clock_register = 0xF980B000;
constexpr std::uint32_t pixel_clock_divisor = 0xF;
constexpr std::uint32_t pixel_clock_undivided = 1;

}  // namespace

void video_clock_gate(bool on)
{
    bus_write_bits(asic_clock_gates, both_channels, on ? both_channels : 0);
}

void video_clock_enable(bool on)
{
    if (!on)
        return video_clock_gate(false);
    bus_write_bits(enable_register, both_channels, both_channels);
    bus_write_bits(video_clock_register, video_clock_divisor, video_clock_undivided);
    bus_write_bits(pixel_clock_register, pixel_clock_divisor, pixel_clock_undivided);
}
