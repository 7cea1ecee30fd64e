// polled.cpp: texts and numbers straight to the console's UART.
#include "common/base/debug/assert.h"
#include "common/base/format/format.h"

// Puts a carriage return before each line feed, so "a\n" goes out as a, CR, LF.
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

void dbg_polled_print_num(std::int32_t value)
{
    // The longest value, -2147483648, takes 11 characters, and the NUL makes 12.
    char text[12];
    cmd_sprintf(text, "%d", value);
    dbg_polled_puts(text);
}

void dbg_polled_print_hex(std::uint32_t value)
{
    // Eight digits and the NUL.
    char text[9];
    cmd_sprintf(text, "%8.8x", value);
    dbg_polled_puts(text);
}
