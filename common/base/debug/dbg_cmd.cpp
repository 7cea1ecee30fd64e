// dbg_cmd.cpp: the "dbg" commands.
#include "common/base/debug/assert.h"
#include "common/base/debug/console_parts.h"
#include "common/base/debug/outbuf.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"

namespace {

// Succeeds without arguments only: argc counts the command itself as one, however many words its
// name has, so 1 means that nothing follows.
int sync(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    dbg_outbuf_sync();
    return CMD_OK;
}

// Copies the stored output into the command's result through a callback. "%c" keeps a percent sign
// in the stored text from being read as a conversion.
int replay(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // The characters come one by one.
    dbg_outbuf_replay(
        [](const char *data, std::uint32_t, void *) { cmd_append_result("%c", *data); }, nullptr);
    return CMD_OK;
}

// Fails an assertion on purpose, which takes the same path through hooks, report and stop as a
// real one.
int fail_assertion(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    DBG_ASSERT(0);
    return CMD_OK;
}

// Sets a switch when there is an argument, and prints its state.
template <std::uint32_t dbg_switches::*which>
int set_or_query(int argc, char **argv)
{
    // Starting from the present value makes a query the same as a set: without an argument the old
    // state is written back unchanged.
    std::uint32_t state = dbg_switch.*which;
    // A bad number returns before the store below, so the switch keeps its state. "dbg enable 0"
    // has argc 2, stores 0 and answers "0".
    if (argc > 2 || (argc == 2 && str_to_u32(argv[1], &state) != 0))
        return CMD_USAGE_ERROR;
    dbg_switch.*which = state;
    cmd_append_result("%d", dbg_switch.*which);
    return CMD_OK;
}

// Entries with a null handler, such as "dbg stamp", only head a group of longer names. The switch
// commands share one template, told apart by the member pointer.
constexpr cmd_definition commands[] = {
    {"dbg", "Debug commands", nullptr, nullptr, nullptr},
    {"dbg sync", "Wait for the background UART to catch up", "",
     "Use this command to wait for the uart to catch up with the queued messages. This can be used "
     "during periods of massive amount of uart traffic to synchronize the foreground process(es) "
     "with the background uart task.",
     sync},
    {"dbg enable", "Enable/disable debug statements", "[<enable>]",
     "Use this command to set or query the enable for dbg_printf statements.",
     set_or_query<&dbg_switches::enable>},
    {"dbg blocking", "Enable/disable dbg blocking IO", "[<blocking>]",
     "Use this command to set or query the blocking behavior for dbg_printf statements.",
     set_or_query<&dbg_switches::blocking>},
    {"dbg replay", "Replay the most recent debug messages", "",
     "Use this command to replay the console output messages. This will dump the internal buffer "
     "of debug messages to the CMD result.",
     replay},
    {"dbg stamp", "Enable/disable dbg stamping", nullptr, nullptr, nullptr},
    {"dbg stamp time", "Enable/disable dbg time stamping", "[<enable>]",
     "Use this command to set or query the enable for dbg_printf timestamping.",
     set_or_query<&dbg_switches::stamp_time>},
    {"dbg stamp name", "Enable/disable dbg name stamping", "[<enable>]",
     "Use this command to set or query the enable for dbg_printf namestamping.",
     set_or_query<&dbg_switches::stamp_name>},
    {"dbg assert", "Invoke the assert handler (for test)", nullptr, nullptr, fail_assertion},
};

}  // namespace

void dbg_cmd_register()
{
    cmd_register_all(commands);
}
