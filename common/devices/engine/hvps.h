// hvps.h: the high-voltage power supplies: charge, developer and transfer. Each has a PWM output:
// the longer its first semicycle, the higher the voltage. One pin enables them all.
#pragma once

// `darker` moves the developer's voltage by so many steps of print density, from -2 to 2. May be
// called again between two sheets.
void hvps_on(int darker);
void hvps_off();

// Notes the present levels of the PWM outputs as the board's defaults, loads the levels that
// "cfg_hvps" has stored, and registers that command and "hvps". hvps_pwm_setup() calls it, once.
void hvps_init();
