/*
 * Derives true time from the board's clock by dividing what has passed since the last change of
 * lead, and lists the events that such a change must reschedule.
 */
#include "machine/core/true_time.h"

#include <utility>
#include <vector>

namespace machine {
namespace {

struct {
    unsigned lead = 1;
    // What the two clocks read when that began.
    nanoseconds board{0}, truth{0};
    std::vector<true_event *> events;
} time;

}  // namespace

nanoseconds true_now()
{
    return time.truth + (now() - time.board) / time.lead;
}

void set_board_lead(unsigned lead)
{
    // Read before the board's reading and the lead are replaced, since true_now() still needs the
    // old ones.
    time.truth = true_now();
    time.board = now();
    time.lead = lead;
    for (true_event *event : time.events) {
        // An event 20 ms away in true time is 20 s of board time away at lead 1000.
        if (event->pending())
            event->after(event->due() - time.truth);
    }
}

true_event::true_event(std::function<void()> action) : event_{std::move(action)}
{
    time.events.push_back(this);
}

true_event::~true_event()
{
    std::erase(time.events, this);
}

void true_event::after(nanoseconds delay)
{
    due_ = true_now() + delay;
    event_.after(delay * time.lead);
}

}  // namespace machine
