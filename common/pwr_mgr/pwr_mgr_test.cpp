#include "common/pwr_mgr/pwr_mgr.h"

#include "common/devices/gpio/gpio.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/timer/timer.h"
#include "common/devices/uart/uart.h"
#include "testing/board_test.h"

class Power : public board_test {};

TEST_F(Power, comes_back_to_devices_that_work_as_before)
{
    interrupt_pwr_init();
    uart_init();
    timer_init();
    gpio_init();
    uart_handle_t console;
    constexpr uart_config_t setup = {115200, UART_DATA_8, UART_STOP_1, UART_PARITY_NONE};
    uart_open(0, &console);
    uart_set_config(console, &setup);
    gpio_handle_t lamp, key;
    gpio_open(&lamp, GPIO_BANK_B, 1, GPIO_DIRECTION_OUTPUT, GPIO_LOGIC_SETTING_ACTIVE_HIGH, 1);
    gpio_open(&key, GPIO_BANK_C, 2, GPIO_DIRECTION_INPUT, GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0);
    static int presses = 0;
    gpio_register_isr(
        key, [](gpio_handle_t, unsigned, void *) { ++presses; }, nullptr, 0,
        GPIO_ISR_TYPE_RISING_EDGE);
    gpio_clear_isr(key);
    gpio_enable_isr(key);

    for (auto level : {pwr_mgr_reduced_power_e, pwr_mgr_lowest_power_e, pwr_mgr_off_e}) {
        presses = 0;
        pwr_mgr_change_level(level);
        board.run_for(50ms);
        pwr_mgr_change_level(pwr_mgr_on_e);

        std::uint32_t before = timer_get_usec();
        board.pins().set({GPIO_BANK_C, 2}, true);
        board.run_for(20ms);
        board.pins().set({GPIO_BANK_C, 2}, false);
        EXPECT_EQ(presses, 1);
        EXPECT_NEAR(timer_get_usec() - before, 20000, 10);
        EXPECT_TRUE(board.pins().get({GPIO_BANK_B, 1}));
        uart_write(console, "up", 2);
        board.type("down");
        char buffer[8];
        std::uint32_t count = 0;
        EXPECT_EQ(uart_read(console, buffer, sizeof buffer, &count, 10), 0);
        EXPECT_EQ(std::string(buffer, count), "down");
        EXPECT_EQ(board.take_console(), "up");
    }
}
