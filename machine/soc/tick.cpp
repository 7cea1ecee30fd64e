/*
 * Each pulse sets and clears the interrupt line at once, then books its own successor.
 */
#include "machine/soc/tick.h"

namespace machine {
namespace {

constexpr milliseconds period = 10ms;

}

tick::tick(interrupt_line interrupt) : interrupt_{interrupt}
{
    next_.after(period);
}

void tick::pulse()
{
    interrupt_.set(true);
    interrupt_.set(false);
    next_.again(period);
}

}  // namespace machine
