// color_reg_enhance.cpp: the colour registration enhancement (CRE).
#include <iterator>
#include <utility>

#include "common/base/shell/cmd.h"
#include "common/devices/config/color_reg_enhance_config.h"
#include "common/devices/pipp/pipp_driver.h"
#include "common/devices/pipp/stages.h"
#include "common/devices/registers/registers.h"

namespace {

// Those marked "each" are followed by three more: cyan, magenta, yellow and black have one each.
enum cre_register : std::uint32_t {
    STATUS = cre_base + 0x000,
    CONTROL = cre_base + 0x008,
    TRAP_CONTROL = cre_base + 0x00C,
    TRAP_THRESHOLD = cre_base + 0x010,  // each
    TRAP_INTENSITY_PCT = cre_base + 0x020,
    TRAP_INTENSITY_THRESHOLD = cre_base + 0x024,
    TRAP_BLACK_LINE_THRESHOLD = cre_base + 0x028,
    ADJACENT_BLACK_PIXELS = cre_base + 0x02C,
    TRAP_MAX = cre_base + 0x030,
    SHARP_CONTROL = cre_base + 0x400,
    SHARP_SCALE = cre_base + 0x404,   // each
    SHARP_OFFSET = cre_base + 0x414,  // each
    EDGE_CONTROL = cre_base + 0x430,
    EDGE_THRESHOLD = cre_base + 0x434,  // each
    EDGE_SCALE = cre_base + 0x444,      // each
    EDGE_OFFSET = cre_base + 0x454,     // each
    CORING_CONTROL = cre_base + 0x470,
    CORING_THRESHOLD = cre_base + 0x474,  // each
    CORING_THRESHOLD_CMYK = cre_base + 0x484,
    CORING_SCALE = cre_base + 0x488,  // each
    PILE_CONTROL = cre_base + 0x4A0,
    PILE_EDGE_THRESHOLD = cre_base + 0x4A4,
    PILE_THRESHOLD = cre_base + 0x4A8,    // each
    PILE_LEAD_SCALE = cre_base + 0x4B8,   // each
    PILE_TRAIL_SCALE = cre_base + 0x4C8,  // each
};

constexpr unsigned table_access_bit = 8;
constexpr unsigned colors = 4;

// The intensity tables, and then the fade tables.
constexpr struct {
    const char *name;
    std::uint32_t address, entries;
} tables[2 * colors] = {
    {"Cyan Intensity", cre_base + 0x040, 16},  {"Magenta Intensity", cre_base + 0x080, 16},
    {"Yellow Intensity", cre_base + 0x0C0, 8}, {"Black Intensity", cre_base + 0x0E0, 32},
    {"Cyan Fade", cre_base + 0x200, 16},       {"Magenta Fade", cre_base + 0x240, 16},
    {"Yellow Fade", cre_base + 0x280, 8},      {"Black Fade", cre_base + 0x300, 32},
};

template <typename Value>
void write_each(std::uint32_t address, const Value (&values)[colors])
{
    for (unsigned color = 0; color < colors; ++color)
        bus_write32(address + 4 * color, values[color]);
}

void set_trapping(const color_reg_enhance_cfg_t &cfg)
{
    register_set(TRAP_CONTROL, {{31, 1, cfg.trap_b31},
                                {8, 2, cfg.trap_b8_9},
                                {6, 1, cfg.trap_b6},
                                {5, 1, cfg.trap_b5},
                                {4, 1, cfg.trap_b4},
                                {3, 1, cfg.trap_b3},
                                {2, 1, cfg.trap_b2},
                                {1, 1, cfg.trap_b1},
                                {0, 1, cfg.trap_b0}});
    write_each(TRAP_THRESHOLD, cfg.trap_threshold);
    bus_write32(TRAP_INTENSITY_PCT, cfg.trap_intensity_pct);
    bus_write32(TRAP_INTENSITY_THRESHOLD, cfg.trap_intensity_threshold);
    bus_write32(TRAP_BLACK_LINE_THRESHOLD, cfg.trap_black_line_threshold);
    bus_write32(ADJACENT_BLACK_PIXELS, cfg.adjacent_black_pixels);
    bus_write32(TRAP_MAX, cfg.trap_max);
}

void load_tables(const color_reg_enhance_cfg_t &cfg)
{
    register_bit_guard access{CONTROL, table_access_bit};
    for (unsigned t = 0; t < std::size(tables); ++t) {
        const std::uint8_t *values = t < colors ? cfg.intensity[t] : cfg.fade[t - colors];
        for (std::uint32_t i = 0; i < tables[t].entries; ++i) {
            bus_write32(tables[t].address + 4 * i, values[i]);
            if (std::uint32_t read = bus_read32(tables[t].address + 4 * i); read != values[i])
                PIPP_ERROR("%s LUT read failed: Entry # %d, Exp=0x%X, Act=0x%X", tables[t].name, i,
                           values[i], read);
        }
    }
}

void set_filters(const color_reg_enhance_cfg_t &cfg)
{
    register_set(SHARP_CONTROL, {{31, 1, cfg.sharp_b31}, {8, 2, cfg.sharp_b8_9}});
    write_each(SHARP_SCALE, cfg.sharp_scale);
    write_each(SHARP_OFFSET, cfg.sharp_offset);

    register_set(EDGE_CONTROL, {{31, 1, cfg.edge_b31}});
    write_each(EDGE_THRESHOLD, cfg.edge_threshold);
    write_each(EDGE_SCALE, cfg.edge_scale);
    write_each(EDGE_OFFSET, cfg.edge_offset);

    register_set(CORING_CONTROL, {{31, 1, cfg.coring_b31},
                                  {8, 2, cfg.coring_b8_9},
                                  {1, 1, cfg.coring_b1},
                                  {0, 1, cfg.coring_b0}});
    write_each(CORING_THRESHOLD, cfg.coring_threshold);
    bus_write32(CORING_THRESHOLD_CMYK, cfg.coring_threshold_cmyk);
    write_each(CORING_SCALE, cfg.coring_scale);

    register_set(
        PILE_CONTROL,
        {{31, 1, cfg.pile_b31}, {8, 2, cfg.pile_b8_9}, {1, 1, cfg.pile_b1}, {0, 1, cfg.pile_b0}});
    bus_write32(PILE_EDGE_THRESHOLD, cfg.pile_edge_threshold);
    write_each(PILE_THRESHOLD, cfg.pile_threshold);
    write_each(PILE_LEAD_SCALE, cfg.pile_lead_scale);
    write_each(PILE_TRAIL_SCALE, cfg.pile_trail_scale);
}

// --- the dump

void dump_each(const char *label, std::uint32_t address)
{
    for (const char *color : {"cyan", "magenta", "yellow", "black"}) {
        cmd_printf("CRE %s %-7s %ld\n", label, color, bus_read32(address));
        address += 4;
    }
}

void dump_summary()
{
    register_dump(0, {{CONTROL, "\nColor Reg Enhance control       0x%lx\n"},
                      {CORING_CONTROL, "Color Reg Enhance core control  0x%lx\n"},
                      {EDGE_CONTROL, "Color Reg Enhance edge control  0x%lx\n"},
                      {PILE_CONTROL, "Color Reg Enhance pile control  0x%lx\n"},
                      {SHARP_CONTROL, "Color Reg Enhance sharp control 0x%lx\n"},
                      {TRAP_CONTROL, "Color Reg Enhance trap control  0x%lx\n"}});
    for (auto [name, address] :
         {std::pair{"scale", CORING_SCALE}, {"threshold", CORING_THRESHOLD}}) {
        for (unsigned color = 0; color < colors; ++color)
            cmd_printf("Color Reg Enhance core %s %c  %ld\n", name, "CMYK"[color],
                       bus_read32(address + 4 * color));
    }
}

void dump_trapping()
{
    register_dump(0, {{STATUS, "\nCRE Status 0x%lx\n"},
                      {CONTROL, "CRE Control 0x%lx\n"},
                      {TRAP_CONTROL, "CRE Trap control 0x%lx\n\n"},
                      {TRAP_THRESHOLD, "CRE trap cyan threshold    %ld\n"},
                      {TRAP_THRESHOLD + 4, "CRE trap magenta threshold %ld\n"},
                      {TRAP_THRESHOLD + 8, "CRE trap yellow threshold  %ld\n"},
                      {TRAP_THRESHOLD + 12, "CRE trap black threshold   %ld\n"},
                      {TRAP_INTENSITY_PCT, "CRE trap intensity percent limit %ld\n"},
                      {TRAP_INTENSITY_THRESHOLD, "CRE trap intensity threshold %ld\n"},
                      {TRAP_BLACK_LINE_THRESHOLD, "CRE trap black line threshold %ld\n"},
                      {ADJACENT_BLACK_PIXELS, "CRE adjacent black pixels per line %ld\n"},
                      {TRAP_MAX, "CRE trap maximum %ld\n"}});
    register_bit_guard access{CONTROL, table_access_bit};
    for (const auto &table : tables) {
        cmd_printf("\n");
        for (std::uint32_t i = 0; i < table.entries; ++i)
            cmd_printf("%s LUT entry %ld = %ld\n", table.name, i,
                       bus_read32(table.address + 4 * i));
    }
}

void dump_filters()
{
    cmd_printf("\nCRE Sharp control 0x%lx\n", bus_read32(SHARP_CONTROL));
    dump_each("Sharp scale", SHARP_SCALE);
    cmd_printf("\n");
    dump_each("Sharp offset", SHARP_OFFSET);

    cmd_printf("\nCRE Edge strength control 0x%lx\n", bus_read32(EDGE_CONTROL));
    dump_each("Edge strength threshold", EDGE_THRESHOLD);
    dump_each("Edge strength scale factor", EDGE_SCALE);
    dump_each("Edge strength offset", EDGE_OFFSET);

    cmd_printf("\nCRE Coring Control 0x%lx\n", bus_read32(CORING_CONTROL));
    dump_each("Coring threshold", CORING_THRESHOLD);
    cmd_printf("CRE Coring threshold CMYK 0x%lx\n", bus_read32(CORING_THRESHOLD_CMYK));
    dump_each("Coring scale factor", CORING_SCALE);

    cmd_printf("\nCRE Piling Control 0x%lx\n", bus_read32(PILE_CONTROL));
    cmd_printf("CRE Pile edge threshold 0x%lx\n", bus_read32(PILE_EDGE_THRESHOLD));
    dump_each("Pile threshold", PILE_THRESHOLD);
    dump_each("Leading edge pile scale", PILE_LEAD_SCALE);
    dump_each("Trailing edge pile scale", PILE_TRAIL_SCALE);
}

}  // namespace

int color_reg_enhance_set_cfg(const color_reg_enhance_cfg_t *cfg)
{
    PIPP_TRACE("%s ENTRY\n", __func__);
    std::uint32_t control = register_set(CONTROL, {{31, 1, cfg->cre_b31},
                                                   {3, 1, cfg->ctl_b3},
                                                   {2, 1, cfg->ctl_b2},
                                                   {1, 1, cfg->ctl_b1},
                                                   {0, 1, cfg->ctl_b0}});
    PIPP_TRACE("%s set cfg register 0x%x to 0x%x\n", __func__, CONTROL, control);
    set_trapping(*cfg);
    load_tables(*cfg);
    set_filters(*cfg);
    return 0;
}

void color_reg_enhance_dump()
{
    dump_summary();
    dump_trapping();
    dump_filters();
}

void color_reg_enhance_init()
{
    pipp_trace_stage_init(cre_base);
    color_reg_enhance_cfg_init();
}
