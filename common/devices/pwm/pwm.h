// pwm.h: pulse-width modulated outputs, which set a voltage or a current.
//
// A block's cycle has two semicycles. The first cycle begins after a delay. Lengths are in counts
// of the block's time base: 0 counts bus clocks, and each step up to 6 makes a count ten times as
// long. Each block belongs to whoever made its handle. The setters do nothing for a null handle.
#pragma once

#include <cstdint>

struct pwm_t;

// Return null when memory is short. The caller frees the handle with mem_free().

// The block stays off. What the delay mode, 0 or 1, changes is the hardware's secret.
pwm_t *pwm_create(unsigned block, std::uint8_t delay_mode, std::uint16_t delay_cnt,
                  std::uint16_t first_semicycle, std::uint16_t second_semicycle, bool active_high,
                  std::uint8_t timebase);
// A block whose cycle always has 2^width counts, for pwm_set_duty() only.
pwm_t *pwm_create_full_cycle(unsigned block, unsigned width, std::uint8_t timebase);

std::uint16_t pwm_get_first_semicycle(const pwm_t *pwm);
std::uint16_t pwm_get_second_semicycle(const pwm_t *pwm);

// Starts the block anew with these lengths, below 0xFFFF in sum, and keeps them in the handle. The
// block keeps its delay and time base, which only pwm_set_duty() and pwm_program() set.
void pwm_set_semicycles(pwm_t *pwm, std::uint32_t first_semicycle, std::uint32_t second_semicycle);
// The same for a running block, without a break if the lengths allow that.
void pwm_update_semicycles(pwm_t *pwm, std::uint32_t first_semicycle,
                           std::uint32_t second_semicycle);
// Starts the block with all that the handle holds, or switches it off when the low 16 bits of the
// value are 0. With a full cycle, the value is the length of the second semicycle, cut to `width`
// bits.
void pwm_set_duty(pwm_t *pwm, std::uint32_t value);
// Starts the block with all of these, which the handle doesn't remember. A time base of -1 is the
// handle's.
void pwm_program(pwm_t *pwm, std::uint8_t delay_mode, std::uint32_t delay_cnt,
                 std::uint32_t first_semicycle, std::uint32_t second_semicycle, int timebase);

// Switches every block off, for a halt.
void pwm_stop_all();

// Sets up the board's outputs, and registers the power driver "hvps" and the command "pwm".
void pwm_init();
