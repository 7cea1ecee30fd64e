/*
 * Measures an analog input by selecting it and then reading the shared result register, and
 * registers a command that lists the inputs in millivolts.
 */
#include "common/devices/engine/adc.h"

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

namespace {

enum adc_register : std::uint32_t { adc_select = 0x00, adc_result = 0x04 };
constexpr std::uint32_t full_scale = 4095;

int show_channels(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    for (int key = 0; const adc_channel_t *channel = board_adc_lookup(key); ++key)
        cmd_printf("%d %-14s %5u mV\n", key, channel->name, dec_adc_read_mv(channel));
    return CMD_OK;
}

}  // namespace

std::uint32_t dec_adc_read_mv(const adc_channel_t *channel)
{
    DBG_ASSERT(channel != nullptr);
    std::uint32_t base = engine_config().adc_base;
    irq_guard masked;  // all channels share the result register
    bus_write32(base + adc_select, channel->input);
    // Adding half the full scale rounds to the nearest millivolt: a reading of 1 at 3300 mV gives
    // (3300 + 2047) / 4095 = 1, where plain division would give 0.
    return (bus_read32(base + adc_result) * channel->full_scale_mv + full_scale / 2) / full_scale;
}

void dec_adc_init()
{
    cmd_register("adc", "Show the analog inputs", "", nullptr, show_channels, cmd_harmless);
}
