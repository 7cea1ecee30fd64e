// hvps.h: the high-voltage power supplies: charge, developer and transfer. Each has a PWM output:
// the longer its first semicycle, the higher the voltage. One pin enables them all.
#pragma once

// `darker` moves the developer's voltage by so many steps of print density, from -2 to 2. May be
// called again between two sheets.
void hvps_on(int darker);
void hvps_off();

// Takes the levels that the PWM outputs have now as the board's, loads those that the service has
// stored, and registers the commands "hvps" and "cfg_hvps". hvps_pwm_setup() calls it, once.
void hvps_init();
