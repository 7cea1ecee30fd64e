// timer_config.h: the chip's hardware timers, four to a block.
#pragma once

#include <cstdint>

constexpr unsigned MAX_NUM_TIMER = 12;
constexpr unsigned TIMERS_PER_BLOCK = 4;

struct timer_config_t {
    unsigned number_of_timers;
    unsigned apb_search_end;    // TimerOpen(TIMER_ANY_APB) searches below this id
    unsigned usec_timer;        // the system's microsecond clock
    unsigned first_searchable;  // no search hands out a lower id
};
// Returns 0.
int timer_config(const timer_config_t **config);

std::uint32_t timer_config_block_base(unsigned timer);
// The interrupt, and the slot that irq_attach_handler() gets.
unsigned timer_config_irq(unsigned timer);
unsigned timer_config_first_slot(unsigned timer);
