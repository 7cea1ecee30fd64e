/*
 * Runs the chip's own PHY behind the function table that eth_phy_vnd_init() returns to the generic
 * layer. The file-wide `phy` holds the board's configuration, the port, the callback and whether
 * the interrupt is attached. Initialisation must come first, as it fetches the configuration;
 * opening then stores the port, writes the start-up settings, attaches the interrupt, lights the
 * LEDs and ends with a reset. From then on serve_interrupt() reports link changes to the
 * registered callback, while the power levels switch the LEDs and the interrupt off and on again.
 */
#include "common/devices/ethernet/eth_phy_vnd.h"

#include <iterator>

#include "common/base/debug/assert.h"
#include "common/devices/config/ethernet_config.h"
#include "common/devices/ethernet/eth_log.h"
#include "common/devices/interrupt/irq.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t ETH_PHY_VND_SUPPORTED_MFG_OUI = 0x0B5321;
constexpr std::uint32_t ETH_PHY_VND_SUPPORTED_MDL_NUM = 0x21;
constexpr std::uint32_t ETH_PHY_VND_SUPPORTED_MDL_NUM_EE = 0x22;

enum specific_status_bit : std::uint16_t {
    status_resolved = 1 << 11,
    status_full_duplex = 1 << 13,
    status_100_mbit = 1 << 14,
};
constexpr std::uint16_t interrupt_link_changed = 1 << 10;

// Start-up settings that the PHY's maker prescribes.
constexpr std::uint16_t tuning_register = 8, tuning_field = 0x7, tuning_value = 5;
constexpr std::uint16_t control1_cleared = 1 << 14;
constexpr std::uint16_t interrupts_while_starting = 0x6C50;
constexpr std::uint16_t interrupts_while_running = 0x0780;

// Each output, an LED, has a field of four bits, which selects what it shows.
constexpr std::uint16_t output_field = 0xF;
constexpr std::uint16_t output_off = 0xF;
// The board gives its choice as a place in this table. What the other codes show, only the PHY's
// maker knows.
constexpr std::uint16_t output_field_of[] = {output_off, 0x5, 0xB, 0xD, 0xC};
// Three fields of four bits take up bits 0 to 11 of the output register; eth_phy_vnd_set_outputs()
// leaves the rest alone.
constexpr unsigned most_outputs = 3;

constexpr unsigned reset_ticks = 50;

// Shared by the calling threads and serve_interrupt(), which uses the port and notify_func. The
// platform pointer is set once by eth_phy_vnd_init() and outlasts a close.
struct {
    const eth_phy_config_t *platform = nullptr;
    eth_phy_port port;
    void (*notify_func)() = nullptr;
    bool interrupt_attached = false;
    std::uint8_t level = pwr_mgr_on_e;
} phy;

void serve_interrupt(std::uint32_t)
{
    // Reading clears the events, so this is done even when no callback is registered yet.
    auto events = phy.port.read(REG_PHY_INTERRUPT_STATUS);
    DBG_ASSERT(events);
    if (*events & interrupt_link_changed && phy.notify_func)
        phy.notify_func();
}

// May be called repeatedly: the flag keeps the handler from being attached twice when power_up()
// finds it still in place.
void attach_interrupt()
{
    if (phy.interrupt_attached)
        return;
    unsigned interrupt = phy.platform->interrupt;
    ETH_TRACE("ETH_PHY_VND: enabling Eth PHY int %d\n", interrupt);
    irq_attach_handler(interrupt, irq_any_slot, serve_interrupt, interrupt);
    irq_enable(interrupt);
    phy.interrupt_attached = true;
}

void detach_interrupt()
{
    if (phy.interrupt_attached)
        irq_detach_handler(phy.platform->interrupt);
    phy.interrupt_attached = false;
}

int wait_for_reset()
{
    // Counts down so that the trace can tell how much of the time was left. The register is read
    // once more after the 50th sleep, before giving up.
    for (unsigned remaining = reset_ticks;; --remaining) {
        auto control = phy.port.read(ETH_PHY_REG_CONTROL);
        if (!control)
            return ETH_PHY_FAIL;
        if (!(*control & phy_reset)) {
            ETH_TRACE("ETH_PHY_VND: SW reset completed with %dms remaining\n",
                      remaining * TX_MSEC_PER_TICK);
            return ETH_PHY_OK;
        }
        if (remaining == 0) {
            ETH_ERROR("ETH_PHY_VND: timeout waiting for SW reset (addr=%d reg_data=0x%04x)\n",
                      phy.port.phy_addr, *control);
            return ETH_PHY_FAIL;
        }
        tx_thread_sleep(1);
    }
}

// Used both for opening and for leaving power-down, so it has to work on a PHY that was set up
// before.
int eth_phy_vnd_start()
{
    ETH_TRACE("ETH_PHY_VND: ==>eth_phy_vnd_start (phy_vnd_ctxt=%08x)\n", &phy);
    int result = phy.port.change(REG_PHY_SPECIFIC_CONTROL1, control1_cleared, 0);
    if (result == ETH_PHY_OK)
        result = phy.port.change(REG_PHY_INTERRUPT_ENABLE, 0, interrupts_while_starting);
    // The first mask is added to what is enabled, and the handler is attached after that. The
    // second mask then replaces the whole register, so 0x6C50 becomes 0x0780, which still includes
    // the link change, bit 10.
    if (result == ETH_PHY_OK) {
        attach_interrupt();
        result = phy.port.write(REG_PHY_INTERRUPT_ENABLE, interrupts_while_running);
    }
    ETH_TRACE("ETH_PHY_VND: <==eth_phy_vnd_start (eth_phy_rcode=%d)\n", result);
    return result;
}

// Builds one mask and one value for all outputs and writes them together, keeping the other bits.
// Two outputs with modes 1 and 2 give the mask 0xFF and the value 0xB5 when on, or 0xFF when off.
int eth_phy_vnd_set_outputs(bool on)
{
    DBG_ASSERT(phy.platform->num_outputs <= most_outputs);
    std::uint16_t fields = 0, values = 0;
    for (unsigned i = 0; i < phy.platform->num_outputs; ++i) {
        std::uint8_t mode = phy.platform->output_modes[i];
        DBG_ASSERT(mode < std::size(output_field_of));
        fields |= output_field << 4 * i;
        values |= (on ? output_field_of[mode] : output_off) << 4 * i;
    }
    return phy.port.change(REG_PHY_OUTPUT_MODES, fields, values);
}

void check_identity(std::uint32_t phy_id)
{
    // The ID holds 22 bits of maker, 6 of model and 4 of revision. 0x2D4C8611 splits into
    // 0x0B5321, 0x21 and 1, which passes; the revision isn't checked.
    std::uint32_t mfg_oui = phy_id >> 10, mdl_num = phy_id >> 4 & 0x3F, rev_num = phy_id & 0xF;
    ETH_INFO("ETH_PHY_VND: PHY ID 0x%08x (mfg_oui=0x%06x, mdl_num=0x%02x, rev_num=0x%02x)\n",
             phy_id, mfg_oui, mdl_num, rev_num);
    DBG_ASSERT(mfg_oui == ETH_PHY_VND_SUPPORTED_MFG_OUI);
    DBG_ASSERT(mdl_num == ETH_PHY_VND_SUPPORTED_MDL_NUM ||
               mdl_num == ETH_PHY_VND_SUPPORTED_MDL_NUM_EE);
}

int eth_phy_vnd_open(const eth_phy_port &port, std::uint32_t phy_id)
{
    ETH_TRACE("ETH_PHY_VND: ==>eth_phy_vnd_open (phy_addr=%d, phy_id=%08x)\n", port.phy_addr,
              phy_id);
    check_identity(phy_id);
    // Stored before the steps below, since those in helper functions use phy.port and not the
    // parameter.
    phy.port = port;
    phy.level = pwr_mgr_on_e;
    // Each step runs only if the one before succeeded. The indirect address has to be written
    // first, as it selects the register that the data access changes. The reset comes last, after
    // the settings are in place.
    bool opened = port.write(REG_PHY_INDIRECT_ADDRESS, tuning_register) == ETH_PHY_OK &&
                  port.change(REG_PHY_INDIRECT_DATA, tuning_field, tuning_value) == ETH_PHY_OK &&
                  eth_phy_vnd_start() == ETH_PHY_OK &&
                  eth_phy_vnd_set_outputs(true) == ETH_PHY_OK &&
                  eth_phy_vnd_sw_reset() == ETH_PHY_OK;
    // The failure may have come after eth_phy_vnd_start() attached the handler.
    if (!opened)
        detach_interrupt();
    int result = opened ? ETH_PHY_OK : ETH_PHY_FAIL;
    ETH_TRACE("ETH_PHY_VND: <==eth_phy_vnd_open (eth_phy_rcode=%d vnd_hndl=%08x)\n", result, &phy);
    return result;
}

void eth_phy_vnd_close()
{
    // Detached before the callback is cleared, so that the handler can't find it gone between its
    // test and its call. Clearing it allows a new registration after the next open.
    detach_interrupt();
    phy.notify_func = nullptr;
}

int eth_phy_vnd_get_link_status(std::uint32_t &flags)
{
    if (!(flags & ETH_PHY_LINK_UP))
        return ETH_PHY_OK;
    auto status = phy.port.read(REG_PHY_SPECIFIC_STATUS);
    if (!status)
        return ETH_PHY_FAIL;
    flags |= *status & status_100_mbit ? ETH_PHY_100 : ETH_PHY_10;
    flags |= *status & status_full_duplex ? ETH_PHY_FULL_DUPLEX : ETH_PHY_HALF_DUPLEX;
    // Until speed and duplex are resolved, the link is reported as down, with a successful result.
    // Status 0x6800 has all three bits and turns the flag 0x1 into 0x221.
    if (!(*status & status_resolved))
        flags = 0;
    return ETH_PHY_OK;
}

// Guarantees the speed and duplex flags that with_fixed_link() asserts. 1000 Mbit alone, 0x400,
// becomes 100 Mbit with full duplex, 0x220. If 10 or 100 is also given, the 1000 flag may stay, as
// the slower speed is matched first.
std::uint32_t eth_phy_vnd_validate_link_config(std::uint32_t flags)
{
    if (!(flags & (ETH_PHY_10 | ETH_PHY_100)))
        flags = (flags & ~ETH_PHY_1000) | ETH_PHY_100;
    if (!(flags & (ETH_PHY_HALF_DUPLEX | ETH_PHY_FULL_DUPLEX)))
        flags |= ETH_PHY_FULL_DUPLEX;
    return flags;
}

std::uint16_t eth_phy_vnd_set_link_config(std::uint16_t old_control, std::uint16_t new_control)
{
    constexpr std::uint16_t need_reset =
        phy_speed_100 | phy_speed_1000 | phy_autoneg | phy_full_duplex;
    // The XOR leaves the bits that differ. Equal values come back unchanged, which tells the
    // generic layer that there is nothing to write.
    return (old_control ^ new_control) & need_reset ? new_control | phy_reset : new_control;
}

int leave_power_down(std::uint16_t control)
{
    // The interrupt was detached on the way to "off", so the start-up sequence is run again to set
    // the masks and attach it.
    if (int result = eth_phy_vnd_start(); result != ETH_PHY_OK)
        return result;
    std::uint16_t awake = control & ~phy_power_down;
    ETH_INFO("ETH_PHY_VND: leaving IEEE power down mode (phy_addr=0x%02x, ctrl_reg_prev=0x%04x, "
             "ctrl_reg=0x%04x)\n",
             phy.port.phy_addr, control, awake);
    return phy.port.write(ETH_PHY_REG_CONTROL, awake) == ETH_PHY_OK ? wait_for_reset()
                                                                    : ETH_PHY_FAIL;
}

// The LEDs stay off during a short wake-up for I/O.
int power_up(std::uint8_t command)
{
    if (command != pwr_mgr_io_power_up_e)
        eth_phy_vnd_set_outputs(true);
    auto control = phy.port.read(ETH_PHY_REG_CONTROL);
    if (!control)
        return ETH_PHY_FAIL;
    if (*control & phy_power_down)
        return leave_power_down(*control);
    // The PHY was not powered down, but a low power level may have detached the handler.
    attach_interrupt();
    return ETH_PHY_OK;
}

int eth_phy_vnd_power_save(std::uint8_t level, std::uint8_t command)
{
    ETH_TRACE("ETH_PHY_VND: ==>%s (level=%d cmd=%d prev_level=%d)\n", __func__, level, command,
              phy.level);
    // Levels rise as power falls. Every level other than "on" turns the LEDs off, and from
    // pwr_mgr_lowest_power_e upwards link changes are no longer reported either. The power-down
    // bit is left to the generic layer, which sets it after this returns.
    int result = level == pwr_mgr_on_e ? power_up(command) : eth_phy_vnd_set_outputs(false);
    if (level >= pwr_mgr_lowest_power_e)
        detach_interrupt();
    if (result == ETH_PHY_OK)
        phy.level = level;
    ETH_TRACE("ETH_PHY_VND: <==%s (eth_phy_rcode=%d)\n", __func__, result);
    return result;
}

// One callback for each open; eth_phy_vnd_close() makes room for the next. The interrupt is
// already active since the open, so link changes before this call are cleared without being
// reported.
void eth_phy_vnd_register_link_notify(void (*notify_func)())
{
    ETH_TRACE("ETH_PHY_VND: ==>eth_phy_vnd_register_link_notify (vnd_hndl=%08x)\n", &phy);
    DBG_ASSERT(notify_func);
    DBG_ASSERT(!phy.notify_func);
    phy.notify_func = notify_func;
    ETH_TRACE("ETH_PHY_VND: <==eth_phy_vnd_register_link_notify\n");
}

constexpr eth_phy_vnd_api g_vnd_api_funcs = {
    .vnd_open = eth_phy_vnd_open,
    .vnd_close = eth_phy_vnd_close,
    .vnd_get_link_status = eth_phy_vnd_get_link_status,
    .vnd_validate_link_config = eth_phy_vnd_validate_link_config,
    .vnd_set_link_config = eth_phy_vnd_set_link_config,
    .vnd_set_outputs = eth_phy_vnd_set_outputs,
    .vnd_power_save = eth_phy_vnd_power_save,
    .vnd_register_link_notify = eth_phy_vnd_register_link_notify,
};

}  // namespace

const eth_phy_vnd_api &eth_phy_vnd_init()
{
    ETH_TRACE("ETH_PHY_VND: ==>eth_phy_vnd_init\n");
    eth_phy_config(&phy.platform);
    DBG_ASSERT(phy.platform && phy.platform->func_table);
    eth_hook_t platform_init = phy.platform->func_table->platform_init;
    // The board's hook is optional, and a missing one counts as success. It runs before the PHY is
    // first accessed in eth_phy_open().
    int result = platform_init ? platform_init() : 0;
    DBG_ASSERT_VALUE(result == 0, result);
    eth_phy_register_command();
    ETH_TRACE("ETH_PHY_VND: <==eth_phy_vnd_init\n");
    return g_vnd_api_funcs;
}

const eth_phy_port &eth_phy_vnd_port()
{
    return phy.port;
}

int eth_phy_vnd_sw_reset()
{
    // Sets the reset bit on top of the current control value, so that speed, duplex and autoneg
    // are written back unchanged. The PHY clears the bit when it has finished, and
    // wait_for_reset() polls for that, sleeping in between.
    int result = phy.port.change(ETH_PHY_REG_CONTROL, 0, phy_reset);
    return result == ETH_PHY_OK ? wait_for_reset() : result;
}
