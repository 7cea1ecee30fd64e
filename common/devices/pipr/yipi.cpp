// yipi.cpp: the YIPI stage, of which only the registers are known.
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/saved_registers.h"
#include "common/devices/pipr/stages.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

namespace {

enum yipi_register : std::uint32_t {
    yccr = yipi_base + 0x00,
    ycfr = yipi_base + 0x04,
    first_parameter = yipi_base + 0x08,  // of four
    yiwr = yipi_base + 0x18,             // the width
    first_state = yipi_base + 0x2C,
    second_state = yipi_base + 0x30,
};

saved_registers<first_state, second_state> state;

}  // namespace

int yipi_set_config(const yipi_cfg_t *cfg)
{
    register_set(yccr, {{31, 1, cfg->yccr_bit31},
                        {30, 1, cfg->yccr_bit30},
                        {29, 1, cfg->yccr_bit29},
                        {28, 1, cfg->yccr_bit28},
                        {24, 2, cfg->yccr_bits24_25},
                        {12, 10, cfg->yccr_bits12_21},
                        {0, 10, cfg->yccr_bits0_9}});
    const std::uint8_t *high = cfg->ycfr_high, *low = cfg->ycfr_low;
    register_set(ycfr, {{28, 4, high[0]},
                        {24, 4, high[1]},
                        {20, 4, high[2]},
                        {16, 4, high[3]},
                        {12, 2, low[0]},
                        {8, 2, low[1]},
                        {4, 2, low[2]},
                        {0, 2, low[3]}});
    std::uint32_t address = first_parameter;
    for (const auto &parameter : cfg->parameters) {
        register_write(address, {{16, 16, parameter.high}, {0, 16, parameter.low}});
        address += 4;
    }
    return 0;
}

int yipi_set_width(std::uint32_t width)
{
    bus_write32(yiwr, width);
    return 0;
}

int yipi_save_state(std::uint8_t slot)
{
    if (slot >= pipr_slots)
        return -1;
    state.save(slot);
    return 0;
}

int yipi_restore_state(std::uint8_t slot)
{
    if (slot >= pipr_slots)
        return -1;
    state.restore(slot);
    return 0;
}

void yipi_dump_regs()
{
    register_dump(
        0, {{ycfr, "YIPI ycfr 0x%lx\n"}, {yccr, "YIPI yccr 0x%lx\n"}, {yiwr, "YIPI yiwr %ld\n"}});
}

void yipi_init()
{
    constexpr yipi_cfg_t built_in;
    yipi_set_config(&built_in);
}
