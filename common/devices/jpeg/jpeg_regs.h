// jpeg_regs.h: the registers of the JPEG codec.
//
//     encoding   pixel input ─ formatter (pogo) ─ colour converter ─ core ─ JPEG output
//     decoding   JPEG input ─ core ─ colour converter ─ formatter (depogo) ─ pixel output
//
// Each input and output is a UDMA engine with a DMA core at udma_core_offset.
#pragma once

#include <array>
#include <cstdint>

#include "common/devices/udma/udma.h"
#include "kits/board/bus.h"

// The codec's interrupt source, and the first slot that it may get (see irq.h).
constexpr unsigned jpeg_interrupt = 16, jpeg_interrupt_slot = 16;

constexpr std::uint32_t jpeg_core_base = 0xF9210000;
constexpr std::uint32_t jpeg_top_base = 0xF9212000;
constexpr std::uint32_t jpeg_csc_base = 0xF9213000;
constexpr std::uint32_t jpeg_pogo_base = 0xF9214000;
constexpr std::uint32_t jpeg_pogo_idma_base = 0xF9215000;
constexpr std::uint32_t jpeg_depogo_base = 0xF9216000;
constexpr std::uint32_t jpeg_pogo_odma_base = 0xF9217000;
constexpr std::uint32_t jpeg_idma_base = 0xF9218000;
constexpr std::uint32_t jpeg_odma_base = 0xF9219000;

// Blocks that exist once: these are addresses.
enum jpeg_register : std::uint32_t {
    JPEG_IRQ_EN = jpeg_core_base + 0x00,
    JPEG_IRQ_PEND = jpeg_core_base + 0x04,
    JPEG_IRQ_ACK = jpeg_core_base + 0x08,
    JPEG_CR = jpeg_core_base + 0x10,
    JPEG_IMAGE = jpeg_core_base + 0x14,    // bits 28 and 29: bytes a pixel, minus 1
    JPEG_DIM = jpeg_core_base + 0x18,      // lines << 16 | pixels
    JPEG_PAD = jpeg_core_base + 0x1C,      // pixels that are added to each decoded row
    JPEG_PAD_VAL = jpeg_core_base + 0x20,  // and their value before the colour converter
    JPEG_SUB = jpeg_core_base + 0x24,      // a byte for each component: v_m1 << 4 | h_m1
    JPEG_HUFF = jpeg_core_base + 0x28,     // AC selectors << 4 | DC selectors
    JPEG_HUFF_CODE_EN_DC = jpeg_core_base + 0x2C,
    JPEG_HUFF_CODE_EN_AC = jpeg_core_base + 0x30,
    JPEG_RESTART = jpeg_core_base + 0x34,
    JPEG_QUANT = jpeg_core_base + 0x38,       // two bits for each component
    JPEG_ECS_OFFSET = jpeg_core_base + 0x3C,  // where the entropy-coded data begins in the input
    JPEG_VERSION = jpeg_core_base + 0x80,
    JPEG_STATUS0 = jpeg_core_base + 0x88,  // the first of jpeg_status_words
    // Tables, which can be reached only with jpeg_cr_tables set.
    JPEG_HUFF_FCODE = jpeg_core_base + 0x100,
    JPEG_HUFF_LCODE = jpeg_core_base + 0x200,
    JPEG_HUFF_PTR = jpeg_core_base + 0x300,
    JPEG_HUFF_SYM = jpeg_core_base + 0x800,
    JPEG_Q_TABLE = jpeg_core_base + 0x1000,  // in zig-zag order
    JPEG_LEN_CODE = jpeg_core_base + 0x1800,

    JPEG_TOP_IRQ_PEND = jpeg_top_base + 0x00,
    JPEG_TOP_CR = jpeg_top_base + 0x04,
    JPEG_TOP_VERSION = jpeg_top_base + 0x08,
    JPEG_TOP_VERSION_MINOR = jpeg_top_base + 0x0C,

    JPEG_CSC_CCR = jpeg_csc_base + 0x00,
    JPEG_CSC_MATRIX = jpeg_csc_base + 0x100,
};

constexpr unsigned jpeg_status_words = 10;

constexpr std::uint32_t jpeg_status(unsigned number)
{
    return JPEG_STATUS0 + 4 * number;
}

// Offsets in the formatters (POGO), and in the DMA cores of inputs (ICOR) and outputs (OCOR). The
// first three of each core enable, show and clear its interrupts.
enum jpeg_offset : std::uint32_t {
    POGO_CFG = 0x00,
    POGO_VERSION = 0x08,

    ICOR_IIER = 0x04,
    ICOR_IIPR = 0x08,
    ICOR_IICR = 0x0C,
    ICOR_ILWR = 0x14,  // bytes a row
    ICOR_IRHR = 0x18,  // rows of an MCU

    OCOR_OIER = 0x04,
    OCOR_OIPR = 0x08,
    OCOR_OICR = 0x0C,
    OCOR_OLWR = 0x14,  // bytes a row
    OCOR_OTR0 = 0x1C,  // bytes that the chain has written
    // The JPEG output shows and clears its interrupts here instead.
    OCOR_JPEG_PENDING = 0x10,
    OCOR_JPEG_CLEAR = 0x14,
};

constexpr std::uint32_t jpeg_all_bits = 0xFFFFFFFF;

// Bits of JPEG_CR.
constexpr std::uint32_t jpeg_cr_encode = 1u << 0;   // else it decodes
constexpr std::uint32_t jpeg_cr_header = 1u << 12;  // the core writes or reads the file's header
constexpr std::uint32_t jpeg_cr_tables = 1u << 30;  // opens the tables to the processor
constexpr std::uint32_t jpeg_cr_reset = 1u << 31;   // in JPEG_TOP_CR too

// Bits of the core's interrupt registers.
constexpr std::uint32_t jpeg_irq_encoded = 1u << 0;
constexpr std::uint32_t jpeg_irq_decoded = 1u << 1;
constexpr std::uint32_t jpeg_irq_eoi = 1u << 2;      // the image has ended
constexpr std::uint32_t jpeg_irq_non_eoi = 1u << 3;  // it has stopped before that
constexpr std::uint32_t jpeg_irq_unknown = 1u << 4;  // nobody knows what it means
constexpr std::uint32_t jpeg_irq_multiple_codes = 1u << 28;
constexpr std::uint32_t jpeg_irq_no_code = 1u << 29;
constexpr std::uint32_t jpeg_irq_eoi_error = 1u << 30;
constexpr std::uint32_t jpeg_irq_restart_error = 1u << 31;
constexpr std::uint32_t jpeg_irq_errors =
    jpeg_irq_multiple_codes | jpeg_irq_no_code | jpeg_irq_eoi_error | jpeg_irq_restart_error;

// Interrupts of the UDMA engines, beside those in udma.h.
constexpr std::uint32_t jpeg_udma_int_write_error = 1u << 3;
constexpr std::uint32_t jpeg_udma_int_read_error = 1u << 4;
constexpr std::uint32_t jpeg_udma_int_out_of_range = 1u << 5;
// Interrupts of the DMA cores.
constexpr std::uint32_t jpeg_core_int_end = 1u << 0;
constexpr std::uint32_t jpeg_core_int_length_error = 1u << 1;

// UDMA_UCR of an engine that is enabled, with bursts of 16 beats.
constexpr std::uint32_t jpeg_udma_on = 0x5;

// Values of JPEG_CSC_CCR.
constexpr std::uint32_t jpeg_csc_to_ycc = 0x20;
constexpr std::uint32_t jpeg_csc_to_rgb = 0x40;
constexpr std::uint32_t jpeg_csc_bypass = 0x63;

// The matrices of JFIF, row by row: two's complement of 14 bits, 12 of them the fraction.
using jpeg_csc_matrix = std::array<std::uint32_t, 9>;
constexpr jpeg_csc_matrix jpeg_rgb_to_ycc{0x4C8, 0x964, 0x1D2,  0x3D4D, 0x3AB3,
                                          0x800, 0x800, 0x394D, 0x3EB3};
constexpr jpeg_csc_matrix jpeg_ycc_to_rgb{0x1000, 0,      0x166E, 0x1000, 0x3A7E,
                                          0x3493, 0x1000, 0x1C5A, 0x3FFF};

// The low byte of a formatter's POGO_CFG for pixels of so many bytes. Bits 0 to 2 seem to be the
// format, as in the scanner's PIE_POGOIZER_CFG. What the others mean isn't known.
constexpr std::uint32_t jpeg_pogo_format(int pixel_bytes)
{
    return pixel_bytes == 1 ? 0x70 : pixel_bytes == 3 ? 0x79 : 0x7A;
}
constexpr std::uint32_t jpeg_pogo_rgb = 1;  // the format of 3 bytes, without the other bits
constexpr std::uint32_t jpeg_depogo_mode = 3u << 8;  // added for the decoder's

inline void jpeg_set_cr(std::uint32_t bits, bool on)
{
    bus_write_bits(JPEG_CR, bits, on ? bits : 0);
}

template <typename Words>
void jpeg_write_words(std::uint32_t address, const Words &words)
{
    for (std::uint32_t word : words) {
        bus_write32(address, word);
        address += sizeof word;
    }
}
