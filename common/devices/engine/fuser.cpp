/*
 * Holds the fuser's temperature by switching its heater on or off once per engine tick.
 * dec_fuser_regulate() takes the temperature from the thermistor's voltage, lets judge() turn it
 * into a state, and heats only while that state is heating or ready and the target isn't reached.
 * The off state and the three faults persist until dec_fuser_start(), which also restarts the
 * warm-up count.
 */
#include "common/devices/engine/fuser.h"

#include <algorithm>
#include <functional>
#include <optional>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/engine/adc.h"
#include "common/devices/engine/engine_timer.h"
#include "common/devices/engine/output_pin.h"

namespace {

// Degrees Celsius.
constexpr int lowest_target = 175;
constexpr int highest_target = 195;
constexpr int ready_below_target = 3;  // so far below its target the fuser counts as ready
// Both lie inside the range that fixes toner, so that no badly fixed sheet leaves the printer.
constexpr int too_cold_celsius = 168;
constexpr int too_hot_celsius = 206;
// 20'000 ms are 400 ticks, so the 401st tick in a row that isn't ready ends as too_slow.
constexpr std::uint32_t longest_warm_up_ticks = engine_ticks_of_ms(20'000);

// The thermistor's voltage from 0 degrees on.
constexpr int table_step_celsius = 10;
// Entry i belongs to i * 10 degrees, so the table ends at 260. The voltages must fall strictly:
// the search relies on their order, and equal neighbours would make the interpolation divide by
// zero.
constexpr int thermistor_mv[] = {3279, 3265, 3243, 3212, 3167, 3107, 3027, 2926, 2802,
                                 2655, 2488, 2305, 2112, 1914, 1718, 1529, 1352, 1190,
                                 1043, 912,  796,  696,  608,  532,  466,  410,  361};

// In the order of fuser_state, whose value is the index.
constexpr const char *state_names[] = {"off",      "heating", "ready",
                                       "too slow", "too hot", "sensor broken"};

struct {
    output_pin heater;
    fuser_state state = fuser_state::off;
    int target = lowest_target;
    bool was_ready = false;  // since the start
    std::uint32_t ticks_heating = 0;
} fuser;

// Empty outside the table: the thermistor is open or shorted.
std::optional<int> read_celsius()
{
    auto mv = static_cast<int>(dec_adc_read_mv(board_adc_lookup(board_adc_fuser)));
    // Finds the first entry below the measured voltage. For 1000 mV that is 912, and the colder
    // neighbour is 1043 at 180 degrees, so the result is 180 + 43 * 10 / 131 = 183.
    const int *hotter = std::ranges::upper_bound(thermistor_mv, mv, std::greater{});
    if (hotter == std::begin(thermistor_mv) || hotter == std::end(thermistor_mv))
        return std::nullopt;
    const int *colder = hotter - 1;
    return static_cast<int>(colder - thermistor_mv) * table_step_celsius +
           (*colder - mv) * table_step_celsius / (*colder - *hotter);
}

fuser_state judge(std::optional<int> celsius)
{
    if (!celsius)
        return fuser_state::sensor_broken;
    if (*celsius >= too_hot_celsius)
        return fuser_state::too_hot;
    if (*celsius >= fuser.target - ready_below_target) {
        fuser.was_ready = true;
        // A later dip gets the full warm-up time again, unless it falls below too_cold_celsius.
        fuser.ticks_heating = 0;
        return fuser_state::ready;
    }
    if ((fuser.was_ready && *celsius < too_cold_celsius) ||
        ++fuser.ticks_heating > longest_warm_up_ticks)
        return fuser_state::too_slow;
    return fuser_state::heating;
}

bool is_regulated()
{
    return fuser.state == fuser_state::heating || fuser.state == fuser_state::ready;
}

int show_fuser(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("fuser %s, heater %s, target %d C", state_names[static_cast<int>(fuser.state)],
               fuser.heater.is_on() ? "on" : "off", fuser.target);
    if (std::optional<int> celsius = read_celsius())
        cmd_printf(", now %d C", *celsius);
    cmd_printf("\n");
    return CMD_OK;
}

}  // namespace

void dec_fuser_start()
{
    // The heater stays off until the next dec_fuser_regulate() has measured.
    fuser.state = fuser_state::heating;
    fuser.was_ready = false;
    fuser.ticks_heating = 0;
}

void dec_fuser_stop()
{
    fuser.state = fuser_state::off;
    fuser.heater.set(false);
}

void dec_fuser_set_target(int celsius)
{
    DBG_ASSERT(celsius >= lowest_target && celsius <= highest_target);
    fuser.target = celsius;
}

fuser_state dec_fuser_regulate()
{
    if (!is_regulated())
        return fuser.state;
    std::optional<int> celsius = read_celsius();
    fuser.state = judge(celsius);
    // is_regulated() already sees the new state. It is false for a broken sensor, so the empty
    // temperature isn't read, and any fault switches the heater off here.
    fuser.heater.set(is_regulated() && *celsius < fuser.target);
    return fuser.state;
}

void dec_fuser_init()
{
    fuser.heater.open(engine_config().heater);
    dbg_register_assert_hook(dec_fuser_stop);
    cmd_register("fuser", "Show the fuser's temperature", "", nullptr, show_fuser, cmd_harmless);
}
