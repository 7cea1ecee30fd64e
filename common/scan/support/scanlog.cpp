#include "common/scan/support/scanlog.h"

#include <algorithm>
#include <cstring>

#include "common/base/debug/dbg.h"
#include "common/scan/support/scos.h"
#include "kits/board/bus.h"

namespace {

constexpr int line_size = 127;

int scan_log_level = 1;

// A line that holds up an interrupt handler says so.
void print_at(int level, const char *format, std::va_list arguments)
{
    if (level > scan_log_level)
        return;
    bool in_interrupt = scos_in_interrupt();
    if (in_interrupt)
        dbg_printf("%s", ">>> SHAME ON YOU!\r\n");
    scanlog_vprint(format, arguments);
    if (in_interrupt)
        dbg_printf("%s", "<<< SHAME ON YOU!\r\n");
}

}  // namespace

void scanlog_vprint(const char *format, std::va_list arguments)
{
    char line[line_size];
    dbg_vsnprintf(line, sizeof line, format, arguments);
    dbg_printf("%s", line);
}

void scanlog_print(int level, const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    print_at(level, format, arguments);
    va_end(arguments);
}

void scanlog_print1(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    print_at(1, format, arguments);
    va_end(arguments);
}

void scanlog_print2(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    print_at(2, format, arguments);
    va_end(arguments);
}

void scanlog_print3(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    print_at(3, format, arguments);
    va_end(arguments);
}

void scanlog_set_level(int level)
{
    scan_log_level = level;
}

int scanlog_get_level()
{
    return scan_log_level;
}

void scanlog_hex_dump(const void *address, std::uint32_t length)
{
    constexpr std::uint32_t bytes_per_line = 16;
    constexpr std::uint32_t first_digit = 2, first_character = 52;  // columns of a line

    auto bytes = static_cast<const std::uint8_t *>(address);
    for (std::uint32_t done = 0; done < length && scan_log_level >= 2; done += bytes_per_line) {
        char line[first_character + bytes_per_line + 2];  // ends with a space and the terminator
        std::memset(line, ' ', sizeof line);
        for (std::uint32_t i = 0; i < std::min(bytes_per_line, length - done); ++i) {
            std::uint8_t byte = bytes[done + i];
            line[first_digit + 3 * i] = "0123456789abcdef"[byte >> 4];
            line[first_digit + 3 * i + 1] = "0123456789abcdef"[byte & 15];
            line[first_character + i] = byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.';
        }
        line[sizeof line - 1] = 0;
        scanlog_print2("0x%08x %s\n", bus_address(bytes + done), line);
    }
}
