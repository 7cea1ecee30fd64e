/*
 * Sets up the hardware that takes the converter's samples through normalising, shading, margins,
 * gaps, scaling and depth reduction and writes them to memory by DMA. pic_onetime_init() runs
 * first and attaches the interrupt; pic_setup_for_scan() then brings every stage back to a known
 * state and fits it to the converter, after which callers switch on the stages they need. The
 * interrupt handler passes finished DMA work on and halts when rows were lost.
 * pic_calc_pixels_per_row() follows a row's width through the same stages. State lives in the
 * registers, apart from the interrupt counts.
 */
#include "common/scan/correction/pic.h"

#include <string_view>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/registers/registers.h"
#include "common/scan/correction/pic_margins.h"
#include "common/scan/correction/pic_parts.h"
#include "common/scan/correction/pic_shading.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/front_end/afe.h"
#include "common/scan/support/safeint.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

enum pic_register : std::uint32_t {
    IENR = pic_base + 0x00,
    IPR = pic_base + 0x04,
    PCR = pic_base + 0x0C,

    ANR = pic_normaliser_base + 0x00,
    ANI = pic_normaliser_base + 0x04,
    ANIP = pic_normaliser_base + 0x08,
    ANIA = pic_normaliser_base + 0x0C,  // acknowledges
    ANT = pic_normaliser_base + 0x14,

    HSCR = pic_scaler_base + 0x00,
    HSSR = pic_scaler_base + 0x04,

    // Lies directly behind the table, whose entries take four bytes each.
    BDRCR = pic_bdr_table + PIC_BDR_LUT_SIZE * 4,
};

constexpr std::uint32_t soft_reset = 1u << 0;
constexpr std::uint32_t enable_interrupt = 0x100;
constexpr std::uint32_t pending_overflow = 1u << 0;
constexpr std::uint32_t normaliser_interrupt = 1u << 0;

// ANR's value after a reset, and its fields.
constexpr std::uint32_t PIC_ADCN_ANR_R = 0x10D;
// Holds the number of bits less one. The 0x10D of a reset has 13 here, which means samples of 14
// bits.
constexpr register_place sample_bits_field{0, 4};
constexpr unsigned test_input_bit = 9;
// Fields of ANT.
constexpr register_place test_value{0, 16}, test_position{16, 2}, test_color{18, 3};

constexpr std::uint32_t scale_of_one = 0x10000;
// The scale has one bit above its 16 fraction bits, so it can express anything below 2.
constexpr std::uint32_t scale_mask = 0x1FFFF;
constexpr unsigned scaler_bypass_bit = 0;
constexpr unsigned bdr_bypass_bit = 0, bdr_access_bit = 1;

constexpr std::uint32_t debug_dump_code = 1100;

// Counts of interrupts, which only a debugger shows.
struct {
    std::uint32_t total, overflow, normaliser;
} pic_istats;

// Runs for the DMA and for the normaliser alike, since both share one interrupt.
void pic_interrupt(std::uint32_t)
{
    ++pic_istats.total;
    // Both registers are read once, before anything is handled, so that the log, the counts and
    // the assertions speak of the same moment.
    std::uint32_t pic_ipend = bus_read32(IPR);
    std::uint32_t adc_ipend = bus_read32(ANIP);
    if (pic_ipend & pending_overflow) {
        scanlog_print1("ERROR! %s OVERFLOW pic_ipend=%#x adc_ipend=%#x\n", __func__, pic_ipend,
                       adc_ipend);
        ++pic_istats.overflow;
    }
    // The log line and the count come first because this halts. A lost row would shift everything
    // after it.
    DBG_ASSERT_VALUE(!(pic_ipend & pending_overflow), pic_ipend);
    pic_wdma_interrupt();
    if (adc_ipend & normaliser_interrupt) {
        ++pic_istats.normaliser;
        // Acknowledged and counted, and then treated as an error all the same: the assertion below
        // lets no normaliser interrupt pass.
        bus_write32(ANIA, normaliser_interrupt);
    }
    DBG_ASSERT_VALUE(!(adc_ipend & normaliser_interrupt), adc_ipend);
}

// Clears the table when there is nothing to load.
void write_bdr_table(std::span<const std::uint32_t> table)
{
    // Holds the access bit for the whole loop and gives it up on return.
    register_bit_guard access{BDRCR, bdr_access_bit};
    // Writes every entry in either case. A table that isn't empty must therefore have the full
    // size, which pic_bdr_load() asserts.
    for (std::uint32_t i = 0; i < PIC_BDR_LUT_SIZE; ++i)
        bus_write32(pic_bdr_table + 4 * i, table.empty() ? 0 : table[i]);
}

}  // namespace

SCANERR pic_onetime_init()
{
    pic_wdma_onetime_init();
    // Masked before the handler is attached, so that nothing left pending can reach it while the
    // stages are still unset.
    pic_interrupt_disable();
    pic_interrupt_attach();
    pic_setup_for_scan();
    pic_interrupt_enable();
    return SCANERR_NONE;
}

void pic_reset()
{
    // The reset bit isn't cleared by the hardware here: it is held for a microsecond and then
    // taken back.
    bus_write32(PCR, soft_reset);
    cpu_spin_delay_usec(1);
    bus_write32(PCR, 0);
    bus_write32(IENR, 0);
    bus_write32(ANR, PIC_ADCN_ANR_R);
    // Reading the value back shows at once whether the block answers at all.
    DBG_ASSERT_TEXT("num32 == PIC_ADCN_ANR_R", bus_read32(ANR) == PIC_ADCN_ANR_R);
    bus_write32(ANIA, ~0u);

    pic_prnudsnu_reset();
    pic_hs_set_bypass(true);
    pic_hs_set_scale(scale_of_one);
    pic_marg_reset();
    // The bypass is on before the table is cleared, so that pixels go round the zeros instead of
    // turning black.
    bus_write32(BDRCR, 1u << bdr_bypass_bit);
    write_bdr_table({});
    pic_wdma_reset();
    pic_chipgap_reset();
}

void pic_setup_for_scan()
{
    pic_interrupt_disable();
    // Undoes every earlier setting, including the interrupt enables, so all that follows has to be
    // set again for each scan.
    pic_reset();
    pic_enable_interrupts();
    // Gives the bit one pulse and leaves it off. The reset value has it set.
    pic_adcnorm_set_pulse_bit(true);
    pic_adcnorm_set_pulse_bit(false);
    afe_info_t converter;
    afe_get_info(&converter);
    // The normaliser has to know how wide the converter's samples are; the DMA below then packs
    // them as 16 bits.
    pic_adcnorm_set_bits(converter.bits);
    pic_adcnorm_set_afe_flag(converter.flag);
    pic_hs_set_bypass(true);
    pic_wdma_set_routing();
    pic_wdma_set_bitpack_mode(pic_wdma_16_bits);
    pic_wdma_set_cfg_low(1);
}

void pic_enable_interrupts()
{
    pic_interrupt_enable();
    // Old normaliser interrupts are cleared before the source is enabled. One left over would fire
    // at once and halt in the handler.
    bus_write32(ANIA, ~0u);
    bus_write32(ANI, normaliser_interrupt);
}

void pic_interrupt_attach()
{
    irq_attach_handler(pic_interrupt_source, pic_interrupt_slot, pic_interrupt,
                       pic_interrupt_source);
    irq_enable(pic_interrupt_source);
}

void pic_interrupt_detach()
{
    // Goes from the device outwards: the source is silenced and its line disabled before the
    // handler is taken away.
    pic_interrupt_disable();
    irq_disable(pic_interrupt_source);
    irq_detach_handler(pic_interrupt_source);
}

void pic_interrupt_enable()
{
    bus_write32(IENR, enable_interrupt);
}

bool pic_interrupt_disable()
{
    // Read before the write, so that a caller can tell whether it has to enable interrupts again
    // afterwards.
    bool was_enabled = bus_read32(IENR) != 0;
    bus_write32(IENR, 0);
    return was_enabled;
}

void pic_clear_interrupt_stats()
{
    pic_istats = {};
}

bool pic_get_dual_channel_enabled()
{
    return false;
}

SCANERR pic_set_dual_channel_enabled(bool)
{
    // Refuses either value, in keeping with the getter, which reports the channels as single.
    return SCANERR_NOT_IMPLEMENTED;
}

void pic_adcnorm_set_bits(std::uint32_t abits)
{
    DBG_ASSERT(abits > 0);
    // Stored less one, so 14 bits go in as 13. Zero would wrap round, and more than 16 doesn't fit
    // the field.
    register_set(ANR, {sample_bits_field(abits - 1)});
}

void pic_adcnorm_set_afe_flag(bool on)
{
    register_set_bit(ANR, 6, on);
}

void pic_adcnorm_set_input_flag(bool on)
{
    register_set_bit(ANR, 7, on);
}

void pic_adcnorm_set_pulse_bit(bool on)
{
    register_set_bit(ANR, 8, on);
}

void pic_adcnorm_set_test_input(bool on)
{
    register_set_bit(ANR, test_input_bit, on);
}

void pic_ant_write(pic_ant_position position, std::uint32_t color, std::uint32_t value)
{
    // Writes the whole register, so value, position and colour are replaced together.
    register_write(ANT, {test_value(value), test_position(position), test_color(color)});
}

void pic_hs_set_bypass(bool on)
{
    register_set_bit(HSCR, scaler_bypass_bit, on);
}

void pic_hs_set_scale(std::uint32_t scale)
{
    // Bits above the mask are dropped without notice: a scale of exactly 2, 0x20000, would arrive
    // as 0. Callers must stay below it.
    bus_write32(HSSR, scale & scale_mask);
}

std::uint32_t pic_hs_calc_scale(std::uint32_t pixels_in, std::uint32_t pixels_out)
{
    // The extra pixels are pixels_out - pixels_in.
    DBG_ASSERT_TEXT("pixels_in + extra_pixels > 0", pixels_out > 0);
    // The product needs 64 bits, as it passes 32 from 65536 pixels on. From 5000 to 2500 pixels
    // gives 0x8000; fractions are cut off. pixels_in must not be 0.
    return static_cast<std::uint32_t>(std::uint64_t{pixels_out} * scale_of_one / pixels_in);
}

std::uint32_t pic_hs_calc_row(std::uint32_t pixels_in, std::uint32_t numer, std::uint32_t denom,
                              std::uint32_t bits_per_pixel)
{
    DBG_ASSERT(bits_per_pixel == 8 || bits_per_pixel == 16);
    std::uint32_t bytes_per_pixel = bits_per_pixel / 8;
    auto pixels = static_cast<std::uint32_t>(safeint_scale(static_cast<std::int32_t>(pixels_in),
                                                           static_cast<std::int32_t>(numer),
                                                           static_cast<std::int32_t>(denom)));
    // Rounds up to whole DMA units, so the row can be longer than the scale alone would make it.
    // With 8 bits, 1000 pixels at 1/2 are 500 bytes and become 512.
    std::uint32_t out = ice_dma_align_up(pixels * bytes_per_pixel) / bytes_per_pixel;
    scanlog_print2("%s in=%d scale=%d/%d out=%d\n", __func__, pixels_in, numer, denom, out);
    return out;
}

void pic_bdr_set_bypass(bool on)
{
    register_set_bit(BDRCR, bdr_bypass_bit, on);
}

void pic_bdr_load(std::span<const std::uint32_t> table)
{
    DBG_ASSERT(table.size() == PIC_BDR_LUT_SIZE);
    // The table is complete before the bypass goes off, so no pixel passes through a half-written
    // one.
    write_bdr_table(table);
    pic_bdr_set_bypass(false);
}

void pic_bdr_dump(bool with_table)
{
    scanlog_print1("BDRCR=%#x\n", bus_read32(BDRCR));
    if (!with_table)
        return;
    register_bit_guard access{BDRCR, bdr_access_bit};
    for (std::uint32_t i = 0; i < PIC_BDR_LUT_SIZE; ++i) {
        std::uint32_t entry = bus_read32(pic_bdr_table + 4 * i);
        scanlog_hex_dump(&entry, sizeof entry);
    }
}

// Each stage's output is the next one's input, and a stage that isn't used passes the width on
// unchanged. The use flags in p are read here, so the caller sets them first.
void pic_calc_pixels_per_row(const scanvar &sv, pic_ppr_calc &p, std::uint32_t scan_ppr_in)
{
    scanlog_print2("%s scan_ppr_in=%d\n", __func__, scan_ppr_in);
    pic_chipgap_entry gaps;
    if (pic_chipgap_get_entry(sv.hw_dpi_horiz, gaps) != SCANERR_NONE) {
        scanlog_print2("%s no chipgap entry for dpi=%d\n", __func__, sv.hw_dpi_horiz);
        // Changes the caller's flag, so that the gaps, which were not filled in, are left out
        // below.
        p.use_chipgap = false;
    }

    p.scan_ppr_in = p.margins_in = scan_ppr_in;
    p.margins_out =
        p.use_margins ? static_cast<std::uint32_t>(sv.scan_area_pixels.width) : p.margins_in;
    p.chipgap_in = p.chipgap_out = p.margins_out;
    if (p.use_chipgap)
        p.chipgap_out += pic_chipgap_sum_gaps(
            std::span{gaps.gap_list}.first(static_cast<std::size_t>(gaps.num_gap_list)));
    p.hscale_in = p.hscale_out = p.chipgap_out;
    // The scaled width is rounded up for the DMA: 5100 pixels of 16 bits at 1/2 are 2550, or 5100
    // bytes, which become 5120 and so 2560 pixels.
    if (p.use_hscale)
        p.hscale_out =
            pic_hs_calc_row(p.hscale_in, sv.pic_scale.x.numer, sv.pic_scale.x.denom, sv.pic_bpp);
    p.pic_pixels_per_row_out = p.hscale_out;
    scanlog_print2("%s pic_ppr_out=%d\n", __func__, p.pic_pixels_per_row_out);
    DBG_ASSERT_TEXT("p->pic_pixels_per_row_out < 65536", p.pic_pixels_per_row_out < 65536);
}

void pic_print_register(const char *name, const char *description, std::uint32_t address)
{
    static constexpr char dots[] = "............................................................";
    constexpr std::size_t name_width = 7, brackets = 2, value_column = 67;
    // The dots fill what is left up to the value's column. A description of 25 characters leaves
    // 67 - 34 = 33 of them, and one of more than 58 would no longer line up.
    const std::size_t text = name_width + brackets + std::string_view{description}.size();
    scanlog_print1("%-7s(%s)%.*s 0x%08x\n", name, description,
                   static_cast<int>(value_column - text), dots, bus_read32(address));
}

void pic_dump()
{
    scanlog_print1("PIC DUMP:\n");
    scanlog_print1("------------------------------------------------------------------------\n");
    pic_print_register("IENR", "Interrupt Enable Register", IENR);
    pic_print_register("IPR", "Interrupt Pending Register", IPR);
    pic_print_register("PCR", "PIC Control Register", PCR);
    pic_print_register("ANR", "ADC Normalization Register", ANR);
    pic_print_register("ANI", "ADC Normalization Interrupt Register", ANI);
    pic_print_register("ANIP", "ADC Normalization Interrupt Pending Register", ANIP);
    pic_marg_dump();
    pic_chipgap_dump();
    pic_prnudsnu_dump();
    pic_prnudsnu_dma_dump();
    pic_print_register("HSCR", "Horizontal Scaler Config Register", HSCR);
    pic_print_register("HSSR", "Horizontal Scaler Scale Register", HSSR);
    pic_print_register("BDRCR", "Bit Depth Reduction Config Register", BDRCR);
    pic_wdma_common_dump();
}

SCANERR pic_debug(std::uint32_t code)
{
    // One code alone is known; any other is refused before a register is read.
    if (code != debug_dump_code)
        return SCANERR_INVALID_PARAM;
    pic_dump();
    return SCANERR_NONE;
}
