#include "common/devices/asic/power/asic_pwr.h"

#include <algorithm>
#include <span>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/asic/power/asic_ticks.h"
#include "common/devices/config/ethernet_config.h"
#include "common/devices/config/gpio_config.h"
#include "common/devices/config/timer_config.h"
#include "common/devices/config/uart_config.h"
#include "common/devices/config/usb_config.h"
#include "common/devices/interrupt/irq.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/power/pwr_schema.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"
#include "kits/kernel/guards.h"

namespace {

// --- the low-power processor's mailbox

enum mailbox_register : std::uint32_t {
    mailbox_argument = 0xFD070000,
    mailbox_command = 0xFD070004,
    mailbox_wake_reason = 0xFD070008,
};

// This driver's own commands, beside asic_lp_command.
enum own_lp_command : std::uint32_t {
    lp_forget_sources = 1,
    lp_watch_source = 2,  // the number of an interrupt
    lp_let_core_sleep = 3,
    lp_core_runs = 4,
    lp_limit_sleep = 5,  // in ticks, 0: no limit
};

// The reason is the number of an interrupt, or this: the time of asic_pwr_wake_within() is over.
constexpr std::uint32_t lp_reason_limit = 100;
constexpr unsigned lp_interrupt = 24;

constexpr unsigned panel_uart = 1;

constexpr std::uint32_t shortest_io_wake_ms = 20;
// Long enough for threads that look once a second.
constexpr std::uint32_t limit_wake_ms = 1500;

struct {
    int asic = 0, clocks = 0, mailbox = 0;  // driver ids
    std::uint32_t clock_gates = 0;          // their register, from before they were closed

    struct {
        std::uint8_t kind;
        asic_low_power_cmd run;
    } commands[ASIC_LOW_POWER_MAX_CMDS];
    unsigned command_count = 0;

    const asic_power_schema *schema = nullptr;
    asic_pwr_tick_snapshot sleep_start = {};
    std::uint32_t sleep_limit = 0;  // in ticks, 0: none
    std::uint32_t sleeps = 0;
    std::uint32_t last_reason = 0;
} power;

// --- what may wake the core

// Whether the interrupt comes from a user at the printer.
bool is_user_source(unsigned interrupt)
{
    const gpio_platform_config_t *gpio;
    gpio_config(&gpio);
    std::span banks{gpio->banks, gpio->number_of_banks};
    return interrupt == uart_cfg_irq(uart_cfg_console()) || interrupt == uart_cfg_irq(panel_uart) ||
           std::ranges::find(banks, interrupt, &gpio_bank_config_t::interrupt) != banks.end();
}

void watch(unsigned interrupt)
{
    asic_lp_send(lp_watch_source, interrupt);
}

void watch_panel()
{
    const gpio_platform_config_t *gpio;
    gpio_config(&gpio);
    watch(uart_cfg_irq(panel_uart));
    for (const gpio_bank_config_t &bank : std::span{gpio->banks, gpio->number_of_banks}) {
        if (!bank.saved_across_sleep)  // the others lose their power
            watch(bank.interrupt);
    }
}

// The console, the hardware timers, and the sources that the user has chosen. The network drivers
// enable their own.
void choose_wake_sources()
{
    asic_lp_send(lp_forget_sources);
    watch(uart_cfg_irq(uart_cfg_console()));
    for (unsigned timer = 0; timer < MAX_NUM_TIMER; ++timer)
        watch(timer_config_irq(timer));
    std::uint32_t events;
    pwr_schema_get_wake_on_events(&events);
    if (events & PWR_WAKE_USB)
        watch(asic_usb_irq(0, 0));  // the only controller and port
    if (events & PWR_WAKE_PANEL)
        watch_panel();
}

// --- the core's sleep

// The time to stay awake for the network. It shrinks while the core has been awake for much of this
// sleep.
std::uint32_t io_wake_ms()
{
    const asic_power_schema *schema = power.schema;
    if (!schema)
        return shortest_io_wake_ms;
    asic_pwr_tick_snapshot now;
    asic_pwr_get_tick_snapshot(&now);
    std::uint32_t awake = now.kernel_ticks - power.sleep_start.kernel_ticks;
    std::uint32_t asleep = now.ticks_asleep - power.sleep_start.ticks_asleep;
    std::uint32_t percent = awake * 100 / std::max(awake + asleep, 1u);
    for (const asic_power_limits *limits : {&schema->warn, &schema->under, &schema->target}) {
        if (percent < limits->awake_percent)
            return std::max(limits->iowake_min, shortest_io_wake_ms);
    }
    return std::max(schema->over.iowake_min, shortest_io_wake_ms);
}

void ask_to_wake(std::uint32_t reason)
{
    if (reason == lp_reason_limit)
        pwr_mgr_request_state(pwr_mgr_io_wake(limit_wake_ms), reason);
    else if (reason < NUM_IRQS && is_user_source(reason))
        pwr_mgr_request_state(pwr_mgr_full_wake, reason);
    else
        pwr_mgr_request_state(pwr_mgr_io_wake(io_wake_ms()), reason);
}

// Interrupts are masked. Only the low-power processor's interrupt wakes the core.
void sleep()
{
    asic_lp_send(lp_limit_sleep, power.sleep_limit);
    power.sleep_limit = 0;
    irq_enable(lp_interrupt);
    asic_lp_send(lp_let_core_sleep);
    cpu_wait_for_interrupt();
    std::uint32_t reason = bus_read32(mailbox_wake_reason);
    asic_lp_send(lp_core_runs);
    irq_disable(lp_interrupt);
    asic_ticks_go_on();

    power.sleeps += 1;
    power.last_reason = reason;
    ask_to_wake(reason);
}

// --- the power drivers

int follow_asic(std::uint8_t level, std::uint8_t)
{
    DBG_ASSERT_TEXT("0", level != pwr_mgr_off_e);
    pwr_mgr_followed(power.asic, level);
    if (level == pwr_mgr_lowest_power_e)
        sleep();
    return pwr_mgr_accepted;
}

int follow_clocks(std::uint8_t level, std::uint8_t)
{
    if (level == pwr_mgr_on_e) {
        bus_write32(asic_clock_gates, power.clock_gates);
    } else {
        power.clock_gates = bus_read32(asic_clock_gates);
        bus_write32(asic_clock_gates, 0);
    }
    pwr_mgr_followed(power.clocks, level);
    return pwr_mgr_accepted;
}

int follow_mailbox(std::uint8_t level, std::uint8_t)
{
    if (level != pwr_mgr_on_e && pwr_schema_core_stops()) {
        choose_wake_sources();
        asic_pwr_get_tick_snapshot(&power.sleep_start);
        if (asic_pwr_get_power_schema(&power.schema) != 0)
            power.schema = nullptr;
    }
    pwr_mgr_followed(power.mailbox, level);
    return pwr_mgr_accepted;
}

// --- the command

int show(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    asic_pwr_tick_snapshot now;
    asic_pwr_get_tick_snapshot(&now);
    cmd_printf("ticks: kernel %u, asleep %u, system %u\n", now.kernel_ticks, now.ticks_asleep,
               asic_pwr_get_system_ticks());
    cmd_printf("the core slept %u times", power.sleeps);
    if (power.sleeps > 0 && power.last_reason == lp_reason_limit)
        cmd_printf(", last until its time was over");
    else if (power.sleeps > 0)
        cmd_printf(", last until interrupt %d", power.last_reason);
    cmd_printf("\nschema %s\n", power.schema ? power.schema->name : "none yet");
    return CMD_OK;
}

}  // namespace

void asic_pwr_init()
{
    power.asic = pwr_mgr_register_driver("asic", follow_asic, pwr_group_asic);
    pwr_mgr_set_driver_mode("asic", pwr_mgr_lowest_power_e);
    power.clocks = pwr_mgr_register_driver("clks", follow_clocks, pwr_group_clocks);
    pwr_mgr_set_driver_mode("clks", pwr_mgr_off_e);
    power.mailbox = pwr_mgr_register_driver("mbox", follow_mailbox, pwr_group_mailbox);
    pwr_mgr_set_driver_mode("mbox", pwr_mgr_off_e);
    irq_attach_handler(
        lp_interrupt, irq_any_slot, [](std::uint32_t) { asic_lp_send(lp_core_runs); }, 0);
    asic_pwr_add_low_power_cmd(ASIC_LOW_POWER_TICK_STOPS, [](std::uint32_t) { asic_ticks_stop(); });
    cmd_register("asicpwr", "Show how the chip saves power", "", nullptr, show);
}

void asic_pwr_add_low_power_cmd(std::uint8_t kind, asic_low_power_cmd command)
{
    DBG_ASSERT(power.command_count < ASIC_LOW_POWER_MAX_CMDS);
    power.commands[power.command_count++] = {kind, command};
}

void asic_pwr_low_power_cmd(std::uint8_t kind, std::uint32_t value)
{
    for (unsigned i = 0; i < power.command_count; ++i) {
        if (power.commands[i].kind == kind)
            power.commands[i].run(value);
    }
}

void asic_pwr_wake_within(std::uint32_t ticks)
{
    ticks = std::max(ticks, 1u);
    power.sleep_limit = power.sleep_limit == 0 ? ticks : std::min(power.sleep_limit, ticks);
}

void asic_lp_send(std::uint32_t command, std::uint32_t argument)
{
    irq_guard masked;
    bus_write32(mailbox_argument, argument);
    bus_write32(mailbox_command, command);
}

void asic_pwr_arm_eth_wake()
{
    const eth_mac_config_t *mac;
    eth_mac_config(&mac);
    asic_lp_send(asic_lp_take_ethernet, mac->base);
}
