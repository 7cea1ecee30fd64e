// assert.h: invariants. A failed one reports itself on the console and halts the firmware for good.
//
// Only a programming error may fail an assertion. What callers can meet at run time is a result,
// and what comes from outside is checked and refused. Assertions are in every build, so a condition
// may do work.
#pragma once

#include <cstdint>

// The report names the condition as it is written here.
#define DBG_ASSERT(condition) DBG_CHECK_(#condition, nullptr, condition, 0)
// The same, with a value that tells more, such as the kernel's status.
#define DBG_ASSERT_VALUE(condition, value) DBG_CHECK_(#condition, nullptr, condition, value)
// The same, with a text in place of the condition, which is printed below where it differs. Many
// reports are known by a text that is just "0" or "FALSE".
#define DBG_ASSERT_TEXT(text, condition) DBG_CHECK_(text, #condition, condition, 0)
#define DBG_ASSERT_TEXT_VALUE(text, condition, value) DBG_CHECK_(text, #condition, condition, value)

#define DBG_CHECK_(text, tested, condition, value)                                                 \
    ((condition)                                                                                   \
         ? static_cast<void>(0)                                                                    \
         : dbg_assert_value(text, __FILE__, __LINE__, static_cast<std::uint32_t>(value), tested))

// Call the hooks below, print the fault report and halt the firmware. `tested` is the condition,
// where `expression` is another text.
[[noreturn]] void dbg_assert(const char *expression, const char *file, int line);
[[noreturn]] void dbg_assert_value(const char *expression, const char *file, int line,
                                   std::uint32_t value, const char *tested = nullptr);
// `exception` is the number of the processor's vector, of which the lowest three bits count.
[[noreturn]] void dbg_report_exception(unsigned exception, std::uint32_t link_register);

// Registers a hook that a halt calls to switch motors, heaters and high voltage off. It may use
// registers only. Returns 0, or -1 when it is null or all 20 slots are taken.
int dbg_register_assert_hook(void (*hook)());
void dbg_clear_assert_hooks();

// --- polled output: straight to the console's UART, usable with interrupts masked and without a
// kernel

void dbg_polled_putc(char ch);
// The same, with a carriage return before a line feed.
void dbg_polled_putc_crlf(char ch);
void dbg_polled_puts(const char *text);
void dbg_polled_print_num(std::int32_t value);
// As eight digits.
void dbg_polled_print_hex(std::uint32_t value);
