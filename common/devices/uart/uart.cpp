#include "common/devices/uart/uart.h"

#include <algorithm>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/debug/console_line.h"
#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/devices/config/uart_config.h"
#include "common/devices/interrupt/irq.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

namespace {

// --- the hardware

enum uart_register : std::uint32_t {
    reg_data = 0x00,
    reg_divisor_low = 0x00,  // while divisor_access is set
    reg_interrupt_enable = 0x04,
    reg_divisor_high = 0x04,
    reg_interrupt_id = 0x08,  // read
    reg_fifo_control = 0x08,  // written
    reg_line_control = 0x0C,
    reg_modem_control = 0x10,
    reg_line_status = 0x14,
    reg_status = 0x7C,
};

// Bits of reg_interrupt_enable.
constexpr std::uint32_t interrupt_received = 0x01;
constexpr std::uint32_t interrupt_transmit_empty = 0x02;

// In the lowest bits of reg_interrupt_id.
constexpr std::uint32_t id_mask = 0x0F;
enum interrupt_id : std::uint32_t {
    id_transmit_empty = 2,
    id_received = 4,
    id_character_timeout = 12,
};

// Bits of reg_line_control. Bits 0 and 1 are a uart_data_bits_t.
constexpr std::uint32_t line_two_stop_bits = 0x04;
constexpr std::uint32_t line_parity = 0x08;
constexpr std::uint32_t line_even_parity = 0x10;
constexpr std::uint32_t line_divisor_access = 0x80;

// FIFOs on and empty; interrupts when the one for sending is half empty, and the one for receiving
// half full.
constexpr std::uint32_t fifo_setup = 0xB7;
// DTR, RTS, and automatic flow control.
constexpr std::uint32_t modem_setup = 0x23;

// Bits of reg_line_status.
constexpr std::uint32_t line_data_ready = 0x01;
constexpr std::uint32_t line_room_for_byte = 0x20;
constexpr std::uint32_t line_transmitter_empty = 0x40;
// Bits of reg_status.
constexpr std::uint32_t status_transmit_not_full = 0x02;
constexpr std::uint32_t status_receive_full = 0x10;

// --- the driver

constexpr std::uint32_t handle_base = 0xDEADBEEF;  // plus the port's number: its handle

// Flags of uart_t::isr_wait.
constexpr std::uint32_t flag_transmit_empty = 1;
constexpr std::uint32_t flag_token = 2;  // set while nobody waits for the interrupt

// What the interrupt handler passes on at once.
struct input_message {
    std::uint8_t count;
    std::uint8_t data[63];
};
constexpr unsigned message_words = sizeof(input_message) / 4;
constexpr unsigned queued_messages = 256;

struct uart_t {
    std::uint32_t base = 0;
    uart_config_t config = {};
    bool opened = false;
    bool initialized = false;
    tx_mutex reservation;  // guards `opened`
    tx_mutex output;       // keeps each write together
    tx_event_flags isr_wait;
    tx_queue input;
    input_message input_storage[queued_messages];
};

uart_t *gUartHandles = nullptr;
unsigned gNumUarts = 0;
// From reset until the driver is ready, the console is written by polling.
bool polled_output = true;
bool powered_down = false;

std::uint32_t number_of(uart_handle_t handle)
{
    return handle - handle_base;
}

void set_interrupts(const uart_t &uart, std::uint32_t mask, std::uint32_t enabled)
{
    irq_guard masked;  // the interrupt handler and other threads change the register, too
    bus_write_bits(uart.base + reg_interrupt_enable, mask, enabled);
}

void set_baud_rate(std::uint32_t base, std::uint32_t baud_rate)
{
    constexpr std::uint32_t clocks_per_bit = 16;
    std::uint32_t divisor = uart_cfg_clock_mhz() * (1'000'000 / clocks_per_bit) / baud_rate;
    std::uint32_t line = bus_read32(base + reg_line_control) & ~line_divisor_access;
    bus_write32(base + reg_line_control, line | line_divisor_access);
    bus_write32(base + reg_divisor_low, divisor & 0xFF);
    bus_write32(base + reg_divisor_high, divisor >> 8 & 0xFF);
    bus_write32(base + reg_line_control, line);
}

void program(std::uint32_t base, const uart_config_t &config)
{
    bus_write32(base + reg_interrupt_enable, 0);
    // Wait for the transmitter, or the last bytes would be cut off.
    while (!(bus_read32(base + reg_line_status) & line_transmitter_empty))
        ;
    set_baud_rate(base, config.baud_rate);

    std::uint32_t line = std::min(config.data_bits, UART_DATA_8);
    if (config.stop_bits == UART_STOP_2)
        line |= line_two_stop_bits;
    if (config.parity != UART_PARITY_NONE)
        line |= line_parity;
    if (config.parity == UART_PARITY_EVEN)
        line |= line_even_parity;
    bus_write32(base + reg_line_control, line);
    bus_write32(base + reg_fifo_control, fifo_setup);
    bus_write32(base + reg_modem_control, modem_setup);
}

// --- sending

bool has_room(std::uint32_t base)
{
    return bus_read32(base + reg_status) & status_transmit_not_full;
}

void send_polled(std::uint32_t base, const std::uint8_t *bytes, std::uint32_t count)
{
    for (; count > 0; --count) {
        while (!has_room(base))
            ;
        bus_write32(base + reg_data, *bytes++);
    }
}

void send_with_interrupts(uart_t &uart, const std::uint8_t *bytes, std::uint32_t count)
{
    std::uint32_t flags;
    for (; count > 0; --count) {
        while (!has_room(uart.base)) {
            set_interrupts(uart, interrupt_transmit_empty, interrupt_transmit_empty);
            tx_event_flags_get(uart.isr_wait, flag_transmit_empty, TX_OR_CLEAR, &flags,
                               TX_WAIT_FOREVER);
        }
        bus_write32(uart.base + reg_data, *bytes++);
    }
}

// One writer at a time sleeps while the FIFO is full. The others poll.
void send(uart_t &uart, const std::uint8_t *sendBuffer, std::uint32_t numBytes)
{
    std::uint32_t flags;
    bool has_token = tx_event_flags_get(uart.isr_wait, flag_token, TX_OR_CLEAR, &flags,
                                        TX_NO_WAIT) == TX_SUCCESS;
    if (!has_token)
        return send_polled(uart.base, sendBuffer, numBytes);
    send_with_interrupts(uart, sendBuffer, numBytes);
    tx_event_flags_set(uart.isr_wait, flag_token, TX_OR);
}

// --- receiving

bool data_ready(const uart_t &uart)
{
    return bus_read32(uart.base + reg_line_status) & line_data_ready;
}

void receive(uart_t &uart)
{
    while (data_ready(uart)) {
        // When the queue is full, the bytes stay in the FIFO and flow control stops the sender. The
        // next read enables the interrupt again.
        if (uart.input.enqueued == uart.input.capacity)
            return set_interrupts(uart, interrupt_received, 0);
        input_message message = {};
        while (message.count < sizeof message.data && data_ready(uart))
            message.data[message.count++] =
                static_cast<std::uint8_t>(bus_read32(uart.base + reg_data));
        tx_queue_send(uart.input, &message, TX_NO_WAIT);
    }
}

void serve_interrupt(std::uint32_t uartNum)
{
    DBG_ASSERT(uartNum < gNumUarts);
    DBG_ASSERT(true == gUartHandles[uartNum].opened);
    DBG_ASSERT(true == gUartHandles[uartNum].initialized);
    uart_t &uart = gUartHandles[uartNum];
    std::uint32_t id = bus_read32(uart.base + reg_interrupt_id) & id_mask;
    if (id == id_transmit_empty) {
        set_interrupts(uart, interrupt_transmit_empty, 0);
        tx_event_flags_set(uart.isr_wait, flag_transmit_empty, TX_OR);
    } else if (id == id_character_timeout && !data_ready(uart)) {
        bus_read32(uart.base + reg_data);  // ends the time-out
    } else if (id == id_received || id == id_character_timeout) {
        std::uint32_t status = bus_read32(uart.base + reg_status);
        // Why only port 1 tells that its FIFO is full isn't known.
        if (uartNum == 1 && (status & status_receive_full))
            dbg_printf("USR%x\n", status);
        if (uartNum == uart_cfg_console())
            pwr_mgr_request_state(pwr_mgr_full_wake);  // somebody types
        receive(uart);
    }
}

void create(uart_t &uart, unsigned uartNum)
{
    tx_status status = tx_mutex_create(uart.reservation, "uartReservationLock", false);
    DBG_ASSERT_VALUE(TX_SUCCESS == status, status);
    status = tx_mutex_create(uart.output, "uartOutputLock", false);
    DBG_ASSERT_VALUE(TX_SUCCESS == status, status);
    status = tx_queue_create(uart.input, "uartInputQueue", message_words, uart.input_storage,
                             sizeof uart.input_storage);
    DBG_ASSERT_VALUE(TX_SUCCESS == status, status);
    status = tx_event_flags_create(uart.isr_wait, "uart isr");
    DBG_ASSERT_VALUE(TX_SUCCESS == status, status);
    tx_event_flags_set(uart.isr_wait, flag_token, TX_OR);

    uart.base = uart_cfg_base(uartNum);
    set_interrupts(uart, interrupt_received, 0);
    irq_attach_handler(uart_cfg_irq(uartNum), uart_cfg_first_slot(uartNum), serve_interrupt,
                       uartNum);
}

constexpr uart_config_t console_config{.baud_rate = 115200,
                                       .data_bits = UART_DATA_8,
                                       .stop_bits = UART_STOP_1,
                                       .parity = UART_PARITY_NONE};

uart_handle_t console;

}  // namespace

void uart_init()
{
    gNumUarts = uart_cfg_count();
    gUartHandles = new (mem_system) uart_t[gNumUarts];
    DBG_ASSERT(gUartHandles != NULL);
    for (unsigned uartNum = 0; uartNum < gNumUarts; ++uartNum)
        create(gUartHandles[uartNum], uartNum);
    polled_output = false;
    uart_pwr_init();
}

int uart_open(unsigned uartNum, uart_handle_t *handle)
{
    if (uartNum >= gNumUarts)
        return -1;
    uart_t &uart = gUartHandles[uartNum];
    mutex_guard guard{uart.reservation};
    if (uart.opened)
        return -1;
    uart.opened = true;
    uart.initialized = false;
    *handle = uartNum + handle_base;
    return 0;
}

int uart_close(uart_handle_t handle)
{
    if (number_of(handle) >= gNumUarts)
        return -1;
    uart_t &uart = gUartHandles[number_of(handle)];
    mutex_guard guard{uart.reservation};
    if (!uart.opened)
        return -1;
    set_interrupts(uart, interrupt_received, 0);
    uart.opened = false;
    uart.initialized = false;
    return 0;
}

int uart_set_config(uart_handle_t handle, const uart_config_t *config)
{
    std::uint32_t uartNum = number_of(handle);
    if (uartNum >= gNumUarts || !gUartHandles[uartNum].opened)
        return -1;
    uart_t &uart = gUartHandles[uartNum];
    uart.config = *config;
    program(uart.base, uart.config);
    uart.initialized = true;
    irq_enable(uart_cfg_irq(uartNum));
    return 0;
}

int uart_get_config(uart_handle_t handle, uart_config_t *config)
{
    std::uint32_t uartNum = number_of(handle);
    if (uartNum >= gNumUarts || !gUartHandles[uartNum].opened)
        return -1;
    *config = gUartHandles[uartNum].config;
    return 0;
}

int uart_write(uart_handle_t handle, const void *sendBuffer, std::uint32_t numBytes)
{
    DBG_ASSERT(sendBuffer);
    DBG_ASSERT(0 != numBytes);
    auto *bytes = static_cast<const std::uint8_t *>(sendBuffer);
    if (polled_output) {
        send_polled(uart_cfg_base(uart_cfg_console()), bytes, numBytes);
        return 0;
    }
    std::uint32_t uartNum = number_of(handle);
    if (uartNum >= gNumUarts)
        return -1;
    DBG_ASSERT(true == gUartHandles[uartNum].opened);
    DBG_ASSERT(true == gUartHandles[uartNum].initialized);
    uart_t &uart = gUartHandles[uartNum];
    if (uartNum == uart_cfg_console()) {
        send(uart, bytes, numBytes);
    } else {
        mutex_guard guard{uart.output};
        send(uart, bytes, numBytes);
    }
    return 0;
}

int uart_read(uart_handle_t handle, void *buffer, std::uint32_t max_length, std::uint32_t *count,
              std::uint32_t wait)
{
    std::uint32_t uartNum = number_of(handle);
    if (uartNum >= gNumUarts || !buffer)
        return -1;
    DBG_ASSERT(true == gUartHandles[uartNum].opened);
    DBG_ASSERT(true == gUartHandles[uartNum].initialized);
    uart_t &uart = gUartHandles[uartNum];
    input_message message;
    // While nobody reads, bytes wait in the hardware and at the far end.
    set_interrupts(uart, interrupt_received, interrupt_received);
    tx_status status = tx_queue_receive(uart.input, &message, wait);
    set_interrupts(uart, interrupt_received, 0);
    if (status != TX_SUCCESS)
        return -1;
    std::uint32_t length = std::min<std::uint32_t>(message.count, max_length);
    std::memcpy(buffer, message.data, length);
    if (count)
        *count = length;
    return 0;
}

void uart_power_down_prepare()
{
    std::uint32_t flags;
    for (unsigned uartNum = 0; uartNum < gNumUarts; ++uartNum) {
        tx_event_flags_get(gUartHandles[uartNum].isr_wait, flag_token, TX_OR_CLEAR, &flags,
                           TX_WAIT_FOREVER);
        irq_disable(uart_cfg_irq(uartNum));
        // Input must wake the core, even when no thread is reading.
        if (gUartHandles[uartNum].initialized)
            set_interrupts(gUartHandles[uartNum], interrupt_received, interrupt_received);
    }
    powered_down = true;
}

void uart_power_up_done()
{
    if (!powered_down)
        return;
    powered_down = false;
    for (unsigned uartNum = 0; uartNum < gNumUarts; ++uartNum) {
        if (gUartHandles[uartNum].initialized)
            irq_enable(uart_cfg_irq(uartNum));
        tx_event_flags_set(gUartHandles[uartNum].isr_wait, flag_token, TX_OR);
    }
}

// --- the console's line

void dbg_line_open()
{
    uart_open(uart_cfg_console(), &console);
    uart_set_config(console, &console_config);
}

void dbg_line_write(const char *data, std::uint32_t length)
{
    uart_write(console, data, length);
}

std::uint32_t dbg_line_read(char *keys, std::uint32_t max_length, std::uint32_t ticks)
{
    std::uint32_t count;
    return uart_read(console, keys, max_length, &count, ticks) == 0 ? count : 0;
}

void dbg_polled_putc(char ch)
{
    static const std::uint32_t base = uart_cfg_base(uart_cfg_console());
    while (!(bus_read32(base + reg_line_status) & line_room_for_byte)) {
    }
    bus_write32(base + reg_data, static_cast<std::uint8_t>(ch));
}
