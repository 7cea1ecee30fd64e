// polled.cpp: characters straight to the console's UART.
#include "common/base/debug/assert.h"
#include "common/base/format/format.h"
#include "common/devices/config/uart_config.h"
#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t uart_data = 0x00;
constexpr std::uint32_t uart_line_status = 0x14;
constexpr std::uint32_t transmitter_empty = 1 << 5;

}  // namespace

void dbg_polled_putc(char ch)
{
    static const std::uint32_t uart = uart_cfg_base(uart_cfg_console());
    while (!(bus_read32(uart + uart_line_status) & transmitter_empty)) {
    }
    bus_write32(uart + uart_data, static_cast<std::uint8_t>(ch));
}

void dbg_polled_putc_crlf(char ch)
{
    if (ch == '\n')
        dbg_polled_putc('\r');
    dbg_polled_putc(ch);
}

void dbg_polled_puts(const char *text)
{
    for (; *text != '\0'; ++text)
        dbg_polled_putc_crlf(*text);
}

void dbg_polled_print_num(std::uint32_t value, bool decimal)
{
    char text[12];
    cmd_sprintf(text, decimal ? "%d" : "%8.8x", value);
    dbg_polled_puts(text);
}
