// pwm_config.h: the pulse outputs that the board names. They drive the high-voltage supplies.
#pragma once

struct pwm_t;

// Creates the outputs again, all off: at the start, and whenever power comes back.
void hvps_pwm_setup();

enum board_pwm_t : int {
    board_pwm_charge,
    board_pwm_developer,
    board_pwm_transfer,
    board_pwm_count,
};
// `index` is a board_pwm_t. Return null beyond them.
pwm_t *board_pwm_lookup(int index);
const char *board_pwm_name(int index);
