// stepper_motor.h: the record of a motor, and what the sources of the driver share. Callers use
// smot_step.h.
//
// The driver hands a move to the motor's stepper block as commands, each a number of equal steps:
// short ones with a period each for the ramps, long ones between. Counts here are in microsteps.
#pragma once

#include <cstdint>
#include <vector>

#include "common/base/debug/logger.h"
#include "common/devices/cdma/cdma.h"
#include "common/scan/motors/smot_step.h"
#include "kits/board/bus.h"
#include "kits/kernel/kernel.h"

constexpr logger_log_id_t smot_log_id = logger_id(LOG_SCAN, 5);

// What the setup registers do isn't known: they take fixed values.
enum stepper_register : std::uint32_t {
    step_control = 0x00,
    step_action = 0x04,
    step_line_sync = 0x08,
    step_setup_0c = 0x0C,
    step_setup_10 = 0x10,
    step_setup_14 = 0x14,
    step_tvt_table = 0x18,  // nine values, two a register
    step_seq_table = 0x2C,
    step_outputs = 0x44,
    step_setup_4c = 0x4C,
    step_period = 0x50,  // five registers take a command
    step_acc_incr = 0x54,
    step_pwm_m = 0x58,
    step_command = 0x5C,
    step_load = 0x60,
    step_empty = 0x64,
    step_busy = 0x74,
    step_counter = 0x78,
    step_interrupt_enable = 0x84,
    step_interrupt_pending = 0x88,
    step_interrupt_clear = 0x8C,
    step_stop_request = 0x90,
};

constexpr std::uint32_t control_run = 1u << 0;
constexpr std::uint32_t control_dma = 1u << 1;

constexpr std::uint32_t action_abort = 1u << 0;
constexpr std::uint32_t action_clear_counter = 1u << 4;
constexpr std::uint32_t action_reset_queue = 1u << 8;

constexpr std::uint32_t line_sync_on = 1u << 20;
constexpr std::uint32_t line_sync_increment_bits = 0xFFFF;  // one less than the increment

// A command's `word`: the number of steps in the upper half, and these bits.
constexpr unsigned command_steps_shift = 16;
constexpr std::uint32_t command_endless = 1u << 15;
constexpr std::uint32_t command_line_sync = 1u << 12;
constexpr std::uint32_t command_forward = 1u << 5;
constexpr std::uint32_t command_endless_forward = 1u << 4;
constexpr std::uint32_t command_step = 1;  // else the motor holds for so many step times

constexpr std::uint32_t empty_no_command = 1u << 0;  // none is loaded
constexpr std::uint32_t event_command_consumed = 1u << 8;
constexpr std::uint32_t stop_request_stop = 1u << 8;
constexpr std::uint32_t setup_14_value = 62;

constexpr std::uint32_t posthold_steps = 32;  // step times for which a motor holds after its move

// What the command does that an interrupt has loaded last. Moves by DMA leave stmotor_holding.
enum stmotor_state : std::uint8_t {
    stmotor_holding,
    stmotor_ramp_up,
    stmotor_constant,
    stmotor_ramp_down,
    stmotor_postholding,
    stmotor_created,  // before the first move
};

// In the order of the block's registers from step_period on. stmotor_speed_t says how long a
// microstep lasts with `period` and `pwm_m`.
struct stmotor_command_t {
    std::uint32_t period;
    std::uint32_t acc_incr;
    std::uint32_t pwm_m;
    std::uint32_t word;
    std::uint32_t load;
};

struct stmotor_t {
    std::int8_t number = 0;
    const smot_motor_config_t *config = nullptr;
    std::uint32_t base = 0;
    unsigned interrupt = 0;
    std::uint32_t dma_request = 0;
    std::vector<std::uint16_t> tvt;  // the current's shape, by speed
    smot_stop_check stop_check = nullptr;
    tx_event_flags move_events;

    // The move.
    const stmotor_speed_t *speed = nullptr;
    std::vector<std::uint32_t> accel, decel;  // the periods of the ramps' blocks
    bool forward = true;
    std::uint32_t total = 0;
    std::uint32_t up_end = 0;      // where the ramp up ends
    std::uint32_t down_start = 0;  // and where the ramp down begins
    bool line_sync = false;
    std::uint32_t ls_start_pos = 0;

    // Fed by interrupts.
    stmotor_state state = stmotor_created;
    std::uint32_t remaining = 0;   // microsteps that no command has yet
    bool posthold_is_due = false;  // the hold after the move is still to come
    bool stop_requested = false;

    // Fed by the DMA controller.
    cdma_handle_t channel = nullptr;
    cdma_chain_t *stmotor_cdma_chain = nullptr;
    bool busy = false;                       // commands are still to be moved
    std::vector<std::uint32_t> cruise_ends;  // of each command before the ramp down

    // Where it is.
    std::int64_t eighths = -8;     // the position in eighths of a step; -8 is "unknown"
    std::uint32_t last_count = 0;  // the block's count at that position

    std::uint32_t read(stepper_register offset) const { return bus_read32(base + offset); }
    void write(stepper_register offset, std::uint32_t value) const
    {
        bus_write32(base + offset, value);
    }
    void set_bits(stepper_register offset, std::uint32_t bits, bool on) const
    {
        bus_write_bits(base + offset, bits, on ? bits : 0);
    }
};

// The period of each of the ramp's commands. Between the points that the speed's record gives, the
// acceleration is constant.
std::vector<std::uint32_t> stmotor_make_ramp(const stmotor_speed_t &speed, bool up);

// Commands of so many steps or, to hold, step times. `flags` are bits command_endless,
// command_line_sync and command_endless_forward; the others follow from the motor.
stmotor_command_t stmotor_make_command(const stmotor_t &motor, std::uint32_t steps,
                                       std::uint32_t period, std::uint32_t flags);
stmotor_command_t stmotor_make_hold(const stmotor_t &motor, std::uint32_t step_times);

// Counts what the block has done since the last call, and returns the microsteps since the start.
std::uint32_t stmotor_count_steps(stmotor_t &motor);
// The block stops where it is, and forgets its commands and its count.
void stmotor_halt(stmotor_t &motor);

// --- the two ways to feed a prepared move. The block stands, and its queue is empty.

void stmotor_start_by_interrupt(stmotor_t &motor);
void stmotor_serve_interrupt(std::uint32_t number);

void stmotor_start_by_dma(stmotor_t &motor);
// The commands of such a move: the ends of those before the ramp down go to cruise_ends.
std::vector<stmotor_command_t> stmotor_plan_move(stmotor_t &motor);
// Drops what comes before the ramp down. Safe in an interrupt.
void stmotor_skip_to_ramp_down(stmotor_t &motor);

// --- the chips that drive the motors

void stmotor_open_pins();
// `microsteps` in a step: 1, 2 or 8.
void stmotor_set_step_mode(std::int8_t motor, unsigned microsteps);
void stmotor_set_direction(std::int8_t motor, bool forward);
void stmotor_set_enable(std::int8_t motor, bool on);
// Lets both chips sleep, or wakes them.
void stmotor_set_asleep(bool asleep);

stmotor_t &stmotor_of(std::int8_t motor);
void stmotor_cmd_init();
