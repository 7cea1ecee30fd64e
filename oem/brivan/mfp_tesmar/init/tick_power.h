// tick_power.h: the power driver "tick", which stops the kernel's tick while the core sleeps.
#pragma once

void tick_pwr_init();
