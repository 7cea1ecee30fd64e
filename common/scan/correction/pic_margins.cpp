/*
 * Programs the margin cut and the chip gap filler, each of which has its own bypass bit that the
 * setters for values leave alone. A margin goes into three colour registers at once, and the
 * getters check that the three still agree before they take a value out. pic_marg_calc_fit()
 * touches no register: it works out a right edge that suits the DMA, for the caller to program
 * afterwards. Gap positions and gap sizes are set by separate calls, and both resets go into
 * bypass before they clear anything. The registers hold all the state.
 */
#include "common/scan/correction/pic_margins.h"

#include <algorithm>
#include <numeric>

#include "common/base/debug/assert.h"
#include "common/devices/registers/registers.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/correction/pic_parts.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

enum margin_register : std::uint32_t {
    LRCR = pic_margins_base + 0x00,
    LRMR0 = pic_margins_base + 0x04,
    LRMR1 = pic_margins_base + 0x08,
    LRMR2 = pic_margins_base + 0x0C,
};
constexpr std::uint32_t margin_registers[] = {LRMR0, LRMR1, LRMR2};  // one for each colour
constexpr unsigned margins_bypass_bit = 31;
constexpr unsigned margins_written_bit = 30;  // set after each change
// Both margins share one register: left 10 and right 1009 read as 0x03F1000A.
constexpr register_place left_margin{0, 16}, right_margin{16, 16};

enum chipgap_register : std::uint32_t {
    CFG = pic_chipgap_base + 0x00,
    LOCAT = pic_chipgap_base + 0x04,
    INSERT0 = pic_chipgap_base + 0x08,
    REV0 = pic_chipgap_base + 0x18,
    REV1 = pic_chipgap_base + 0x1C,
};
constexpr unsigned chipgap_bypass_bit = 0;
// Fields of LOCAT.
constexpr register_place first_gap_field{0, 16}, gap_distance_field{16, 16};
constexpr unsigned insert_registers = 4;
constexpr unsigned gaps_per_register = 4;
constexpr std::uint32_t insert_bits = 0x0F0F0F0F;

// Changes one margin in all three colours and leaves the other as it is. The written bit comes
// last, when the three registers hold the same value again.
void set_margin(register_place margin, std::uint32_t pixel)
{
    for (std::uint32_t address : margin_registers)
        register_set(address, {margin(pixel)});
    register_set_bit(LRCR, margins_written_bit, true);
}

// Returns the whole register, with both margins in it. One value can stand for all colours only
// because set_margin() writes them alike, which the assertions check.
std::uint32_t read_margins()
{
    std::uint32_t margins = bus_read32(LRMR0);
    DBG_ASSERT_TEXT("PIC_LRMARGIN0_LRMR0==PIC_LRMARGIN0_LRMR1", margins == bus_read32(LRMR1));
    DBG_ASSERT_TEXT("PIC_LRMARGIN0_LRMR1==PIC_LRMARGIN0_LRMR2", margins == bus_read32(LRMR2));
    return margins;
}

// INSERT1 to INSERT3 follow INSERT0 in steps of 4, at 0x0C, 0x10 and 0x14, and end just below
// REV0. So `number` must stay under insert_registers.
constexpr std::uint32_t insert_register(unsigned number)
{
    return INSERT0 + 4 * number;
}

}  // namespace

void pic_marg_reset()
{
    // The same registers exist a second time, 0x17000 higher. Only the reset reaches them; the
    // setters and getters here work on the first block.
    constexpr std::uint32_t to_second_block = pic_second_margins_base - pic_margins_base;
    for (std::uint32_t offset : {0u, to_second_block}) {
        // Writes the whole register, so the written bit goes too. Bypass comes first because the
        // zeros that follow are no usable margins: pic_marg_set_right() takes nothing below 4.
        bus_write32(LRCR + offset, 1u << margins_bypass_bit);
        for (std::uint32_t address : margin_registers)
            bus_write32(address + offset, 0);
    }
}

void pic_marg_set_bypass(bool on)
{
    register_set_bit(LRCR, margins_bypass_bit, on);
}

bool pic_marg_get_bypass()
{
    return bus_read32(LRCR) >> margins_bypass_bit & 1;
}

void pic_marg_set_left(std::uint32_t left)
{
    DBG_ASSERT(left <= 65535);
    set_margin(left_margin, left);
}

void pic_marg_set_right(std::uint32_t right)
{
    DBG_ASSERT(right >= 4 && right <= 65535);
    set_margin(right_margin, right);
}

std::uint32_t pic_marg_get_left()
{
    return left_margin.read_from(read_margins());
}

std::uint32_t pic_marg_get_right()
{
    return right_margin.read_from(read_margins());
}

void pic_marg_dump()
{
    pic_print_register("LRCR", "Margin Configuration Register", LRCR);
    pic_print_register("LRMR0", "Left/Right Margins Register 0", LRMR0);
    pic_print_register("LRMR1", "Left/Right Margins Register 1", LRMR1);
    pic_print_register("LRMR2", "Left/Right Margins Register 2", LRMR2);
}

SCANERR pic_marg_calc_fit(std::uint32_t left, std::uint32_t &right, std::uint32_t bits_per_pixel,
                          pic_marg_fit fit)
{
    scanlog_print2("%s left=%d right=%d bpp=%d fit=%d\n", __func__, left, right, bits_per_pixel,
                   fit);
    // Five pixels is the least: left 10 with right 14 is refused, with right 15 accepted. On this
    // error `right` keeps its value.
    if (left + 4 >= right) {
        scanlog_print1("%s width too small\n", __func__);
        return SCANERR_INVALID_PARAM;
    }
    std::uint32_t bytes_per_pixel = bits_per_pixel / 8;
    // Pixels in one DMA unit, 32 at 8 bits and 16 at 16 bits. A pixel must be at least one whole
    // byte, or this divides by zero, and its size must divide the unit evenly for the assertion
    // below to hold.
    std::uint32_t unit = ICE_DMA_BYTE_ALIGN / bytes_per_pixel;
    // At 8 bits, left 0 and right 100 give 96 when fitting down and (100 + 31) cut to 128 when
    // fitting up. Fitting up may go past the width that the caller asked for. Twenty pixels fitted
    // down become 0, still with SCANERR_NONE.
    std::uint32_t width = right - left + (fit == pic_marg_fit_up ? unit - 1 : 0);
    width -= width % unit;
    right = left + width;
    std::uint32_t bytes = width * bytes_per_pixel;
    scanlog_print2("%s new right=%d pixels_out=%d bytes_out=%#x\n", __func__, right, width, bytes);
    DBG_ASSERT_TEXT("((bits_per_pixel * num_pixels_out)/8)%ICE_DMA_BYTE_ALIGN==0",
                    ICE_DMA_IS_ALIGNED(bytes));
    return SCANERR_NONE;
}

void pic_chipgap_reset()
{
    // Bypass has to be on before the check below, which fills the registers with the largest gaps.
    pic_chipgap_set_bypass(true);
    // Checks that each register keeps four bits a byte, before it is cleared.
    for (unsigned i = 0; i < insert_registers; ++i)
        bus_write32(insert_register(i), ~0u);
    for (unsigned i = 0; i < insert_registers; ++i)
        DBG_ASSERT_TEXT_VALUE("chipgap_regs->INSERT==0x0f0f0f0f",
                              bus_read32(insert_register(i)) == insert_bits, i);
    bus_write32(CFG, 1u << chipgap_bypass_bit);
    bus_write32(LOCAT, 0);
    for (unsigned i = 0; i < insert_registers; ++i)
        bus_write32(insert_register(i), 0);
}

SCANERR pic_chipgap_get_entry(std::uint32_t, pic_chipgap_entry &entry)
{
    entry = {};
    return SCANERR_NO_ENTRY;
}

void pic_chipgap_set_bypass(bool on)
{
    register_set_bit(CFG, chipgap_bypass_bit, on);
}

void pic_chipgap_set_location(std::uint32_t first_gap_offset, std::uint32_t gap_to_gap_width)
{
    DBG_ASSERT_TEXT("first_gap_offset < (1<<16)", first_gap_offset < 1u << 16);
    DBG_ASSERT_TEXT("gap_to_gap_width < (1<<16)", gap_to_gap_width < 1u << 16);
    // Each value has half of the register, hence the limits above: offset 100 and distance 200
    // give 0x00C80064.
    register_set(LOCAT, {first_gap_field(first_gap_offset), gap_distance_field(gap_to_gap_width)});
}

void pic_chipgap_set_gaps(std::span<const std::uint8_t> gap_list)
{
    scanlog_print2("%s num_gap_list=%d\n", __func__, static_cast<int>(gap_list.size()));
    DBG_ASSERT_TEXT("num_gap_list >= 0 && num_gap_list <= 16",
                    gap_list.size() <= insert_registers * gaps_per_register);
    // Writes all four registers even for a short list, so that no gap of an earlier list stays
    // behind. The list {1, 2, 3, 4, 5} gives 0x04030201, 0x00000005, 0 and 0.
    for (unsigned i = 0; i < insert_registers; ++i) {
        std::uint32_t value = 0;
        for (unsigned k = 0; k < gaps_per_register && !gap_list.empty(); ++k) {
            // A gap has four bits of its byte; the register drops the rest, as pic_chipgap_reset()
            // checks.
            DBG_ASSERT_TEXT("(gap_list[gapidx] & ~0x0f)==0", gap_list.front() <= 15);
            value |= std::uint32_t{gap_list.front()} << 8 * k;
            gap_list = gap_list.subspan(1);
        }
        scanlog_print2("%s regidx=%d val=0x%08x\n", __func__, i, value);
        bus_write32(insert_register(i), value);
    }
    pic_chipgap_dump();
    // An empty list fails here as well, since it leaves INSERT0 at 0.
    DBG_ASSERT_TEXT("chipgap_regs->INSERT0", bus_read32(INSERT0) != 0);
}

std::uint32_t pic_chipgap_sum_gaps(std::span<const std::uint8_t> gap_list)
{
    // The start value 0u makes the sum unsigned rather than 8 bits wide; sixteen gaps of 15 add up
    // to 240.
    return std::accumulate(gap_list.begin(), gap_list.end(), 0u);
}

void pic_chipgap_dump()
{
    scanlog_print1("    CFG=0x%08lx   LOCAT=0x%08lx    REV0=0x%08lx    REV1=0x%08lx\n",
                   bus_read32(CFG), bus_read32(LOCAT), bus_read32(REV0), bus_read32(REV1));
    scanlog_print1("INSERT0=0x%08lx INSERT1=0x%08lx INSERT2=0x%08lx INSERT3=0x%08lx\n",
                   bus_read32(insert_register(0)), bus_read32(insert_register(1)),
                   bus_read32(insert_register(2)), bus_read32(insert_register(3)));
}
