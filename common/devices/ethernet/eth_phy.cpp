/*
 * Drives the one Ethernet PHY through its standard registers and leaves what is particular to the
 * chip to the vendor's function table. All calls share phy_context_singleton: eth_phy_init()
 * stores the bus functions and the vendor table, then eth_phy_open() reads the PHY's ID, has the
 * vendor driver start the chip and signs the context, and later calls check that signature. The
 * link is configured by reading the control register, working out a new value and writing it if it
 * differs. A status query first waits for the reset or negotiation that such a write starts.
 */
#include "common/devices/ethernet/eth_phy.h"

#include "common/base/debug/assert.h"
#include "common/devices/ethernet/eth_log.h"
#include "common/devices/ethernet/eth_phy_vnd.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"

struct eth_phy_context {
    std::uint32_t signature = 0;
    eth_phy_port port;
    const eth_phy_vnd_api *vendor = nullptr;
};

namespace {

constexpr std::uint32_t ETH_PHY_CONTEXT_SIGNATURE = 0xA0B1C2D3;
constexpr std::uint16_t status_link = 1 << 2;
constexpr unsigned settle_ticks = 100;

constexpr std::uint16_t speed_bits = phy_speed_100 | phy_speed_1000;
// Read in both directions, from flag to control bits and back. The slowest speed stands first
// because with_fixed_link() takes the first match, so the order decides which of several flags
// wins.
constexpr struct {
    eth_phy_flag flag;
    std::uint16_t control;
} speeds[] = {{ETH_PHY_10, 0}, {ETH_PHY_100, phy_speed_100}, {ETH_PHY_1000, phy_speed_1000}};

eth_phy_context phy_context_singleton;

const eth_phy_context &checked(eth_phy_handle hndl)
{
    DBG_ASSERT(hndl && hndl->signature == ETH_PHY_CONTEXT_SIGNATURE);
    return *hndl;
}

// A PHY that is powered down never finishes a reset or a negotiation.
int wait_until_settled(const eth_phy_port &port)
{
    // Sleeps at most 100 times for one tick and reads once more after the last sleep, so a timeout
    // follows 101 reads. Because of the sleep this belongs in a thread, not in an interrupt
    // handler.
    for (unsigned waited = 0;; ++waited) {
        auto control = port.read(ETH_PHY_REG_CONTROL);
        if (!control)
            return ETH_PHY_FAIL;
        if (*control & phy_power_down || !(*control & (phy_reset | phy_restart_autoneg)))
            return ETH_PHY_OK;
        if (waited == settle_ticks) {
            ETH_ERROR(
                "ETH_PHY: timeout waiting for SW reset and/or autoneg restart (ctrl_reg=0x%04x)\n",
                *control);
            return ETH_PHY_TIMEOUT;
        }
        tx_thread_sleep(1);
    }
}

// Needs at least one speed and one duplex flag, which vnd_validate_link_config() fills in. Half
// duplex wins if both are set. With control 0x1000 and flags 0x220 (100 Mbit, full duplex) the
// autoneg bit goes and the result is 0x2100.
std::uint16_t with_fixed_link(std::uint16_t control, std::uint32_t flags)
{
    DBG_ASSERT(flags & (ETH_PHY_10 | ETH_PHY_100 | ETH_PHY_1000));
    DBG_ASSERT(flags & (ETH_PHY_HALF_DUPLEX | ETH_PHY_FULL_DUPLEX));
    control &= ~(phy_autoneg | speed_bits | phy_full_duplex);
    if (!(flags & ETH_PHY_HALF_DUPLEX))
        control |= phy_full_duplex;
    for (const auto &speed : speeds) {
        if (flags & speed.flag)
            return control | speed.control;
    }
    return control;
}

void enter_power_down(const eth_phy_port &port)
{
    auto control = port.read(ETH_PHY_REG_CONTROL);
    if (!control || *control & phy_power_down)
        return;
    ETH_INFO("ETH_PHY: entering IEEE power down mode (phy_addr=0x%02x, ctrl_reg_prev=0x%04x, "
             "ctrl_reg=0x%04x)\n",
             port.phy_addr, *control, *control | phy_power_down);
    port.write(ETH_PHY_REG_CONTROL, *control | phy_power_down);
}

}  // namespace

void eth_phy_init(const eth_phy_mdio &mdio)
{
    ETH_TRACE("ETH_PHY: ==>eth_phy_init\n");
    // A vendor table that is already set shows that this has run before.
    DBG_ASSERT(!phy_context_singleton.vendor);
    phy_context_singleton.port.mdio = mdio;
    phy_context_singleton.vendor = &eth_phy_vnd_init();
    ETH_TRACE("ETH_PHY: <==eth_phy_init\n");
}

int eth_phy_open(std::uint8_t phy_addr, eth_phy_handle *hndl)
{
    ETH_TRACE("ETH_PHY: ==>eth_phy_open (phy_addr=%d)\n", phy_addr);
    eth_phy_context &phy = phy_context_singleton;
    DBG_ASSERT(phy.signature == 0);
    phy.port.phy_addr = phy_addr;
    auto high = phy.port.read(ETH_PHY_REG_ID_HIGH);
    auto low = phy.port.read(ETH_PHY_REG_ID_LOW);
    // Widened before the shift, since a 16-bit value would be promoted to a signed int and could
    // overflow. The halves 0x2D4C and 0x8611 give 0x2D4C8611.
    int result = high && low ? phy.vendor->vnd_open(phy.port, std::uint32_t{*high} << 16 | *low)
                             : ETH_PHY_FAIL;
    // A failed open leaves the signature at 0, so opening can be tried again.
    phy.signature = result == ETH_PHY_OK ? ETH_PHY_CONTEXT_SIGNATURE : 0;
    *hndl = result == ETH_PHY_OK ? &phy : nullptr;
    ETH_TRACE("ETH_PHY: <==eth_phy_open (eth_phy_rcode=%d hndl=%08x, vnd_hndl=%08x)\n", result,
              *hndl, phy.vendor);
    return result;
}

void eth_phy_close(eth_phy_handle hndl)
{
    checked(hndl).vendor->vnd_close();
    // From here checked() rejects the old handle, and eth_phy_open() accepts a new open.
    hndl->signature = 0;
}

int eth_phy_register_link_notify(eth_phy_handle hndl, void (*notify_func)())
{
    ETH_TRACE("ETH_PHY: ==>eth_phy_register_link_notify (hndl=%08x)\n", hndl);
    checked(hndl).vendor->vnd_register_link_notify(notify_func);
    ETH_TRACE("ETH_PHY: <==eth_phy_register_link_notify (eth_phy_rcode=%d)\n", ETH_PHY_OK);
    return ETH_PHY_OK;
}

int eth_phy_get_link_status(eth_phy_handle hndl, std::uint32_t *flags)
{
    const eth_phy_context &phy = checked(hndl);
    *flags = 0;
    if (int result = wait_until_settled(phy.port); result != ETH_PHY_OK)
        return result;
    // The link bit stays low after a loss until it has been read once.
    auto latched = phy.port.read(ETH_PHY_REG_STATUS);
    auto status = phy.port.read(ETH_PHY_REG_STATUS);
    if (!latched || !status)
        return ETH_PHY_FAIL;
    std::uint32_t link = 0;
    if (*status & status_link)
        link = ETH_PHY_LINK_UP;
    // The vendor works on a local word, so the caller's flags stay 0 if it fails.
    int result = phy.vendor->vnd_get_link_status(link);
    if (result == ETH_PHY_OK)
        *flags = link;
    return result;
}

int eth_phy_get_link_config(eth_phy_handle hndl, std::uint32_t *flags)
{
    *flags = 0;
    auto control = checked(hndl).port.read(ETH_PHY_REG_CONTROL);
    if (!control)
        return ETH_PHY_FAIL;
    if (*control & phy_autoneg) {
        *flags = ETH_PHY_AUTONEG;
        return ETH_PHY_OK;
    }
    *flags = *control & phy_full_duplex ? ETH_PHY_FULL_DUPLEX : ETH_PHY_HALF_DUPLEX;
    // Control 0x2100 gives 0x220. If both speed bits are set no entry matches, and the result
    // holds the duplex flag alone.
    for (const auto &speed : speeds) {
        if ((*control & speed_bits) == speed.control)
            *flags |= speed.flag;
    }
    return ETH_PHY_OK;
}

int eth_phy_set_link_config(eth_phy_handle hndl, std::uint32_t flags)
{
    const eth_phy_context &phy = checked(hndl);
    auto previous = phy.port.read(ETH_PHY_REG_CONTROL);
    if (!previous)
        return ETH_PHY_FAIL;
    std::uint16_t control = *previous;
    if (!(flags & ETH_PHY_AUTONEG))
        control = with_fixed_link(control, phy.vendor->vnd_validate_link_config(flags));
    else if (!(control & phy_autoneg))
        control |= phy_autoneg | phy_restart_autoneg;
    // The vendor adds the reset bit if speed, duplex or autoneg changes: going from 0x1000 to
    // 0x2100 writes 0xA100. Asking for autoneg when it is already on leaves the value equal, so
    // nothing is written and the link isn't disturbed.
    control = phy.vendor->vnd_set_link_config(*previous, control);
    if (control == *previous)
        return ETH_PHY_OK;
    ETH_INFO("ETH_PHY: applying link config changes (ctrl_reg_prev=0x%04x, ctrl_reg=0x%04x)\n",
             *previous, control);
    return phy.port.write(ETH_PHY_REG_CONTROL, control);
}

int eth_phy_power_save(eth_phy_handle hndl, std::uint8_t level, std::uint8_t command)
{
    const eth_phy_context &phy = checked(hndl);
    ETH_TRACE("ETH_PHY: power save level %d (phy addr 0x%02x)\n", level, phy.port.phy_addr);
    DBG_ASSERT(level <= pwr_mgr_off_e);
    // The vendor goes first, while the PHY is still powered: it turns the LEDs off and detaches
    // the interrupt before enter_power_down() sets the power-down bit.
    phy.vendor->vnd_power_save(level, command);
    if (level == pwr_mgr_off_e)
        enter_power_down(phy.port);
    return pwr_mgr_accepted;
}
