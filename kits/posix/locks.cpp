// locks.cpp: semaphores, mutexes and conditions.
#include <map>
#include <string>

#include "kits/posix/internal.h"

namespace {

// An unlinked semaphore isn't freed, since somebody may have it open.
std::map<std::string, px_semaphore *> named_semaphores;

int wait_for(tx_semaphore &semaphore, const px_time *deadline)
{
    tx_status status = tx_semaphore_get(semaphore, px_ticks_until(deadline));
    if (status == TX_SUCCESS)
        return 0;
    return px_result(status == TX_NO_INSTANCE ? PX_ETIMEDOUT : PX_EINVAL);
}

}  // namespace

void px_semaphore_init(px_semaphore &semaphore, std::uint32_t count)
{
    tx_semaphore_create(semaphore.kernel, "POSIX semaphore", count);
}

void px_semaphore_destroy(px_semaphore &semaphore)
{
    tx_semaphore_delete(semaphore.kernel);
}

int px_semaphore_wait(px_semaphore &semaphore, const px_time *deadline)
{
    return wait_for(semaphore.kernel, deadline);
}

int px_semaphore_post(px_semaphore &semaphore)
{
    tx_semaphore_put(semaphore.kernel);
    return 0;
}

int px_semaphore_open(px_semaphore **semaphore, const char *name, std::uint32_t count,
                      bool must_be_new)
{
    auto [place, made] = named_semaphores.try_emplace(name, nullptr);
    if (made) {
        place->second = new px_semaphore;
        px_semaphore_init(*place->second, count);
    }
    *semaphore = place->second;
    return px_result(must_be_new && !made ? PX_EEXIST : 0);
}

int px_semaphore_unlink(const char *name)
{
    return px_result(named_semaphores.erase(name) == 1 ? 0 : PX_ENOENT);
}

int px_mutex_init(px_mutex &mutex)
{
    tx_mutex_create(mutex.kernel, "POSIX mutex", true);
    return 0;
}

int px_mutex_destroy(px_mutex &mutex)
{
    tx_mutex_delete(mutex.kernel);
    return 0;
}

int px_mutex_lock(px_mutex &mutex)
{
    return px_result(tx_mutex_get(mutex.kernel, TX_WAIT_FOREVER) == TX_SUCCESS ? 0 : PX_EINVAL);
}

int px_mutex_unlock(px_mutex &mutex)
{
    return px_result(tx_mutex_put(mutex.kernel) == TX_SUCCESS ? 0 : PX_EINVAL);
}

int px_condition_init(px_condition &condition)
{
    tx_semaphore_create(condition.wakes, "POSIX condition", 0);
    condition.waiting = 0;
    return 0;
}

int px_condition_wait(px_condition &condition, px_mutex &mutex, const px_time *deadline)
{
    condition.waiting += 1;
    px_mutex_unlock(mutex);
    int result = wait_for(condition.wakes, deadline);
    if (result != 0) {
        if (condition.waiting > 0)
            condition.waiting -= 1;
        else  // a wake came together with the time-out, and was meant for this thread
            result = wait_for(condition.wakes, nullptr);
    }
    px_mutex_lock(mutex);
    return result;
}

int px_condition_signal(px_condition &condition)
{
    if (condition.waiting == 0)
        return 0;
    condition.waiting -= 1;
    tx_semaphore_put(condition.wakes);
    return 0;
}

int px_condition_broadcast(px_condition &condition)
{
    for (std::uint32_t waiting = condition.waiting; waiting > 0; --waiting)
        px_condition_signal(condition);
    return 0;
}
