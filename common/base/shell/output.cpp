// output.cpp: what the handlers of commands print.
#include <cctype>
#include <cstdarg>
#include <cstring>

#include "common/base/format/format.h"
#include "common/base/shell/cmd.h"
#include "common/base/shell/context_record.h"
#include "kits/board/bus.h"

namespace {

void put(cmd_context_t &context, char ch)
{
    context.buffer[context.fill++] = ch;
    if (context.fill == sizeof(context.buffer))
        cmd_context_flush(&context);
}

// A NUL flushes what was printed before it.
void put_formatted(std::uint8_t ch, void *context)
{
    if (ch == 0)
        cmd_context_flush(static_cast<cmd_context_t *>(context));
    else
        put(*static_cast<cmd_context_t *>(context), static_cast<char>(ch));
}

void append_formatted(std::uint8_t ch, void *context)
{
    static_cast<cmd_context_t *>(context)->result += static_cast<char>(ch);
}

// Registers and the flash window must be read through the bus.
std::uint32_t read_unit(const std::uint8_t *address, std::uint32_t size)
{
    auto place = reinterpret_cast<std::uintptr_t>(address);
    auto bus_place = static_cast<std::uint32_t>(place);
    bool is_on_bus = place <= UINT32_MAX && !board_is_memory(bus_place, size);
    if (is_on_bus)
        return size == 1   ? bus_read8(bus_place)
               : size == 2 ? bus_read16(bus_place)
                           : bus_read32(bus_place);
    std::uint32_t value = 0;
    std::memcpy(&value, address, size);
    return value;
}

}  // namespace

void cmd_context_write(cmd_context_t &context, std::string_view text)
{
    for (char ch : text)
        put(context, ch);
}

void cmd_context_flush(cmd_context_t *context)
{
    if (context->fill > 0 && context->output)
        context->output(context->output_user, context->buffer, context->fill);
    context->fill = 0;
}

int cmd_printf(const char *format, ...)
{
    cmd_context_t *context = cmd_context_current();
    if (int invalid = cmd_context_check(context))
        return invalid;
    if (!format || !context->output)
        return 0;
    std::va_list arguments;
    va_start(arguments, format);
    int count = cmd_vformat(put_formatted, context, format, arguments);
    va_end(arguments);
    return count;
}

int cmd_append_result(const char *format, ...)
{
    cmd_context_t *context = cmd_context_current();
    if (int invalid = cmd_context_check(context))
        return invalid;
    if (!format)
        return 0;
    std::va_list arguments;
    va_start(arguments, format);
    int count = cmd_vformat(append_formatted, context, format, arguments);
    va_end(arguments);
    return count;
}

int cmd_hex_dump(const void *address, std::uint32_t count, cmd_dump_unit unit, cmd_dump_mode mode)
{
    constexpr std::uint32_t line_bytes = 16;
    constexpr const char *unit_formats[] = {"%2.2x ", "%4.4x ", "%8.8x "};
    constexpr int byte_width = 3;  // as printed by the first format
    if (unit < cmd_dump_bytes || unit > cmd_dump_words || mode < cmd_dump_hex_and_characters ||
        mode > cmd_dump_characters)
        return CMD_USAGE_ERROR;

    const auto *next = static_cast<const std::uint8_t *>(address);
    std::uint32_t unit_bytes = 1u << unit;
    std::uint64_t left = std::uint64_t{count} * unit_bytes;
    bool shows_characters = mode == cmd_dump_characters ||
                            (mode == cmd_dump_hex_and_characters && unit == cmd_dump_bytes);
    while (left > 0) {
        auto bytes = static_cast<std::uint32_t>(std::min<std::uint64_t>(left, line_bytes));
        cmd_printf("%8.8x: ", static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(next)));
        // Once only: reading a register may change it.
        std::uint32_t units[line_bytes];
        for (std::uint32_t i = 0; i < bytes / unit_bytes; ++i) {
            units[i] = read_unit(next + i * unit_bytes, unit_bytes);
            if (mode != cmd_dump_characters)
                cmd_printf(unit_formats[unit], units[i]);
        }
        if (shows_characters) {
            char characters[line_bytes + 1] = {};
            for (std::uint32_t i = 0; i < bytes; ++i) {
                std::uint32_t byte = units[i / unit_bytes] >> (i % unit_bytes * 8) & 0xFF;
                characters[i] = std::isprint(byte) ? static_cast<char>(byte) : '.';
            }
            int padding =
                mode == cmd_dump_characters ? 0 : static_cast<int>(line_bytes - bytes) * byte_width;
            cmd_printf("%*s%s", padding, "", characters);
        }
        cmd_printf("\n");
        next += bytes;
        left -= bytes;
    }
    return CMD_OK;
}
