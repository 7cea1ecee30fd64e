// uart.h: the serial ports. Each has one owner at a time, who holds its handle.
//
// Calls return 0, or -1 for a bad handle and for what the port's state doesn't allow. Writing to
// and reading from a port that isn't open and set up is a programming error.
#pragma once

#include <cstdint>

using uart_handle_t = std::uint32_t;

// Bits 0 and 1 of the port's line-control register.
enum uart_data_bits_t : std::uint8_t { UART_DATA_5, UART_DATA_6, UART_DATA_7, UART_DATA_8 };
enum uart_stop_bits_t : std::uint8_t { UART_STOP_1, UART_STOP_2 };
enum uart_parity_t : std::uint8_t { UART_PARITY_EVEN, UART_PARITY_ODD, UART_PARITY_NONE };

struct uart_config_t {
    std::uint32_t baud_rate;
    uart_data_bits_t data_bits;
    uart_stop_bits_t stop_bits;
    uart_parity_t parity;
};

// Until this is called, everything written goes to the console, whatever the handle.
void uart_init();

// Returns -1 when there is no such port, or somebody has it.
int uart_open(unsigned uartNum, uart_handle_t *handle);
int uart_close(uart_handle_t handle);
int uart_set_config(uart_handle_t handle, const uart_config_t *config);
int uart_get_config(uart_handle_t handle, uart_config_t *config);

// Returns when the port has taken all bytes. Any thread may write to the console at any time; on
// the other ports each write stays together.
int uart_write(uart_handle_t handle, const void *sendBuffer, std::uint32_t numBytes);

// Waits at most `wait` ticks for bytes, and takes what came together, up to 63 of them. What is
// more than `max_length` is lost. Returns -1 when the time ran out. `count` may be null.
int uart_read(uart_handle_t handle, void *buffer, std::uint32_t max_length, std::uint32_t *count,
              std::uint32_t wait);

// --- for the power manager

// Waits until no writer needs the interrupt, and disables it. Writers poll until it is enabled
// again.
void uart_power_down_prepare();
void uart_power_up_done();
// Registers the power driver "uart".
void uart_pwr_init();
