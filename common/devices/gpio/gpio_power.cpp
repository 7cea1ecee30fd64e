// gpio_power.cpp: saves and restores the pins' set-up across power-down.
#include "common/base/debug/assert.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "common/devices/gpio/gpio_banks.h"
#include "common/devices/interrupt/irq.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/board/bus.h"

namespace {

// The level that was followed last. It starts as on, so a first change to on restores nothing:
// saved_cfg holds no registers yet.
struct {
    int driver = 0;
    std::uint8_t level = pwr_mgr_on_e;
} power;

constexpr std::uint32_t pin_latches = 0xFD000204;
constexpr std::uint32_t hold_levels = 3;  // stays set after the first power-down

void go_down()
{
    for (gpio_bank_t &bank : gpio_banks()) {
        // Goes off before the registers are read, so that no callback changes a bank while it is
        // being saved.
        irq_disable(bank.config->interrupt);
        if (!bank.config->saved_across_sleep)
            continue;
        std::uint32_t address = bank.config->base;
        // The 66 words cover offsets 0x00 to 0x104. PinCfg of pin 31 is word 63, at 0xFC.
        for (std::uint32_t &word : bank.saved_cfg) {
            word = bus_read32(address);
            address += 4;
        }
    }
    bus_write_bits(pin_latches, hold_levels, hold_levels);
    asic_lp_send(asic_lp_allow_gpio, 0);
}

void come_up()
{
    for (gpio_bank_t &bank : gpio_banks()) {
        if (bank.config->saved_across_sleep) {
            std::uint32_t address = bank.config->base;
            for (std::uint32_t word : bank.saved_cfg) {
                bus_write32(address, word);
                address += 4;
            }
            // Keep the interrupts that were pending before sleep; clear the false edges that
            // power-up causes.
            gpio_write_register(bank, IntClr, ~bank.saved_cfg[IntStatus / 4]);
        }
        // Enabled only after the clearing above, or the false edges would reach the callbacks.
        // Banks that aren't saved need this as well, since go_down() disabled their interrupts,
        // too.
        irq_enable(bank.config->interrupt);
    }
}

int follow_power(std::uint8_t level, std::uint8_t)
{
    DBG_ASSERT_TEXT("0", level != pwr_mgr_off_e);
    if (level == pwr_mgr_lowest_power_e)
        go_down();
    // power.level still holds the previous level here, so it may be updated only after this test.
    if (level == pwr_mgr_on_e && power.level == pwr_mgr_lowest_power_e)
        come_up();
    power.level = level;
    pwr_mgr_followed(power.driver, level);
    return pwr_mgr_accepted;
}

}  // namespace

void gpio_pwr_init()
{
    power.driver = pwr_mgr_register_driver("gpio", follow_power, pwr_group_gpio);
    pwr_mgr_set_driver_mode("gpio", pwr_mgr_lowest_power_e);
}
