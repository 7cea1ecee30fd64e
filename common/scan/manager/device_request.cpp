/*
 * Keeps device requests in a fixed table that callers and the scan manager share.
 * scanman_dev_request() fills a free entry and sends its address to the manager, so the entry must
 * stay in place until scanman_smirb_release() clears it. The cookie is what marks an entry as
 * taken, and the lock covers both the search for a free entry and its clearing.
 */
#include "common/scan/manager/device_request.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/scan/support/scanlog.h"
#include "common/system/router/router.h"
#include "kits/kernel/guards.h"

namespace {

struct {
    tx_mutex lock{.name = "device requests"};
    smirb request_list[12];
    std::uint32_t last_id = 0;
} table;

smirb *take_slot(int request, int arg, void *ptr)
{
    mutex_guard guard{table.lock};
    auto slot = std::ranges::find(table.request_list, 0u, &smirb::cookie);
    if (slot == std::end(table.request_list))
        return nullptr;
    // Ids run on from request to request and skip 0 when the counter wraps: 0xFFFFFFFF is followed
    // by 1.
    if (++table.last_id == 0)
        ++table.last_id;
    *slot = {.cookie = SCANMAN_IOCTL_REQUEST_COOKIE,
             .id = table.last_id,
             .request = request,
             .arg = arg,
             .ptr = ptr,
             .result = SCANERR_NONE};
    return slot;
}

}  // namespace

SCANERR scanman_dev_request(int request, int arg, void *ptr, std::uint32_t &id)
{
    id = 0;
    smirb *slot = take_slot(request, arg, ptr);
    if (!slot)
        return SCANERR_NO_ENTRY;
    // Copied before the message goes out, because the receiver may release the slot at once.
    id = slot->id;
    scanlog_print2("%s req=%d arg=%d ptr=%p id=%d\n", __func__, request, arg, ptr, id);
    MESSAGE message{.msgType = MSG_SCAN_DEV_REQUEST, .param3 = slot};
    int err = router_send_msg(SCANMANID, &message);
    DBG_ASSERT_TEXT_VALUE("err==OK", err == 0, err);
    return SCANERR_NONE;
}

void scanman_smirb_validate(const smirb *smirb)
{
    DBG_ASSERT_TEXT("&request_list[irb_idx]==smirb", smirb >= std::begin(table.request_list) &&
                                                         smirb < std::end(table.request_list));
    DBG_ASSERT_VALUE(smirb->cookie == SCANMAN_IOCTL_REQUEST_COOKIE, smirb->cookie);
}

void scanman_smirb_release(smirb *&request)
{
    // A pointer that an earlier release has cleared is null and fails the range check here.
    scanman_smirb_validate(request);
    mutex_guard guard{table.lock};
    *std::exchange(request, nullptr) = {};
}
