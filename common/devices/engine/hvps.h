// hvps.h: the high-voltage power supplies: charge, developer and transfer. Each has a PWM output
// whose first semicycle sets its voltage; one pin enables them all.
#pragma once

// `darker` moves the developer's voltage by so many steps of print density, from -2 to 2. May be
// called again between two sheets.
void hvps_on(int darker);
void hvps_off();

// For hvps_pwm_setup(), once. Loads the block "PWM " and registers "hvps" and "cfg_hvps".
void hvps_init();
