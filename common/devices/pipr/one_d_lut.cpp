// one_d_lut.cpp: the tone table.
#include "common/base/shell/cmd.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/stages.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t config = one_d_lut_base;
constexpr std::uint32_t table = one_d_lut_base + 0x1000;
constexpr std::uint32_t entries = 256;
constexpr std::uint32_t entry_mask = 0xFFFF;

constexpr unsigned bypass_bit = 0;
constexpr unsigned access_bit = 31;

}  // namespace

int one_d_lut_load(const std::uint8_t *low_bytes, const std::uint8_t *high_bytes, bool invert)
{
    register_set_bit(config, access_bit, true);
    for (std::uint32_t i = 0; i < entries; ++i)
        bus_write32(table + 4 * i, (high_bytes[i] << 8 | low_bytes[i]) ^ (invert ? entry_mask : 0));
    register_set(config, {{access_bit, 1, 0}, {bypass_bit, 1, 0}});
    return 0;
}

int one_d_lut_bypass(bool bypass)
{
    register_set_bit(config, bypass_bit, bypass);
    return 0;
}

void one_d_lut_dump()
{
    constexpr std::uint32_t per_line = 4;
    cmd_printf("One D LUT SRAM and config register\n");
    register_set_bit(config, access_bit, true);
    for (std::uint32_t i = 0; i < entries; ++i)
        cmd_printf((i + 1) % per_line != 0 ? "%3d: 0x%4lx, " : "%3d: 0x%4lx\n", i,
                   bus_read32(table + 4 * i));
    register_set_bit(config, access_bit, false);
    cmd_printf("1D LUT config register 0x%lx\n", bus_read32(config));
}
