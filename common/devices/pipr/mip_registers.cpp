// mip_registers.cpp: programming, saving, restoring and printing the MIP's registers.
#include <iterator>
#include <type_traits>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/pipr/mip_driver.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

namespace {

// Moves configurations and strip state between memory and the MIP's registers. The line buffer and
// the tie table are reached indirectly, through an address register and a few data registers,
// while access_bit is set in CONFIG. To write an entry, the data registers are filled before the
// strobe; to read one, the strobe comes first. mip_save_register_state() and
// mip_restore_register_state() are a pair: the second writes back what the first stored, and
// leaves CONFIG for last.
enum mip_register : std::uint32_t {
    CONFIG = mip_base + 0x000,
    HORIZONTAL_MOVE = mip_base + 0x004,
    VERTICAL_MOVE = mip_base + 0x008,
    WINDOW_STABILITY = mip_base + 0x014,
    MUX = mip_base + 0x018,
    TONER_ESTIMATION = mip_base + 0x064,
    LINE_ADDRESS = mip_base + 0x0E8,
    LINE_WRITE = mip_base + 0x0EC,
    LINE_READ = mip_base + 0x0F8,
    TIE_ADDRESS = mip_base + 0x104,
    TIE_WRITE = mip_base + 0x108,
    TIE_READ = mip_base + 0x114,
    SAVE_RESTORE = mip_base + 0x124,
};

// Every configuration leaves these fields at 0.
constexpr struct {
    std::uint32_t address, mask;
} cleared_fields[] = {
    {mip_base + 0x00C, 0xFFFFFFFF},
    {mip_base + 0x010, 0x03FF03FF},
    {mip_base + 0x120, 0x0000000F},
};

// Fields of CONFIG, which has both window sizes twice.
constexpr unsigned bypass_bit = 0;
constexpr unsigned access_bit = 1;  // to the line buffer and the tie table
constexpr register_place window_type{10, 2};
// Both copies of a size have to get the same value, so mip_set_config_registers() writes them
// together.
constexpr register_place window_size_a{20, 2}, window_size_a_again{25, 2};
constexpr register_place window_size_b{22, 3}, window_size_b_again{27, 3};

// Fields of HORIZONTAL_MOVE and VERTICAL_MOVE.
constexpr register_place move_entries{0, 16}, last_move_entry{16, 3};
// The sources in each register from MUX on.
constexpr register_place first_source{0, 6}, second_source{8, 6}, third_source{16, 6};

// In an address register: moves the entry between the memory and the data registers. Some
// functions also write the entry's number without the strobe, before or afterwards. Whether the
// block needs that isn't known.
constexpr std::uint32_t strobe = 1u << 31;

constexpr std::uint32_t tie_entry_words = 2;
constexpr std::uint32_t tie_entries = mip_table_words / tie_entry_words;
// The second dimension of line_buffer: 3 words for each entry. They fill the three registers from
// LINE_WRITE on, or come from the three from LINE_READ on.
constexpr std::uint32_t line_entry_words =
    std::extent_v<decltype(mip_save_restore_data::line_buffer), 1>;

void write_words(std::uint32_t address, const std::uint32_t *words, std::uint32_t count)
{
    for (std::uint32_t i = 0; i < count; ++i)
        bus_write32(address + 4 * i, words[i]);
}

void read_words(std::uint32_t address, std::uint32_t *words, std::uint32_t count)
{
    for (std::uint32_t i = 0; i < count; ++i)
        words[i] = bus_read32(address + 4 * i);
}

// For writing, the data registers must hold the entry already, since the second write moves it.
void strobe_entry(std::uint32_t address_register, std::uint32_t entry)
{
    bus_write32(address_register, entry);
    bus_write32(address_register, entry | strobe);
}

// Packs eight entries of 2 bits, the first in the lowest: {1, 2} gives 1 | 2 << 2 = 9. An entry
// above 3 would run into its neighbour.
void set_move(std::uint32_t address, const mip_move_t &move)
{
    std::uint32_t entries = 0;
    for (unsigned k = 0; k < std::size(move.entries); ++k)
        entries |= std::uint32_t{move.entries[k]} << 2 * k;
    register_set(address, {move_entries(entries), last_move_entry(move.last_entry)});
}

// Reads the whole tie table back and compares it with `lut`. Each wrong word is printed before the
// assertion, so that the log has its address and both values.
void mip_check_lut(const std::uint32_t *lut)
{
    register_bit_guard access{CONFIG, access_bit};
    for (std::uint32_t i = 0; i < tie_entries; ++i) {
        bus_write32(TIE_ADDRESS, i | strobe);
        for (std::uint32_t word = 0; word < tie_entry_words; ++word) {
            std::uint32_t actual = bus_read32(TIE_READ + 4 * word);
            std::uint32_t expected = lut[i * tie_entry_words + word];
            if (actual == expected)
                continue;
            dbg_printf("ERROR: %s : %d Incorrect tielut data%d at Addr=0x%x, Act=0x%x, Exp=0x%x\n",
                       __func__, i, word, bus_read32(TIE_ADDRESS), actual, expected);
            DBG_ASSERT(0);
        }
    }
}

// The caller has to have set access_bit. The address register is left at 0 afterwards.
void dump_line_buffer()
{
    constexpr std::uint32_t entries_shown = 16;
    for (std::uint32_t entry = 0; entry < entries_shown; ++entry) {
        strobe_entry(LINE_ADDRESS, entry);
        cmd_printf("MIP LineBuffer0 Address 0x%lx\n", bus_read32(LINE_ADDRESS));
        for (std::uint32_t word = 0; word < line_entry_words; ++word)
            cmd_printf("MIP LineBuffer0 data read register %d 0x%lx\n", word,
                       bus_read32(LINE_READ + 4 * word));
    }
    bus_write32(LINE_ADDRESS, 0);
}

}  // namespace

void mip_set_config_registers(const mip_cfg_t &cfg)
{
    // Bypass goes on by itself first. The next call gives the bit its configured value along with
    // the other fields of CONFIG.
    register_set_bit(CONFIG, bypass_bit, true);
    register_set(CONFIG, {{bypass_bit, 1, cfg.bypass},
                          {4, 2, cfg.bits4_5},
                          {6, 2, cfg.bits6_7},
                          {8, 2, cfg.bits8_9},
                          window_type(cfg.window_type),
                          {12, 3, cfg.bits12_14},
                          {15, 3, cfg.bits15_17},
                          {18, 2, cfg.bits18_19},
                          window_size_a(cfg.window_size_a),
                          window_size_b(cfg.window_size_b),
                          window_size_a_again(cfg.window_size_a),
                          window_size_b_again(cfg.window_size_b),
                          {30, 2, cfg.bits30_31}});
    set_move(HORIZONTAL_MOVE, cfg.horizontal_move);
    set_move(VERTICAL_MOVE, cfg.vertical_move);
    for (const auto &field : cleared_fields)
        bus_write_bits(field.address, field.mask, 0);

    // The first element goes to the upper half. Two elements of {1, 124, 2} give 0x7C12 in each
    // half, so 0x7C127C12 in all, as 124 is 0x7C.
    const auto &[high, low] = cfg.stability;
    register_set(WINDOW_STABILITY, {{24, 8, high.eight_bits},
                                    {20, 2, high.two_bits},
                                    {16, 3, high.three_bits},
                                    {8, 8, low.eight_bits},
                                    {4, 2, low.two_bits},
                                    {0, 3, low.three_bits}});
    // The 19 registers lie 4 bytes apart, from 0x018 to 0x060, just below TONER_ESTIMATION.
    for (unsigned i = 0; i < mip_mux_registers; ++i)
        register_set(MUX + 4 * i, {first_source(cfg.mux[i][0]), second_source(cfg.mux[i][1]),
                                   third_source(cfg.mux[i][2])});
}

void mip_apply_config(const mip_cfg_t &cfg)
{
    mip_set_config_registers(cfg);
    // Without a tie table, the one in the block stays as it was.
    if (!cfg.tie_lut)
        return;
    mip_load_lut(cfg.tie_lut);
    mip_check_lut(cfg.tie_lut);
}

void mip_load_lut(const std::uint32_t *lut)
{
    // The guard's scope ends with the function, so mip_check_lut() needs its own.
    register_bit_guard access{CONFIG, access_bit};
    for (std::uint32_t i = 0; i < tie_entries; ++i) {
        write_words(TIE_WRITE, lut + i * tie_entry_words, tie_entry_words);
        strobe_entry(TIE_ADDRESS, i);
    }
}

// Makes three writes so that the bit really changes whatever it was: from 0 it goes 1, 0, 0, and
// from 1 it goes 1, 0, 1. The other bits keep their values.
void mip_pulse_bypass()
{
    std::uint32_t config = bus_read32(CONFIG);
    bus_write32(CONFIG, config | 1u << bypass_bit);
    bus_write32(CONFIG, config & ~(1u << bypass_bit));
    bus_write32(CONFIG, config);
}

void mip_save_register_state(mip_save_restore_data &data)
{
    // Read before the guard sets access_bit, so that the saved value is the one the strip ran
    // with.
    data.config = bus_read32(CONFIG);
    {
        register_bit_guard access{CONFIG, access_bit};
        read_words(SAVE_RESTORE, data.registers, mip_state_registers);
        // entry_count is 5120 or 2560, depending on the pipe kind. The restore uses the same
        // count, so it must not change between the two.
        for (std::uint32_t entry = 0; entry < data.entry_count; ++entry) {
            bus_write32(LINE_ADDRESS, entry | strobe);
            read_words(LINE_READ, data.line_buffer[entry], line_entry_words);
            bus_write32(LINE_ADDRESS, entry);
        }
    }
    // Reading starts the block's count anew, so each strip's share is added, and has to be read
    // exactly once per strip.
    data.toner += bus_read32(TONER_ESTIMATION);
    PIPR_MEMLOG("MIP: %s config %x\n", __func__, data.config);
}

void mip_restore_register_state(const mip_save_restore_data &data)
{
    // No guard here: the last write replaces CONFIG as a whole. Bypass is off and access on while
    // the state is loaded.
    register_set(CONFIG, {{bypass_bit, 1, 0}, {access_bit, 1, 1}});
    write_words(SAVE_RESTORE, data.registers, mip_state_registers);
    for (std::uint32_t entry = 0; entry < data.entry_count; ++entry) {
        // The opposite order to the save: the three words have to be in the data registers before
        // the strobe stores them.
        write_words(LINE_WRITE, data.line_buffer[entry], line_entry_words);
        strobe_entry(LINE_ADDRESS, entry);
    }
    // Closes the access and brings back the saved bypass in one write, after all the state is in
    // the block.
    bus_write32(CONFIG, data.config & ~(1u << access_bit));
    PIPR_MEMLOG("MIP: %s config %x\n", __func__, data.config);
}

void mip_setup_bypass(bool bypass)
{
    std::uint32_t config = register_set(CONFIG, {{bypass_bit, 1, bypass}});
    cmd_printf("%s bypass %d config register 0x%lx\n", __func__, bypass, config);
}

// Run between a restore and a save, this takes toner out of the running plane's total, because the
// save finds only what was counted since.
void mip_dump_regs()
{
    // The base is 0 because the enumerators already include mip_base.
    register_dump(0, {{CONFIG, "MIP config 0x%lx\n"},
                      {HORIZONTAL_MOVE, "MIP horiz move 0x%lx\n"},
                      {VERTICAL_MOVE, "MIP vert move 0x%lx\n"},
                      {WINDOW_STABILITY, "MIP window stability 0x%lx\n"},
                      {TONER_ESTIMATION, "MIP toner estimation 0x%lx\n"}});
    // Printed from 1, which is how the rows in mip_settings.cpp number these registers.
    for (std::uint32_t i = 0; i < mip_mux_registers; ++i)
        cmd_printf("MIP mux reg %d 0x%lx\n", i + 1, bus_read32(MUX + 4 * i));
    {
        register_bit_guard access{CONFIG, access_bit};
        dump_line_buffer();
        for (std::uint32_t i = 0; i < mip_state_registers; ++i)
            cmd_printf("MIP save/restore reg%d 0x%lx\n", i, bus_read32(SAVE_RESTORE + 4 * i));
    }
    for (std::uint32_t i = 0; i < mip_toner_words; ++i)
        cmd_printf("MIP toner LUT[%d] 0x%lx\n", i, bus_read32(mip_toner_table + 4 * i));
    cmd_printf("\n");
}
