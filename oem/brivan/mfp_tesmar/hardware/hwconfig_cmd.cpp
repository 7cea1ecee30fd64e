// hwconfig_cmd.cpp: the "hwconfig" command. Its answers are log lines of the devices.
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/devices_log.h"
#include "kits/kernel/kernel.h"

namespace {

#define SAY(...) LOG_LINE(devices_log_id, LOG_NOTICE, __VA_ARGS__)

// The chip resets shortly after. The next line of a script must not be read before.
void reset_system()
{
    hwconfig_system_reset();
    tx_thread_sleep(1);
}

void fail_assertion()
{
    DBG_ASSERT_TEXT("0", false);
}

void say_ram()
{
    SAY("Ram Size %d MB\n", hwconfig_ddr_size() >> 20);
}

void say_bus_speed()
{
    SAY("Bus Speed %d MHz\n", hwconfig_bus_mhz());
}

void say_cpu_speed()
{
    SAY("Processor Speed %d MHz\n", hwconfig_cpu_mhz());
}

void say_asic_id()
{
    std::uint32_t platform, major, minor;
    hwconfig_asic_id(&platform, &major, &minor);
    SAY("Asicid Plat 0x%x, Major Rev 0x%x, Minor Rev 0x%x\n", platform, major, minor);
}

void say_scan_clock()
{
    SAY("Scan clock freq %d MHz\n", hwconfig_scan_mhz());
}

constexpr struct {
    const char *name;
    void (*carry_out)();
} subjects[] = {
    {"reset", reset_system},     {"assert", fail_assertion},   {"ram", say_ram},
    {"busspeed", say_bus_speed}, {"procspeed", say_cpu_speed}, {"asicid", say_asic_id},
    {"scanclk", say_scan_clock},
};

int run_hwconfig(int argc, char **argv)
{
    for (const auto &subject : subjects) {
        if (argc > 1 && std::strcmp(argv[1], subject.name) == 0) {
            subject.carry_out();
            return CMD_OK;
        }
    }
    SAY("Supported cmds,\n\treset\n\tram\n\tbusspeed\n\tprocspeed\n\tasicid\n\tscanclk\n");
    return CMD_OK;
}

}  // namespace

void hwconfig_cmd_init()
{
    int i_res =
        cmd_register("hwconfig", "Show the board's figures in the log",
                     "ram|busspeed|procspeed|asicid|scanclk|reset|assert",
                     "The log shows them after \"logger set DEVICES LOG_NOTICE\".", run_hwconfig);
    DBG_ASSERT_VALUE(CMD_OK == i_res, i_res);
}
