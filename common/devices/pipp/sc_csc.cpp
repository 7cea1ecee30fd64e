// sc_csc.cpp: the colour conversion and its table.
#include "common/base/shell/cmd.h"
#include "common/devices/pipp/pipp_driver.h"
#include "common/devices/pipp/stages.h"
#include "common/devices/registers/registers.h"

namespace {

// What the registers WR and KR hold isn't known.
enum sc_csc_register : std::uint32_t {
    CONFIG = sc_csc_base + 0x04,
    CACHE_INVALID = sc_csc_base + 0x10,
    CACHE_CONTROL = sc_csc_base + 0x14,
    CACHE_ADDRESS = sc_csc_base + 0x24,
    WHITE_LIMITS = sc_csc_base + 0x28,
    WR0 = sc_csc_base + 0x2C,
    WR1 = sc_csc_base + 0x30,
    WR2 = sc_csc_base + 0x34,
    KR0 = sc_csc_base + 0x38,
    KR1 = sc_csc_base + 0x3C,
    KR2 = sc_csc_base + 0x40,
    LUT_ADDRESS = sc_csc_base + 0x44,
    LUT_WRITE = sc_csc_base + 0x48,
    LUT_READ = sc_csc_base + 0x58,
};

// Every configuration leaves these fields at 0: those of the cache table, which isn't used, and
// others whose meaning isn't known.
constexpr struct {
    std::uint32_t address, mask;
} cleared_fields[] = {
    {CONFIG, 0x005BFFFF}, {CACHE_CONTROL, 0x00110000}, {CACHE_ADDRESS, 0xFFFFFFF8},
    {WR0, 0x3FFFFFFF},    {WR1, 0x3FFFFFFF},           {KR0, 0x3FFFFFFF},
    {KR1, 0x3FF00000},
};

// Fields of CONFIG.
constexpr unsigned white_mode_bit = 21;
// The first bit and the width. The values 1 to 3 of sc_csc_interpolation go there as they are.
constexpr register_place interpolation{24, 2};
constexpr unsigned access_bit = 28;
constexpr unsigned bypass_bit = 31;

// Fields of WHITE_LIMITS.
constexpr register_place red_limit{20, 10}, green_limit{10, 10}, blue_limit{0, 10};

// Fields of LUT_ADDRESS.
constexpr unsigned address_bank_bit = 10;
constexpr std::uint32_t address_read = 1u << 16;
// With this bit, one address per bank is enough, and the words then follow each other through
// LUT_WRITE.
constexpr std::uint32_t address_increment = 1u << 31;

// The table is spread over the banks with padded rows and planes, so that the eight corners of any
// cube lie in eight different banks.
constexpr std::uint32_t nodes = 17;
// A row takes 18 slots and a plane 17 * 18 + 2 = 308. Modulo 8, a step in blue thus moves by 1
// bank, in green by 2 and in red by 4. The corners of a cube are sums of these steps, which gives
// each of the offsets 0 to 7 once. Other padding could put two corners into one bank.
constexpr std::uint32_t row_slots = nodes + 1;
constexpr std::uint32_t plane_slots = nodes * row_slots + 2;
constexpr std::uint32_t banks = 8;
// Rounded up: 17 * 308 = 5236 slots make 654.5 words, so 655. That stays below the 1024 words
// which the address has room for under the bank bits.
constexpr std::uint32_t bank_words = (nodes * plane_slots + banks - 1) / banks;

const std::uint32_t *color_table = nullptr;
std::uint32_t lut_image[banks][bank_words];  // as last written to the block

void load_color_table()
{
    for (std::uint32_t entry = 0; entry < nodes * nodes * nodes; ++entry) {
        // Entry 307 has node 1 in all three colours: 308 + 18 + 1 is slot 327, which is word 40 of
        // bank 7.
        std::uint32_t slot = entry / (nodes * nodes) * plane_slots +
                             entry / nodes % nodes * row_slots + entry % nodes;
        lut_image[slot % banks][slot / banks] = color_table[entry];
    }
    // Whole banks are written, including the padding slots, which stay 0 in the image.
    for (std::uint32_t bank = 0; bank < banks; ++bank) {
        bus_write32(LUT_ADDRESS, bank << address_bank_bit | address_increment);
        for (std::uint32_t word : lut_image[bank])
            bus_write32(LUT_WRITE, word);
    }
}

// The interpolation is used as an index here, so it must not exceed 3.
void log_mode(const sc_csc_cfg_t &cfg)
{
    static constexpr const char *methods[] = {"unknown", "Trilinear", "Radial", "Tetrahedral"};
    PIPP_TRACE("Test ScCSC ");
    if (cfg.bypass)
        PIPP_TRACE("in Bypass mode\n\r");
    else
        PIPP_TRACE("iLut (WME=%d) using %s interpolation\n\r", cfg.wme, methods[cfg.interpolation]);
}

}  // namespace

void sc_csc_set_config(const sc_csc_cfg_t *cfg)
{
    // Applies to bypass as well, although that doesn't load the table.
    if (!color_table) {
        PIPP_ERROR("%s: NO COLOR TABLE SPECIFIED\n", __func__);
        return;
    }
    // Lives until the function returns, so the loading of the table is covered, too.
    register_bit_guard access{CONFIG, access_bit};
    register_set(CONFIG, {{bypass_bit, 1, cfg->bypass},
                          interpolation(cfg->interpolation),
                          {white_mode_bit, 1, cfg->wme}});
    // The mask for CONFIG leaves out bits 21, 24, 25, 28 and 31, so the fields set just before and
    // the access bit survive this.
    for (const auto &field : cleared_fields)
        bus_write_bits(field.address, field.mask, 0);
    const auto &[red, green, blue] = cfg->white_limits;
    register_set(WHITE_LIMITS, {red_limit(red), green_limit(green), blue_limit(blue)});
    // In bypass, the block and lut_image keep the table of an earlier configuration.
    if (!cfg->bypass)
        load_color_table();
    log_mode(*cfg);
}

void sc_csc_set_color_table(const std::uint32_t *table)
{
    color_table = table;
}

void sc_csc_read_lut(std::uint32_t address, std::uint32_t count, std::uint32_t *words)
{
    register_bit_guard access{CONFIG, access_bit};
    // Each word gets its own address. A bank's words end at 654, but the next bank begins at 1024,
    // so a range should stay within one bank.
    for (std::uint32_t i = 0; i < count; ++i) {
        bus_write32(LUT_ADDRESS, (address + i) | address_read);
        words[i] = bus_read32(LUT_READ);
    }
}

void sc_csc_dump()
{
    // The base is 0 because the enumerators are full addresses already.
    register_dump(0, {{CONFIG, "\nSC CSC config 0x%lx\n"},
                      {CACHE_CONTROL, "SC CSC cache control 0x%lx\n"},
                      {CACHE_INVALID, "SC CSC cache invalid 0x%lx\n"},
                      {WR0, "SC CSC WR 0 0x%lx\n"},
                      {WR1, "SC CSC WR 1 0x%lx\n"},
                      {WR2, "SC CSC WR 2 0x%lx\n"},
                      {KR0, "SC CSC KR 0 0x%lx\n"},
                      {KR1, "SC CSC KR 1 0x%lx\n"},
                      {KR2, "SC CSC KR 2 0x%lx\n\n"}});
}

// Prints the image in memory instead of reading the block, so it needs no access bit. Before the
// first load, all words are 0.
void sc_csc_dump_lut()
{
    for (std::uint32_t bank = 0; bank < banks; ++bank) {
        for (std::uint32_t word = 0; word < bank_words; ++word)
            cmd_printf("ram %d, n %d, 0x%lx\n", bank, word, lut_image[bank][word]);
    }
}

void sc_csc_init()
{
    pipp_trace_stage_init(sc_csc_base);
}
