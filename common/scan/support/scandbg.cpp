#include "common/scan/support/scandbg.h"

#include <algorithm>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/scan/support/scanlog.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t most_user_requests = 100;

struct user_request {
    std::uint32_t request;  // 0: free
    scan_debug_handler handler;
};

struct {
    tx_mutex lock{.name = "scandbg"};
    user_request handlers[32];
    std::uint32_t next_msgid = SCAN_DBGMSG_USER;
} scandbg;

const user_request *find(std::uint32_t request)
{
    mutex_guard guard{scandbg.lock};
    auto found = std::ranges::find(scandbg.handlers, request, &user_request::request);
    return found == std::end(scandbg.handlers) ? nullptr : found;
}

}  // namespace

void scan_do_debug_msg(std::uint32_t request, std::uint32_t param2, void *param3)
{
    const user_request *user = request == 0 ? nullptr : find(request);
    if (!user) {
        scanlog_print1("%s unknown debug message param1=0x%x param2=0x%x param3=%p\n", __func__,
                       request, param2, param3);
        return;
    }
    scanlog_print2("scandbg_call_user_debug call %p 0x%x 0x%x %p\n", user->handler, request, param2,
                   param3);
    if (SCANERR scerr = user->handler(request, param2, param3); scerr != SCANERR_NONE)
        scanlog_print1("scandbg_call_user_debug scandbg user callback %p return scerr=%d\n",
                       user->handler, scerr);
}

std::uint32_t scandbg_next_msgid()
{
    mutex_guard guard{scandbg.lock};
    DBG_ASSERT_TEXT_VALUE("next_msgid < SCAN_DBGMSG_USER+100",
                          scandbg.next_msgid < SCAN_DBGMSG_USER + most_user_requests,
                          scandbg.next_msgid);
    return scandbg.next_msgid++;
}

void scandbg_register_user_debug(std::uint32_t id, scan_debug_handler handler)
{
    DBG_ASSERT(id != 0);
    mutex_guard guard{scandbg.lock};
    auto free = std::ranges::find(scandbg.handlers, 0u, &user_request::request);
    if (free != std::end(scandbg.handlers))
        *free = {id, handler};
}

void scandbg_print_regs(const scandbg_register *registers, int count)
{
    for (int i = 0; i < count; ++i)
        dbg_printf("%8s=0x%08x%s", registers[i].name, registers[i].value,
                   i % 4 == 3 || i == count - 1 ? "\n" : " ");
}
