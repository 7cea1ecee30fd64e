// cdma_power.cpp: saves and restores the DMA channels' set-up across power-down.
#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/cdma/cdma_channels.h"
#include "common/system/power/pwr_mgr.h"

namespace {

// The registers that a channel loses, in the order in which they are restored. Why ChIntClr is
// among them, nobody knows.
constexpr cdma_register saved_registers[] = {ChIntClr, ChCtrl, ChFixedValue, ChCfg, ChTimer};

using saved_channel = std::uint32_t[std::size(saved_registers)];

// `level` is the one last announced. follow_power() compares it with the new one to see whether
// there is anything to save or restore.
struct {
    int driver = 0;
    std::uint8_t level = pwr_mgr_on_e;
    saved_channel *cdma_register_sets = nullptr;
} power;

// All handlers are detached before the first register is read, so none of them runs while the
// values are being collected.
void go_down()
{
    for (std::uint32_t channel = 0; channel < cdma_block().number_of_channels; ++channel)
        cdma_detach_interrupt(channel);
    for (std::uint32_t channel = 0; channel < cdma_block().number_of_channels; ++channel) {
        for (std::size_t i = 0; i < std::size(saved_registers); ++i)
            power.cdma_register_sets[channel][i] = cdma_read(channel, saved_registers[i]);
    }
}

// The reverse of go_down(): handlers come back only when every channel has its registers again.
void come_up()
{
    for (std::uint32_t channel = 0; channel < cdma_block().number_of_channels; ++channel) {
        for (std::size_t i = 0; i < std::size(saved_registers); ++i)
            cdma_write(channel, saved_registers[i], power.cdma_register_sets[channel][i]);
    }
    for (std::uint32_t channel = 0; channel < cdma_block().number_of_channels; ++channel)
        cdma_attach_interrupt(channel);
}

bool is_down(std::uint8_t level)
{
    return level == pwr_mgr_lowest_power_e || level == pwr_mgr_off_e;
}

int follow_power(std::uint8_t level, std::uint8_t)
{
    if (is_down(level)) {
        // A step from one of the two low levels to the other must not save again, or it would
        // replace the good values with those of registers that have lost theirs.
        if (!is_down(power.level))
            go_down();
        pwr_mgr_powered_down(power.driver);
    } else if (level == pwr_mgr_on_e) {
        if (is_down(power.level))
            come_up();
        // Reported only after the registers and handlers are back.
        pwr_mgr_powered_up(power.driver);
    }
    power.level = level;
    return pwr_mgr_accepted;
}

}  // namespace

void cdma_pwr_init()
{
    // The room, five words for each channel, is allocated once here, so powering down needs no
    // memory. It has to be in place before the driver is registered, because follow_power() writes
    // to it.
    auto *cdma_register_sets = static_cast<saved_channel *>(
        mem_calloc(cdma_block().number_of_channels, sizeof(saved_channel)));
    DBG_ASSERT(cdma_register_sets != NULL);
    power.cdma_register_sets = cdma_register_sets;
    power.driver = pwr_mgr_register_driver("cdma", follow_power, pwr_group_cdma);
    pwr_mgr_set_driver_mode("cdma", pwr_mgr_off_e);
}
