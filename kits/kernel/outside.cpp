#include "kits/kernel/outside.h"

#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include "kits/kernel/scheduler.h"
#include "kits/kernel/start.h"
#include "kits/kernel/thread_core.h"
#include "machine/core/bus.h"
#include "machine/core/core.h"

namespace {

using task = std::function<void()>;

}  // namespace

// The host thread of one firmware thread. The two take turns: each gives the other a task (a call,
// or a callback from within it) and waits until a null pointer tells that the task has ended. When
// the firmware thread is deleted amid a call, the host thread ends with that call.
class outside_worker : public std::enable_shared_from_this<outside_worker> {
public:
    static std::shared_ptr<outside_worker> start()
    {
        auto worker = std::make_shared<outside_worker>();
        std::thread{[worker] {
            current = worker.get();
            worker->serve();
        }}.detach();
        return worker;
    }

    // In the firmware thread: has `call` run outside, and runs what that calls back.
    void call(const task &call)
    {
        ++calls_;
        give(&call);
        while (const task *callback = wait_for_answer()) {
            (*callback)();
            give(nullptr);
        }
        --calls_;
    }

    // On the host thread, within a call.
    void call_back(const task &callback)
    {
        answer(&callback);
        serve();
    }

    // The firmware thread was deleted, so nobody waits for an answer. Returns whether a call is
    // still running.
    bool dismiss()
    {
        at_work_.reset();
        std::lock_guard guard{lock_};
        dismissed_ = true;
        arrived_.notify_one();
        return calls_ > 0;
    }

    static thread_local outside_worker *current;

private:
    void give(const task *call)
    {
        at_work_.emplace();
        std::lock_guard guard{lock_};
        given_ = call;
        arrived_.notify_one();
    }

    // Runs the calls that are given, until a callback has ended or the worker is dismissed.
    void serve()
    {
        for (;;) {
            const task *call = nullptr;
            {
                std::unique_lock guard{lock_};
                arrived_.wait(guard, [this] { return given_ || dismissed_; });
                if (dismissed_)
                    return;
                call = *std::exchange(given_, std::nullopt);
            }
            if (!call)
                return;
            (*call)();
            answer(nullptr);
        }
    }

    // Interrupts the core with a callback, or with the end of the call.
    void answer(const task *callback)
    {
        machine::interrupt([self = shared_from_this(), callback] {
            if (self->dismissed_)
                return;
            self->at_work_.reset();
            self->callback_ = callback;
            tx_irq_enter();
            tx_semaphore_put(self->answered_);
            tx_irq_leave();
        });
    }

    const task *wait_for_answer()
    {
        tx_semaphore_get(answered_, TX_WAIT_FOREVER);
        return callback_;
    }

    // Shared by the two, under the lock.
    std::mutex lock_;
    std::condition_variable arrived_;
    std::optional<const task *> given_;  // null: the callback has ended
    bool dismissed_ = false;  // set by the core's host thread, which may read it without the lock

    // Used by the core's host thread only.
    std::optional<machine::outside_work> at_work_;
    const task *callback_ = nullptr;
    tx_semaphore answered_{.name = "outside call"};
    unsigned calls_ = 0;  // one within the other
};

thread_local outside_worker *outside_worker::current = nullptr;

void outside_call(const std::function<void()> &call)
{
    if (!may_wait()) {
        machine::report_misuse("kernel", "an outside call from an interrupt or a timer's callback");
        return call();  // the caller needs its result, so the core waits for it
    }
    auto &worker = tx_thread_identify()->core->worker;
    if (!worker)
        worker = outside_worker::start();
    worker->call(call);
}

void step_inside(const std::function<void()> &callback)
{
    outside_worker::current->call_back(callback);
}

bool is_outside()
{
    return outside_worker::current != nullptr;
}

bool dismiss_worker(tx_thread &thread)
{
    return thread.core->worker && thread.core->worker->dismiss();
}
