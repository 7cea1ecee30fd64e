// ethernet_phy.cpp: the Ethernet PHY, and its reset.
#include <iterator>

#include "common/base/debug/logger.h"
#include "common/devices/config/ethernet_config.h"
#include "common/devices/config/hand_out.h"
#include "kits/board/bus.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_NETWORK);

constexpr std::uint32_t phy_control = 0xFC102014;
constexpr std::uint32_t phy_awake = 1u << 1;
constexpr std::uint32_t phy_mode = 3u << 4;      // what it selects isn't known
constexpr std::uint32_t phy_running = 1u << 28;  // 0 resets it
constexpr std::uint32_t pulse_ticks = 2;

}  // namespace

int eth_phy_config(const eth_phy_config_t **config)
{
    static constexpr eth_phy_hooks_t hooks = {eth_phy_platform_init};
    // For the two LEDs. Which events these modes show isn't known.
    static constexpr std::uint8_t output_modes[] = {4, 1};
    static constexpr eth_phy_config_t phy = {
        .func_table = &hooks,
        .interrupt = 18,
        .output_modes = output_modes,
        .num_outputs = std::size(output_modes),
    };
    return hand_out(&phy, config);
}

int eth_phy_platform_init()
{
    LOG_LINE(log_id, LOG_DEBUG, "==>eth_phy_platform_init\n");
    bus_write_bits(phy_control, phy_awake | phy_mode, phy_awake);
    tx_thread_sleep(pulse_ticks);
    bus_write_bits(phy_control, phy_running, phy_running);
    tx_thread_sleep(pulse_ticks);
    bus_write_bits(phy_control, phy_running, 0);
    tx_thread_sleep(pulse_ticks);
    bus_write_bits(phy_control, phy_running, phy_running);
    LOG_LINE(log_id, LOG_DEBUG, "<==eth_phy_platform_init\n");
    return 0;
}
