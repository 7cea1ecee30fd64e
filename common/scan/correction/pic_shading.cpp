/*
 * Corrects pixels with a table that holds one 32-bit entry for each: this code packs the entries,
 * sets how the stage reads them, and runs the DMA that fetches them. pic_prnudsnu_dma_set_block()
 * must come before the other DMA calls that use the descriptor, because it allocates it;
 * pic_prnudsnu_reset() does this on the way. After a reset, the table's address and length go into
 * the descriptor, and only then may the DMA start. The bypass bits are separate from all this, and
 * the configuration leaves them as they are.
 */
#include "common/scan/correction/pic_shading.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/devices/registers/registers.h"
#include "common/scan/buffers/ddma_engine.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/correction/pic_parts.h"
#include "common/scan/mechanism/scan.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

enum shading_register : std::uint32_t {
    PDCR1 = pic_shading_base + 0x24,
    PDCR2 = pic_shading_base + 0x34,
    PDR38 = pic_shading_base + 0x38,
    QUAD = pic_shading_base + 0x3C,
    DOFF = pic_shading_base + 0x40,
    DMULT = pic_shading_base + 0x44,
    POFF = pic_shading_base + 0x48,
    PMULT = pic_shading_base + 0x4C,
};

// Bits of PDCR2. The reset sets bypass_all and clears the others, so a part that is to stay out
// needs its own bit set before bypass_all is cleared.
enum bypass_bit : unsigned {
    bypass_bpr = 0,
    bypass_dsnu = 1,
    bypass_prnu = 2,
    pdcr2_bit3 = 3,
    bypass_quad = 4,
    bypass_all = 8,
};

// Fields of PDCR1.
constexpr register_place lut_bits_field{23, 3};
// Colours 0, 1 and 2 start at bits 0, 8 and 16. A colour of 3 would start at bit 24, inside
// lut_bits_field.
constexpr register_place extra_prnu_bits_field(unsigned color)
{
    return {8 * color, 3};
}
// Field of PDCR2.
constexpr register_place pdcr2_bits_field{12, 3};
// Fields of DMULT and PMULT.
constexpr register_place shift_field{16, 4}, mult_field{0, 16};
// Fields of QUAD.
constexpr register_place sf1_field{8, 8}, sf2_field{16, 8}, extra_field{0, 3};

// What the block wants after a reset, from its first register on and in PDR38. Nobody knows what
// these mean.
constexpr std::uint32_t first_words[] = {0, 0, 0x200, 0x200, 0x200, 0, 0x200, 0x200, 0x200};
// PDR38 is written by itself, as first_words covers offsets 0x00 to 0x20 and ends just before
// PDCR1.
constexpr std::uint32_t pdr38_after_reset = 0x38;

constexpr std::uint32_t dma = pic_shading_dma_base;
constexpr std::uint32_t line_width_valid = 1u << 31;
// The width has the low 20 bits of the line size register.
constexpr std::uint32_t line_width_mask = 0x000FFFFF;

// The selected sensor. There is only one, so nothing depends on these.
std::uint32_t prnudsnu_block;
std::uint32_t dma_block;

// Null until the first pic_prnudsnu_dma_set_block(), then kept and used again for each table.
ddma_descriptor *dma_descriptor;  // of the table

// The registers' code for the bits of a table entry. `unknown` is a number that the register has no
// code for.
std::uint32_t code_of_bits(std::uint32_t bits, std::uint32_t unknown)
{
    // Known are the multiples of 4 from 12 to 32, less the one that the caller rules out.
    bool is_known = bits >= 12 && bits <= 32 && bits % 4 == 0 && bits != unknown;
    if (!is_known)
        scanlog_print1("Unsupported number of bits: %d", bits);
    DBG_ASSERT_VALUE(is_known, bits);
    // 12 bits give 0, 24 give 3 and 32 give 5, so the code fits a field of three bits.
    return (bits - 12) / 4;
}

// Shared by the two corrections, whose offsets differ in width. The bits of the offset register
// outside `offset_mask` are kept. `offset` is not masked, so it must fit the mask or it would
// change those bits.
void set_mult_offset(std::uint32_t mult_register, std::uint32_t offset_register,
                     std::uint32_t offset_mask, std::uint32_t mult, std::uint32_t shift,
                     std::uint32_t offset)
{
    register_set(mult_register, {shift_field(shift), mult_field(mult)});
    bus_write32(offset_register, (bus_read32(offset_register) & ~offset_mask) | offset);
}

}  // namespace

void pic_prnudsnu_reset()
{
    // Comes first because it allocates the descriptor if there is none yet. Passing the current
    // block keeps the selection.
    pic_prnudsnu_dma_set_block(dma_block);
    // The DMA stops before the stage's own registers change under it.
    pic_prnudsnu_dma_enable(false);
    pic_prnudsnu_dma_reset();
    bus_write32(PDCR1, 0);
    // Writes the whole register: the separate bypass bits and the bit count are cleared, and have
    // to be set again after each reset.
    bus_write32(PDCR2, 1u << bypass_all);
    bus_write32(PDR38, pdr38_after_reset);
    for (unsigned i = 0; i < std::size(first_words); ++i)
        bus_write32(pic_shading_base + 4 * i, first_words[i]);
}

void pic_prnudsnu_set_block(std::uint32_t block)
{
    DBG_ASSERT_TEXT_VALUE("block < sensor_num", block < scan_num_blocks, block);
    scanlog_print2("%s prnudsnu_regs is %#x\n", __func__, pic_shading_base);
    // Only remembered: the register addresses are the same for each block.
    prnudsnu_block = block;
}

std::uint32_t pic_prnudsnu_get_block()
{
    return prnudsnu_block;
}

void pic_prnudsnu_set_lut_bits(std::uint32_t bits)
{
    // 0 is below the range anyway, so this rules out no size: PDCR1 has a code for 28 too.
    constexpr std::uint32_t none = 0;
    register_set(PDCR1, {lut_bits_field(code_of_bits(bits, none))});
}

void pic_prnudsnu_set_pdcr2_bits(std::uint32_t bits)
{
    // This field has no code for 28 bits, unlike the one in PDCR1.
    register_set(PDCR2, {pdcr2_bits_field(code_of_bits(bits, 28))});
}

void pic_prnudsnu_set_extra_prnu_bits(unsigned color, std::int32_t numbits)
{
    DBG_ASSERT_VALUE(numbits >= -2 && numbits <= 2, numbits);
    // 0, 1 and 2 stand for themselves, and the negative numbers follow: -2 becomes 4.
    auto code = static_cast<std::uint32_t>(numbits >= 0 ? numbits : 2 - numbits);  // -1 is 3
    register_set(PDCR1, {extra_prnu_bits_field(color)(code)});
}

void pic_prnudsnu_set_scale_prnu(unsigned, std::uint32_t multiplier)
{
    bool is_valid = multiplier >= 42 && multiplier <= 45;
    if (!is_valid)
        scanlog_print1("invalid multiplier %d", multiplier);
    DBG_ASSERT_VALUE(is_valid, multiplier);
}

void pic_prnudsnu_set_scale_dsnu(unsigned, std::uint32_t) {}

void pic_prnudsnu_set_prnu_mult_offset(std::uint32_t mult, std::uint32_t shift,
                                       std::uint32_t offset)
{
    // This offset has 16 bits, the one for DSNU below only 14, so it may be 0x3FFF at most.
    set_mult_offset(PMULT, POFF, 0xFFFF, mult, shift, offset);
}

void pic_prnudsnu_set_dsnu_mult_offset(std::uint32_t mult, std::uint32_t shift,
                                       std::uint32_t offset)
{
    set_mult_offset(DMULT, DOFF, 0x3FFF, mult, shift, offset);
}

void pic_prnudsnu_set_quad(std::uint32_t sf1, std::uint32_t sf2, std::uint32_t extra)
{
    // For example, sf1 = 1, sf2 = 2 and extra = 3 go into the fields as 0x00020103.
    register_write(QUAD, {sf1_field(sf1), sf2_field(sf2), extra_field(extra)});
}

void pic_prnudsnu_set_bypass_bpr(bool on)
{
    register_set_bit(PDCR2, bypass_bpr, on);
}

void pic_prnudsnu_set_bypass_dsnu(bool on)
{
    register_set_bit(PDCR2, bypass_dsnu, on);
}

void pic_prnudsnu_set_bypass_prnu(bool on)
{
    register_set_bit(PDCR2, bypass_prnu, on);
}

void pic_prnudsnu_set_pdcr2_bit3(bool on)
{
    register_set_bit(PDCR2, pdcr2_bit3, on);
}

void pic_prnudsnu_set_bypass_quad(bool on)
{
    register_set_bit(PDCR2, bypass_quad, on);
}

void pic_prnudsnu_set_bypass_all(bool on)
{
    // The separate bypass bits keep their values meanwhile, and count again once this one is off.
    register_set_bit(PDCR2, bypass_all, on);
}

bool pic_prnudsnu_get_bypass_prnu()
{
    return bus_read32(PDCR2) >> bypass_prnu & 1;
}

bool pic_prnudsnu_get_bypass_all()
{
    return bus_read32(PDCR2) >> bypass_all & 1;
}

// Sets the entry format and the arithmetic only. QUAD, the bypass bits and the table's DMA need
// their own calls.
void pic_prnudsnu_set_config(const prnudsnu_config &config)
{
    pic_prnudsnu_set_lut_bits(config.total_bits);
    pic_prnudsnu_set_prnu_mult_offset(config.prnu_mult, config.prnu_shift, config.prnu_offset);
    pic_prnudsnu_set_dsnu_mult_offset(config.dsnu_mult, config.dsnu_shift, config.dsnu_offset);
    for (unsigned color = 0; color < 3; ++color)
        pic_prnudsnu_set_extra_prnu_bits(color, config.extra_prnu_bits[color]);
    for (unsigned color = 0; color < 3; ++color)
        pic_prnudsnu_set_scale_dsnu(color, config.scale_dsnu_color[color]);
    // Fixed at 32 bits whatever `config` says; total_bits goes to PDCR1 alone.
    pic_prnudsnu_set_pdcr2_bits(32);
}

void pic_prnudsnu_encode_lut(std::uint32_t total_bits, std::int32_t extra_prnu_bits,
                             std::uint32_t num_pixels, const std::uint16_t *prnu,
                             const std::uint16_t *dsnu, const std::uint8_t *quad,
                             std::span<std::uint8_t> lut)
{
    // This is the one layout that is packed here: 8 bits of quad, 12 of PRNU and 12 of DSNU, from
    // the top down. `lut` needs four bytes for each pixel, and the three inputs a value for each.
    DBG_ASSERT(total_bits == 32);
    DBG_ASSERT(extra_prnu_bits == 0);
    DBG_ASSERT_TEXT("curr_byte < prnudsnu_lut_num_entries", lut.size() / 4 >= num_pixels);
    for (std::uint32_t i = 0; i < num_pixels; ++i) {
        // quad 0x12, PRNU 0x345 and DSNU 0x678 make 0x12345678. Higher bits of a PRNU or DSNU
        // value are cut off, so that they can't spill into the neighbouring field.
        std::uint32_t entry =
            std::uint32_t{quad[i]} << 24 | (prnu[i] & 0xFFFu) << 12 | (dsnu[i] & 0xFFFu);
        // Copied as bytes because `lut` need not be aligned for words. The entry keeps the
        // processor's byte order; pd_lut_swap32() turns it round.
        std::memcpy(&lut[4 * i], &entry, sizeof entry);
    }
    scanlog_hex_dump(lut.data(),
                     static_cast<std::uint32_t>(std::min<std::size_t>(lut.size(), 128)));
}

void pd_lut_swap32(std::span<std::uint8_t> lut)
{
    if (lut.size() % 4 != 0)
        scanlog_print1("%s not 4-byte aligned!\n", __func__);
    // The bytes 78 56 34 12 become 12 34 56 78, and a second call would undo that. One to three
    // bytes left at the end stay as they are: of 10 bytes, the last two.
    for (; lut.size() >= 4; lut = lut.subspan(4))
        std::reverse(lut.begin(), lut.begin() + 4);
}

void pic_prnudsnu_dump()
{
    scanlog_print1("PDCR1=0x%08lx PDCR2=0x%08lx\n", bus_read32(PDCR1), bus_read32(PDCR2));
    scanlog_print1("QUAD=0x%08lx\n", bus_read32(QUAD));
    scanlog_print1("DOFF=0x%08lx DMULT=0x%08lx POFF=0x%08lx PMULT=0x%08lx\n", bus_read32(DOFF),
                   bus_read32(DMULT), bus_read32(POFF), bus_read32(PMULT));
}

void pic_prnudsnu_dma_set_block(std::uint32_t block)
{
    DBG_ASSERT_VALUE(block == 0, block);
    // Allocates once; later calls find the descriptor and only select the block.
    if (!dma_descriptor) {
        SCANERR scerr = ddma_descriptor_alloc_single(dma_descriptor);
        if (scerr != SCANERR_NONE)
            scanlog_print1("%s unable to alloc prnudsnu descriptor scerr=%d\n", __func__, scerr);
        DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    }
    scanlog_print2("%s switched to sensor %d\n", __func__, block);
    dma_block = block;
}

std::uint32_t pic_prnudsnu_dma_get_block()
{
    return dma_block;
}

void pic_prnudsnu_dma_enable(bool on)
{
    register_set_bit(dma + ddma_cfg, ddma_cfg_enable_bit, on);
}

void pic_prnudsnu_dma_reset()
{
    pic_prnudsnu_dma_enable(false);
    // The engine is reset while disabled. Then old interrupts are acknowledged and all causes
    // masked, and the status must read idle.
    ddma_engine_reset(dma, ddma_reader_reset, 1);
    bus_write32(dma + ddma_int_ack, ~0u);
    bus_write32(dma + ddma_int_en, 0);
    // This clears the valid bit as well, so the length must be set again before the next start.
    // The descriptor itself is left alone.
    bus_write32(dma + ddma_line_size, 0);
    std::uint32_t status = bus_read32(dma + ddma_status);
    DBG_ASSERT_TEXT_VALUE("idma2d_regs->status==num32", status == DDMA_STATUS_IDLE, status);
}

void pic_prnudsnu_dma_set_lut(const std::uint8_t *lut)
{
    std::uint32_t lut_addr = bus_address(lut);
    // The engine gets the address of the caller's table, not a copy, so the table must stay in
    // place for as long as the DMA reads it.
    DBG_ASSERT_TEXT("((uint32_t)lut_addr & ~ICE_DMA_BYTE_ALIGN_MASK) == 0",
                    ICE_DMA_IS_ALIGNED(lut_addr));
    dma_descriptor->src_addr = dma_descriptor->fw_src_addr = lut_addr;
    // The descriptor names itself as its successor, a ring of one, so no other descriptor is
    // needed.
    dma_descriptor->fw_next_descriptor_addr = dma_descriptor->dma_ptr_self;
    // Ownership passes to the block last, once the addresses are in place.
    dma_descriptor->config_flags |= DDMA_DESCRIPTOR_CONFIG_OWNER_BLOCK;
}

void pic_prnudsnu_dma_set_length(std::uint32_t len)
{
    // The length is kept twice, in the descriptor and in the engine's line size, and both must
    // agree. `len` is not masked and must fit 20 bits. After a reset, 0x2000 gives 0x80002000.
    dma_descriptor->length = len;
    bus_write32(dma + ddma_line_size,
                line_width_valid | (bus_read32(dma + ddma_line_size) & ~line_width_mask) | len);
}

std::uint32_t pic_prnudsnu_dma_get_length()
{
    return dma_descriptor->length;
}

void pic_prnudsnu_dma_start()
{
    // The reset masked all causes, so this one has to be switched on again at each start. The
    // table and its length must be set by now, as the engine begins with this descriptor.
    bus_write32(dma + ddma_int_en, DDMA_INT_NOT_OWNED);  // only a fault interrupts
    ddma_engine_start_at(dma, dma_descriptor);
}

void pic_prnudsnu_dma_dump()
{
    auto read = [](std::uint32_t offset) { return bus_read32(dma + offset); };
    scanlog_print1("      cfg=%08x   status=%08x line_width=%08x\n", read(ddma_cfg),
                   read(ddma_status), read(ddma_line_size));
    scanlog_print1("   int_en=%08x   int_st=%08x\n", read(ddma_int_en), read(ddma_int_pend));
    scanlog_print1("desc_read=%08x xfer_len=%08x   xferaddr=%08x\n", read(ddma_desc_read),
                   read(ddma_xfer_len), read(ddma_xferaddr));
    ddma_descriptor_dump(dma_descriptor);
}
