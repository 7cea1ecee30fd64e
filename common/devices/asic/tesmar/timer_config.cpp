// timer_config.cpp: the chip's timers.
#include "common/devices/config/timer_config.h"

#include "common/base/debug/assert.h"
#include "common/devices/config/hand_out.h"

namespace {

constexpr struct {
    std::uint32_t base;
    unsigned first_interrupt;
} blocks[MAX_NUM_TIMER / TIMERS_PER_BLOCK] = {
    {0xFD020000, 20},
    {0xF9800500, 74},
    {0xF9800580, 78},
};

// For irq_attach_handler(): interrupts with lower slots are served first.
constexpr unsigned first_slots[MAX_NUM_TIMER] = {0, 1, 2, 0, 2, 2, 2, 2, 2, 2, 2, 2};

}  // namespace

int timer_config(const timer_config_t **config)
{
    static constexpr timer_config_t timers = {
        .number_of_timers = MAX_NUM_TIMER,
        .apb_search_end = 4,
        .usec_timer = 1,
        .first_searchable = 2,
    };
    return hand_out(&timers, config);
}

std::uint32_t timer_config_block_base(unsigned TimerID)
{
    DBG_ASSERT(TimerID < MAX_NUM_TIMER);
    return blocks[TimerID / TIMERS_PER_BLOCK].base;
}

unsigned timer_config_irq(unsigned TimerID)
{
    DBG_ASSERT(TimerID < MAX_NUM_TIMER);
    return blocks[TimerID / TIMERS_PER_BLOCK].first_interrupt + TimerID % TIMERS_PER_BLOCK;
}

unsigned timer_config_first_slot(unsigned TimerID)
{
    DBG_ASSERT(TimerID < MAX_NUM_TIMER);
    return first_slots[TimerID];
}
