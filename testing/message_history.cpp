#include "testing/message_history.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <utility>

#include <gtest/gtest.h>

#include "common/scan/support/scan_msg.h"
#include "common/system/router/message_names.h"
#include "common/system/router/watch.h"
#include "kits/kernel/kernel.h"
#include "machine/core/clock.h"

namespace {

struct sent_message {
    std::chrono::nanoseconds time;
    char sender[20];  // a copy, since the thread may be gone when it is printed
    MODULE_ID to;
    MESSAGE message;
    int result;
};

struct {
    std::array<sent_message, 100> ring;
    std::size_t sent = 0;     // since the start
    std::size_t printed = 0;  // how many of those are done with
} history;

const char *name_sender()
{
    if (tx_in_interrupt())
        return "(interrupt)";
    const tx_thread *thread = tx_thread_identify();
    return thread && thread->name ? thread->name : "(no thread)";
}

void keep(MODULE_ID to, const MESSAGE &message, int result)
{
    sent_message &entry = history.ring[history.sent++ % history.ring.size()];
    entry = {.time = machine::now(), .to = to, .message = message, .result = result};
    std::snprintf(entry.sender, sizeof entry.sender, "%s", name_sender());
}

const char *describe(int result)
{
    switch (result) {
    case 0:
        return "";
    case router_mailbox_full:
        return "  LOST: the mailbox is full";
    default:
        return "  LOST: no mailbox";
    }
}

// What the scan task tells the scan manager. In a message, from_scan_task is set in the type.
constexpr struct {
    std::uint32_t type;
    const char *name;
} scan_messages[] = {
    {SMSG_ADF_EVENT, "SMSG_ADF_EVENT"},     {SMSG_MECH_IOCTL, "SMSG_MECH_IOCTL"},
    {SMSG_CAL_START, "SMSG_CAL_START"},     {SMSG_CAL_DONE, "SMSG_CAL_DONE"},
    {SMSG_SCAN_INIT, "SMSG_SCAN_INIT"},     {SMSG_SCAN_READY, "SMSG_SCAN_READY"},
    {SMSG_SCAN_FAILED, "SMSG_SCAN_FAILED"}, {SMSG_SCAN_END, "SMSG_SCAN_END"},
    {SMSG_SCAN_SIZE, "SMSG_SCAN_SIZE"},     {SMSG_PAGE_START, "SMSG_PAGE_START"},
    {SMSG_PLANE_DATA, "SMSG_PLANE_DATA"},   {SMSG_PAGE_END, "SMSG_PAGE_END"},
    {SMSG_DATA_BLOB, "SMSG_DATA_BLOB"},
};

const char *name_type(std::uint32_t type)
{
    auto found = std::ranges::find(
        scan_messages, type, [](const auto &message) { return message.type | from_scan_task; });
    return found == std::end(scan_messages) ? DecodeSysMsgEnum(type) : found->name;
}

void print(const sent_message &entry)
{
    const MESSAGE &message = entry.message;
    double seconds = std::chrono::duration<double>{entry.time}.count();
    std::fprintf(stderr, "%12.6f  %-19s -> %-20s %4u %-24s %#x %#x %#zx%s\n", seconds, entry.sender,
                 router_module_name(entry.to), message.msgType & ~from_scan_task,
                 name_type(message.msgType), message.param1, message.param2,
                 reinterpret_cast<std::uintptr_t>(message.param3), describe(entry.result));
}

class failure_listener : public testing::EmptyTestEventListener {
    void OnTestPartResult(const testing::TestPartResult &result) override
    {
        if (result.failed())
            print_message_history();
    }
};

}  // namespace

void keep_message_history()
{
    static bool listens = false;
    if (!std::exchange(listens, true))
        testing::UnitTest::GetInstance()->listeners().Append(new failure_listener);
    router_set_watcher(keep);
}

void print_message_history()
{
    std::size_t first = history.sent - std::min(history.sent, history.ring.size());
    first = std::max(first, history.printed);
    if (first == history.sent)
        return;
    std::fprintf(stderr,
                 "The last %zu messages between modules (seconds, sending thread -> "
                 "module, type, parameters):\n",
                 history.sent - first);
    for (std::size_t i = first; i < history.sent; ++i)
        print(history.ring[i % history.ring.size()]);
    history.printed = history.sent;
}
