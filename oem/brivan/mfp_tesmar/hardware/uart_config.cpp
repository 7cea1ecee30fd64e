// uart_config.cpp: the UARTs, and which of them is the console.
#include "common/devices/config/uart_config.h"

#include <iterator>

namespace {

constexpr std::uint32_t clock_mhz = 25;
constexpr unsigned console = 0;

constexpr struct {
    std::uint32_t base;
    unsigned irq;
    unsigned first_slot;
} uarts[] = {
    {0xFD060000, 0, 0},
    {0xFD061000, 62, 0},
    {0xFD062000, 61, 0},
};

}  // namespace

unsigned uart_cfg_count()
{
    return std::size(uarts);
}

std::uint32_t uart_cfg_clock_mhz()
{
    return clock_mhz;
}

unsigned uart_cfg_console()
{
    return console;
}

unsigned hwconfig_console_index()
{
    return console;
}

std::uint32_t uart_cfg_base(unsigned uart)
{
    return uarts[uart].base;
}

unsigned uart_cfg_irq(unsigned uart)
{
    return uarts[uart].irq;
}

unsigned uart_cfg_first_slot(unsigned uart)
{
    return uarts[uart].first_slot;
}
