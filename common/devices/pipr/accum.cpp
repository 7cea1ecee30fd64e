// accum.cpp: the accumulator, which sums the pixels of a plane for the count of toner.
#include <array>

#include "common/base/debug/assert.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/stages.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

namespace {

// Channel 1's registers follow those of channel 0.
enum accum_register : std::uint32_t {
    ENABLE = accum_base + 0x00,  // a bit for each channel
    RESTART = accum_base + 0x04,
    CONFIG0 = accum_base + 0x08,
    CONFIG1 = accum_base + 0x0C,
    LSB0 = accum_base + 0x10,
    MSB0 = accum_base + 0x14,
    LSB1 = accum_base + 0x18,
    MSB1 = accum_base + 0x1C,
};

constexpr unsigned restart_bit = 0;
constexpr unsigned channels = 2;
// A count has 36 bits: 32 in the LSB register and the lowest four of the MSB register. The other
// bits there are masked off.
constexpr std::uint32_t msb_mask = 0xF;
// Dividing by it turns a sum of levels into a number of fully dark pixels: a sum of 510 counts as
// 2.
constexpr std::uint32_t darkest_pixel = 255;

// By channel, then slot. accum_save_state adds to them, and accum_clear_totals sets them back to
// 0.
std::array<std::array<std::uint64_t, pipr_slots>, channels> totals;

std::uint64_t read_count(std::uint32_t lsb, std::uint32_t msb)
{
    // The high part is widened before the shift, since shifting a 32-bit value by 32 is undefined.
    // MSB 1 with LSB 0 gives 4294967296.
    return std::uint64_t{bus_read32(msb) & msb_mask} << 32 | bus_read32(lsb);
}

}  // namespace

int accum_set_config(const accum_cfg_t *cfg)
{
    PIPR_MEMLOG("%s \n", __func__);
    register_set(ENABLE, {{0, 1, cfg->channels[0].enable}, {1, 1, cfg->channels[1].enable}});
    register_set_bit(RESTART, restart_bit, cfg->restart);
    for (unsigned i = 0; i < channels; ++i) {
        const auto &channel = cfg->channels[i];
        // The configuration registers are 4 bytes apart, so `i` selects CONFIG0 or CONFIG1.
        register_set(CONFIG0 + 4 * i,
                     {{0, 1, channel.bit0}, {1, 1, channel.bit1}, {16, 8, channel.bits16_23}});
    }
    return 0;
}

int accum_save_state(std::uint8_t slot)
{
    // A slot out of range changes neither the totals nor the block.
    if (slot >= pipr_slots)
        return -1;
    // Each save rounds down on its own: a sum of 1000 adds 3, and the remainder of 235 is dropped.
    totals[0][slot] += read_count(LSB0, MSB0) / darkest_pixel;
    totals[1][slot] += read_count(LSB1, MSB1) / darkest_pixel;
    // Must come after both counts have been read. Without the restart, the next save would add
    // this strip's pixels again.
    register_set_bit(RESTART, restart_bit, true);
    return 0;
}

// Every strip counts from 0, so there is nothing to put back.
int accum_restore_state(std::uint8_t slot)
{
    return slot < pipr_slots ? 0 : -1;
}

std::uint64_t accum_get_total(unsigned channel, std::uint8_t slot)
{
    DBG_ASSERT(channel < 2);
    DBG_ASSERT(slot < pipr_slots);
    return totals[channel][slot];
}

std::uint64_t accum_get_plane_total(std::uint8_t slot)
{
    // The plane's total is the one of channel 1.
    return accum_get_total(1, slot);
}

void accum_clear_totals()
{
    totals = {};
}

void accum_dump_regs()
{
    register_dump(0, {{ENABLE, "ACCUM enable       0x%lx\n"},
                      {CONFIG0, "ACCUM config reg 0 0x%lx\n"},
                      {MSB0, "ACCUM MSB0         0x%lx\n"},
                      {LSB0, "ACCUM LSB0         0x%lx\n"},
                      {CONFIG1, "ACCUM config reg 1 0x%lx\n"},
                      {MSB1, "ACCUM MSB1         0x%lx\n"},
                      {LSB1, "ACCUM LSB1         0x%lx\n"}});
}

void accum_init()
{
    // Neither an enable nor a restart is given here. Channel 1 differs from channel 0 in having
    // only bit1.
    constexpr accum_cfg_t built_in{{{.bit0 = true, .bit1 = true, .bits16_23 = 1}, {.bit1 = true}}};
    accum_set_config(&built_in);
    accum_clear_totals();
}
