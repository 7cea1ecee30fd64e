/*
 * Combines the live requests into two factors: the clock's speed against the wall and its lead
 * over true time. Each change of a request goes through set(), which works out both from the
 * shared list and passes on only what differs.
 */
#include "machine/core/speed_request.h"

#include <algorithm>
#include <vector>

#include "machine/core/core.h"
#include "machine/core/true_time.h"

namespace machine {
namespace {

std::vector<const speed_request *> requests;
// How many times as fast the board's clock runs as the wall's, and as true time (true_time.h).
unsigned current_speed = 1, current_lead = 1;

}  // namespace

speed_request::speed_request(scope hurries) : scope_{hurries}
{
    requests.push_back(this);
}

// Falls back to 1 while still listed, so that set() slows the clock if this request was the
// fastest.
speed_request::~speed_request()
{
    set(1);
    std::erase(requests, this);
}

void speed_request::hold(unsigned speed)
{
    end_.cancel();
    set(speed);
}

void speed_request::release(nanoseconds delay)
{
    if (delay > 0ns)
        return end_.after(delay);
    end_.cancel();
    set(1);
}

void speed_request::set(unsigned speed)
{
    speed_ = speed;
    const unsigned true_speed = fastest(scope::everything);
    // With everything at 10 and mechanics at 1000, the lead is 100; with mechanics at 5, it stays
    // 1 and the board runs at 10.
    const unsigned lead = std::max(fastest(scope::mechanics) / true_speed, 1u);
    const unsigned board_speed = true_speed * lead;
    if (board_speed != current_speed) {
        current_speed = board_speed;
        set_wall_speed(board_speed);
    }
    if (lead != current_lead) {
        current_lead = lead;
        set_board_lead(lead);
    }
}

unsigned speed_request::fastest(scope hurried)
{
    unsigned speed = 1;
    for (const speed_request *request : requests) {
        if (request->scope_ == hurried)
            speed = std::max(speed, request->speed_);
    }
    return speed;
}

}  // namespace machine
