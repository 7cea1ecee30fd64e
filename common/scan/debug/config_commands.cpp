// config_commands.cpp: "scan config" and "scan log": what holds for every scan.
#include <algorithm>
#include <iterator>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/scan/debug/scan_commands.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scanlog.h"

namespace {

// One word of "scan config" and what it does to the flags. `set` is applied first and `cleared`
// after it, so a bit in both would end up clear.
struct config_keyword {
    std::string_view name;
    const char *message;
    std::uint32_t set;
    // Needed where a word must undo an earlier one: "ppon ppoff" first sets the force and the on
    // bit, then keeps the force bit and drops the other.
    std::uint32_t cleared = 0;
};

// Some of these flags change nothing: see scan_config.h.
constexpr config_keyword keywords[] = {
    {"noxmargins", "PIC margins will use max width\n", SCAN_CONFIG_NOXMARGINS},
    {"nopc", "disabling all pixel correction\n", SCAN_CONFIG_NOPC},
    {"noprnu", "disabling PRNU correction\n", SCAN_CONFIG_NOPRNU},
    {"nodsnu", "disabling DSNU correction\n", SCAN_CONFIG_NODSNU},
    {"noquad", "disabling QUAD correction\n", SCAN_CONFIG_NOQUAD},
    {"pipenet", "enabling sticky config network read\n", SCAN_CONFIG_PIPENET},
    {"nocal", "enabling calibration skipping\n", SCAN_CONFIG_NOCAL},
    {"icefile", "enabling icefile\n", SCAN_CONFIG_ICEFILE},
    {"nopie", "enabling PIE skipping\n", SCAN_CONFIG_NOPIE},
    {"noleds", "enabling dark scans\n", SCAN_CONFIG_NOLEDS},
    {"calonly", "stopping after calibration\n", SCAN_CONFIG_CALONLY},
    {"nobpr", "disabling bad pixel replacement\n", SCAN_CONFIG_NOBPR},
    {"nojobnotch", "disabling job notchfind\n", SCAN_CONFIG_NOJOBNOTCH},
    {"scanfromhome", "enabling scan from home\n", SCAN_CONFIG_SCANFROMHOME},
    {"fakescan", "enabling scanning using fake data\n", SCAN_CONFIG_FAKESCAN},
    {"nocisx", "disable CISX\n", SCAN_CONFIG_NOCISX},
    {"noesd", "disabling ESD detection\n", SCAN_CONFIG_NOESD},
    {"nops", "disabling ESD detection\n", SCAN_CONFIG_NOPS},
    {"ppon", "paper present forced ON\n", SCAN_CONFIG_PP_FORCE | SCAN_CONFIG_PP_ON},
    {"ppoff", "paper present forced OFF\n", SCAN_CONFIG_PP_FORCE, SCAN_CONFIG_PP_ON},
    {"pipedrain", "scanpipe will not renew memory\n", SCAN_CONFIG_PIPEDRAIN},
    {"prtest", "enabling pause/resume test mode\n", SCAN_CONFIG_PIPEDRAIN | SCAN_CONFIG_PRTEST},
};

// Builds a whole new set of flags from the words and posts it, so flags from an earlier command
// don't survive unless they are named again. Words count from left to right.
int scan_cmd_config_cb(int argc, char **argv)
{
    if (argc <= 1)
        return CMD_USAGE_ERROR;
    cmd_printf("disabling all sticky config flags\n");
    std::uint32_t flags = 0;
    for (int i = 1; i < argc; ++i) {
        if (std::string_view{argv[i]} == "none") {
            // "none" drops the flags named before it and ends the list, so "nocal none nopie"
            // posts 0 and never looks at "nopie".
            flags = 0;
            break;
        }
        auto keyword = std::ranges::find(keywords, argv[i], &config_keyword::name);
        if (keyword == std::end(keywords)) {
            cmd_printf("unknown sticky config flag \"%s\"\n", argv[i]);
            // The words before the unknown one still take effect: "nocal xyz" posts
            // SCAN_CONFIG_NOCAL, then reports a usage error.
            scan_post_request(SCAN_DBGMSG_CONFIG, flags);
            return CMD_USAGE_ERROR;
        }
        cmd_printf("%s", keyword->message);
        flags = (flags | keyword->set) & ~keyword->cleared;
    }
    // The flags travel as a message instead of being set here, and the result of posting it is the
    // command's result.
    return scan_post_request(SCAN_DBGMSG_CONFIG, flags);
}

int scan_cmd_log_cb(int argc, char **argv)
{
    std::uint32_t level;
    // argc is tested first, so argv[1] is read only when it is there. `level` has a value only
    // once the conversion has succeeded.
    if (argc != 2 || str_to_u32(argv[1], &level) != 0)
        return CMD_USAGE_ERROR;
    scanlog_set_level(static_cast<int>(level));
    return CMD_OK;
}

// The help text repeats the words of `keywords` by hand, so a new keyword has to be added in both
// places.
constexpr cmd_definition commands[] = {
    {"scan config", "set 'sticky' config flags, flags that effect every scan",
     "<flag 1> [<flag 2> <flag 3> ...]",
     "You may specify any or all flags, each seperated by a space. flags may be any of the "
     "following: pipenet|nocal|icefile|nopie|noleds|calonly|nobpr|nojobnotch|scanfromhome|fakescan|"
     "noprnu|nodsnu|noquad|noesd|nops|nopc|ppon|ppoff|pipedrain|prtest|noxmargins|nocisx",
     scan_cmd_config_cb},
    {"scan log", "set the scan log level", "<log level>",
     "typical <log level> options are 0, 1, 2, and 3. 2 is quite noisy.", scan_cmd_log_cb},
};

}  // namespace

void scan_config_commands_init()
{
    cmd_register_all(commands);
}
