/*
 * Sets the PWM outputs of the high-voltage supplies and switches the pin that enables them.
 * hvps_init() notes the board's semicycles; from these, or from a stored level, hvps_on() works
 * out how to divide each cycle, whose length stays the same. The command "hvps on" uses the same
 * functions, with a timer that calls hvps_off() after the test.
 */
#include "common/devices/engine/hvps.h"

#include <algorithm>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/config/pwm_config.h"
#include "common/devices/engine/output_pin.h"
#include "common/devices/pwm/pwm.h"
#include "common/settings/nvram/stored_record.h"

namespace {

constexpr int counts_per_density_step = 400;
// The command "hvps on" is for a measurement, and must not leave the voltages on.
constexpr std::uint32_t longest_test_ticks = 10 * TX_TICKS_PER_SECOND;

struct hvps_settings {
    std::uint16_t first_semicycle[board_pwm_count] = {};  // 0: the board's
};

struct {
    output_pin enable;
    tx_timer test_timer;
    stored_record<hvps_settings> settings;
    int board_first[board_pwm_count] = {};  // the board's first semicycles
    int cycle[board_pwm_count] = {};        // both semicycles together
} hvps;

int first_semicycle(int supply)
{
    int stored = hvps.settings->first_semicycle[supply];
    return stored != 0 ? stored : hvps.board_first[supply];
}

int run_hvps(int argc, char **argv)
{
    std::string_view word = argc == 2 ? argv[1] : "";
    if (argc == 1) {
        cmd_printf("high voltage %s\n", hvps.enable.is_on() ? "on" : "off");
    } else if (word == "on") {
        // A second "hvps on" ends here too, so it doesn't prolong a running test.
        if (hvps.enable.is_on())
            return CMD_OK;  // perhaps for a page, which the timer must not spoil
        hvps_on(0);
        // This must follow hvps_on(), which stops the timer.
        tx_timer_change(hvps.test_timer, longest_test_ticks, 0);
        tx_timer_activate(hvps.test_timer);
    } else if (word == "off") {
        hvps_off();
    } else {
        return CMD_USAGE_ERROR;
    }
    return CMD_OK;
}

int configure(int argc, char **argv)
{
    if (argc == 1) {
        for (int i = 0; i < board_pwm_count; ++i)
            cmd_printf("%d %-10s %d of %d\n", i, board_pwm_name(i), first_semicycle(i),
                       hvps.cycle[i]);
        return CMD_OK;
    }
    std::uint32_t supply, counts;
    // The supply is checked before it serves as an index. Counts stay below the whole cycle, which
    // leaves at least 1 for the second semicycle.
    if (argc != 3 || str_to_u32(argv[1], &supply) != 0 || str_to_u32(argv[2], &counts) != 0 ||
        supply >= board_pwm_count || counts >= static_cast<std::uint32_t>(hvps.cycle[supply]))
        return CMD_USAGE_ERROR;
    // The outputs take the new level at the next hvps_on().
    int result = hvps.settings.change(
        [=](hvps_settings &s) { s.first_semicycle[supply] = static_cast<std::uint16_t>(counts); });
    return result == 0 ? CMD_OK : CMD_ERROR;
}

constexpr cmd_definition commands[] = {
    {"hvps", "Show or switch the high voltages", "[on | off]", "They stay on for 10 s.", run_hvps},
    {"cfg_hvps", "Show or store the levels of the high voltages", "[<supply> <counts>]",
     "0 counts bring the board's level back.", configure},
};

}  // namespace

void hvps_on(int darker)
{
    // If a page begins during a test, the timer must not switch its voltages off halfway.
    tx_timer_deactivate(hvps.test_timer);
    for (int i = 0; i < board_pwm_count; ++i) {
        int first =
            first_semicycle(i) + (i == board_pwm_developer ? darker * counts_per_density_step : 0);
        // Both semicycles keep at least 1 count. In a cycle of 2000, a first semicycle of 1500
        // with `darker` 2 would be 2300; it becomes 1999, and the second 1.
        first = std::clamp(first, 1, hvps.cycle[i] - 1);
        pwm_set_duty(board_pwm_lookup(i), 1);  // on, which also loads the start delay
        pwm_set_semicycles(board_pwm_lookup(i), first, hvps.cycle[i] - first);
    }
    // The pin comes last, when all outputs have their levels; hvps_off() goes the other way round.
    hvps.enable.set(true);
}

void hvps_off()
{
    tx_timer_deactivate(hvps.test_timer);
    hvps.enable.set(false);
    for (int i = 0; i < board_pwm_count; ++i)
        pwm_set_duty(board_pwm_lookup(i), 0);
}

void hvps_init()
{
    for (int i = 0; i < board_pwm_count; ++i) {
        // This must be read before the first hvps_on(), which overwrites the semicycles in the
        // PWM.
        hvps.board_first[i] = pwm_get_first_semicycle(board_pwm_lookup(i));
        hvps.cycle[i] = hvps.board_first[i] + pwm_get_second_semicycle(board_pwm_lookup(i));
    }
    hvps.settings.open("PWM ", 1);
    hvps.enable.open(engine_config().high_voltage_enable);
    dbg_register_assert_hook([] { hvps.enable.set(false); });
    // The command sets the time.
    tx_timer_create(
        hvps.test_timer, "hvpsTimer", [](std::uintptr_t) { hvps_off(); }, 0, 0, 0, false);
    cmd_register_all(commands);
}
