#include "common/devices/usb_host/urb_contexts.h"

#include <algorithm>

#include "common/devices/usb_host/usb_host_log.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t stuck_ticks = 1000;  // ten seconds

void print(const char *format, const auto &transfer)
{
    auto word = [](const void *pointer) {
        return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(pointer));
    };
    dbg_printf(format, word(transfer.pipe), word(transfer.data), word(transfer.context),
               transfer.timestamp);
}

}  // namespace

void urb_contexts::open()
{
    tx_mutex_create(lock_, "wlan_context_list_mutex", true);
}

void urb_contexts::add(rtu_pipe *pipe, void *data, void *context)
{
    mutex_guard guard{lock_};
    records_.push_back({pipe, data, context, tx_time_get()});
}

bool urb_contexts::take(rtu_pipe *pipe, void *data, void **context)
{
    mutex_guard guard{lock_};
    for (auto at = records_.begin(); at != records_.end(); ++at) {
        if (at->pipe != pipe)
            continue;
        if (at->data == data) {
            *context = at->context;
            history_[next_in_history_++ % history_.size()] = *at;
            records_.erase(at);
            return true;
        }
        if (!at->skipped && !at->released) {
            at->skipped = true;
            at->timestamp = tx_time_get();
        }
    }
    return false;
}

void urb_contexts::check_stuck(bool (*goes_out)(rtu_pipe *))
{
    std::vector<rtu_pipe *> stuck;
    {
        mutex_guard guard{lock_};
        for (record &r : records_) {
            bool is_old = tx_time_get() - r.timestamp >= stuck_ticks;
            if (r.released || !(r.skipped || goes_out(r.pipe)) || !is_old)
                continue;
            dbg_printf("WLAN: Found possible stale URB.  Trying to release...\n");
            print("Pipe 0x%X, Data 0x%X, Context 0x%X, Time 0x%X\n", r);
            r.released = true;
            r.skipped = false;
            stuck.push_back(r.pipe);
        }
    }
    std::ranges::for_each(stuck, rtu_cancel_io);
}

void urb_contexts::clear()
{
    mutex_guard guard{lock_};
    records_.clear();
}

void urb_contexts::dump()
{
    mutex_guard guard{lock_};
    dbg_printf("URB Context List\n");
    for (const record &r : records_)
        print("Pipe 0x%X, Data 0x%X, Context 0x%X, Time 0x%X\n", r);
    dbg_printf("URB Context History\n");
    for (unsigned i = 0; i < history_.size(); ++i) {
        if (i == next_in_history_ % history_.size())
            dbg_printf("*********\n");
        print("Pipe: 0x%X Data: 0x%X Context: 0x%X Timestamp: 0x%X\n", history_[i]);
    }
}
