// pwm_config.h: the pulse outputs that the board names. They drive the high-voltage supplies.
#pragma once

struct pwm_t;

// Creates the outputs again, all off: at the start, and whenever power comes back.
void hvps_pwm_setup();

// `index` counts the outputs: charge, developer, transfer. Return null beyond them.
pwm_t *board_pwm_lookup(int index);
const char *board_pwm_name(int index);
