// threads.cpp: the pool of threads, and the clock.
#include "kits/posix/internal.h"

struct px_thread {
    tx_thread kernel;
    px_entry entry = nullptr;
    void *argument = nullptr;
    void *result = nullptr;
    tx_semaphore ended;  // put once, when the entry has returned
    bool in_use = false;
    bool detached = false;
};

namespace {

constexpr std::int32_t nanoseconds_per_tick = 1'000'000'000 / TX_TICKS_PER_SECOND;
constexpr std::uint32_t time_slice_ticks = 10;

px_thread pool[px_most_threads];

void run(std::uintptr_t argument)
{
    auto &self = *reinterpret_cast<px_thread *>(argument);
    self.result = self.entry(self.argument);
    tx_semaphore_put(self.ended);
}

void free_place(px_thread &thread)
{
    if (tx_thread_delete(thread.kernel) == TX_SUCCESS)
        thread.in_use = false;
}

// A thread can't delete itself, so the place of a detached one is freed when it is next needed.
px_thread *find_place()
{
    for (px_thread &thread : pool) {
        if (thread.in_use && thread.detached && thread.kernel.state == TX_COMPLETED)
            free_place(thread);
        if (!thread.in_use)
            return &thread;
    }
    return nullptr;
}

}  // namespace

int px_result(int result)
{
    if (tx_thread *self = tx_thread_identify(); self && result != 0)
        self->error = result;
    return result;
}

px_time px_clock()
{
    std::uint32_t ticks = tx_time_get();
    return {static_cast<std::int32_t>(ticks / TX_TICKS_PER_SECOND),
            static_cast<std::int32_t>(ticks % TX_TICKS_PER_SECOND) * nanoseconds_per_tick};
}

void px_sleep(px_time duration)
{
    tx_thread_sleep(duration.seconds * TX_TICKS_PER_SECOND +
                    duration.nanoseconds / nanoseconds_per_tick + 1);
}

std::uint32_t px_ticks_until(const px_time *deadline)
{
    if (!deadline)
        return TX_WAIT_FOREVER;
    px_time now = px_clock();
    std::int64_t left = std::int64_t{deadline->seconds - now.seconds} * 1'000'000'000 +
                        (deadline->nanoseconds - now.nanoseconds);
    if (left <= 0)
        return TX_NO_WAIT;
    return static_cast<std::uint32_t>((left + nanoseconds_per_tick - 1) / nanoseconds_per_tick);
}

int px_thread_create(px_thread **thread, const char *name, px_entry entry, void *argument,
                     std::uint32_t stack_size, int priority)
{
    if (priority < px_lowest_priority || priority > px_highest_priority)
        return px_result(PX_EINVAL);
    px_thread *place = find_place();
    if (!place)
        return px_result(PX_EAGAIN);
    place->in_use = true;
    place->detached = false;
    place->entry = entry;
    place->argument = argument;
    tx_semaphore_create(place->ended, name, 0);
    // Store the handle before the new thread can run.
    *thread = place;
    unsigned kernel_priority = TX_PRIORITIES - static_cast<unsigned>(priority);
    tx_thread_create(place->kernel, name, run, reinterpret_cast<std::uintptr_t>(place), stack_size,
                     kernel_priority, kernel_priority, time_slice_ticks, true);
    return 0;
}

int px_thread_join(px_thread *thread, void **result)
{
    if (!thread->in_use || thread->detached)
        return px_result(PX_EINVAL);
    tx_semaphore_get(thread->ended, TX_WAIT_FOREVER);
    if (result)
        *result = thread->result;
    // It has signalled its end, but may not have exited yet.
    while (thread->kernel.state != TX_COMPLETED)
        tx_thread_sleep(1);
    free_place(*thread);
    return 0;
}

int px_thread_detach(px_thread *thread)
{
    if (!thread->in_use || thread->detached)
        return px_result(PX_EINVAL);
    thread->detached = true;
    return 0;
}

px_thread *px_thread_self()
{
    tx_thread *self = tx_thread_identify();
    for (px_thread &thread : pool) {
        if (thread.in_use && &thread.kernel == self)
            return &thread;
    }
    return nullptr;
}
