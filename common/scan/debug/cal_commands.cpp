// cal_commands.cpp: "scan cal": what the calibration found.
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/scan/calibration/cal_cache.h"
#include "common/scan/debug/scan_commands.h"

namespace {

// argv[0] stands for the whole command, so "scan cal print 300 mono" arrives with an argc of 3,
// the resolution in argv[1] and the mode in argv[2].
int scan_cmd_cal_print_cb(int argc, char **argv)
{
    if (argc != 3)
        return CMD_USAGE_ERROR;
    std::uint32_t hres;
    if (str_to_u32(argv[1], &hres) != 0) {
        cmd_printf("scan: bad integer \"%s\"\n", argv[1]);
        return CMD_USAGE_ERROR;
    }
    const std::string_view mode = argv[2];
    if (mode != "mono" && mode != "color")
        return CMD_USAGE_ERROR;
    // The check above has left only two modes, so anything but "mono" is "color" here.
    cal_cache_print(hres, mode == "mono" ? SCAN_CMODE_MONO : SCAN_CMODE_COLOR);
    return CMD_OK;
}

// Flushes the entries of all resolutions and modes; there is no way here to choose one.
int scan_cmd_cal_flush_cb(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("flushing cal cache\n");
    return cal_cache_flush() == SCANERR_NONE ? CMD_OK : CMD_ERROR;
}

// "scan cal" has no callback and only groups the two commands under it.
constexpr cmd_definition commands[] = {
    {"scan cal", nullptr, nullptr, nullptr, nullptr},
    {"scan cal print", "dump the cal cache entry", "<hres> mono|color", nullptr,
     scan_cmd_cal_print_cb},
    {"scan cal flush", "flush the entire cal cache", nullptr, nullptr, scan_cmd_cal_flush_cb},
};

}  // namespace

void scan_cal_commands_init()
{
    cmd_register_all(commands);
}
