// pll_config.h: how the PLL of the laser's serial outputs is set on this board.
#pragma once

#include <cstdint>

// For the control registers PLL1_CR0, PLL1_CR1 and PLL1_CR2.
std::uint32_t pll_cfg_reg0();
std::uint32_t pll_cfg_reg1();
std::uint32_t pll_cfg_reg2();

// How many outputs the PLL drives: see hips_pll.h.
unsigned hips_pll_num_chans();
