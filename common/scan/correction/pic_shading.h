// pic_shading.h: the stage of PIC that evens out the sensor's pixels. Each has a dark level (DSNU),
// a gain (PRNU) and perhaps a quadratic coefficient, in a table that a DMA reads.
//
// A table has an entry for each pixel between the margins, and a colour scan's has three planes of
// them. An entry of 24 bits is, in memory:
//
//     byte 0   dark level, bits 0-7
//     byte 1   dark level, bits 8-11; above them gain, bits 0-3
//     byte 2   gain, bits 4-11
//
// One of 32 bits ends with the quadratic coefficient: bit 7 is its sign.
#pragma once

#include <cstdint>
#include <span>

// Selects the sensor whose pixels the stage corrects. There is one, number 0.
void pic_prnudsnu_set_block(std::uint32_t block);
std::uint32_t pic_prnudsnu_get_block();

// The bits of an entry: 12, 16, 20, 24, 28 or 32. Two registers hold them; the second, PDCR2, has
// no code for 28.
void pic_prnudsnu_set_lut_bits(std::uint32_t bits);
void pic_prnudsnu_set_pdcr2_bits(std::uint32_t bits);
// So many bits of an entry go from the dark level to the gain: -2 to 2, for a colour from 0 to 2.
void pic_prnudsnu_set_extra_prnu_bits(unsigned color, std::int32_t numbits);
// These two change nothing, since the block has no field for them. A multiplier is 42 to 45.
void pic_prnudsnu_set_scale_prnu(unsigned color, std::uint32_t multiplier);
void pic_prnudsnu_set_scale_dsnu(unsigned color, std::uint32_t scale);

// The stage uses (value * mult >> shift) + offset for each gain and each dark level. The offset of
// dark levels has 14 bits, and the block ignores those above them.
void pic_prnudsnu_set_prnu_mult_offset(std::uint32_t mult, std::uint32_t shift,
                                       std::uint32_t offset);
void pic_prnudsnu_set_dsnu_mult_offset(std::uint32_t mult, std::uint32_t shift,
                                       std::uint32_t offset);
// The quadratic correction: its strength, and how soon above black it has reached that. Nobody
// knows what `extra` means.
void pic_prnudsnu_set_quad(std::uint32_t sf1, std::uint32_t sf2, std::uint32_t extra);

void pic_prnudsnu_set_bypass_bpr(bool on);  // the replacement of bad pixels
void pic_prnudsnu_set_bypass_dsnu(bool on);
void pic_prnudsnu_set_bypass_prnu(bool on);
void pic_prnudsnu_set_pdcr2_bit3(bool on);  // nobody knows what it means; calibration sets it
void pic_prnudsnu_set_bypass_quad(bool on);
void pic_prnudsnu_set_bypass_all(bool on);
bool pic_prnudsnu_get_bypass_prnu();
bool pic_prnudsnu_get_bypass_all();

// Arguments for the functions above.
struct prnudsnu_config {
    std::uint8_t total_bits;  // of an entry
    std::int8_t extra_prnu_bits[3];
    std::uint8_t scale_prnu_color[3];
    std::uint8_t scale_dsnu_color[3];
    std::uint32_t quad_sf1, quad_sf2, quad_extra;  // quad_sf1 0: no quadratic correction
    std::uint32_t prnu_mult, prnu_shift, prnu_offset;
    std::uint32_t dsnu_mult, dsnu_shift, dsnu_offset;
};
// Sets the table's format and its scaling, but PDCR2 always for entries of 32 bits. The quadratic
// factors and the bypasses are set apart.
void pic_prnudsnu_set_config(const prnudsnu_config &config);

// Packs entries of 32 bits: `total_bits` must be 32, and `extra_prnu_bits` 0. The table must be
// large enough.
void pic_prnudsnu_encode_lut(std::uint32_t total_bits, std::int32_t extra_prnu_bits,
                             std::uint32_t num_pixels, const std::uint16_t *prnu,
                             const std::uint16_t *dsnu, const std::uint8_t *quad,
                             std::span<std::uint8_t> lut);
// Reverses the bytes of each 32-bit word.
void pd_lut_swap32(std::span<std::uint8_t> lut);

void pic_prnudsnu_dump();

// --- the DMA that reads the table: reset it, name the table, enable and start it

// The sensor's number, as above.
void pic_prnudsnu_dma_set_block(std::uint32_t block);
std::uint32_t pic_prnudsnu_dma_get_block();
void pic_prnudsnu_dma_enable(bool on);
void pic_prnudsnu_dma_reset();
// The table begins at a multiple of 32 bytes.
void pic_prnudsnu_dma_set_lut(const std::uint8_t *lut);
// In bytes.
void pic_prnudsnu_dma_set_length(std::uint32_t len);
std::uint32_t pic_prnudsnu_dma_get_length();
void pic_prnudsnu_dma_start();
void pic_prnudsnu_dma_dump();
