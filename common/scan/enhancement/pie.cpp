/*
 * Drives PIE through its registers: it resets the block, routes its interrupt and loads the colour
 * and tone stages from the running scan's settings. pie_onetime_init() has to come first, since it
 * attaches the interrupt handler. Later, pie_reset() clears the tables before pie_csc_setup()
 * fills them, because load_matrix() halts on a word that still holds a coefficient. A stage's
 * tables are loaded while it is in bypass, and the bypass ends once they are complete. The
 * interrupt handler shares only int_counts with the rest of this code and leaves the channels to
 * pie_dma_isr().
 */
#include "common/scan/enhancement/pie.h"

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/registers/registers.h"
#include "common/scan/enhancement/pie_color.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/enhancement/pie_driver.h"
#include "common/scan/enhancement/pie_scale.h"
#include "kits/board/bus.h"

namespace {

constexpr unsigned pie_interrupt = 10;
constexpr unsigned reset_bit = 0;  // in PIECI_CBIR
constexpr std::uint32_t reset_usec = 1;

// These give the processor access to a stage's table.
constexpr unsigned bde_access_bit = 1;
constexpr unsigned csc_access_bit = 4;
constexpr unsigned tcns_access_bit = 1;
// Access goes together with bypass, so rows don't run through a table while the processor writes
// it.
constexpr std::uint32_t bde_open = pie_bypass | 1u << bde_access_bit;
constexpr std::uint32_t csc_open = pie_bypass | 1u << csc_access_bit;
constexpr std::uint32_t tcns_open = pie_bypass | 1u << tcns_access_bit;
constexpr std::uint32_t bde_not_mode_2 = 1u << 2;  // set for all modes but 2

// Ties each output format to its size and data type. The size alone doesn't identify a format: two
// have 32 bits and two have 8.
struct pixel_format {
    scan_pieout pieout;
    std::uint32_t bits;
    scan_data_type dtype;
};
constexpr pixel_format pixel_formats[] = {
    {PIE_PIXEL_XRGB, 32, SCAN_DATA_TYPE_XRGB}, {PIE_PIXEL_RGBX, 32, SCAN_DATA_TYPE_RGBX},
    {PIE_PIXEL_MONO, 8, SCAN_DATA_TYPE_MONO},  {PIE_PIXEL_PLANE, 8, SCAN_DATA_TYPE_PLANAR},
    {PIE_PIXEL_RGB, 24, SCAN_DATA_TYPE_RGB},
};

const pixel_format &format_of(scan_pieout pieout)
{
    // A linear search over five entries. The result refers to the constant table, so it stays
    // valid; a format that isn't listed halts below.
    for (const pixel_format &format : pixel_formats) {
        if (format.pieout == pieout)
            return format;
    }
    DBG_ASSERT_TEXT_VALUE("0", false, pieout);
}

pie_int_counts_t int_counts;

void pie_isr(std::uint32_t)
{
    // Counted before the pending bits are read, so an interrupt with nothing pending shows up in
    // the count too.
    ++int_counts.count;
    if (std::uint32_t pending = bus_read32(PIECI_IPR))
        pie_dma_isr(pending);
}

// First the block as a whole, and then its parts in the order in which rows pass them.
void pie_reset_blocks()
{
    // A pulse: the bit is raised, held for reset_usec and taken back before any stage register is
    // written.
    register_set_bit(PIECI_CBIR, reset_bit, true);
    cpu_spin_delay_usec(reset_usec);
    register_set_bit(PIECI_CBIR, reset_bit, false);

    pie_rdma_reset();
    // Each table is cleared between two writes of its control register: the first opens it to the
    // processor, the second puts the reset value back, which pie_onetime_init() checks.
    bus_write32(PIE_BDE_CFG, bde_open);
    pie_fill(PIE_BDE_LUT, pie_bde_lut_words);
    bus_write32(PIE_BDE_CFG, PIE_BDE_CFG_R);
    pie_cstats_reset();
    piecs_reset();

    bus_write32(PIE_CSC_RGB_CCR, csc_open);
    pie_fill(PIE_CSC_RGB_MATRIX, pie_matrix_words);
    // This also clears the word behind each table. That isn't the table's entry for higher values,
    // which has a register of its own.
    for (std::uint32_t color = 0; color < 3; ++color)
        pie_fill(PIE_CSC_LUTS + color * pie_csc_lut_bytes, pie_csc_lut_words + 1);
    bus_write32(PIE_CSC_RGB_CCR, PIE_CSC_CCR_R);
    bus_write32(PIE_CSC_ESR_CCR, PIE_CSC_CCR_R);
    pie_fill(PIE_CSC_ESR_MATRIX, pie_matrix_words);
    bus_write32(PIE_CSC_YCC_CCR, PIE_CSC_CCR_R);
    pie_fill(PIE_CSC_YCC_MATRIX, pie_matrix_words);

    bus_write32(PIE_TCNS_CR, tcns_open);
    pie_fill(PIE_TCNS_LUT, PIE_TCNS_LUT_SIZE);
    bus_write32(PIE_TCNS_CR, PIE_TCNS_CR_R);

    pie_filter_reset();
    pie_xy_reset();
    pie_wdma_reset();
}

// Halts unless the matrix still holds the zeros of pie_reset().
void load_matrix(std::uint32_t address, const scan_matrix &matrix)
{
    for (std::int32_t coefficient : matrix) {
        // Checked word by word just before the write. A second load without a reset therefore
        // halts at the first coefficient that was left nonzero.
        DBG_ASSERT_TEXT_VALUE("*ptr32==0", bus_read32(address) == 0, address);
        bus_write32(address, static_cast<std::uint32_t>(coefficient));
        address += 4;
    }
}

void load_curve(const uint32_array &curve, int lut)
{
    // pie_csc_set_lut() reads one entry beyond the 256 of the table and has no length to check, so
    // a curve that is too short must be caught here.
    DBG_ASSERT(curve.num_entries == PIE_CSC_RGB_LUT_SIZE);
    pie_csc_set_lut(curve.data, lut);
}

}  // namespace

// --- pixel formats

std::uint32_t pie_bits_per_pixel(scan_pieout pieout)
{
    return format_of(pieout).bits;
}

std::uint32_t pie_bytes_per_pixel(scan_pieout pieout)
{
    // Exact for all the formats listed, whose sizes are multiples of 8: 24 bits give 3 bytes.
    return format_of(pieout).bits / 8;
}

scan_data_type pie_pieout_to_dtype(scan_pieout pieout)
{
    return format_of(pieout).dtype;
}

// --- life

void pie_onetime_init()
{
    pie_reset_blocks();
    DBG_ASSERT_TEXT("*PIE_BDE_CFG==PIE_BDE_CFG_R", bus_read32(PIE_BDE_CFG) == PIE_BDE_CFG_R);
    DBG_ASSERT_TEXT("*PIE_CSC_RGB_CCR==PIE_CSC_RGB_CCR_R",
                    bus_read32(PIE_CSC_RGB_CCR) == PIE_CSC_CCR_R);
    DBG_ASSERT_TEXT("*PIE_CSC_ESR_CCR==PIE_CSC_ESR_CCR_R",
                    bus_read32(PIE_CSC_ESR_CCR) == PIE_CSC_CCR_R);
    DBG_ASSERT_TEXT("*PIE_CSC_YCC_CCR==PIE_CSC_YCC_CCR_R",
                    bus_read32(PIE_CSC_YCC_CCR) == PIE_CSC_CCR_R);
    DBG_ASSERT_TEXT("*PIE_TCNS_CR==PIE_TCNS_CR_R", bus_read32(PIE_TCNS_CR) == PIE_TCNS_CR_R);
    DBG_ASSERT_TEXT("*PIE_ALIGN_PACR==PIE_ALIGN_PACR_R",
                    bus_read32(PIE_ALIGN_PACR) == PIE_ALIGN_PACR_R);
    DBG_ASSERT_TEXT("*PIE_FILTER_SCR2==PIE_FILTER_SCR2_R",
                    bus_read32(PIE_FILTER_SCR2) == PIE_FILTER_SCR2_R);
    DBG_ASSERT_TEXT("*PIE_SCALE_CFG==PIE_SCALE_CFG_R",
                    bus_read32(PIE_SCALE_CFG) == PIE_SCALE_CFG_R);

    // PIE's own interrupts stay off until the handler is attached and the processor's line is
    // enabled. The pie_reset() at the end turns them on.
    pie_interrupt_disable();
    irq_attach_handler(pie_interrupt, irq_unvectored, pie_isr, 0);
    irq_enable(pie_interrupt);
    pie_reset();
}

void pie_cleanup()
{
    // The reverse of the start: the source goes quiet first and the handler goes last, so no
    // interrupt arrives without one.
    pie_interrupt_disable();
    irq_disable(pie_interrupt);
    irq_detach_handler(pie_interrupt);
}

void pie_reset()
{
    // Keeps pie_isr() from running while the DMA channels are only partly reset.
    pie_interrupt_disable();
    pie_reset_blocks();
    pie_interrupt_enable();
}

bool pie_interrupt_disable()
{
    // Read before it is cleared, as the old state is the result. Only whether a bit was set
    // survives: pie_interrupt_enable() later sets all of them, not the former mask.
    std::uint32_t enabled = bus_read32(PIECI_IENR);
    bus_write32(PIECI_IENR, 0);
    return enabled != 0;
}

void pie_interrupt_enable()
{
    bus_write32(PIECI_IENR, ~0u);
}

void pie_clear_int_counts()
{
    int_counts = {};
}

pie_int_counts_t pie_get_int_counts()
{
    return int_counts;
}

// `words` counts 32-bit words, not bytes, so word 3 goes to address + 12. With 0 words nothing is
// written.
void pie_fill(std::uint32_t address, std::uint32_t words, std::uint32_t value)
{
    for (std::uint32_t i = 0; i < words; ++i)
        bus_write32(address + 4 * i, value);
}

// --- bit depth enhancement, which no scan uses

void pie_bde_set_bypass(bool on)
{
    register_set_bit(PIE_BDE_CFG, pie_bypass_bit, on);
}

void pie_bde_set_cpu_access(bool on)
{
    register_set_bit(PIE_BDE_CFG, bde_access_bit, on);
}

void pie_bde_set_lut(int mode, const std::uint32_t *lut)
{
    // This overwrites the whole register. Bit 2 set here outlasts the load, because the last step
    // clears only the bits of bde_open.
    bus_write32(PIE_BDE_CFG, mode == 2 ? bde_open : bde_open | bde_not_mode_2);
    for (std::uint32_t i = 0; i < pie_bde_lut_words; ++i) {
        std::uint32_t address = PIE_BDE_LUT + 4 * i;
        // A table that was loaded before must be cleared by a reset first, or this halts at its
        // first nonzero entry.
        DBG_ASSERT_TEXT_VALUE("*ptr32==0", bus_read32(address) == 0, address);
        bus_write32(address, lut[i] & 0x3FFF);
    }
    bus_write_bits(PIE_BDE_CFG, bde_open, 0);  // neither access nor bypass
}

// --- colour spaces

void pie_csc_set_bypass(bool on)
{
    // Bit 0, and others whose meaning nobody knows.
    constexpr struct {
        // 0x09 is bits 0 and 3, 0x43 is bits 0, 1 and 6, and 0x23 is bits 0, 1 and 5. Bit 4 of the
        // RGB register, the processor's access, isn't among them and keeps its state.
        std::uint32_t address, bits;
    } converters[] = {{PIE_CSC_RGB_CCR, 0x09}, {PIE_CSC_ESR_CCR, 0x43}, {PIE_CSC_YCC_CCR, 0x23}};
    for (const auto &converter : converters)
        bus_write_bits(converter.address, converter.bits, on ? converter.bits : 0);
}

void pie_csc_set_cpu_access(bool on)
{
    register_set_bit(PIE_CSC_RGB_CCR, csc_access_bit, on);
}

void pie_csc_set_lut(const std::uint32_t *lut_data, int lut)
{
    // The red and RGB names share the value 0, so a check of the range covers all four names.
    DBG_ASSERT_TEXT("lut==PIE_CSC_RGB_LUT || lut==PIE_CSC_RED_LUT || lut==PIE_CSC_GREEN_LUT || "
                    "lut==PIE_CSC_BLUE_LUT",
                    lut >= PIE_CSC_RED_LUT && lut <= PIE_CSC_BLUE_LUT);
    auto color = static_cast<std::uint32_t>(lut);
    for (std::uint32_t i = 0; i < pie_csc_lut_words; ++i)
        bus_write32(PIE_CSC_LUTS + color * pie_csc_lut_bytes + 4 * i, lut_data[i] & 0x3FF);
    // The entry for higher values sits in a register per colour, 4 bytes apart: blue, number 2,
    // uses PIE_CSC_RED_OVERFLOW + 8.
    bus_write32(PIE_CSC_RED_OVERFLOW + 4 * color, lut_data[pie_csc_lut_words] & 0x3FF);
}

void pie_csc_setup()
{
    const scanvar &sv = scanvar_current();
    // The RGB converter needs access as well as bypass, for its curves. The other two have only a
    // matrix, and bypass is enough for them.
    bus_write32(PIE_CSC_RGB_CCR, csc_open);
    load_matrix(PIE_CSC_RGB_MATRIX, sv.csc_rgb_matrix);
    // The common curve counts only if no colour has its own. If just red has one, green and blue
    // keep the tables they had.
    if (sv.csc_rgb_lut_valid && !sv.csc_r_lut_valid && !sv.csc_g_lut_valid && !sv.csc_b_lut_valid) {
        for (int lut : {PIE_CSC_RED_LUT, PIE_CSC_GREEN_LUT, PIE_CSC_BLUE_LUT})
            load_curve(sv.csc_rgb_lut, lut);
    }
    if (sv.csc_r_lut_valid)
        load_curve(sv.csc_r_lut, PIE_CSC_RED_LUT);
    if (sv.csc_g_lut_valid)
        load_curve(sv.csc_g_lut, PIE_CSC_GREEN_LUT);
    if (sv.csc_b_lut_valid)
        load_curve(sv.csc_b_lut, PIE_CSC_BLUE_LUT);
    // Writing 0 ends bypass and access at once. If the settings ask for bypass, the register stays
    // at csc_open.
    if (!sv.csc_rgbsrgb_bypass)
        bus_write32(PIE_CSC_RGB_CCR, 0);

    bus_write32(PIE_CSC_ESR_CCR, pie_bypass);
    load_matrix(PIE_CSC_ESR_MATRIX, sv.csc_rgbycc_matrix);
    if (!sv.csc_rgbycc_bypass)
        bus_write32(PIE_CSC_ESR_CCR, 0);
    bus_write32(PIE_CSC_YCC_CCR, pie_bypass);
    load_matrix(PIE_CSC_YCC_MATRIX, sv.csc_yccrgb_matrix);
    if (!sv.csc_yccrgb_bypass)
        bus_write32(PIE_CSC_YCC_CCR, 0);
}

// --- tones

void pie_tcns_set_bypass(bool on)
{
    register_set_bit(PIE_TCNS_CR, pie_bypass_bit, on);
}

void pie_tcns_set_cpu_access(bool on)
{
    register_set_bit(PIE_TCNS_CR, tcns_access_bit, on);
}

void pie_tcns_set_lut(const std::uint32_t *lut)
{
    // Entries go in unmasked, unlike those of the other tables, so the caller must supply words in
    // the register's own layout.
    for (std::uint32_t i = 0; i < PIE_TCNS_LUT_SIZE; ++i)
        bus_write32(PIE_TCNS_LUT + 4 * i, lut[i]);
}

void pie_tcns_setup()
{
    const scanvar &sv = scanvar_current();
    // Rows bypass the table for as long as it is being written.
    pie_tcns_set_bypass(true);
    pie_tcns_set_cpu_access(true);
    if (sv.tcns_lut_valid && sv.tcns_lut.data)
        pie_tcns_set_lut(sv.tcns_lut.data);
    pie_tcns_set_bypass(false);
    pie_tcns_set_cpu_access(false);
}
