// asic_ticks.h: accounts for the time during which the kernel's tick is stopped.
#pragma once

void asic_ticks_stop();
void asic_ticks_go_on();
