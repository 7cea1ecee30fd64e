/*
 * Checks the pin driver on the fixture's board: the tests set and read the pins from outside, let
 * the board run for a while, and compare what the driver did. Most callbacks write what they see
 * to one shared string, so a single comparison covers how often they ran, in which order and with
 * which level. Pins are opened through two helpers, one of which also registers, clears and
 * enables an interrupt, in the order that the driver asks for.
 */
#include "common/devices/gpio/gpio.h"

#include <algorithm>
#include <string>

#include "kits/board/bus.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

namespace {

constexpr machine::pin sensor = {GPIO_BANK_C, 5};
// In the sensor's bank and one pin higher, so that one run of the handler can serve both.
constexpr machine::pin second_sensor = {GPIO_BANK_C, 6};
constexpr std::uint32_t bank_c_configurations = 0xF8041080;  // one word a pin

// What the callbacks saw: the sensor's letter and its level.
std::string story;
char letter_of_sensor = 'a';
char letter_of_second_sensor = 'b';

void tell(gpio_handle_t, unsigned level, void *letter)
{
    story += *static_cast<char *>(letter);
    story += static_cast<char>('0' + level);
}

gpio_handle_t open_pin(machine::pin which, gpio_direction_t direction,
                       gpio_logic_setting_t logic = GPIO_LOGIC_SETTING_ACTIVE_HIGH,
                       unsigned level = 0)
{
    gpio_handle_t pin = nullptr;
    gpio_open(&pin, static_cast<gpio_bank_id_t>(which.bank), which.number, direction, logic, level);
    return pin;
}

// The filter is 0, so that short pulses count, too. Clearing before enabling drops an interrupt
// that is pending from an earlier use of the pin.
gpio_handle_t listen(machine::pin which, char &letter, gpio_isr_type_t type,
                     gpio_callback_t callback = tell)
{
    gpio_handle_t pin = open_pin(which, GPIO_DIRECTION_INPUT);
    gpio_register_isr(pin, callback, &letter, 0, type);
    gpio_clear_isr(pin);
    gpio_enable_isr(pin);
    return pin;
}

}  // namespace

class Gpio : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        gpio_init();
    }
};

TEST_F(Gpio, drives_and_reads_by_the_logic_setting)
{
    const struct {
        gpio_logic_setting_t logic;
        bool active;
    } cases[] = {{GPIO_LOGIC_SETTING_ACTIVE_HIGH, true}, {GPIO_LOGIC_SETTING_ACTIVE_LOW, false}};
    for (const auto &sample : cases) {
        // The second round opens the same pins again with the other setting, which the driver
        // allows. With active low, level 1 must pull the pin low, hence false.
        gpio_handle_t output = open_pin({GPIO_BANK_B, 3}, GPIO_DIRECTION_OUTPUT, sample.logic, 1);
        EXPECT_EQ(board.pins().get({GPIO_BANK_B, 3}), sample.active);
        gpio_write(output, 0);
        EXPECT_EQ(board.pins().get({GPIO_BANK_B, 3}), !sample.active);

        gpio_handle_t input = open_pin(sensor, GPIO_DIRECTION_INPUT, sample.logic);
        unsigned level;
        board.pins().set(sensor, sample.active);
        gpio_read(input, &level);
        EXPECT_EQ(level, 1);
        board.pins().set(sensor, !sample.active);
        gpio_read(input, &level);
        EXPECT_EQ(level, 0);
    }
}

TEST_F(Gpio, calls_back_on_the_chosen_trigger)
{
    const struct {
        gpio_isr_type_t type;
        const char *story;
    } cases[] = {
        {GPIO_ISR_TYPE_RISING_EDGE, "a1"},
        {GPIO_ISR_TYPE_FALLING_EDGE, "a0"},
        {GPIO_ISR_TYPE_EITHER_EDGE, "a1a0"},
    };
    for (const auto &sample : cases) {
        story.clear();
        gpio_handle_t pin = listen(sensor, letter_of_sensor, sample.type);
        board.pins().set(sensor, true);
        board.run_for(1ms);
        board.pins().set(sensor, false);
        board.run_for(1ms);
        EXPECT_EQ(story, sample.story);
        gpio_disable_isr(pin);
        gpio_unregister_isr(pin);
        // A full pulse after the callback is gone: the story must stay as it was.
        board.pins().set(sensor, true);
        board.pins().set(sensor, false);
        board.run_for(1ms);
        EXPECT_EQ(story, sample.story);
    }
}

TEST_F(Gpio, calls_back_while_a_level_lasts)
{
    // Static, because the callback is a plain function pointer and its lambda can't capture.
    static int calls = 0;
    listen(sensor, letter_of_sensor, GPIO_ISR_TYPE_LEVEL_HIGH,
           [](gpio_handle_t pin, unsigned, void *) {
               // The pin stays high, so only this call ends the series; the handler would
               // otherwise run again and again.
               if (++calls == 3)
                   gpio_disable_isr(pin);
           });
    board.run_for(1ms);
    EXPECT_EQ(calls, 0);
    board.pins().set(sensor, true);
    board.run_for(1ms);
    EXPECT_EQ(calls, 3);
}

TEST_F(Gpio, hears_an_edge_that_comes_during_the_callback)
{
    static machine::board_pins &pins = board.pins();
    listen(sensor, letter_of_sensor, GPIO_ISR_TYPE_RISING_EDGE,
           [](gpio_handle_t pin, unsigned level, void *letter) {
               tell(pin, level, letter);
               // Only the first call finds two characters. Without this test each call would raise
               // another edge, and the callbacks would never end.
               if (story.size() == 2) {
                   pins.set(sensor, false);
                   pins.set(sensor, true);
               }
           });
    board.pins().set(sensor, true);
    board.run_for(1ms);
    EXPECT_EQ(story, "a1a1");
}

TEST_F(Gpio, serves_the_lower_pin_first)
{
    // The higher pin is registered first and rises first, yet the lower one must be told first:
    // the handler goes by bit number, 5 before 6.
    listen(second_sensor, letter_of_second_sensor, GPIO_ISR_TYPE_RISING_EDGE);
    listen(sensor, letter_of_sensor, GPIO_ISR_TYPE_RISING_EDGE);
    board.pins().set(second_sensor, true);
    board.pins().set(sensor, true);
    board.run_for(1ms);
    EXPECT_EQ(story, "a1b1");
}

TEST_F(Gpio, opens_an_open_pin_again)
{
    gpio_handle_t first = open_pin(sensor, GPIO_DIRECTION_INPUT);
    gpio_handle_t second =
        open_pin(sensor, GPIO_DIRECTION_OUTPUT, GPIO_LOGIC_SETTING_ACTIVE_LOW, 0);
    EXPECT_EQ(first, second);
    // Level 0 of an active-low output is electrically high.
    EXPECT_TRUE(board.pins().get(sensor));
}

TEST_F(Gpio, chooses_the_shortest_filter_that_is_long_enough)
{
    // The code is in bits 8 to 11 of the pin's configuration. Codes 1 to 7 are 1 to 64 bus clocks
    // of 5 ns, each twice as long as the one before. Codes 8 to 14 are steps from 1 us to 4 ms, and
    // 15 is longer than that.
    const struct {
        std::uint32_t nsec, code;
    } cases[] = {{0, 0},    {5, 1},    {6, 2},     {320, 7},      {321, 8},
                 {1000, 8}, {1001, 9}, {10000, 9}, {4000000, 14}, {5000000, 15}};
    gpio_handle_t pin = open_pin(sensor, GPIO_DIRECTION_INPUT);
    for (const auto &sample : cases) {
        // The interrupt is never enabled here, so tell() isn't called and its letter may be null.
        gpio_register_isr(pin, tell, nullptr, sample.nsec, GPIO_ISR_TYPE_RISING_EDGE);
        // The word of pin 5 is at 0xF8041080 + 4 * 5 = 0xF8041094.
        std::uint32_t configuration = bus_read32(bank_c_configurations + 4 * sensor.number);
        EXPECT_EQ(configuration >> 8 & 0xF, sample.code) << sample.nsec << " ns";
        // A pin that has a callback can't be given another, so each round has to undo its own
        // registration.
        gpio_unregister_isr(pin);
    }
}

TEST_F(Gpio, halts_on_misuse)
{
    gpio_handle_t pin = open_pin(sensor, GPIO_DIRECTION_INPUT);
    EXPECT_HALT(gpio_write(pin, 2), "( 0 == logic_level ) || ( 1 == logic_level )");
    EXPECT_HALT(gpio_enable_isr(pin), "NULL != pin->isr_callback");
    // Bank E has 5 pins, 0 to 4, so 5 is the first number that must fail.
    EXPECT_HALT(open_pin({GPIO_BANK_E, 5}, GPIO_DIRECTION_INPUT),
                "number < bank->config->number_of_pins");
    gpio_close(pin);
    EXPECT_HALT(gpio_write(pin, 1), "true == pin->is_open");
}

TEST_F(Gpio, are_shown_by_their_command)
{
    open_pin({GPIO_BANK_D, 7}, GPIO_DIRECTION_INPUT, GPIO_LOGIC_SETTING_ACTIVE_LOW);
    board.pins().set({GPIO_BANK_D, 7}, true);
    EXPECT_THAT(
        run_command("gpio dump 3 7"),
        testing::StartsWith("GPIO: Pin  7 Bank D -     Open: "
                            "Logic Setting:  Active Low, Raw Data: 1, ISR - 0x0, CFG - 0x"));
    std::string all = run_command("gpio dump all");
    constexpr int pins_of_all_banks = 32 + 32 + 32 + 26 + 5;
    // A pin's line has commas after the setting, the raw data and the ISR, so 127 pins make 381.
    EXPECT_EQ(std::ranges::count(all, ','), 3 * pins_of_all_banks) << "three in each pin's line";
    // A pin above the bank's last, a bank given by its letter, and a number with a tail.
    for (const char *wrong : {"gpio dump 1 40", "gpio dump D 7", "gpio dump 3 7x"})
        EXPECT_THAT(run_command(wrong), testing::HasSubstr("gpio dump <bank-num> <pin>")) << wrong;
}
