#include "common/base/debug/memlog.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/debug/clock.h"
#include "common/base/debug/dbg.h"
#include "common/base/debug/memlog_filter.h"
#include "common/base/memory/memory.h"
#include "kits/kernel/guards.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::uint32_t region_size = 0x80000;
constexpr std::uint32_t LOG_GUARD_VAL = 0xABCD4321;

constexpr std::uint32_t longest_prefix = 22;  // two numbers of ten digits, and two blanks
constexpr std::uint32_t kept_text = 128;
constexpr std::uint32_t largest_record = longest_prefix + kept_text + 1;
constexpr int MIN_BUFFER_MARGIN = 256;  // no text may be as long as this

constexpr std::size_t longest_line = 127;  // what is longer is printed in pieces

struct {
    char *start;  // null: there was no memory for the log
    char *end;    // the guard word stands there
    char *next;
    std::uint32_t records;
    std::uint32_t last_usec;
} memory_log;

// Appends a record with interrupts masked. Returns the length of its whole text.
int append_record(const char *format, std::va_list arguments)
{
    std::uint32_t now = timer_get_usec();
    irq_guard masked;
    memory_log.next +=
        dbg_sprintf(memory_log.next, "%6u %10u ", memory_log.records, now - memory_log.last_usec);
    memory_log.last_usec = now;
    int length = dbg_vsnprintf(memory_log.next, kept_text + 1, format, arguments);
    memory_log.next += std::min<std::uint32_t>(static_cast<std::uint32_t>(length), kept_text);
    ++memory_log.records;
    if (memory_log.end - memory_log.next < largest_record)
        memory_log.next = memory_log.start;
    return length;
}

void print_lines(std::string_view text)
{
    while (!text.empty()) {
        std::size_t line_end = text.find('\n');
        std::size_t length = line_end == text.npos ? text.size() : line_end + 1;
        length = std::min(length, longest_line);
        memlog_print_line(text.substr(0, length));
        text.remove_prefix(length);
    }
}

bool send_text(int socket, std::string_view text)
{
    while (!text.empty()) {
        int sent = tfSend(socket, text.data(), static_cast<int>(text.size()));
        if (sent < 0)
            return false;
        text.remove_prefix(static_cast<std::size_t>(sent));
    }
    return true;
}

// Passes on what lies before `to` or the first NUL.
bool logger_memlog_dump_range(const char *from, const char *to, int socket)
{
    std::string_view text{from, strnlen(from, static_cast<std::size_t>(to - from))};
    if (socket != MEMLOG_TO_CONSOLE)
        return send_text(socket, text);
    print_lines(text);
    return true;
}

}  // namespace

void memlog_init()
{
    memory_log = {};
    auto *region = static_cast<char *>(mem_malloc(region_size + sizeof LOG_GUARD_VAL));
    if (!region)
        return;
    memory_log.start = memory_log.next = region;
    memory_log.end = region + region_size;
    std::memset(region, 0, region_size);
    std::memcpy(memory_log.end, &LOG_GUARD_VAL, sizeof LOG_GUARD_VAL);
}

void logger_memlog_printf(const char *format, ...)
{
    if (!memory_log.start)
        return;
    std::va_list arguments;
    va_start(arguments, format);
    int cnt = append_record(format, arguments);
    va_end(arguments);
    DBG_ASSERT_VALUE(cnt < MIN_BUFFER_MARGIN, cnt);

    auto *pLogGuard = reinterpret_cast<const std::uint32_t *>(memory_log.end);
    DBG_ASSERT_VALUE(*pLogGuard == LOG_GUARD_VAL, *pLogGuard);
}

void logger_memlog_clear()
{
    if (!memory_log.start)
        return;
    irq_guard masked;
    memory_log.next = memory_log.start;
    memory_log.records = 0;
    std::memset(memory_log.start, 0, region_size);
}

int logger_memlog_dump(int socket)
{
    if (!memory_log.start) {
        dbg_printf("HAVE_MEMORY_LOG disabled\n");
        return 0;
    }
    // The rest of the oldest records lies behind the newest one.
    const char *oldest =
        std::find_if(memory_log.next, memory_log.end, [](char ch) { return ch != '\0'; });
    if (oldest != memory_log.end) {
        if (!logger_memlog_dump_range(oldest, memory_log.end, socket))
            return -1;
        dbg_printf("Dumped %#x to %#x\n", oldest, memory_log.end);
    }
    dbg_printf("Dumping %#x to %#x\n", memory_log.start, memory_log.next);
    return logger_memlog_dump_range(memory_log.start, memory_log.next, socket) ? 0 : -1;
}
