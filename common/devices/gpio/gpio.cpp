/*
 * Drives the chip's pins through the registers of their banks, and passes pin interrupts on to
 * callbacks. gpio_init() builds a record for each bank and pin and attaches a handler to each
 * bank's interrupt; it must run before a pin is opened. gpio_open() then hands out a pointer to
 * the pin's record, which later calls check by its cookie and open flag. A semaphore keeps apart
 * the threads that change a pin's set-up, while changes to the enable bits only mask interrupts,
 * so that callbacks can make them, too.
 */
#include "common/devices/gpio/gpio.h"

#include <algorithm>
#include <bit>
#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/gpio/gpio_banks.h"
#include "common/devices/interrupt/irq.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_DEVICES, 3);

// Bits of PinCfg.
constexpr std::uint32_t cfg_no_interrupt = 0x010;  // set while the pin is open without a callback
constexpr std::uint32_t cfg_edge = 0x020;
constexpr std::uint32_t cfg_polarity = 0x0C0;
constexpr unsigned cfg_filter_shift = 8;
constexpr std::uint32_t cfg_filter = 0xF << cfg_filter_shift;

gpio_bank_t *bank_list = nullptr;
std::uint32_t number_of_banks = 0;
tx_semaphore gpio_semaphore;

// Holds the semaphore for one scope. Its count is 1, so a function that holds it must not call
// another that takes it, or the thread waits for itself forever. gpio_write() and
// gpio_set_direction() take none, which lets gpio_open() call them. Callbacks must not use it, as
// an interrupt can't wait.
class gpio_guard {
public:
    gpio_guard() { tx_semaphore_get(gpio_semaphore, TX_WAIT_FOREVER); }
    ~gpio_guard() { DBG_ASSERT(TX_SUCCESS == tx_semaphore_put(gpio_semaphore)); }
    gpio_guard(const gpio_guard &) = delete;
    gpio_guard &operator=(const gpio_guard &) = delete;
};

std::uint32_t bit_of(const gpio_pin_t &pin)
{
    return 1u << pin.number;
}

// For the set and clear registers, where a 0 leaves its pin alone. No read is needed, so no other
// pin's change can be lost.
void write_pin_bit(const gpio_pin_t &pin, gpio_register offset)
{
    gpio_write_register(*pin.bank, offset, bit_of(pin));
}

// For IntEn, where the bank's word is read, changed and written back. An interrupt in between
// could have its own change overwritten.
void change_pin_bit(const gpio_pin_t &pin, gpio_register offset, bool value)
{
    irq_guard masked;  // callbacks change these registers, too
    bus_write_bits(pin.bank->config->base + offset, bit_of(pin), value ? bit_of(pin) : 0);
}

void check(const gpio_pin_t *pin)
{
    DBG_ASSERT(NULL != bank_list);
    DBG_ASSERT(NULL != pin);
    DBG_ASSERT(GPIO_INTERNAL_HANDLE_COOKIE == pin->cookie);
}

void check_open(const gpio_pin_t *pin)
{
    check(pin);
    DBG_ASSERT(true == pin->is_open);
}

// A callback and its data are two separate fields, so they may change only while the pin can't
// interrupt. Otherwise the handler could pair a new callback with old data.
void check_interrupt_is_disabled(const gpio_pin_t *pin)
{
    DBG_ASSERT_TEXT("0 == ( pin->bank->regs->IntEn & ( 1 << pin->number ) )",
                    0 == (gpio_read_register(*pin->bank, IntEn) & bit_of(*pin)));
}

unsigned logic_level_of(const gpio_pin_t &pin)
{
    // An active-low setting is 1 and flips the raw bit: a low pin gives 0 ^ 1 = 1, which is
    // active.
    unsigned level = gpio_read_register(*pin.bank, DataIn) >> pin.number & 1;
    return level ^ pin.logic_setting;
}

// The shortest filter that lasts at least so long: 1 to 64 bus clocks, or one of the longer steps.
// Above the last of these there is one more, whose length isn't known.
std::uint32_t filter_code(std::uint32_t nsec)
{
    if (nsec == 0)
        return 0;
    constexpr std::uint32_t clocks_steps = 7;
    // On a 200 MHz bus a clock lasts 5 ns. 6 ns is more than 5 << 0 but not more than 5 << 1, so
    // it gets code 2; 320 ns is 5 << 6 and gets code 7.
    std::uint32_t clock_nsec = 1000 / hwconfig_bus_mhz();
    for (std::uint32_t step = 0; step < clocks_steps; ++step) {
        if (nsec <= clock_nsec << step)
            return 1 + step;
    }
    constexpr std::uint32_t longer_nsec[] = {1000, 10000, 40000, 100000, 400000, 1000000, 4000000};
    // 321 ns finds 1000 at index 0 and gets 1 + 7 + 0 = 8. Above 4000000 the search ends at index
    // 7, which makes 15, the highest code that fits the four-bit field.
    auto found = std::ranges::lower_bound(longer_nsec, nsec);
    return 1 + clocks_steps + static_cast<std::uint32_t>(found - std::begin(longer_nsec));
}

struct trigger {
    bool edge;
    std::uint32_t polarity;
};
// By gpio_isr_type_t.
constexpr trigger triggers[] = {
    {true, 0x000},   // falling edge
    {true, 0x040},   // rising edge
    {true, 0x080},   // either edge
    {false, 0x000},  // low level
    {false, 0x040},  // high level
};

void set_trigger(const gpio_pin_t &pin, gpio_isr_type_t type)
{
    const trigger &chosen = triggers[type];
    bus_write_bits(pin.cfg_reg, cfg_edge, chosen.edge ? cfg_edge : 0);
    bus_write_bits(pin.cfg_reg, cfg_polarity, chosen.polarity);
    std::uint32_t bit = bit_of(pin);
    // The handler goes by this word to decide when to acknowledge a pin, so it must match the edge
    // bit in PinCfg.
    pin.bank->edge_pins = (pin.bank->edge_pins & ~bit) | (chosen.edge ? bit : 0);
}

void gpio_bank_isr(std::uint32_t argument)
{
    const gpio_bank_t &bank = bank_list[argument];
    // Pins that are pending but not enabled are left alone. This is a snapshot: an interrupt that
    // arrives during the loop is left for the next run.
    std::uint32_t pending = gpio_read_register(bank, IntStatus) & gpio_read_register(bank, IntEn);
    // Edges are acknowledged before the callback, so that a new edge during it is not lost. A level
    // interrupt stays pending until the callback has removed its cause.
    gpio_write_register(bank, IntClr, pending & bank.edge_pins);
    // Each round drops the lowest set bit, so lower pins go first: 0x60 serves pin 5, leaves 0x40,
    // then serves pin 6.
    for (std::uint32_t left = pending; left != 0; left &= left - 1) {
        gpio_pin_t &pin = bank.pin_list[std::countr_zero(left)];
        DBG_ASSERT(GPIO_INTERNAL_HANDLE_COOKIE == pin.cookie);
        if (pin.is_open && pin.isr_callback)
            pin.isr_callback(&pin, logic_level_of(pin), pin.user_data);
    }
    gpio_write_register(bank, IntClr, pending & ~bank.edge_pins);
}

void create(gpio_bank_t &bank, const gpio_bank_config_t &config)
{
    DBG_ASSERT(config.number_of_pins > 0);
    // Must be zeroed: is_open and isr_callback are read later without having been set here.
    auto *pins = static_cast<gpio_pin_t *>(mem_calloc(config.number_of_pins, sizeof(gpio_pin_t)));
    DBG_ASSERT(NULL != pins);
    bank.config = &config;
    bank.pin_list = pins;
    gpio_write_register(bank, IntEn, 0);
    gpio_write_register(bank, IntClr, gpio_read_register(bank, IntStatus));
    for (std::uint32_t number = 0; number < config.number_of_pins; ++number) {
        pins[number].cookie = GPIO_INTERNAL_HANDLE_COOKIE;
        pins[number].bank = &bank;
        pins[number].cfg_reg = config.base + PinCfg + 4 * number;
        pins[number].number = static_cast<std::uint8_t>(number);
    }
    // Attached last, when the pin records that the handler may touch are complete. The handler
    // gets the bank's index in bank_list, so that array must not be reordered.
    irq_attach_handler(config.interrupt, irq_any_slot, gpio_bank_isr,
                       static_cast<std::uint32_t>(&bank - bank_list));
    irq_enable(config.interrupt);
}

}  // namespace

std::span<gpio_bank_t> gpio_banks()
{
    return {bank_list, number_of_banks};
}

gpio_bank_t *gpio_find_bank(std::uint32_t id)
{
    for (gpio_bank_t &bank : gpio_banks()) {
        if (bank.config->bank == id)
            return &bank;
    }
    return nullptr;
}

std::uint32_t gpio_read_register(const gpio_bank_t &bank, gpio_register offset)
{
    return bus_read32(bank.config->base + offset);
}

void gpio_write_register(const gpio_bank_t &bank, gpio_register offset, std::uint32_t value)
{
    bus_write32(bank.config->base + offset, value);
}

void gpio_init()
{
    DBG_ASSERT(NULL == bank_list);
    const gpio_platform_config_t *config;
    gpio_config(&config);
    DBG_ASSERT(config->number_of_banks > 0);
    number_of_banks = config->number_of_banks;
    bank_list = static_cast<gpio_bank_t *>(mem_calloc(number_of_banks, sizeof(gpio_bank_t)));
    DBG_ASSERT(NULL != bank_list);
    tx_semaphore_create(gpio_semaphore, "gpio semaphore", 1);
    for (std::uint32_t i = 0; i < number_of_banks; ++i)
        create(bank_list[i], config->banks[i]);
    gpio_pwr_init();
    gpio_cmd_init();
}

int gpio_open(gpio_handle_t *handle, gpio_bank_id_t bank_id, unsigned number,
              gpio_direction_t direction, gpio_logic_setting_t logic_setting, unsigned logic_level)
{
    DBG_ASSERT(NULL != bank_list);
    DBG_ASSERT(NULL != handle);
    gpio_bank_t *bank = gpio_find_bank(bank_id);
    DBG_ASSERT_TEXT("true == bank_found", bank);
    DBG_ASSERT(number < bank->config->number_of_pins);
    DBG_ASSERT(logic_setting <= GPIO_LOGIC_SETTING_ACTIVE_LOW);
    gpio_pin_t *pin = &bank->pin_list[number];
    check(pin);
    gpio_guard guard;
    if (pin->is_open)
        LOG_LINE(log_id, LOG_ERR, "GPIO: Pin already open: Bank %c Pin %d\n", 'A' + bank_id,
                 number);
    // Set before gpio_write() and gpio_set_direction(), which halt for a pin that isn't open.
    pin->is_open = true;
    bus_write_bits(pin->cfg_reg, cfg_no_interrupt, cfg_no_interrupt);
    pin->logic_setting = logic_setting;
    gpio_write(pin, logic_level);
    gpio_set_direction(pin, direction);  // last, so that the pin never drives another level
    *handle = pin;
    // Leaves the pin as gpio_register_isr() needs it, with its interrupt off, and then drops what
    // was pending.
    change_pin_bit(*pin, IntEn, false);
    write_pin_bit(*pin, IntClr);
    return OK;
}

int gpio_close(gpio_handle_t pin)
{
    check_open(pin);
    gpio_guard guard;
    pin->is_open = false;
    bus_write_bits(pin->cfg_reg, cfg_no_interrupt, 0);
    return OK;
}

int gpio_write(gpio_handle_t pin, unsigned logic_level)
{
    check_open(pin);
    DBG_ASSERT_TEXT("( 0 == logic_level ) || ( 1 == logic_level )", logic_level <= 1);
    // Differing values drive the pin high: level 1 with active high (0), or level 0 with active
    // low (1).
    write_pin_bit(*pin, logic_level != pin->logic_setting ? OutSet : OutClr);
    return OK;
}

int gpio_read(gpio_handle_t pin, unsigned *logic_level)
{
    check_open(pin);
    DBG_ASSERT(NULL != logic_level);
    *logic_level = logic_level_of(*pin);
    return OK;
}

int gpio_set_direction(gpio_handle_t pin, gpio_direction_t direction)
{
    check_open(pin);
    DBG_ASSERT(direction <= GPIO_DIRECTION_OUTPUT);
    write_pin_bit(*pin, direction == GPIO_DIRECTION_OUTPUT ? DirSet : DirClr);
    return OK;
}

int gpio_register_isr(gpio_handle_t pin, gpio_callback_t isr_callback, void *user_data,
                      std::uint32_t filter_nsec, gpio_isr_type_t type)
{
    check_open(pin);
    DBG_ASSERT(NULL != isr_callback);
    DBG_ASSERT(type <= GPIO_ISR_TYPE_LEVEL_HIGH);
    gpio_guard guard;
    DBG_ASSERT(NULL == pin->isr_callback);
    check_interrupt_is_disabled(pin);
    bus_write_bits(pin->cfg_reg, cfg_no_interrupt, 0);
    pin->isr_callback = isr_callback;
    pin->user_data = user_data;
    bus_write_bits(pin->cfg_reg, cfg_filter, filter_code(filter_nsec) << cfg_filter_shift);
    set_trigger(*pin, type);
    write_pin_bit(*pin, DirClr);
    return OK;
}

int gpio_unregister_isr(gpio_handle_t pin)
{
    check_open(pin);
    DBG_ASSERT(NULL != pin->isr_callback);
    check_interrupt_is_disabled(pin);
    gpio_guard guard;
    bus_write_bits(pin->cfg_reg, cfg_no_interrupt, cfg_no_interrupt);
    // The pin stays an input afterwards. Its filter and trigger keep their last values until the
    // next registration sets both.
    write_pin_bit(*pin, DirClr);
    pin->isr_callback = nullptr;
    return OK;
}

int gpio_enable_isr(gpio_handle_t pin)
{
    check_open(pin);
    DBG_ASSERT(NULL != pin->isr_callback);
    // Masking interrupts is enough here, and taking the semaphore would bar callbacks from this
    // function.
    change_pin_bit(*pin, IntEn, true);
    return OK;
}

int gpio_disable_isr(gpio_handle_t pin)
{
    check_open(pin);
    DBG_ASSERT(NULL != pin->isr_callback);
    change_pin_bit(*pin, IntEn, false);
    return OK;
}

int gpio_clear_isr(gpio_handle_t pin)
{
    check_open(pin);
    write_pin_bit(*pin, IntClr);
    return OK;
}
