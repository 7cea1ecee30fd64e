// irq.h: the interrupt controllers: one number for every source, from 0 to 99.
//
// A source has one handler. Attach it, then enable the source; disable it before you detach.
#pragma once

#include <cstdint>

constexpr unsigned NUM_IRQS = 100;

// For `first_slot`: the most urgent slot that is free, or none.
constexpr unsigned irq_any_slot = 0;
constexpr unsigned irq_unvectored = ~0u;

// Handlers run in interrupt context and must not wait.
using irq_handler_t = void (*)(std::uint32_t argument);

// A source below 32 takes the first free slot from `first_slot` on. Lower slots are served first,
// and sources that get none last, in the order of their numbers. For sources from 32 on
// `first_slot` has no effect.
void irq_attach_handler(unsigned int_num, unsigned first_slot, irq_handler_t handler,
                        std::uint32_t arg);
void irq_detach_handler(unsigned int_num);
// Return 1 when the source was enabled before.
int irq_enable(unsigned int_num);
int irq_disable(unsigned int_num);

// --- for the start-up and the power manager

// Masks every source and forgets every handler.
void irq_controller_init();
// The core's interrupt entry.
void irq_serve_request();

// Mask every source before the power goes, and bring the controllers back as they were then, with
// all handlers in place. A driver that had disabled its sources enables them again.
void interrupt_hw_down();
void interrupt_hw_up();
// Registers the power driver "intr".
void interrupt_pwr_init();
