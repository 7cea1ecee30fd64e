#include "common/devices/timer/timer.h"

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/timer/timer_registers.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_DEVICES, 15);

constexpr std::uint32_t stopped_load = 1023;  // why a stopped timer gets it isn't known

}  // namespace

struct apb_timer_t {
    std::uint8_t timer_id = 0;
    bool inUse = false;
    std::uint32_t period = 0;
    timer_base_t time_base = TIMER_BASE_1_USEC;
    // Expiries before the last one, or TIMER_FOREVER. A timer that starts with 1 expires only once,
    // as with 0.
    std::uint32_t remaining = 0;
    std::uint32_t reported = 0;  // what TimerGetCount() tells: the count when it was set or resumed
    timer_callback_t callback = nullptr;
    std::uintptr_t user_data = 0;
};

namespace {

apb_timer_t timers[MAX_NUM_TIMER];
const timer_config_t *chip_timers = nullptr;
bool initialized = false;
std::uint32_t usec_wraps = 0;

std::uint32_t read(const apb_timer_t &timer, timer_register offset)
{
    return bus_read32(timer_address(timer.timer_id, offset));
}

void write(const apb_timer_t &timer, timer_register offset, std::uint32_t value)
{
    bus_write32(timer_address(timer.timer_id, offset), value);
}

void acknowledge(const apb_timer_t &timer)
{
    // Acknowledge only this bit: another timer may have interrupted meanwhile.
    bus_write32(timer_config_block_base(timer.timer_id) + timer_acknowledge,
                1u << timer.timer_id % TIMERS_PER_BLOCK);
}

void halt(const apb_timer_t &timer)
{
    write(timer, timer_control, 0);
    write(timer, timer_load, stopped_load);
}

void serve_interrupt(std::uint32_t id)
{
    apb_timer_t &timer = timers[id];
    acknowledge(timer);
    if (timer.remaining == 0)
        halt(timer);
    else if (timer.remaining != TIMER_FOREVER)
        --timer.remaining;
    if (timer.callback)
        timer.callback(timer.user_data);
    // The callback may have chosen another period.
    if (read(timer, timer_control) != 0 && read(timer, timer_load) != timer.period)
        write(timer, timer_load, timer.period);
}

// Marks the highest free timer from `last` down to `first`.
apb_timer_t *take_free(unsigned first, unsigned last)
{
    irq_guard masked;
    for (unsigned id = last + 1; id-- > first;) {
        if (timers[id].inUse)
            continue;
        timers[id].inUse = true;
        return &timers[id];
    }
    return nullptr;
}

apb_timer_t *find_timer(unsigned id)
{
    if (id == TIMER_ANY_APB) {
        LOG_LINE(log_id, LOG_DEBUG, "TIM: opening APB timer %d\n", id);
        return take_free(chip_timers->first_searchable, chip_timers->apb_search_end - 1);
    }
    if (id == TIMER_ANY) {
        LOG_LINE(log_id, LOG_DEBUG, "TIM: opening ANY timer %d\n", chip_timers->number_of_timers);
        return take_free(chip_timers->first_searchable, chip_timers->number_of_timers - 1);
    }
    DBG_ASSERT_TEXT("0", id < chip_timers->number_of_timers);
    LOG_LINE(log_id, LOG_DEBUG, "TIM: opening ONE timer %d\n", id);
    return take_free(id, id);
}

void start_usec_clock()
{
    timer_settings_t settings = {.period = UINT32_MAX,
                                 .time_base = TIMER_BASE_1_USEC,
                                 .count = TIMER_FOREVER,
                                 .callback = [](std::uintptr_t) { ++usec_wraps; },
                                 .user_data = 0};
    apb_timer_t *clock = TimerOpen(chip_timers->usec_timer);
    TimerConfigure(clock, &settings);
    TimerStart(clock);
}

// Setting and resuming take one off a count above 1.
std::uint32_t one_less(std::uint32_t count)
{
    return count > 1 && count != TIMER_FOREVER ? count - 1 : count;
}

}  // namespace

void timer_init()
{
    if (initialized)
        return;
    timer_config(&chip_timers);
    for (unsigned id = 0; id < chip_timers->number_of_timers; ++id) {
        timers[id].timer_id = static_cast<std::uint8_t>(id);
        // A timer that the boot loader started stays reserved.
        if (read(timers[id], timer_control) & timer_enabled)
            timers[id].inUse = true;
        else
            acknowledge(timers[id]);
    }
    initialized = true;
    start_usec_clock();
    timer_cmd_init();
    timer_pwr_init();
}

std::uint32_t timer_get_usec()
{
    // Log lines are stamped before timer_init(), too.
    static const std::uint32_t address = [] {
        const timer_config_t *timers_config;
        timer_config(&timers_config);
        return timer_address(timers_config->usec_timer, timer_current);
    }();
    return bus_read32(address);
}

std::uint32_t timer_get_usec_wraps()
{
    return usec_wraps;
}

std::uint64_t timer_get_usec_since_start()
{
    static std::uint64_t last = 0;
    std::uint64_t wraps;
    std::uint32_t usec;
    do {
        wraps = timer_get_usec_wraps();
        usec = timer_get_usec();
    } while (wraps != timer_get_usec_wraps());

    // No other caller comes between the last reading and the mask, since the core takes no
    // interrupt there (kits/board/cpu.h): so `last` is never newer than this reading.
    irq_guard masked;
    // If interrupts were masked before, a wrap may not have been counted yet.
    std::uint64_t now = wraps << 32 | usec;
    if (now < last)
        now += std::uint64_t{1} << 32;
    last = now;
    return now;
}

apb_timer_t *TimerOpen(unsigned id)
{
    if (!initialized) {
        dbg_printf("%s: Timer is not initialized!!!\n", __func__);
        return nullptr;
    }
    apb_timer_t *timer = find_timer(id);
    if (!timer) {
        LOG_LINE(log_id, LOG_ERR, "TIM: TimeOpen: No free timer available\n");
        return nullptr;
    }
    unsigned interrupt = timer_config_irq(timer->timer_id);
    irq_disable(interrupt);
    irq_attach_handler(interrupt, timer_config_first_slot(timer->timer_id), serve_interrupt,
                       timer->timer_id);
    LOG_LINE(log_id, LOG_DEBUG, "TIM: opened timer %d\n", timer->timer_id);
    return timer;
}

int TimerClose(apb_timer_t *timer)
{
    if (!timer)
        return 0;
    unsigned timerID = timer->timer_id;
    DBG_ASSERT((timerID <= MAX_TIMER_ID));
    halt(*timer);
    irq_disable(timer_config_irq(timerID));
    irq_detach_handler(timer_config_irq(timerID));
    timer->inUse = false;
    return 0;
}

void TimerConfigure(apb_timer_t *timerPtr, timer_settings_t *config)
{
    DBG_ASSERT((timerPtr != NULL) && (config != NULL) && (timerPtr->timer_id <= MAX_TIMER_ID));
    timerPtr->period = config->period;
    timerPtr->time_base = config->time_base;
    timerPtr->remaining = config->count;
    timerPtr->callback = config->callback;
    timerPtr->user_data = config->user_data;
    config->count = one_less(config->count);
    timerPtr->reported = config->count;
}

int TimerStart(apb_timer_t *timerPtr)
{
    DBG_ASSERT((timerPtr != NULL) && (timerPtr->timer_id <= MAX_TIMER_ID));
    unsigned interrupt = timer_config_irq(timerPtr->timer_id);
    irq_disable(interrupt);
    acknowledge(*timerPtr);
    bool periodic = timerPtr->remaining > 1;
    std::uint32_t control = timerPtr->time_base | (periodic ? timer_periodic : 0);
    write(*timerPtr, timer_control, control);
    write(*timerPtr, timer_load, timerPtr->period);
    irq_enable(interrupt);
    write(*timerPtr, timer_control, control | timer_enabled);
    return 0;
}

void TimerStop(apb_timer_t *timerPtr)
{
    DBG_ASSERT((timerPtr != NULL) && (timerPtr->timer_id <= MAX_TIMER_ID));
    write(*timerPtr, timer_control, 0);
    irq_disable(timer_config_irq(timerPtr->timer_id));
}

void TimerPause(apb_timer_t *timer)
{
    TimerStop(timer);
}

int TimerRestart(apb_timer_t *timerPtr)
{
    DBG_ASSERT((timerPtr != NULL) && (timerPtr->timer_id <= MAX_TIMER_ID));
    acknowledge(*timerPtr);
    timerPtr->remaining = one_less(timerPtr->remaining);
    timerPtr->reported = timerPtr->remaining;
    return TimerStart(timerPtr);
}

timer_settings_t *TimerGetConfig(const apb_timer_t *timer)
{
    return new (mem_system) timer_settings_t{.period = timer->period,
                                             .time_base = timer->time_base,
                                             .count = timer->remaining,
                                             .callback = timer->callback,
                                             .user_data = timer->user_data};
}

void TimerGetCount(apb_timer_t *timerPtr, timer_settings_t *config)
{
    DBG_ASSERT((timerPtr != NULL) && (timerPtr->timer_id <= MAX_TIMER_ID) && (config != NULL));
    config->period = read(*timerPtr, timer_current);
    config->time_base = timerPtr->time_base;
    config->count = timerPtr->reported;
    LOG_LINE(log_id, LOG_DEBUG, "TIM: \nTimerGetCount:: count=%d", config->count);
}

std::uint32_t timer_get_count(const apb_timer_t *timerPtr)
{
    if (!timerPtr)
        return 0;
    DBG_ASSERT(timerPtr->timer_id <= MAX_TIMER_ID);
    return read(*timerPtr, timer_current);
}

void timer_disable_all()
{
    for (unsigned id = 0; id < MAX_NUM_TIMER; ++id) {
        irq_disable(timer_config_irq(id));
        bus_write_bits(timer_address(id, timer_control), timer_enabled, 0);
    }
}
