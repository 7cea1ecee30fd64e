// asic_ticks.h: how the time is counted in which the kernel's tick stands still.
#pragma once

void asic_ticks_stop();
void asic_ticks_go_on();
