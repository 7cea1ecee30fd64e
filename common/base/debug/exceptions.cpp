/*
 * Reports a processor fault and stops the core. exc_serve_fault() first runs the halt hooks, then
 * has report_of() choose the closing text and whether registers, fault status and callers are
 * dumped before it. All the output made here ends in exc_putc(), which polls the UART and so needs
 * neither interrupts nor the console's thread.
 */
#include "common/base/debug/exceptions.h"

#include "common/base/debug/halt.h"
#include "kits/board/bus.h"

namespace {

// Registers of the first UART, which the console is on.
constexpr std::uint32_t uart_data = 0xFD060000;
constexpr std::uint32_t uart_transmit_level = 0xFD060080;

constexpr std::uint32_t status_external_abort = 0x8;  // nothing answered at the address
constexpr int most_frames = 30;

struct exception_report {
    const char *text;
    bool dump;
};

exception_report report_of(cpu_exception exception)
{
    switch (exception) {
    case cpu_exception::undefined:
        return {"\n\r***undefined isr***\n\r", true};
    case cpu_exception::software_interrupt:
        return {"\n\r***swi isr***\n\r", false};
    case cpu_exception::prefetch_abort:
        return {"\n\r***prefetch isr***\n\r", true};
    case cpu_exception::data_abort:
        return {"\n\r***abort isr***\n\r", true};
    default:
        return {"\n\r***reserved isr***\n\r", false};
    }
}

void print_value(const char *label, std::uint32_t value)
{
    exc_puts(label);
    exc_puthex(value);
}

void print_registers(const cpu_fault &fault)
{
    for (int i = 0; i < 16; ++i) {
        exc_puts("\n\rR");
        // Two-digit numbers get their leading 1 here and the rest from i % 10: 13 prints as "R13".
        if (i >= 10)
            exc_putc('1');
        exc_putc(static_cast<char>('0' + i % 10));
        print_value("=0x", fault.registers[i]);
    }
    exc_puts("\n\r");
}

void print_fault_status(const cpu_fault &fault)
{
    // Only the pair of registers that matches the fault gets values. An undefined instruction
    // matches neither, so all four print as 0.
    bool data = fault.exception == cpu_exception::data_abort;
    bool fetch = fault.exception == cpu_exception::prefetch_abort;
    print_value("\n\rDFSR=0x", data ? status_external_abort : 0);
    print_value("\n\rDFAR=0x", data ? fault.address : 0);
    print_value("\n\rIFSR=0x", fetch ? status_external_abort : 0);
    print_value("\n\rIFAR=0x", fetch ? fault.address : 0);
    exc_puts("\n\r");
}

void print_callers(const cpu_fault &fault)
{
    exc_puts("\n\rbacktrace:");
    print_value("\n\r0x", fault.registers[15]);
    exc_puts(" (exception)");
    const void *frame = fault.frame;
    // The limit also ends a chain in which a frame points to itself, because the check below lets
    // equal pointers pass.
    for (int count = 0; count < most_frames; ++count) {
        cpu_frame caller = cpu_next_frame(frame);
        // Callers lie further up the stack: any other chain is broken.
        if (caller.pointer < frame || caller.return_address == 0)
            break;
        print_value("\n\r0x", caller.return_address);
        frame = caller.pointer;
    }
    exc_puts("\n\r");
}

}  // namespace

// Waits until the transmit level reads 0 before each character. Nothing is converted, so the texts
// here bring their own carriage returns.
void exc_putc(char ch)
{
    while (bus_read32(uart_transmit_level) != 0) {
    }
    bus_write32(uart_data, static_cast<std::uint8_t>(ch));
}

void exc_puts(const char *text)
{
    for (; *text != '\0'; ++text)
        exc_putc(*text);
}

void exc_puthex(std::uint32_t value)
{
    // Goes from the top four bits to the lowest and keeps leading zeros: 0x1234 prints as
    // 00001234.
    for (int shift = 28; shift >= 0; shift -= 4)
        exc_putc("0123456789ABCDEF"[value >> shift & 15]);
}

void exc_dump(const cpu_fault &fault)
{
    print_registers(fault);
    print_fault_status(fault);
    print_callers(fault);
}

void exc_serve_fault(const cpu_fault &fault)
{
    // Comes before any output, so that the hooks don't wait for a slow dump. A fault during the
    // dump enters here again and is counted as a second halt.
    dbg_run_assert_hooks();
    auto [text, dump] = report_of(fault.exception);
    if (dump)
        exc_dump(fault);
    exc_puts(text);
    cpu_stop();
}
