// Which channels there are. The first one is what a new node writes to until it has a job.
//
// "IoFireStarter" reads the jobs that the host hands over. OMUSB only says under which port its
// options are kept.
#include "interpreter/runtime/channels/kinds.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/options.h"

namespace {

struct channel_row {
    const char *name;
    std::uint8_t type;
    std::uint8_t entity;
    const IOchannelOperations *operations;
};

constexpr channel_row rows[] = {
    {"fs", CHANNEL_FILE, OMIOFS, &fileChannelOperations},
    {"null", CHANNEL_PLAIN, OMNULL, &nullChannelOperations},
    {"IoFireStarter", CHANNEL_PLAIN, OMUSB, &hostChannelOperations},
};

std::int32_t install(const channel_row &row)
{
    IOchannel *channel;
    std::int32_t error = channelInstall(row.type, row.name, 0, row.entity, OMEMULATION,
                                        OMENABLE1284, *row.operations, &channel);
    return error ? error : channel->operations.initialize(channel);
}

}  // namespace

std::int32_t installAllChannels()
{
    std::int32_t error = channelPrologue();
    DBGassert(!error);
    for (const channel_row &row : rows) {
        error = install(row);
        if (error)
            return error;
    }
    if (channelFirst())
        return 0;
    DBGwarn(DBGIO, "No channels were configured;  at least one is required.\n");
    return 1;
}

std::int32_t removeAllChannels()
{
    std::int32_t error = channelEpilogue();
    DBGassert(!error);
    return 0;
}
