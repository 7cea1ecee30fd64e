#include "common/base/debug/dbg.h"

#include "common/base/debug/clock.h"
#include "common/base/debug/console.h"
#include "common/base/debug/console_line.h"
#include "common/base/debug/console_parts.h"
#include "common/base/debug/logger.h"
#include "common/base/debug/outbuf.h"
#include "common/base/format/format.h"
#include "kits/kernel/kernel.h"

dbg_switches dbg_switch{.enable = 1, .blocking = 1, .stamp_time = 0, .stamp_name = 0};

namespace {

bool console_started = false;

void print_piece(std::string_view piece, void *)
{
    if (dbg_switch.enable)
        dbg_outbuf_put(piece);
}

void print_stamp(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    cmd_vformat_pieces(print_piece, nullptr, format, arguments);
    va_end(arguments);
}

void dbg_print_time_stamp()
{
    if (logger_timestamp_on())
        print_stamp("%u: ", logger_timestamp_usec() ? timer_get_usec() : tx_time_get());
    else if (dbg_switch.stamp_time)
        print_stamp("%u: ", tx_time_get());
}

void dbg_print_name_stamp()
{
    if (!dbg_switch.stamp_name)
        return;
    const tx_thread *thread = dbg_in_thread_context() ? tx_thread_identify() : nullptr;
    print_stamp("[%s] ", thread ? thread->name : "ISR/Timer");
}

}  // namespace

void dbg_init()
{
    dbg_line_open();
    dbg_outbuf_init();
    dbg_serial_in_start();
    console_started = true;
    dbg_cmd_register();
}

int dbg_vprintf(const char *format, std::va_list arguments)
{
    if (!format || *format == '\0')
        return -1;
    if (!console_started)
        return -2;
    dbg_outbuf_lock();
    dbg_print_time_stamp();
    dbg_print_name_stamp();
    int length = cmd_vformat_pieces(print_piece, nullptr, format, arguments);
    dbg_outbuf_unlock();
    if (dbg_switch.blocking)
        dbg_outbuf_sync();
    return length;
}

int dbg_printf(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    int length = dbg_vprintf(format, arguments);
    va_end(arguments);
    return length;
}

std::int64_t dbg_stdio_write(const void *data, std::int64_t length)
{
    if (dbg_switch.enable) {
        dbg_outbuf_lock();
        dbg_outbuf_put({static_cast<const char *>(data), static_cast<std::size_t>(length)});
        dbg_outbuf_unlock();
    }
    return length;
}

void dbg_set_output_mode(bool enable, bool blocking)
{
    dbg_switch.enable = enable;
    dbg_switch.blocking = blocking;
}

void dbg_set_time_stamp(bool on)
{
    dbg_switch.stamp_time = on;
}

void dbg_set_name_stamp(bool on)
{
    dbg_switch.stamp_name = on;
}

bool dbg_in_thread_context()
{
    return tx_initialising() ||
           (!tx_in_interrupt() && !tx_in_timer_thread() && tx_thread_identify());
}

bool dbg_console_is_idle()
{
    return dbg_serial_in_is_idle() && dbg_outbuf_is_drained();
}
