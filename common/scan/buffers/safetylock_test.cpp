/*
 * Checks that a lock halts before init, refuses a second holder, and can be taken again after its
 * release.
 */
#include "common/scan/buffers/safetylock.h"

#include "testing/board_fixture.h"

class SafetyLock : public board_test {};

TEST_F(SafetyLock, is_held_once_at_a_time)
{
    safetylock lock;
    EXPECT_HALT(safetylock_lock(lock), "slock->cookie==SAFETY_LOCK_COOKIE");
    safetylock_init(lock);
    EXPECT_EQ(safetylock_trylock(lock), SCANERR_NONE);
    EXPECT_EQ(safetylock_trylock(lock), SCANERR_BUSY);
    EXPECT_EQ(safetylock_timedlock(lock, 500'000), SCANERR_TIMEDOUT);
    // The timed attempt must really have waited its half second.
    EXPECT_GE(tx_time_get(), TX_TICKS_PER_SECOND / 2);
    safetylock_unlock(lock);
    EXPECT_EQ(safetylock_timedlock(lock, 0), SCANERR_NONE);
}
