// uart_config.h: the board's UARTs, by index.
#pragma once

#include <cstdint>

unsigned uart_cfg_count();
std::uint32_t uart_cfg_clock_mhz();

// Both give the one that carries the console.
unsigned uart_cfg_console();
unsigned hwconfig_console_index();

std::uint32_t uart_cfg_base(unsigned uart);
// The interrupt, and the slot that irq_attach_handler() gets.
unsigned uart_cfg_irq(unsigned uart);
unsigned uart_cfg_first_slot(unsigned uart);
