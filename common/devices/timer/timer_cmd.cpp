// timer_cmd.cpp: the timer commands.
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/timer/timer.h"
#include "common/devices/timer/timer_registers.h"
#include "kits/kernel/kernel.h"

namespace {

int show_usec(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_append_result("%lu", timer_get_usec());
    return CMD_OK;
}

int sleep_msec(int argc, char **argv)
{
    std::uint32_t msec;
    if (argc != 2 || str_to_u32(argv[1], &msec) != 0)
        return CMD_USAGE_ERROR;
    return cmd_sleep((msec + TX_MSEC_PER_TICK / 2) / TX_MSEC_PER_TICK) ? CMD_OK : CMD_ERROR;
}

}  // namespace

void timer_cmd_init()
{
    cmd_register("timer_usec", "Read a free running microsecond counter", "",
                 "The microsecond counter wraps around every 2^32 microseconds which is about 70 "
                 "minutes",
                 show_usec, cmd_harmless);
    cmd_register("msleep", "Sleep for a specified number of millisecs", "<milliseconds>",
                 "This is currently implemented as an OS sleep. Its accuracy, therefore, is on the "
                 "order of 20 milliseconds and, of course, subject to OS scheduling policies.",
                 sleep_msec, cmd_harmless);
}
