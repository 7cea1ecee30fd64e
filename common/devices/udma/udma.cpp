#include "common/devices/udma/udma.h"

#include "common/base/debug/assert.h"
#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t config_enable = 1u << 0;
constexpr unsigned config_beat_code_shift = 1;

constexpr std::uint32_t UDMA_USR_BUSY_MASK = 1u << 0;
constexpr std::uint32_t UDMA_USR_DATABUFEMPTY_MASK = 1u << 2;
constexpr std::uint32_t UDMA_USR_CMDBUFEMPTY_MASK = 1u << 4;

constexpr std::uint32_t parameter_burst = 3;  // a field of two bits
constexpr std::uint32_t parameter_wide_bus = 1u << 2;
constexpr std::uint32_t parameter_wide_address = 1u << 3;
constexpr std::uint32_t parameter_bit4 = 1u << 4;

}  // namespace

std::uint32_t udma_pack_config(const udma_cfg_t &cfg)
{
    return (cfg.enable ? config_enable : 0) | cfg.beat_code << config_beat_code_shift |
           cfg.bit3 << 3 | cfg.bit4 << 4;
}

std::uint32_t udma_beat_code(std::uint32_t beats)
{
    if (beats == 8)
        return 1;
    return beats == 16 ? 2 : 0;
}

void udma_decode_config(std::uint32_t base, udma_params_t *params)
{
    std::uint32_t word = bus_read32(base + UDMA_UPR);
    std::uint32_t burst_code = word & parameter_burst;
    DBG_ASSERT_VALUE(burst_code <= 2, burst_code);
    params->longest_burst = static_cast<std::uint8_t>(8 << burst_code);
    params->bus_width = word & parameter_wide_bus ? 64 : 32;
    params->bit4 = word & parameter_bit4;
    params->address_bits = word & parameter_wide_address ? 32 : 16;
}

void udma_pulse_enable(std::uint32_t address)
{
    std::uint32_t config = bus_read32(address);
    bus_write32(address, config & ~config_enable);
    bus_write32(address, config | config_enable);
}

bool udma_is_busy(std::uint32_t base)
{
    std::uint32_t status = bus_read32(base + UDMA_USR);
    if (status & UDMA_USR_BUSY_MASK)
        return true;
    DBG_ASSERT(UDMA_USR_CMDBUFEMPTY_MASK == (UDMA_USR_CMDBUFEMPTY_MASK & status));
    DBG_ASSERT(UDMA_USR_DATABUFEMPTY_MASK == (UDMA_USR_DATABUFEMPTY_MASK & status));
    return false;
}
