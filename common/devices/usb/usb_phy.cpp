/*
 * Brings up the USB PHYs and their PLL at start-up, and lets a shell user sample and tune them.
 * usb_phy_init() fetches the board's table into `config`, powers every PHY in it, gets the PLL
 * running and only then takes the PHYs that had been off through their start sequence. The power
 * functions and the command "usbphy" work from the same table, so none of them may run before
 * usb_phy_init(). `phys_in_use` is shared with the power functions and starts with every PHY
 * marked.
 */
#include "common/devices/usb/usb_phy.h"

#include <algorithm>
#include <span>
#include <string_view>
#include <vector>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/config/usb_config.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/registers/registers.h"
#include "common/devices/usb/usb_log.h"
#include "kits/board/bus.h"

namespace {

// The registers of a PHY.
constexpr std::uint32_t phy_transmit = 0x04, phy_receive = 0x08, phy_control = 0x0C,
                        phy_analog = 0x14, phy_test = 0x20, phy_host_status = 0x2C;
// Fields of phy_transmit.
constexpr unsigned calibrate_bit = 12;
// A place is a first bit and a width, and becomes a field when it is called with a value. The
// widths set the ranges that the help text gives: 3 bits take 0-7, 2 bits take 0-3.
constexpr register_place amplitude{0, 3}, termination{14, 3}, supply_level{22, 2};
// Fields of phy_receive.
constexpr register_place squelch_threshold{4, 4}, disconnect_threshold{8, 2};

constexpr unsigned phy_power_bit = 15;    // of phy_control
constexpr unsigned disconnected_bit = 0;  // of phy_host_status, while phy_test has this field:
constexpr register_field sample_disconnect_status = {.first_bit = 7, .width = 6, .value = 0x13};

// The registers of the PLL.
constexpr std::uint32_t pll_setup = 0x04, pll_control = 0x08;
constexpr unsigned pll_enable_bit = 21, pll_ready_bit = 23;  // of pll_setup, as the dividers are
constexpr register_field pll_divider1 = {.first_bit = 0, .width = 4, .value = 5};
constexpr register_field pll_divider2 = {.first_bit = 4, .width = 8, .value = 0x60};
constexpr unsigned pll_power_bit = 9;  // of pll_control

// At about a millisecond for each sample, this limits the command to some ten seconds of spinning.
constexpr std::uint32_t most_samples = 9999;

// Null until usb_phy_init() has run.
const usb_phy_config_t *config;
std::uint32_t phys_in_use;  // a bit for each; all have power as long as one is set

bool is_set(std::uint32_t address, unsigned bit)
{
    return bus_read32(address) >> bit & 1;
}

// The dividers are written and the power is on before the PLL is enabled. The wait for the ready
// bit has no time limit, so a return means that the bit was seen.
void start_pll(std::uint32_t pll)
{
    register_set(pll + pll_setup, {pll_divider1, pll_divider2});
    register_set_bit(pll + pll_control, pll_power_bit, true);
    cpu_spin_delay_usec(200);
    register_set_bit(pll + pll_setup, pll_enable_bit, true);
    while (!is_set(pll + pll_setup, pll_ready_bit)) {
    }
    cpu_spin_delay_usec(1000);
}

// The guard holds the bit for as long as it is in scope, so the delay is the length of the pulse.
void calibrate(std::uint32_t phy, std::uint32_t pulse_usec)
{
    register_bit_guard pulse{phy + phy_transmit, calibrate_bit};
    cpu_spin_delay_usec(pulse_usec);
}

// The meaning of the fields in phy_analog, and of bits 24 and 25 in phy_transmit, isn't known.
void start_phy(std::uint32_t phy)
{
    // The steps depend on their order and waits. They spin for about 501 ms for each PHY, nearly
    // all of it between the last two writes.
    calibrate(phy, 100);
    cpu_spin_delay_usec(400);
    register_set(phy + phy_transmit, {{24, 2, 0}});
    cpu_spin_delay_usec(400);
    register_set(phy + phy_analog, {{26, 3, 3}});
    cpu_spin_delay_usec(500'000);
    register_set(phy + phy_analog, {{26, 3, 4}});
}

// --- the command. Each form returns whether its values were good.

bool sample_disconnect(std::uint32_t phy, std::uint32_t samples)
{
    // Refuses 0 samples as well as too many, before any register is touched.
    if (samples < 1 || samples > most_samples)
        return false;
    // The status bit has its meaning only with this field in place, so it is written before the
    // first sample.
    register_set(phy + phy_test, {sample_disconnect_status});
    std::uint32_t disconnected = 0;
    for (std::uint32_t i = 0; i < samples; ++i) {
        cpu_spin_delay_usec(1001);
        if (is_set(phy + phy_host_status, disconnected_bit))
            ++disconnected;
    }
    cmd_printf("USB Host Disconnect:\n\tDisconnected Samples %d\n\tConnected Samples %d\n",
               disconnected, samples - disconnected);
    return true;
}

// All or nothing: a single value that is too wide for its field leaves the register as it was.
// With "txtune 0 8 3 1" the 8 doesn't fit into 3 bits, so 3 and 1 aren't written either.
bool tune(std::uint32_t address, register_fields fields)
{
    bool all_fit = std::ranges::all_of(fields, &register_field::fits);
    if (all_fit)
        register_set(address, fields);
    return all_fit;
}

// `values` starts with the port, which each form needs, so it is checked before the name. The
// count is compared before any further value is read.
bool run_form(std::string_view name, std::span<const std::uint32_t> values)
{
    if (values.empty() || values[0] >= config->num_phys)
        return false;
    std::uint32_t phy = config->phy_reg_settings[values[0]].base_address;
    if (name == "hdstat" && values.size() == 2)
        return sample_disconnect(phy, values[1]);
    if (name == "rxtune" && values.size() == 3)
        return tune(phy + phy_receive,
                    {squelch_threshold(values[1]), disconnect_threshold(values[2])});
    if (name != "txtune" || values.size() != 4)
        return false;
    if (!tune(phy + phy_transmit,
              {amplitude(values[1]), termination(values[2]), supply_level(values[3])}))
        return false;
    // Only new transmit settings are followed by a calibration, with a pulse half as long as at
    // the start: 50 instead of 100 microseconds.
    calibrate(phy, 50);
    return true;
}

// The form's name is argv[1], and its numbers begin at argv[2]. One word that isn't a number keeps
// the form from running at all. Bad input is answered with the help text, while the result stays
// CMD_OK.
int run_usbphy(int argc, char **argv)
{
    std::vector<std::uint32_t> values;
    bool are_numbers = true;
    for (int i = 2; i < argc; ++i) {
        // An empty word counts as 1, which is meant for the number of samples.
        bool is_empty = *argv[i] == '\0';
        std::uint32_t value;
        if (str_to_u32(is_empty ? "1" : argv[i], &value) != 0)
            are_numbers = false;
        values.push_back(value);
    }
    if (argc < 2 || !are_numbers || !run_form(argv[1], values))
        cmd_printf(
            "USB PHY HELP: Supported commands:\n%s\n%s\n%s\n",
            "usbphy hdstat <port #> <# of samples> - sample the usb host disconnect status\n",
            "usbphy rxtune <port #> <sq_thresh> <discon_thresh> - <sq_thresh> valid range is 0-15, "
            "<discon_thresh> valid range is 0-3\n",
            "usbphy txtune <port #> <amp> <term> <txvddl> - <amp> valid range is 0-7, <term> valid "
            "range is 0-7, <txvddl> valid range is 0-3\n");
    return CMD_OK;
}

}  // namespace

int usb_phy_init()
{
    usb_phy_config(&config);
    DBG_ASSERT(NULL != config);
    DBG_ASSERT(NULL != config->phy_pll_reg_settings);
    DBG_ASSERT(NULL != config->phy_reg_settings);
    DBG_ASSERT(0 != config->phy_pll_reg_settings->base_address);
    DBG_ASSERT(0 != config->num_phys);
    // `phys_in_use` has 32 bits, one for each PHY.
    DBG_ASSERT(config->num_phys <= 32);

    // The PHYs that were found without power. This must be noted before the power bit is set
    // below, since afterwards they all look alike. The others are running already and are spared
    // the half second of start_phy().
    std::vector<std::uint32_t> to_start;
    for (std::uint32_t phy_reg_index = 0; phy_reg_index < config->num_phys; ++phy_reg_index) {
        DBG_ASSERT(0 != config->phy_reg_settings[phy_reg_index].base_address);
        std::uint32_t phy = config->phy_reg_settings[phy_reg_index].base_address;
        if (!is_set(phy + phy_control, phy_power_bit))
            to_start.push_back(phy);
        register_set_bit(phy + phy_control, phy_power_bit, true);
        phys_in_use |= 1u << phy_reg_index;
    }
    cpu_spin_delay_usec(100);
    // A PLL that is already enabled keeps its dividers and isn't interrupted.
    if (std::uint32_t pll = config->phy_pll_reg_settings->base_address;
        !is_set(pll + pll_setup, pll_enable_bit))
        start_pll(pll);
    USB_LOG(LOG_DEBUG, "%s: usb phy # = %d\n", __func__, config->num_phys);
    // Comes after the PLL, which the PHYs share.
    std::ranges::for_each(to_start, start_phy);

    int i_res = cmd_register("usbphy", nullptr, nullptr, nullptr, run_usbphy);
    DBG_ASSERT(CMD_OK == i_res);
    return 0;
}

// The mask goes along by address, as the need for one PHY decides about the power of all.
void usb_phy_power_up(const char *name)
{
    usb_phy_power_on_ws(name, config, &phys_in_use);
}

void usb_phy_power_down(const char *name)
{
    usb_phy_power_down_ws(name, config, &phys_in_use);
}
