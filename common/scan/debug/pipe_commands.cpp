// pipe_commands.cpp: "scan ip" and "scan pipetap": sends a stage's rows to a host. See
// common/scan/pipeline/pipe_tap.h.
#include <array>

#include "common/base/shell/cmd.h"
#include "common/scan/debug/scan_commands.h"
#include "common/scan/pipeline/pipe.h"
#include "kits/tcpip/address.h"

namespace {

int scan_cmd_ip_cb(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    const std::uint32_t address = inet_addr_or_zero(argv[1]);
    if (address == 0) {
        cmd_printf("bad IP address \"%s\"\n", argv[1]);
        return CMD_USAGE_ERROR;
    }
    // Only queued here; the address changes when the scan task serves the request, not during a
    // scan.
    return scan_post_request(SCAN_DBGMSG_SET_IP, address);
}

// Indexed by pipe_tap.
constexpr std::array<const char *, 5> tap_names = {"off", "pic", "pie", "hp", "cutter"};

// A command's callback gets nothing but its arguments, so the tap is a template parameter and each
// subcommand has its own instance.
template <pipe_tap tap>
int select_tap(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_append_result("%s", tap_names[tap]);
    // Takes effect at once, from the shell, unlike the address above.
    pipe_set_pipetap(tap);
    return CMD_OK;
}

// The entry without a callback is the group "scan pipetap", and stands before its subcommands.
constexpr cmd_definition commands[] = {
    {"scan ip", "sets the ip address where scan will send its data", "<ip>",
     "<ip> is in the format www.xxx.yyy.zzz, for example 172.31.1.34", scan_cmd_ip_cb},
    {"scan pipetap", nullptr, nullptr, nullptr, nullptr},
    {"scan pipetap off", "set the PIPETAP_NONE flag", nullptr, nullptr, select_tap<PIPETAP_NONE>},
    {"scan pipetap pic", "set the PIPETAP_PIC flag", nullptr, nullptr, select_tap<PIPETAP_PIC>},
    {"scan pipetap pie", "set the PIPETAP_PIE flag", nullptr, nullptr, select_tap<PIPETAP_PIE>},
    {"scan pipetap hp", "set the PIPETAP_HP flag", nullptr, nullptr, select_tap<PIPETAP_HP>},
    {"scan pipetap cutter", "set the PIPETAP_CUTTER flag", nullptr, nullptr,
     select_tap<PIPETAP_CUTTER>},
};

}  // namespace

void scan_pipe_commands_init()
{
    cmd_register_all(commands);
}
