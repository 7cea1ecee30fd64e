// irq.h: the interrupt controllers: one number for every source, from 0 to 99.
#pragma once

#include <cstdint>

constexpr unsigned NUM_IRQS = 100;
constexpr unsigned irq_unvectored = ~0u;

// Handlers run in interrupt context and must not wait.
using irq_handler_t = void (*)(std::uint32_t argument);

// Lower slots are served first; irq_unvectored leaves the source to the common handler.
void irq_attach_handler(unsigned int_num, unsigned first_slot, irq_handler_t handler,
                        std::uint32_t arg);
void irq_detach_handler(unsigned int_num);
// Return 1 when the source was enabled before.
int irq_enable(unsigned int_num);
int irq_disable(unsigned int_num);
