// pie_dump.cpp: PIE's registers and tables on the console, for debug commands.
#include "common/base/debug/dbg.h"
#include "common/devices/registers/registers.h"
#include "common/scan/enhancement/pie_driver.h"
#include "common/scan/quality/tables.h"
#include "kits/board/bus.h"

namespace {

constexpr int tones_per_line = 4;
constexpr int filter_words_per_line = 4;

// Reads all the words before it prints the first, so that console output doesn't come between the
// reads. `words` must not exceed the 256 that the copy holds.
void dump_registers(std::uint32_t address, int words)
{
    std::uint32_t copy[pie_csc_lut_words];  // the longest of them
    for (int i = 0; i < words; ++i)
        copy[i] = bus_read32(address + 4 * static_cast<std::uint32_t>(i));
    pie_dump_words(copy, words);
}

}  // namespace

void pie_dump_words(const std::uint32_t *words, int count)
{
    // A line ends after every eighth word and after the last: ten words give lines of eight and
    // two, and eight words give one line without an empty one after it.
    for (int i = 0; i < count; ++i)
        dbg_printf("%08lx%s", words[i], i % 8 == 7 || i == count - 1 ? "\n" : " ");
}

void pie_dump_int_counts()
{
    // A copy, so interrupts that come during the printing don't change the numbers.
    pie_int_counts_t counts = pie_get_int_counts();
    const auto &[count, rdma, wdma] = counts;
    dbg_printf("pie ints count=%d rdma=%d %d %d %d %d %d wdma=%d %d %d %d %d %d\n", count, rdma[0],
               rdma[1], rdma[2], rdma[3], rdma[4], rdma[5], wdma[0], wdma[1], wdma[2], wdma[3],
               wdma[4], wdma[5]);
}

void pie_dump()
{
    dbg_printf("PIECI IENR=0x%08x IPR=0x%08x CBIR=0x%08x PipeConfig=??\n", bus_read32(PIECI_IENR),
               bus_read32(PIECI_IPR), bus_read32(PIECI_CBIR));
}

void pie_bde_dump()
{
    dbg_printf("BDE_CFG=0x%x\n", bus_read32(PIE_BDE_CFG));
}

void pie_csc_dump()
{
    dbg_printf("CSC_RGB_CCR=0x%x CSC_ESR_CCR=0x%x CSC_YCC_CCR=0x%x\n", bus_read32(PIE_CSC_RGB_CCR),
               bus_read32(PIE_CSC_ESR_CCR), bus_read32(PIE_CSC_YCC_CCR));
    // The curves and overflow registers are read while the CPU has access. The matrices are read
    // after it has been given back.
    pie_csc_set_cpu_access(true);
    for (std::uint32_t color = 0; color < 3; ++color) {
        // A curve takes 256 words or 0x400 bytes, so green starts at 0x400 and blue at 0x800.
        dump_registers(PIE_CSC_LUTS + color * pie_csc_lut_bytes, pie_csc_lut_words);
        dump_registers(PIE_CSC_RED_OVERFLOW + color * 4, 1);
    }
    pie_csc_set_cpu_access(false);
    for (std::uint32_t matrix : {PIE_CSC_RGB_MATRIX, PIE_CSC_ESR_MATRIX, PIE_CSC_YCC_MATRIX})
        dump_registers(matrix, pie_matrix_words);
}

void pie_tcns_dump()
{
    dbg_printf("TCNS_CR=0x%x\n", bus_read32(PIE_TCNS_CR));
    dbg_printf("PIE TCNS printed MSB to LSB\n");
    pie_tcns_set_cpu_access(true);
    for (int i = 0; i < PIE_TCNS_LUT_SIZE; ++i) {
        std::uint32_t word = bus_read32(PIE_TCNS_LUT + 4 * static_cast<std::uint32_t>(i));
        // One word holds the tones for Y, Cr and Cb, a byte each.
        dbg_printf("%5d: %-3d %-3d %-3d", i, word >> tones_y_bit & 0xFF,
                   word >> tones_cr_bit & 0xFF, word >> tones_cb_bit & 0xFF);
        if (i % tones_per_line == tones_per_line - 1)
            dbg_printf("\n");
    }
    pie_tcns_set_cpu_access(false);
}

void pie_filter_dump()
{
    dbg_printf("PIE_FILTER_SCR1=0x%x PIE_FILTER_SCR2=0x%x\n", bus_read32(PIE_FILTER_SCR1),
               bus_read32(PIE_FILTER_SCR2));
    dbg_printf("PIE_FILTER_TEL1R=0x%x PIE_FILTER_TEL2R=0x%x PIE_FILTER_TEL3R=0x%x\n",
               bus_read32(PIE_FILTER_TEL1R), bus_read32(PIE_FILTER_TEL2R),
               bus_read32(PIE_FILTER_TEL3R));
}

void pie_filter_lut_dump()
{
    // The table is read under CPU access, which must end again below, since setup and reset leave
    // it off too.
    pie_filter_set_cpu_access(true);
    // Each pass reads four entries, so the table's size must be a multiple of four, or the last
    // line would read past its end.
    for (std::uint32_t i = 0; i < PIE_FILTER_LUT_SIZE; i += filter_words_per_line) {
        std::uint32_t entry = PIE_FILTER_LUT + 4 * i;
        dbg_printf("0x%x 0x%x 0x%x 0x%x\n", bus_read32(entry), bus_read32(entry + 4),
                   bus_read32(entry + 8), bus_read32(entry + 12));
    }
    pie_filter_set_cpu_access(false);
}
