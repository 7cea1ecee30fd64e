/*
 * Builds the lock on a semaphore with a count of one, which has no owner and so can be put back by
 * another thread. The three ways to lock share one helper and differ in how long they wait. A
 * cookie marks the time between init and destroy, and locking or unlocking outside it halts.
 */
#include "common/scan/buffers/safetylock.h"

#include "common/base/debug/assert.h"

namespace {

constexpr std::uint32_t usec_per_tick = 1'000'000 / TX_TICKS_PER_SECOND;

tx_status take(safetylock &slock, std::uint32_t ticks)
{
    DBG_ASSERT_TEXT_VALUE("slock->cookie==SAFETY_LOCK_COOKIE", slock.cookie == SAFETY_LOCK_COOKIE,
                          slock.cookie);
    tx_status status = tx_semaphore_get(slock.free, ticks);
    // No instance is the normal answer when the wait ends in vain; any other failure halts.
    DBG_ASSERT_TEXT_VALUE("retcode==0", status == TX_SUCCESS || status == TX_NO_INSTANCE, status);
    return status;
}

}  // namespace

void safetylock_init(safetylock &lock)
{
    lock = {};
    tx_status retcode = tx_semaphore_create(lock.free, "safety lock", 1);
    DBG_ASSERT_TEXT_VALUE("retcode==0", retcode == TX_SUCCESS, retcode);
    // Set last, so the lock counts as usable only once its semaphore exists.
    lock.cookie = SAFETY_LOCK_COOKIE;
}

void safetylock_destroy(safetylock &lock)
{
    tx_status retcode = tx_semaphore_delete(lock.free);
    DBG_ASSERT_TEXT_VALUE("retcode==0", retcode == TX_SUCCESS, retcode);
    lock.cookie = 0;
}

void safetylock_lock(safetylock &lock)
{
    take(lock, TX_WAIT_FOREVER);
}

SCANERR safetylock_trylock(safetylock &lock)
{
    return take(lock, TX_NO_WAIT) == TX_SUCCESS ? SCANERR_NONE : SCANERR_BUSY;
}

SCANERR safetylock_timedlock(safetylock &lock, std::uint32_t timeout_usec)
{
    // The extra tick makes up for the division's remainder: with 10,000 microseconds a tick,
    // 25,000 gives 3 ticks. A timeout of 0 still waits for up to one tick.
    std::uint32_t ticks = timeout_usec / usec_per_tick + 1;
    return take(lock, ticks) == TX_SUCCESS ? SCANERR_NONE : SCANERR_TIMEDOUT;
}

void safetylock_unlock(safetylock &lock)
{
    DBG_ASSERT_TEXT_VALUE("slock->cookie==SAFETY_LOCK_COOKIE", lock.cookie == SAFETY_LOCK_COOKIE,
                          lock.cookie);
    tx_semaphore_put(lock.free);
}

safetylock_sole_guard::safetylock_sole_guard(safetylock &lock) : lock_{lock}
{
    SCANERR scerr = safetylock_trylock(lock);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
}
