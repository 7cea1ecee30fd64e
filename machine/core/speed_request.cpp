#include "machine/core/speed_request.h"

#include <algorithm>
#include <vector>

#include "machine/core/core.h"

namespace machine {
namespace {

std::vector<const speed_request *> requests;
unsigned current = 1;

}  // namespace

speed_request::speed_request()
{
    requests.push_back(this);
}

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
    unsigned fastest = 1;
    for (const speed_request *request : requests)
        fastest = std::max(fastest, request->speed_);
    if (fastest != current)
        set_wall_speed(current = fastest);
}

}  // namespace machine
