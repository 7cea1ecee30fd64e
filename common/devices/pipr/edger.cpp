// edger.cpp: the edge enhancement, and the command "edger".
#include <optional>
#include <span>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/stages.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

namespace {

// Programs the edge enhancement and keeps copies of its line stores in memory slots.
// edger_set_config() writes the strength and coefficients first and CFG last, unless the
// configuration asks for bypass. edger_save_state() and edger_restore_state() share one copy
// routine, so a restore has to name the slot and the pipe kind of the save that it undoes. The
// command "edger" only changes an override in memory, which reaches the block at the next
// edger_set_config() without bypass.
enum edger_register : std::uint32_t {
    CFG = edger_base + 0x00,
    STATUS = edger_base + 0x04,
    line_w = edger_base + 0x08,
    STRENGTH = edger_base + 0x10,
    COEFFICIENTS_0_7 = edger_base + 0x14,
    COEFFICIENTS_8_15 = edger_base + 0x18,
    SHARPEN_COEF = edger_base + 0x20,
    SHARPEN_SCALE = edger_base + 0x24,
    RESTORE_CONTROL = edger_base + 0x50,
};

// Bits of CFG.
constexpr unsigned bypass_bit = 0, store_access_bit = 10;
// Fields of STRENGTH.
constexpr unsigned strength_enable_bit = 24;
constexpr register_place strength_offset{8, 12}, strength_scale{0, 8};
// Bits of a store's control register.
constexpr unsigned store_is_read_bit = 0, store_is_open_bit = 1;
constexpr unsigned restore_bit = 0;  // of RESTORE_CONTROL: the stores are written next
// The most that the 12 bits of strength_offset hold: 2^12 - 1. A larger offset wouldn't fit its
// field, so both the command and set_strength() check against this.
constexpr std::uint16_t largest_offset = 4095;
constexpr unsigned coefficients_per_register = 8;
constexpr std::uint32_t coefficient_low_bits = 0x77777777;

// The block keeps the last rows in two line stores. It advances a store's address with every access
// to its data.
constexpr struct line_store {
    std::uint32_t control, address, write_data, read_data;
} stores[] = {
    {edger_base + 0x28, edger_base + 0x30, edger_base + 0x38, edger_base + 0x3C},
    {edger_base + 0x2C, edger_base + 0x40, edger_base + 0x48, edger_base + 0x4C},
};
constexpr std::size_t store_words = 5120;

struct saved_stores {
    std::uint32_t words[std::size(stores)][store_words];
};
// Each slot has room for both stores at full length: 2 * 5120 words of 4 bytes, or 40960 bytes.
// Static memory starts as zeros, so restoring a slot before its first save writes zeros.
saved_stores saved[pipr_slots];

struct edge_strength {
    std::uint8_t scale = 0;
    std::uint16_t offset = 0;
};
// Empty until the command sets it; no option of the command empties it again. Once set, it
// replaces the scale and the offset of every configuration together.
std::optional<edge_strength> strength_override;

void set_strength(const edger_cfg_t &cfg)
{
    // An override turns the enhancement on even where the configuration has it off.
    bool enable = cfg.strength_enable || strength_override;
    auto strength =
        strength_override.value_or(edge_strength{cfg.strength_scale, cfg.strength_offset});
    DBG_ASSERT_VALUE(strength.offset <= largest_offset, strength.offset);
    // When the enhancement is off, the old scale and offset stay in the register and only the
    // enable bit changes. When it is on, the bit follows the values, so that it isn't set ahead of
    // them.
    if (enable)
        register_set(STRENGTH, {strength_offset(strength.offset), strength_scale(strength.scale)});
    register_set_bit(STRENGTH, strength_enable_bit, enable);
}

// Packs eight coefficients of 4 bits, the first in the lowest bits: {1, 2, 3, 0, 0, 0, 0, 0} gives
// 0x321. Each has to be 15 at most, because the OR would mix higher bits into the next
// coefficient.
std::uint32_t pack_coefficients(const std::uint8_t *coefficients)
{
    std::uint32_t word = 0;
    for (unsigned i = 0; i < coefficients_per_register; ++i)
        word |= std::uint32_t{coefficients[i]} << 4 * i;
    return word;
}

void set_coefficients(const edger_cfg_t &cfg)
{
    // Why the highest bit of each has to be cleared first isn't known.
    for (std::uint32_t address : {COEFFICIENTS_0_7, COEFFICIENTS_8_15})
        bus_write32(address, bus_read32(address) & coefficient_low_bits);
    // The second half of the array, entries 8 to 15, so the configuration has to supply 16
    // coefficients.
    bus_write32(COEFFICIENTS_8_15, pack_coefficients(cfg.coefficients + coefficients_per_register));
    bus_write32(COEFFICIENTS_0_7, pack_coefficients(cfg.coefficients));
}

// Copies both stores to the slot, or back. Returns -1 for a slot out of range before it touches a
// register. The word count follows from the kind: 5120 for the wide threshold pipe, 2560 for the
// threshold pipe, and 0 for other kinds, which succeed without copying.
int copy_stores(std::uint8_t slot, pipr_pipe_kind kind, bool is_save)
{
    if (slot >= pipr_slots)
        return -1;
    // Only wide rows fill the stores.
    std::size_t count = kind == pipr_kind_wide_threshold ? store_words
                        : kind == pipr_kind_threshold    ? store_words / 2
                                                         : 0;
    // This comes before the test of the count, so a restore sets the bit even when there is
    // nothing to copy.
    if (!is_save)
        register_set_bit(RESTORE_CONTROL, restore_bit, true);
    // Lives until the function returns, and so spans the copying of both stores.
    register_bit_guard access{CFG, store_access_bit};
    if (count == 0)
        return 0;
    for (std::size_t i = 0; i < std::size(stores); ++i) {
        register_set(stores[i].control,
                     {{store_is_open_bit, 1, 1}, {store_is_read_bit, 1, is_save}});
        // The address is set once per store. After that the block counts it up itself, so the loop
        // below must access the data exactly once per word.
        bus_write32(stores[i].address, 0);
        // The reference lets one loop serve both directions: a save assigns to the slot's word, a
        // restore reads it.
        for (std::uint32_t &word : std::span{saved[slot].words[i], count}) {
            if (is_save)
                word = bus_read32(stores[i].read_data);
            else
                bus_write32(stores[i].write_data, word);
        }
    }
    return 0;
}

int run_edger(int argc, char **argv)
{
    std::string_view option = argc > 1 ? argv[1] : "help";
    std::uint32_t number = 0;
    // False when the argument is missing or doesn't parse. The branches that report an error come
    // before those that use the number, so the latter see it in range.
    const bool has_number = argc > 2 && str_to_u32(argv[2], &number) == 0;
    // Starts from the present override, so that one option keeps what the other has set: "scale
    // 40" and then "ofs 100" give 40 and 100. After "scale 40" alone the offset is 0, not the
    // configuration's.
    edge_strength strength = strength_override.value_or(edge_strength{});
    if (option.starts_with("help")) {
        cmd_printf("EDGER command options:\n"
                   "    scale <n> - edge strength scale value 0..255\n"
                   "    ofs <n> - edge strength offset 0..4095\n");
    } else if (option.starts_with("scale") && (!has_number || number > UINT8_MAX)) {
        cmd_printf("Must specify a scale value!\n");
    } else if (option.starts_with("scale")) {
        strength.scale = static_cast<std::uint8_t>(number);
        strength_override = strength;
        cmd_printf("Edge Strength scale factor %d\n", strength.scale);
    } else if (option.starts_with("ofs") && (!has_number || number > largest_offset)) {
        cmd_printf("Must specify an offset value 0..4095\n");
    } else if (option.starts_with("ofs")) {
        strength.offset = static_cast<std::uint16_t>(number);
        strength_override = strength;
        cmd_printf("Edge Strength offset %d\n", strength.offset);
    }
    // An unknown option also ends here, without a message or a change.
    return CMD_OK;
}

}  // namespace

int edger_set_config(const edger_cfg_t *cfg)
{
    if (cfg->bypass) {
        register_write(CFG, {{bypass_bit, 1, 1}});
        return 0;
    }
    // The field in CFG has 2 bits, hence 3 at most.
    DBG_ASSERT_VALUE(cfg->bits5_6 <= 3, cfg->bits5_6);
    set_strength(*cfg);
    // What these fields mean isn't known.
    register_set(SHARPEN_COEF, {{24, 8, 50}, {16, 8, 200}, {0, 11, 1000}});
    register_set(SHARPEN_SCALE, {{0, 8, 1}, {8, 3, 0}});
    set_coefficients(*cfg);
    // Bypass goes off here, in the last step, when strength, sharpening and coefficients are in
    // place.
    register_set(CFG, {{bypass_bit, 1, 0},
                       {4, 1, cfg->bit4},
                       {5, 2, cfg->bits5_6},
                       {8, 2, cfg->bits8_9},
                       {16, 2, cfg->bits16_17},
                       {24, 2, cfg->bits24_25}});
    return 0;
}

int edger_set_line_width(std::uint32_t width)
{
    bus_write32(line_w, width);
    DBG_ASSERT_TEXT("edger_regs->line_w == width", bus_read32(line_w) == width);
    return 0;
}

// Zeros the slot's copy of both stores, so that a restore before the next save loads empty rows.
// The block itself isn't touched.
int edger_clear_slot(std::uint8_t slot)
{
    DBG_ASSERT_TEXT("slot < NUM_PIPP_ODMA_CHANNELS", slot < pipr_slots);
    saved[slot] = {};
    return 0;
}

int edger_save_state(std::uint8_t slot, pipr_pipe_kind kind)
{
    return copy_stores(slot, kind, true);
}

int edger_restore_state(std::uint8_t slot, pipr_pipe_kind kind)
{
    return copy_stores(slot, kind, false);
}

void edger_dump_regs()
{
    cmd_printf("********** EDGER register dump **********\n");
    cmd_printf("EDGER line width %ld\n", bus_read32(line_w));
    register_dump_bits("edger cfg", CFG);
    register_dump_bits("EDGER edge strength cfg", STRENGTH);
    register_dump_bits("EDGER sharpen coef", SHARPEN_COEF);
    register_dump_bits("EDGER sharpen scale", SHARPEN_SCALE);
    register_dump_bits("EDGER status", STATUS);
}

void edger_init()
{
    int result =
        cmd_register_once({"edger", "Tune the edge enhancement", nullptr, nullptr, run_edger});
    DBG_ASSERT_VALUE(CMD_OK == result, result);
}
