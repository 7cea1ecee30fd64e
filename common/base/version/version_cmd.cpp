// version_cmd.cpp: the command that prints the firmware's version.
#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/base/version/version.h"

namespace {

// Takes no arguments. Both strings are checked before the first line is printed, so the output is
// either complete or just the error.
int print_version(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    if (!fw_version_string || !fw_build_string) {
        cmd_printf("error reading fw string\n");
        return CMD_ERROR;
    }
    cmd_printf("FW VERSION: %s\n", fw_version_string);
    // The word is the marker "BLD:", 0x3A444C42, and appears as 977554498.
    cmd_printf("FIRMWARE_BUILD_TIME = %u\n", fw_build_time);
    cmd_printf("FW BUILD STRING: %s\n", fw_build_string);
    return CMD_OK;
}

}  // namespace

void fw_version_cmd_init()
{
    int cmd_res = cmd_register("version", "Display the version information of the system", nullptr,
                               nullptr, print_version, cmd_harmless);
    // Halts if the command can't be registered.
    DBG_ASSERT_VALUE(cmd_res == CMD_OK, cmd_res);
}
