// hvps_pwm.cpp: the outputs that set the print engine's high voltages.
#include "common/base/memory/memory.h"
#include "common/devices/config/pwm_config.h"
#include "common/devices/engine/hvps.h"
#include "common/devices/pwm/pwm.h"

namespace {

// In the order of board_pwm_t. The start delay and the lengths are in bus clocks.
constexpr struct {
    const char *name;
    unsigned block;
    std::uint16_t delay_cnt;
    std::uint16_t first_semicycle;
    std::uint16_t second_semicycle;
} supplies[board_pwm_count] = {
    {"charge", 3, 0, 5005, 10163},
    {"developer", 5, 2, 9708, 5460},
    {"transfer", 4, 4, 6522, 8646},
};

pwm_t *outputs[board_pwm_count];

bool is_output(int index)
{
    return index >= 0 && index < board_pwm_count;
}

}  // namespace

void hvps_pwm_setup()
{
    constexpr std::uint8_t delay_mode = 0, bus_clocks = 0;
    constexpr bool active_high = false;
    bool is_first_call = outputs[0] == nullptr;
    for (int i = 0; i < board_pwm_count; ++i) {
        const auto &supply = supplies[i];
        mem_free(outputs[i]);
        outputs[i] = pwm_create(supply.block, delay_mode, supply.delay_cnt, supply.first_semicycle,
                                supply.second_semicycle, active_high, bus_clocks);
    }
    if (is_first_call)
        hvps_init();
}

pwm_t *board_pwm_lookup(int index)
{
    return is_output(index) ? outputs[index] : nullptr;
}

const char *board_pwm_name(int index)
{
    return is_output(index) ? supplies[index].name : nullptr;
}
