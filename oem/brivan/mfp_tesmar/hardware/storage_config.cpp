// storage_config.cpp: the EEPROM and the boot flash.
#include "common/devices/config/storage_config.h"

#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/devices/config/hand_out.h"
#include "common/devices/config/hwconfig.h"
#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t strap_register = 0xFD000004;
constexpr std::uint32_t strap_short_eeprom_address = 1u << 4;

// The fixed bits of the controller's two control words.
constexpr std::uint32_t bspi_idle = 0xD000;
constexpr std::uint32_t bspi_active = 0xD100;

}  // namespace

int bootspi_config(bootspi_config_t *config_ptr)
{
    DBG_ASSERT(NULL != config_ptr);
    // Two times in bus clocks, 20 ns and 125 ns, and the divisor for a clock of 50 MHz at most.
    std::uint32_t bus_mhz = hwconfig_bus_mhz();
    std::uint32_t timing =
        (bus_mhz * 20 / 1000 + 1) << 24 | (bus_mhz * 125 / 1000 + 1) << 16 | (bus_mhz / 50 + 1);
    *config_ptr = {
        .base = 0xFC200000,
        .window_base = 0xF6000000,
        .number_of_chips = 1,
        .first_chip_select = 0,
        .block_size = 0x10000,
        .total_size = 0x800000,
        .page_size = 256,
        .idle_control = timing | bspi_idle,
        .active_control = timing | bspi_active,
    };
    return OK;
}

int eeprom_config(const eeprom_config_t **config)
{
    static eeprom_config_t eeprom = {
        .address_size = 2, .page_size = 16, .total_size = 2048, .device_address = 0xA0};
    if (bus_read32(strap_register) & strap_short_eeprom_address)
        eeprom.address_size = 1;
    return hand_out(&eeprom, config);
}
