#include "common/devices/uart/uart.h"

#include "common/devices/config/uart_config.h"
#include "kits/board/bus.h"
#include "testing/board_fixture.h"

namespace {

// Registers of a port, and a bit of the first.
constexpr std::uint32_t interrupt_enable = 0x04, line_control = 0x0C;
constexpr std::uint32_t received_interrupt = 0x01;

constexpr uart_config_t console_setup = {115200, UART_DATA_8, UART_STOP_1, UART_PARITY_NONE};

uart_handle_t open_port(unsigned number)
{
    uart_handle_t handle = 0;
    EXPECT_EQ(uart_open(number, &handle), 0);
    EXPECT_EQ(uart_set_config(handle, &console_setup), 0);
    return handle;
}

// Reads until nothing comes for a while.
std::string read_all(uart_handle_t port)
{
    std::string text;
    char buffer[64];
    std::uint32_t count;
    while (uart_read(port, buffer, sizeof buffer, &count, 2) == 0)
        text.append(buffer, count);
    return text;
}

std::string long_text()
{
    std::string text;
    for (int i = 0; text.size() < 1000; ++i)
        text += std::to_string(i) + ' ';
    return text;
}

}  // namespace

class Uart : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        uart_init();
    }
};

TEST_F(Uart, sends_at_its_baud_rate)
{
    uart_handle_t console = open_port(0);
    auto begin = machine::now();
    std::string text = long_text();
    EXPECT_EQ(uart_write(console, text.data(), text.size()), 0);
    std::string sent = board.take_console();
    // Ten bits of 16 counts, each of 13 clocks of 25 MHz. That makes 120,192 baud: for 115,200 it
    // would take 13.56 clocks, which the driver rounds down.
    auto byte_time = 10 * 16 * 13 * 40ns;
    EXPECT_NEAR((machine::now() - begin) / byte_time, sent.size(), 2);
    board.run_for(10ms);
    EXPECT_EQ(sent + board.take_console(), text);
}

TEST_F(Uart, loses_no_input_while_nobody_reads)
{
    uart_handle_t console = open_port(0);
    std::string text = long_text();
    board.type(text);
    board.run_for(1s);
    EXPECT_EQ(read_all(console), text);
}

TEST_F(Uart, keeps_input_that_its_queue_has_no_room_for)
{
    uart_handle_t port = open_port(1);
    std::string text;
    while (text.size() < 20000)
        text += long_text();
    board.serial(1).send(text);
    char first[1];
    std::uint32_t count;
    ASSERT_EQ(uart_read(port, first, 1, &count, TX_WAIT_FOREVER), 0);
    // As if a reader were waiting, so that the driver queues what comes.
    bus_write_bits(uart_cfg_base(1) + interrupt_enable, received_interrupt, received_interrupt);
    board.run_for(5s);
    std::string rest = read_all(port);
    EXPECT_TRUE(text.ends_with(rest));
    constexpr std::size_t longest_read = 63;  // so many may have gone with the first byte
    EXPECT_GE(rest.size(), text.size() - longest_read);
}

TEST_F(Uart, gives_a_message_once_and_cuts_it_to_the_buffer)
{
    uart_handle_t console = open_port(0);
    board.type("0123456789abcdefghij");
    char buffer[10];
    std::uint32_t count = 0;
    EXPECT_EQ(uart_read(console, buffer, sizeof buffer, &count, 10), 0);
    EXPECT_EQ(std::string(buffer, count), "0123456789");
    EXPECT_EQ(uart_read(console, buffer, sizeof buffer, &count, 10), -1);
}

TEST_F(Uart, has_one_owner_at_a_time)
{
    uart_handle_t first = 0, second = 0;
    EXPECT_EQ(uart_open(2, &first), 0);
    EXPECT_EQ(uart_open(2, &second), -1);
    EXPECT_EQ(uart_close(first), 0);
    EXPECT_EQ(uart_close(first), -1);
    EXPECT_EQ(uart_open(2, &second), 0);
    EXPECT_EQ(uart_open(3, &second), -1);
}

TEST_F(Uart, refuses_bad_handles_and_halts_on_ports_that_are_not_set_up)
{
    uart_config_t config = console_setup;
    char byte = 0;
    constexpr uart_handle_t first_handle = 0xDEADBEEF, ports = 3;
    for (uart_handle_t bad : {0u, first_handle + ports}) {
        EXPECT_EQ(uart_close(bad), -1);
        EXPECT_EQ(uart_set_config(bad, &config), -1);
        EXPECT_EQ(uart_get_config(bad, &config), -1);
        EXPECT_EQ(uart_write(bad, "x", 1), -1);
        EXPECT_EQ(uart_read(bad, &byte, 1, nullptr, 0), -1);
    }
    uart_handle_t port;
    uart_open(1, &port);
    EXPECT_HALT(uart_write(port, "x", 1), "true == gUartHandles[uartNum].initialized");
}

TEST_F(Uart, programs_the_frame)
{
    // Bits 0 and 1 are the data bits above 5. Bit 2: two stop bits; 3: parity; 4: an even one.
    const struct {
        uart_config_t config;
        std::uint32_t line_control;
    } cases[] = {
        {{9600, UART_DATA_8, UART_STOP_1, UART_PARITY_NONE}, 0x03},
        {{9600, UART_DATA_7, UART_STOP_1, UART_PARITY_EVEN}, 0x1A},
        {{9600, UART_DATA_5, UART_STOP_2, UART_PARITY_ODD}, 0x0C},
    };
    uart_handle_t port;
    uart_open(1, &port);
    for (const auto &sample : cases) {
        uart_set_config(port, &sample.config);
        EXPECT_EQ(bus_read32(uart_cfg_base(1) + line_control), sample.line_control);
    }
}

TEST_F(Uart, still_writes_while_its_interrupts_are_off_to_save_power)
{
    uart_handle_t console = open_port(0);
    std::string text = long_text();
    uart_power_down_prepare();
    uart_write(console, text.data(), text.size());
    uart_power_up_done();
    uart_write(console, text.data(), text.size());
    board.run_for(10ms);
    EXPECT_EQ(board.take_console(), text + text);
}

class EarlyUart : public board_test {};

TEST_F(EarlyUart, writes_to_the_console_before_it_is_initialised)
{
    EXPECT_EQ(uart_write(0, "banner", 6), 0);
    uart_init();
    open_port(0);
    board.run_for(10ms);
    EXPECT_EQ(board.take_console(), "banner");
}
