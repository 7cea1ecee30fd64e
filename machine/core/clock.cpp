/*
 * Keeps pending events sorted by due time and runs them when simulated time reaches them; each
 * change of the map refreshes `next`.
 */
#include "machine/core/clock.h"

#include "machine/core/clock_control.h"

namespace machine {

clock board_clock;

nanoseconds now()
{
    return board_clock.now;
}

void event::after(nanoseconds delay)
{
    cancel();
    due_ = board_clock.now + delay;
    place_ = board_clock.events.emplace(due_, this);
    pending_ = true;
    board_clock.find_next();
}

void event::cancel()
{
    if (!pending_)
        return;
    pending_ = false;
    board_clock.events.erase(place_);
    board_clock.find_next();
}

void clock::find_next()
{
    next = events.empty() ? nanoseconds::max() : events.begin()->first;
}

void clock::run_due()
{
    while (next <= now) {
        event &due = *events.begin()->second;
        // Cancelled before the action runs, so that the action can schedule the same event again.
        due.cancel();
        due.action_();
    }
}

}  // namespace machine
