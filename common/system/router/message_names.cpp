#include "common/system/router/message_names.h"

#include <algorithm>
#include <iterator>

#include "common/system/router/router.h"
#include "common/system/router/router_log.h"

namespace {

struct message_name {
    std::uint32_t message;
    const char *name;
};

constexpr message_name messages[] = {
#define MESSAGE_TYPE(name, value) {value, #name},
#include "common/system/router/messages.def"
};
static_assert(std::ranges::is_sorted(messages, {}, &message_name::message));

// The kinds of request count from 0.
constexpr const char *requests[] = {
#define REQUEST_KIND(name, value) #name,
#include "common/system/router/messages.def"
};

}  // namespace

const char *DecodeSysMsgEnum(std::uint32_t message)
{
    auto found = std::ranges::lower_bound(messages, message, {}, &message_name::message);
    if (found != std::end(messages) && found->message == message)
        return found->name;
    LOG_LINE(router_log_id, LOG_INFO,
             "DecodeSysMsgEnum: enum=0x%X=%d out of range: MSG_LAST_MSG=0x%X=%d\n", message,
             message, MSG_LAST_MSG, MSG_LAST_MSG);
    return "*** Unrecognized AGMSG";
}

const char *DecodeSysRequestEnum(std::uint32_t request)
{
    std::uint32_t kind = request & 0xFF;
    return kind < std::size(requests) ? requests[kind] : "*** Unrecognized DOACTION";
}
