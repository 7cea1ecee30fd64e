/*
 * Gives the console a way to inspect and steer the power manager. The table at the end ties each
 * subcommand to a handler, which checks its arguments and passes the request on; no state is kept
 * here. The state names also serve the power manager's log.
 */
#include "common/system/power/pwr_cmd.h"

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/system/power/pwr_drivers.h"
#include "common/system/power/pwr_schema.h"
#include "common/system/power/requests.h"

namespace {

// Takes exactly one argument, as argv[0] is the command itself. The number counts only when this
// returns true.
bool read_number(int argc, char **argv, std::uint32_t *number)
{
    return argc == 2 && str_to_u32(argv[1], number) == 0;
}

int show(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    std::uint32_t events;
    pwr_schema_get_wake_on_events(&events);
    cmd_printf("state %s, cause %d, active jobs 0x%llx\n", pwr_state_name(pwr_mgr_get_state()),
               pwr_sleep_cause(), pwr_active_clients());
    cmd_printf("saves power after %d s, is off after %d min, wakes on events 0x%02x\n",
               pwr_mgr_get_idle_time(), pwr_schema_get_power_off_delay_in_minutes(), events);
    pwr_drivers_print();
    return CMD_OK;
}

int save_power(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // CMD_OK means that the request was taken; the power manager's thread then lowers the groups
    // one after another.
    return pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY) == 0 ? CMD_OK : CMD_ERROR;
}

int set_idle_time(int argc, char **argv)
{
    std::uint32_t seconds;
    // The limit protects the cast below: 65536 would turn into 0, which means never. The longest
    // time is 65535 s, about 18 hours.
    if (!read_number(argc, argv, &seconds) || seconds > UINT16_MAX)
        return CMD_USAGE_ERROR;
    pwr_mgr_set_idle_time(static_cast<std::uint16_t>(seconds));
    return CMD_OK;
}

int set_events(int argc, char **argv)
{
    std::uint32_t mask;
    if (!read_number(argc, argv, &mask))
        return CMD_USAGE_ERROR;
    // The bits add up: 9 lets USB (1) and the panel (8) wake the printer.
    pwr_schema_set_wake_on_events(mask);
    return CMD_OK;
}

int set_wake_type(int argc, char **argv)
{
    std::uint32_t type;
    if (!read_number(argc, argv, &type))
        return CMD_USAGE_ERROR;
    return pwr_schema_set_wake_type(type) == 0 ? CMD_OK : CMD_USAGE_ERROR;
}

int switch_off(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // What follows runs only if this call comes back, thus with the printer still on, so the
    // command reports an error.
    pwr_mgr_go_off_power(0);
    cmd_printf("This printer has only its switch.\n");
    return CMD_ERROR;
}

constexpr cmd_definition commands[] = {
    {"pwrmgr", "Commands of the power manager", nullptr, nullptr, nullptr},
    {"pwrmgr show", "Show its state and the power drivers", "", nullptr, show, cmd_harmless},
    {"pwrmgr down", "Save power now", "", nullptr, save_power},
    {"pwrmgr idle", "Set the time without work before the printer saves power",
     "<seconds, 0: never>", nullptr, set_idle_time},
    {"pwrmgr events", "Set what may wake the printer", "<mask>",
     "1 USB, 2 Ethernet, 4 Wi-Fi, 8 panel", set_events},
    {"pwrmgr waketype", "Set how deep the core sleeps", "<1 | 2 | 4>",
     "1: it goes on; 2: it stops, and no port is off; 4: it stops, and ports that may not wake it "
     "are off",
     set_wake_type},
    {"pwrmgr off", "End all services and switch the printer off", "", nullptr, switch_off},
};

}  // namespace

// The state is the index, without a range check, so the names must stay in the order of
// pwr_mgr_state_t and a new state needs its own entry.
const char *pwr_state_name(pwr_mgr_state_t state)
{
    // "x2" is on the way to a state.
    static constexpr const char *names[] = {"Ready",  "x2Rdy", "x2IO", "x2IOGo",
                                            "IO-Rdy", "x2Low", "Low",  "Init"};
    return names[state];
}

void pwr_cmd_init()
{
    cmd_register_all(commands);
}
