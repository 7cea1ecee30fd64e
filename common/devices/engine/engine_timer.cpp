/*
 * Passes the engine timer's interrupts on as ticks, one at a time. The handler disables its own
 * interrupt and calls the callback; engine_timer_acknowledge() clears the status and enables the
 * interrupt again.
 */
#include "common/devices/engine/engine_timer.h"

#include "common/base/debug/assert.h"
#include "common/devices/config/engine_config.h"
#include "common/devices/interrupt/irq.h"
#include "kits/board/bus.h"

namespace {

enum timer_register : std::uint32_t { timer_control = 0x00, timer_status = 0x04 };
constexpr std::uint32_t status_expired = 0x1;

void (*tick_callback)();

void serve_interrupt(std::uint32_t)
{
    irq_disable(engine_config().timer_interrupt);
    tick_callback();
}

}  // namespace

void engine_timer_init(void (*on_tick)())
{
    // This comes before the interrupt is enabled, because the handler calls the pointer without a
    // check.
    tick_callback = on_tick;
    irq_attach_handler(engine_config().timer_interrupt, irq_unvectored, serve_interrupt, 0);
    irq_enable(engine_config().timer_interrupt);
    dbg_register_assert_hook([] { engine_timer_run(false); });
}

void engine_timer_run(bool on)
{
    bus_write32(engine_config().timer_base + timer_control, on);
}

bool engine_timer_is_pending()
{
    return bus_read32(engine_config().timer_base + timer_status) & status_expired;
}

void engine_timer_acknowledge()
{
    // The status is cleared first, or the old tick would interrupt again as soon as the interrupt
    // is enabled.
    bus_write32(engine_config().timer_base + timer_status, status_expired);
    irq_enable(engine_config().timer_interrupt);
}
