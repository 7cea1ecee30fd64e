// ued.cpp: the error diffusion.
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/devices/config/ued_config.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/saved_registers.h"
#include "common/devices/pipr/stages.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

namespace {

enum ued_register : std::uint32_t {
    WLUT = ued_base + 0x1800,
    LUT_CONTROL = ued_base + 0x2400,
    BLUT_ADDRESS = ued_base + 0x2418,
    BLUT_DATA = ued_base + 0x2430,
    CFGA = ued_base + 0x2448,
    CFGB = ued_base + 0x244C,
    LINE_WIDTH = ued_base + 0x2450,
    WEIGHTS = ued_base + 0x2464,
    BIAS1 = ued_base + 0x2474,
    BIAS2 = ued_base + 0x2478,
    BIAS3 = ued_base + 0x247C,
    LEVELS = ued_base + 0x24E8,
    DIFFUSIONS = ued_base + 0x2560,
    WLUT_ODD_ENTRY = ued_base + 0x25D8,
};

// Bits of CFGA.
constexpr unsigned sram_access_bit = 1;
constexpr unsigned state_access_bit = 2;
constexpr unsigned bypass_bit = 3;

constexpr unsigned output_bpp_bit = 4;  // of CFGB

// Fields of each register from LEVELS on, and of each from DIFFUSIONS on.
constexpr register_place threshold{0, 8}, dot_size{8, 5}, density{13, 8};
constexpr register_place diffusion{0, 8};

constexpr unsigned blut_entry_bits = 10;
constexpr std::uint32_t wlut_words = 128;
constexpr std::uint32_t start_up_line_width = 512;

// Where the record's single fields go. Those without a name in ued_config.h are known by their
// numbers only. Field 250 goes to two places.
constexpr struct {
    std::uint32_t address;
    unsigned first_bit, width, field;
} places[] = {
    {CFGA, 0, 1, 6},
    {CFGA, 4, 1, 63},
    {CFGA, 5, 1, 21},
    {CFGA, 6, 1, 25},
    {CFGA, 7, 1, 39},
    {CFGA, 8, 1, 45},
    {CFGB, 0, 1, 20},
    {CFGB, 1, 1, 22},
    {CFGB, 2, 1, 23},
    {CFGB, 3, 1, 24},
    {CFGB, output_bpp_bit, 2, ued_output_bpp_code},
    {CFGB, 6, 2, 27},
    {ued_base + 0x2454, 0, 2, 66},
    {ued_base + 0x2454, 2, 8, 69},
    {ued_base + 0x2454, 16, 8, 67},
    {ued_base + 0x2454, 24, 8, 68},
    {ued_base + 0x245C, 0, 1, 70},
    {ued_base + 0x245C, 6, 1, ued_narrow_wlut},
    {ued_base + 0x245C, 7, 1, 77},
    {ued_base + 0x245C, 8, 1, 78},
    {ued_base + 0x245C, 9, 1, 79},
    {ued_base + 0x2460, 0, 1, 80},
    {ued_base + 0x2460, 1, 1, 81},
    {BIAS1, 0, 2, ued_noise_enable},
    {BIAS1, 2, 4, ued_noise_value},
    {BIAS1, 6, 3, 264},
    {BIAS1, 9, 1, 250},
    {BIAS1, 15, 1, 250},
    {BIAS2, 0, 4, 99},
    {BIAS2, 4, 8, 281},
    {BIAS2, 16, 4, 280},
    {BIAS2, 20, 8, 279},
    {BIAS3, 0, 8, 265},
    {BIAS3, 16, 8, 266},
    {ued_base + 0x2484, 0, 13, 273},
    {ued_base + 0x2484, 13, 13, 267},
    {ued_base + 0x24D0, 0, 16, 33},
};

saved_registers<ued_base + 0x249C, ued_base + 0x24A0, ued_base + 0x24B8> state;

// The block advances the address with every write.
void ued_blut_load(const ued_blut_t &blut)
{
    register_bit_guard access{CFGA, sram_access_bit};
    // These two bits prepare the table for being written.
    register_set_bit(LUT_CONTROL, 1, true);
    register_set_bit(LUT_CONTROL, 0, false);
    bus_write32(BLUT_ADDRESS, 0);
    for (std::uint16_t entry : blut.entries)
        register_set(BLUT_DATA, {{0, blut_entry_bits, entry}});
}

// A word of the wide layout holds two entries. The odd one goes through a register of its own.
void ued_wlut_load(bool wide, const ued_wlut_t &wlut)
{
    auto entry = [&](std::uint32_t i) {
        std::uint32_t word = 0;
        for (unsigned column = 0; column < std::size(wlut.columns); ++column)
            word |= std::uint32_t{wlut.columns[column][i]} << 8 * column;
        return word;
    };
    if (wide)
        PIPR_TRACE("%s : wide_mode\n", __func__);
    register_bit_guard access{CFGA, sram_access_bit};
    for (std::uint32_t word = 0; word < wlut_words; ++word) {
        bus_write32(WLUT_ODD_ENTRY, wide ? entry(2 * word + 1) : 0);
        bus_write32(WLUT + 4 * word, entry(wide ? 2 * word : word));
    }
}

void ued_setup_luts(const ued_cfg_t &cfg)
{
    ued_blut_load(*cfg.luts.blut);
    ued_wlut_load(cfg.fields[ued_narrow_wlut] == 0, *cfg.luts.wlut);
}

int copy_state(std::uint8_t slot, const char *caller, auto copy)
{
    if (slot >= pipr_slots) {
        LOG_LINE(pipr_log_id, LOG_ERR, "%s Slot out of range\n", caller);
        return -1;
    }
    // Why this has to come first isn't known.
    register_set_bit(CFGA, sram_access_bit, true);
    register_set_bit(CFGA, sram_access_bit, false);
    register_bit_guard access{CFGA, state_access_bit};
    copy();
    return 0;
}

}  // namespace

int ued_set_config(const ued_cfg_t *cfg)
{
    const std::uint32_t *fields = cfg->fields;
    ued_setup_luts(*cfg);
    ued_bypass(true);
    for (const auto &place : places)
        register_set(place.address, {{place.first_bit, place.width, fields[place.field]}});
    // The weights follow the dweights, in the record as in the registers. A register has four.
    for (unsigned j = 0; j < 2 * ued_neighbours; ++j)
        register_set(WEIGHTS + j / 4 * 4, {{j % 4 * 8, 8, fields[ued_dweights + j]}});
    for (unsigned k = 0; k < ued_levels; ++k) {
        register_set(LEVELS + 4 * k,
                     {threshold(fields[ued_threshold + k]), dot_size(fields[ued_size + k]),
                      density(fields[ued_density + k])});
        register_set(DIFFUSIONS + 4 * k, {diffusion(fields[ued_diffusion + k])});
    }
    return ued_bypass(fields[ued_is_bypassed] != 0);
}

int ued_bypass(bool on)
{
    register_set_bit(CFGA, bypass_bit, on);
    return 0;
}

int ued_set_line_width(std::uint32_t pixels)
{
    bus_write32(LINE_WIDTH, pixels);
    return 0;
}

int ued_set_output_bits_per_pixel(std::uint32_t bpp)
{
    DBG_ASSERT_VALUE(bpp <= 4, bpp);
    register_set(CFGB, {{output_bpp_bit, 2, pipr_bpp_code(bpp)}});
    return 0;
}

int ued_save_state(std::uint8_t slot)
{
    return copy_state(slot, __func__, [slot] { state.save(slot); });
}

int ued_restore_state(std::uint8_t slot)
{
    return copy_state(slot, __func__, [slot] { state.restore(slot); });
}

pipr_test_image ued_input_test_buffer(std::uint32_t test)
{
    enum { white = 1, black, ramp };
    constexpr std::uint32_t side = 128;
    static std::uint8_t pixels[side * side];
    if (test < white || test > ramp) {
        LOG_LINE(pipr_log_id, LOG_ERR, "\n\rERROR!! %s called with unknown test: %d\n\r", __func__,
                 test);
        return {};
    }
    for (std::uint32_t i = 0; i < sizeof pixels; ++i)
        pixels[i] = test == ramp ? static_cast<std::uint8_t>(2 * i) : test == black ? 0xFF : 0;
    ued_set_line_width(side);
    return {.data = pixels,
            .size = sizeof pixels,
            .stride = side,
            .output_bpp = 1u << ued_settings_1.fields[ued_output_bpp_code]};
}

void ued_dump_regs()
{
    register_dump(0, {{CFGA, "UED config A 0x%lx\n"},
                      {CFGB, "UED config B 0x%lx\n"},
                      {BIAS1, "UED bias 1   0x%lx\n"},
                      {BIAS2, "UED bias 2   0x%lx\n"},
                      {BIAS3, "UED bias 3   0x%lx\n"},
                      {LINE_WIDTH, "UED line width 0x%lx\n"}});
}

void ued_init()
{
    PIPR_TRACE("UED: register base 0x%x\n", ued_base);
    ued_cfg_init();
    ued_set_config(&ued_settings_1);
    ued_set_line_width(start_up_line_width);
}
