// pwm_board.cpp: the board's own outputs: their start, their power, and the command "pwm".
#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/config/pwm_config.h"
#include "common/devices/pwm/pwm.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr char driver_name[] = "hvps";
int driver = 0;

void list_outputs()
{
    dbg_printf("debug:pwm number_0->n speed_0->255 \n");
    for (int i = 0; const char *name = board_pwm_name(i); ++i)
        dbg_printf(" pwm [%d] %s\n", i, name);
}

// The second argument is the new length of the first semicycle, from 0 to the whole cycle, in
// counts of the output's time base. The texts call it a speed, and give other ranges. The cycle
// stays as long as it is.
int pwm_dbcallback(int argc, char **argv)
{
    std::uint32_t number, first;
    pwm_t *pwm = argc > 2 && str_to_u32(argv[1], &number) == 0
                     ? board_pwm_lookup(static_cast<int>(number))
                     : nullptr;
    if (!pwm) {
        list_outputs();
        return CMD_OK;
    }
    std::uint32_t cycle = pwm_get_first_semicycle(pwm) + pwm_get_second_semicycle(pwm);
    if (str_to_u32(argv[2], &first) != 0 || first > cycle) {
        dbg_printf("debug:pwm number_0->n speed_0->100 \n");
        return CMD_OK;
    }
    // Any value but 0 starts the output, and loads its start delay. The lengths are set below.
    pwm_set_duty(pwm, first);
    pwm_set_semicycles(pwm, first, cycle - first);
    return CMD_OK;
}

int pwm_power_callback(std::uint8_t level, std::uint8_t)
{
    if (level == pwr_mgr_on_e)
        hvps_pwm_setup();
    pwr_mgr_followed(driver, level);
    return pwr_mgr_accepted;
}

}  // namespace

void pwm_init()
{
    hvps_pwm_setup();
    dbg_register_assert_hook(pwm_stop_all);
    driver = pwr_mgr_register_driver(driver_name, pwm_power_callback, pwr_group_high_voltage);
    pwr_mgr_set_driver_mode(driver_name, pwr_mgr_off_e);
    DBG_ASSERT_TEXT("CMD_OK == cmd_register( \"pwm\", NULL,NULL, NULL,pwm_dbcallback )",
                    CMD_OK == cmd_register("pwm", nullptr, nullptr, nullptr, pwm_dbcallback));
}
