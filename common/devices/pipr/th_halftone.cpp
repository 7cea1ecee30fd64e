// th_halftone.cpp: the threshold halftone.
#include <algorithm>

#include "common/base/shell/cmd.h"
#include "common/devices/config/th_halftone_config.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/saved_registers.h"
#include "common/devices/pipr/stages.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

namespace {

// The fields of th_halftone_cfg_t are named after these registers, and say what is known of them.
// Registers that end in 0 are for unit cell 0, and each is followed by that of unit cell 1.
enum th_register : std::uint32_t {
    TCR = th_base + 0x00,
    // For cell 1, four bytes are added: its register is at 0x08, just before TCSR0.
    TMCR0 = th_base + 0x04,
    TCSR0 = th_base + 0x0C,
    TSSR0 = th_base + 0x14,
    TTR0 = th_base + 0x1C,
    TTER = th_base + 0x24,
    TPGR0 = th_base + 0x28,
    TCGR0 = th_base + 0x30,
    TALR = th_base + 0x38,
    TSRR = th_base + 0x3C,

    // The block's memory, which is open while sram_access_bit is set.
    ILUT = th_base + 0x1000,   // both input tables
    // Lies 0x800 bytes above ILUT, which leaves room for 512 words. Both input tables have to fit
    // in there.
    CELL0 = th_base + 0x1800,  // the unit cells
    CELL1 = th_base + 0x2000,
    ALUT = th_base + 0x2800,  // the alternate halftone
    STOC = th_base + 0x4000,  // the stochastic table
};

// By address, from TCR on.
constexpr const char *register_names[] = {
    "TCR",  "TMCR0", "TMCR1", "TCSR0", "TCSR1", "TSSR0", "TSSR1", "TTR0",
    "TTR1", "TTER",  "TPGR0", "TPGR1", "TCGR0", "TCGR1", "TALR",  "TSRR",
};

// Bits of TCR.
constexpr unsigned sram_access_bit = 11;
constexpr unsigned bypass_bit = 15;

constexpr unsigned unit_cells = 2;
constexpr std::uint8_t largest_alternate = 15;
// Needs a check of its own: the register's 4 bits hold the count less one, so a count of 16 would
// be stored as 15 and pass as fitting.
constexpr std::uint8_t most_cell_rows = 15;

// These registers, too, are accessed while sram_access_bit is set.
saved_registers<TPGR0, TPGR0 + 4, TCGR0, TCGR0 + 4, TALR, TSRR> state;

// Returns false, with the register unchanged, when a value doesn't fit.
bool set_checked(std::uint32_t address, register_fields fields)
{
    // All fields are checked before the register is touched, so one bad value keeps the good ones
    // beside it from being written too.
    if (!std::ranges::all_of(fields, &register_field::fits))
        return false;
    std::uint32_t value = register_set(address, fields);
    // The name is found by the distance from TCR: TTER is at 0x24, which gives index 9. Only
    // registers from TCR to TSRR may therefore be passed in.
    PIPR_TRACE("TH_HALFTONE: th_core_regs->%s is set to %x\n", register_names[(address - TCR) / 4],
               value);
    return true;
}

bool set_unit_cell(const th_halftone_cfg_t &cfg, unsigned cell)
{
    // Keeps 0 from wrapping to a huge number that wouldn't fit. Counts of 0 and 1 both write 0.
    auto one_less = [](std::uint8_t count) { return count != 0 ? count - 1u : 0u; };
    std::uint32_t offset = 4 * cell;
    return cfg.tmcr_a[cell] <= most_cell_rows &&
           set_checked(TMCR0 + offset, {{0, 4, one_less(cfg.tmcr_a[cell])},
                                        {8, 8, one_less(cfg.tmcr_b[cell])},
                                        {16, 8, cfg.tmcr_c[cell]}}) &&
           set_checked(TCSR0 + offset, {{0, 4, cfg.tcsr_a[cell]}, {8, 8, cfg.tcsr_b[cell]}}) &&
           set_checked(TSSR0 + offset, {{0, 8, cfg.tssr_a[cell]}, {8, 8, cfg.tssr_b[cell]}}) &&
           set_checked(TTR0 + offset, {{16, 16, cfg.ttr_hi[cell]}, {0, 16, cfg.ttr_lo[cell]}});
}

// Stops at the first value that doesn't fit; registers before it keep their new contents. Bits 11
// and 15 of TCR aren't among the fields, since the memory access and the bypass are switched
// separately.
bool set_registers(const th_halftone_cfg_t &cfg)
{
    return set_checked(TCR, {{0, 1, cfg.tcr_b0},
                             {1, 2, cfg.tcr_b1_2},
                             {3, 2, cfg.tcr_b3_4},
                             {5, 2, cfg.tcr_b5_6},
                             {7, 3, cfg.tcr_b7_9},
                             {10, 1, cfg.tcr_b10},
                             {12, 3, cfg.tcr_b12_14},
                             {16, 1, cfg.tcr_b16},
                             {17, 1, cfg.tcr_b17},
                             {18, 1, cfg.tcr_b18},
                             {19, 1, cfg.tcr_b19}}) &&
           set_checked(TALR, {{16, 16, cfg.talr}}) && set_unit_cell(cfg, 0) &&
           set_unit_cell(cfg, 1) && th_halftone_set_tter(cfg.tter_hi, cfg.tter_lo) == 0;
}

// Logs the first entry, with the names of the memory and of its source.
void load_table(std::uint32_t address, std::uint32_t count, const char *name, const char *source,
                auto entry)
{
    // Each entry takes a full 32-bit word, even where the source has bytes. The block's memory
    // must be open, for these writes and for the read in the trace.
    for (std::uint32_t i = 0; i < count; ++i)
        bus_write32(address + 4 * i, entry(i));
    PIPR_TRACE("th_sram_regs->%s[%d] %x = %x, cfg->%s[%d] = %x\n", name, 0, address,
               bus_read32(address), source, 0, entry(0));
}

void dump_sram(const char *name, std::uint32_t address, std::uint32_t count, const char *format)
{
    constexpr std::uint32_t per_line = 8;
    cmd_printf("SRAM %s :: Location @ 0x%08lx :: Qty = %ld\n{\n", name, address, count);
    for (std::uint32_t i = 0; i < count; ++i) {
        cmd_printf(format, bus_read32(address + 4 * i));
        // Breaks the line after every eighth word, at i = 7, 15 and so on.
        cmd_printf((i + 1) % per_line != 0 ? ", " : ",\n");
    }
    cmd_printf("}\n");
}

}  // namespace

int th_halftone_set_config(const th_halftone_cfg_t *cfg, bool ignore_alternatives)
{
    PIPR_TRACE("TH_HALFTONE: will set state to %s\n", cfg->bypass ? "Bypass" : "Enabled");
    // With a bypass of 1 the registers aren't written or checked, but the tables are still loaded
    // below. A value such as 2 writes the registers first and is then refused by
    // th_halftone_set_bypass(), as its field has one bit.
    if ((cfg->bypass != 1 && !set_registers(*cfg)) || th_halftone_set_bypass(cfg->bypass) != 0)
        return -1;
    return th_halftone_load_sram(cfg, ignore_alternatives);
}

int th_halftone_load_sram(const th_halftone_cfg_t *cfg, bool ignore_alternatives)
{
    static constexpr struct {
        std::uint32_t address;
        const char *name, *source, *tone_source;
    } cells[unit_cells] = {{CELL0, "CELL0", "ucell_lut[0]", "in_lut[0]"},
                           {CELL1, "CELL1", "ucell_lut[1]", "in_lut[1]"}};

    // Keeps the memory open until the function is left, which includes the early return for a bad
    // alternate table.
    register_bit_guard access{TCR, sram_access_bit};
    for (unsigned cell = 0; cell < unit_cells; ++cell) {
        load_table(cells[cell].address, th_cell_words, cells[cell].name, cells[cell].source,
                   [&](std::uint32_t i) { return cfg->ucell_lut[cell][i]; });
        // Decided for each cell on its own: one can use its alternative while the other, whose
        // pointer is null, falls back to in_lut.
        const std::uint16_t *alternative = ignore_alternatives ? nullptr : cfg->in_lut_alt[cell];
        const std::uint16_t *tones = alternative ? alternative : cfg->in_lut[cell];
        // The table of cell 1 directly follows that of cell 0, th_levels words further on.
        load_table(ILUT + cell * 4 * th_levels, th_levels, "ILUT", cells[cell].tone_source,
                   [&](std::uint32_t i) { return tones[i]; });
    }
    // The block takes the bytes of these words in the opposite order.
    load_table(STOC, th_stochastic_words, "STOC", "stoc_lut",
               [&](std::uint32_t i) { return __builtin_bswap32(cfg->stoc_lut[i]); });

    const std::uint8_t *alternate = cfg->alt_lut;
    // The largest entry stands for all of them. By this point the cells, the input tables and the
    // stochastic table are loaded, and a failure leaves them so.
    if (alternate &&
        *std::max_element(alternate, alternate + th_alternate_bytes) > largest_alternate)
        return -1;
    // Without an alternate table the memory is filled with zeros, so that nothing remains from the
    // configuration before.
    load_table(ALUT, th_alternate_bytes, "ALUT", "alt_lut",
               [&](std::uint32_t i) { return alternate ? alternate[i] : 0u; });
    return 0;
}

int th_halftone_set_bypass(std::uint8_t bypass)
{
    return set_checked(TCR, {{bypass_bit, 1, bypass}}) ? 0 : -1;
}

// A factor of 3 and a width of 5 give 0x35. If either exceeds 15, both stay as they were.
int th_halftone_set_tter(std::uint8_t edge_factor, std::uint8_t pulse_width)
{
    return set_checked(TTER, {{4, 4, edge_factor}, {0, 4, pulse_width}}) ? 0 : -1;
}

// Copies the six registers listed in `state` and overwrites what the slot held. The slot is
// checked before the memory is opened, so a bad one changes nothing.
int th_halftone_save_state(std::uint8_t slot)
{
    if (slot >= pipr_slots)
        return -1;
    register_bit_guard access{TCR, sram_access_bit};
    state.save(slot);
    return 0;
}

// TALR is among the restored registers and is also written by th_halftone_set_config(). A
// configuration must therefore be set before the restore, or it replaces the saved value.
int th_halftone_restore_state(std::uint8_t slot)
{
    if (slot >= pipr_slots)
        return -1;
    register_bit_guard access{TCR, sram_access_bit};
    state.restore(slot);
    return 0;
}

pipr_test_image th_input_test_buffer()
{
    constexpr std::uint32_t side = 256;
    static std::uint8_t pixels[side * side];
    PIPR_TRACE("%s called size=%d\n", __func__, side * side);
    // The cast keeps the low 8 bits, so the ramp starts anew at each row of 256: pixel 300 is in
    // the second row and gets 44.
    for (std::uint32_t i = 0; i < sizeof pixels; ++i)
        pixels[i] = static_cast<std::uint8_t>(i);
    return {.data = pixels, .size = sizeof pixels, .stride = side, .output_bpp = 4};
}

void th_halftone_dump_regs(bool with_sram)
{
    std::uint32_t address = TCR;
    // Name and address advance together, so the array must list every register without a gap.
    for (const char *name : register_names) {
        register_dump_bits(name, address);
        address += 4;
    }
    if (!with_sram)
        return;
    register_bit_guard access{TCR, sram_access_bit};
    // Both input tables are printed as one run, since they are adjacent.
    dump_sram("ILUT", ILUT, unit_cells * th_levels, "%5ld");
    dump_sram("CELL0", CELL0, th_cell_words, "%8lx");
    dump_sram("ALUT", ALUT, th_alternate_bytes, "%8lx");
}

void th_halftone_init()
{
    th_halftone_cfg_init();
}
