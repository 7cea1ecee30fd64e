#include "kits/kernel/outside.h"

#include <condition_variable>
#include <mutex>
#include <thread>

#include "kits/kernel/start.h"
#include "kits/kernel/thread_core.h"
#include "machine/core/core.h"

// The host thread of one firmware thread.
class outside_worker {
public:
    outside_worker() : thread_{[this] { work(); }} {}
    ~outside_worker()
    {
        give({});
        thread_.join();
    }

    // Runs in the firmware thread.
    void call(const std::function<void()> &task)
    {
        machine::outside_work passing;
        give(task);
        for (;;) {
            tx_semaphore_get(answered_, TX_WAIT_FOREVER);
            if (!callback_)
                return;
            (*callback_)();
            callback_ = nullptr;
            give({});
        }
    }

    // Runs on the host thread.
    void step_inside(const std::function<void()> &callback)
    {
        callback_ = &callback;
        answer();
        take();
    }

    static thread_local outside_worker *current;

private:
    void work()
    {
        current = this;
        while (auto task = take()) {
            task();
            answer();
        }
    }

    void give(std::function<void()> task)
    {
        std::lock_guard guard{lock_};
        task_ = std::move(task);
        given_ = true;
        arrived_.notify_one();
    }

    std::function<void()> take()
    {
        std::unique_lock guard{lock_};
        arrived_.wait(guard, [this] { return given_; });
        given_ = false;
        return std::move(task_);
    }

    void answer()
    {
        machine::interrupt([this] {
            tx_irq_enter();
            tx_semaphore_put(answered_);
            tx_irq_leave();
        });
    }

    std::mutex lock_;
    std::condition_variable arrived_;
    std::function<void()> task_;
    bool given_ = false;
    const std::function<void()> *callback_ = nullptr;
    tx_semaphore answered_{.name = "outside call"};
    std::thread thread_;  // last: it uses all the others
};

thread_local outside_worker *outside_worker::current = nullptr;

void outside_call(const std::function<void()> &call)
{
    auto &worker = tx_thread_identify()->core->worker;
    if (!worker)
        worker = std::make_shared<outside_worker>();
    worker->call(call);
}

void step_inside(const std::function<void()> &callback)
{
    outside_worker::current->step_inside(callback);
}

bool is_outside()
{
    return outside_worker::current != nullptr;
}
