// smot_tables.cpp: what the mechanism asks of the motors' tables.
#include "common/base/debug/assert.h"
#include "common/scan/motors/stepper_motor.h"
#include "common/scan/settings/scanvar.h"

namespace {

// The steps that a scan takes `before` and `after` its lines, in units of 32.
constexpr struct {
    // In the first row, 125 x 32 = 4000 steps come before the lines and 25 x 32 = 800 after them.
    std::uint32_t dpi;
    scan_cmode colour_mode;
    std::uint32_t before, after;
} offsets[] = {
    {300, SCAN_CMODE_MONO, 125, 25}, {300, SCAN_CMODE_COLOR, 125, 25},
    {600, SCAN_CMODE_MONO, 125, 25}, {600, SCAN_CMODE_COLOR, 31, 6},
    {1200, SCAN_CMODE_MONO, 31, 1},  {1200, SCAN_CMODE_COLOR, 1, 1},
};

}  // namespace

// `speed` is used as an index without a check, so it must be a row of the flatbed's table.
unsigned smot_step_fb_microsteps(std::uint8_t speed)
{
    return smot_flatbed_config.speeds[speed].microsteps;
}

// The feeder has no rows for 1200 dpi, so those speeds must not be passed here.
unsigned smot_step_adf_microsteps(std::uint8_t speed)
{
    return smot_feeder_config.speeds[speed].microsteps;
}

// Reads the constant tables only, so the motors needn't have been created yet.
void smot_step_get_ramp_blocks(std::int8_t motor, std::uint8_t speed, std::uint32_t *up,
                               std::uint32_t *down)
{
    if (motor != smot_flatbed && motor != smot_feeder) {
        LOG_LINE(smot_log_id, LOG_ERR, "mt motor_ID error  \n");
        return;
    }
    auto speeds = (motor == smot_flatbed ? smot_flatbed_config : smot_feeder_config).speeds;
    if (speed >= speeds.size()) {
        LOG_LINE(smot_log_id, LOG_ERR, "mt %s motor_dpi error  \n",
                 motor == smot_flatbed ? "FB" : "ADF");
        return;
    }
    *up = speeds[speed].ramp_up;
    *down = speeds[speed].ramp_down;
}

void get_fb_motor_offset_steps(std::uint32_t dpi, std::uint8_t colour_mode, std::uint32_t *before,
                               std::uint32_t *after)
{
    DBG_ASSERT_TEXT("o_cmode==SCAN_CMODE_COLOR",
                    colour_mode == SCAN_CMODE_MONO || colour_mode == SCAN_CMODE_COLOR);
    for (const auto &row : offsets) {
        if (row.dpi == dpi && row.colour_mode == colour_mode) {
            *before = row.before;
            *after = row.after;
            return;
        }
    }
    // Only the listed pairs are known. Any other dpi halts here, since neither result has been
    // set.
    LOG_LINE(smot_log_id, LOG_ERR, "%s: INVALID DPI\n", __func__);
    DBG_ASSERT_TEXT("0", false);
}

// Reads the motor's own copy, so the motor must have been created.
std::uint16_t smot_step_get_tvt(std::int8_t motor, std::uint8_t speed)
{
    return stmotor_of(motor).tvt.at(speed);
}

// A move that is under way keeps the old value: `smot_step_move()` writes the block's table only
// when a move starts.
void smot_step_set_tvt(std::int8_t motor, std::uint8_t speed, std::uint16_t value)
{
    stmotor_of(motor).tvt.at(speed) = value;
}
