// delay_cmd.cpp: the "delay" command, which tries the millisecond timers.
#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/delay/delay_msec.h"
#include "common/devices/delay/delay_parts.h"

namespace {

enum delay_type : std::uint32_t { BLOCKING, ONCE, REPEATING, CANCEL };

delay_timer_t *repeating = nullptr;

delay_timer_t *start(std::uint32_t msec, bool repeat)
{
    auto do_nothing = [](std::uintptr_t) {};
    return delay_msec_start(msec, do_nothing, 0, repeat);
}

int run_delay(int argc, char **argv)
{
    if (argc != 3)
        return CMD_USAGE_ERROR;
    std::uint32_t type, msec;
    if (str_to_u32(argv[1], &type) != 0 || str_to_u32(argv[2], &msec) != 0)
        return CMD_USAGE_ERROR;
    if (msec == 0 && (type == ONCE || type == REPEATING))
        return CMD_USAGE_ERROR;
    switch (type) {
    case BLOCKING:
        delay_msec_blocking(msec);
        return CMD_OK;
    case ONCE:
        start(msec, false);
        return CMD_OK;
    case REPEATING:
        repeating = start(msec, true);
        return CMD_OK;
    case CANCEL:
        repeating = delay_cancel(repeating);
        return CMD_OK;
    default:
        return CMD_USAGE_ERROR;
    }
}

}  // namespace

void delay_cmd_init()
{
    int i = cmd_register("delay", "test commands for the delay apis", "<type> <millisecond(s)>",
                         "type is one of 0, 1, 2 or 3 and mean the following: 0 is a blocking "
                         "delay, 1 is a non-blocking (non-repeating) timer, 2 is a non-blocking, "
                         "(repeating) timer, 3 cancels 2 and the millisecond parameter must be "
                         "zero in this final case.  In all other cases millisecond(s) is the "
                         "number of milliseconds to delay or wait for the timer to expire.",
                         run_delay);
    DBG_ASSERT_VALUE(CMD_OK == i, i);
}
