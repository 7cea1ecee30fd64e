// tick.h: the source of the kernel's tick: a pulse every 10 ms, from power-on.
#pragma once

#include "machine/core/true_time.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class tick {
public:
    explicit tick(interrupt_line interrupt);

private:
    void pulse();

    interrupt_line interrupt_;
    true_event next_{[this] { pulse(); }};
};

}  // namespace machine
