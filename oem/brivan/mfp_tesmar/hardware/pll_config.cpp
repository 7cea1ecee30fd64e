// pll_config.cpp: how the PLL of the laser's serial outputs is set on this board. What the words'
// bits mean, only the chip's maker knows.
#include "common/devices/config/pll_config.h"

std::uint32_t pll_cfg_reg0()
{
    return 0x06AB2C1A;
}

std::uint32_t pll_cfg_reg1()
{
    return 0x00C7348A;
}

std::uint32_t pll_cfg_reg2()
{
    return 0x051A2C38;
}

unsigned hips_pll_num_chans()
{
    return 8;
}
