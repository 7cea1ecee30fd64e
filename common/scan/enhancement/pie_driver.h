// pie_driver.h: PIE's registers, and what the sources of its driver share.
#pragma once

#include <cstdint>

#include "common/devices/registers/registers.h"
#include "common/scan/enhancement/pie.h"

// --- registers

constexpr std::uint32_t PIECI_IENR = 0xF96C0000;  // interrupts enabled
constexpr std::uint32_t PIECI_IPR = 0xF96C0004;   // interrupts pending
constexpr std::uint32_t PIECI_CBIR = 0xF96C000C;  // resets the block

constexpr std::uint32_t pie_rdma_base(std::uint8_t channel)
{
    return 0xF96C4000 + channel * 0x1000u;
}
constexpr std::uint32_t pie_wdma_base = 0xF96F0000;

// What unpacks the samples that PIE reads, and what packs the pixels that it writes.
constexpr std::uint32_t PIE_POGOIZER_CFG = 0xF96C7000;
constexpr std::uint32_t PIE_DEPOGOIZER_CFG = 0xF96F1000;
constexpr std::uint32_t PIE_DEPOGOIZER_STRIPP = 0xF96F1004;

// In PIE_POGOIZER_CFG and PIE_DEPOGOIZER_CFG: the code for 8 or 16 bits a sample.
constexpr register_place pie_sample_depth{4, 3};
constexpr std::uint32_t pie_depth_8 = 3, pie_depth_16 = 4;

// Bit depth enhancement.
constexpr std::uint32_t PIE_BDE_CFG = 0xF96C8000;
constexpr std::uint32_t PIE_BDE_LUT = 0xF96C8400;
constexpr std::uint32_t pie_bde_lut_words = 256;

// Colour spaces: curves and a matrix for the sensor's RGB, then (ESR) to YCC, and after the filter
// (YCC) back to RGB.
constexpr std::uint32_t PIE_CSC_RGB_CCR = 0xF96CC000;
constexpr std::uint32_t PIE_CSC_RGB_MATRIX = 0xF96CC100;
constexpr std::uint32_t PIE_CSC_RED_OVERFLOW = 0xF96CC400;  // green and blue follow
constexpr std::uint32_t PIE_CSC_LUTS = 0xF96CE000;          // red, green and blue
constexpr std::uint32_t pie_csc_lut_words = 256;
constexpr std::uint32_t pie_csc_lut_bytes = 4 * pie_csc_lut_words;
constexpr std::uint32_t PIE_CSC_ESR_CCR = 0xF96D0000;
constexpr std::uint32_t PIE_CSC_ESR_MATRIX = 0xF96D0100;
constexpr std::uint32_t PIE_CSC_YCC_CCR = 0xF96DC000;
constexpr std::uint32_t PIE_CSC_YCC_MATRIX = 0xF96DC100;
constexpr std::uint32_t pie_matrix_words = 9;

// Tones.
constexpr std::uint32_t PIE_TCNS_CR = 0xF96D8000;
constexpr std::uint32_t PIE_TCNS_LUT = 0xF96D9000;

// The filter. The first register has the size of the strips that enter it, TEL1R to TEL3R the
// limits of the text enhancement.
constexpr std::uint32_t PIE_ALIGN_PACR = 0xF96E0000;
constexpr std::uint32_t PIE_FILTER_LUT = 0xF96E4000;
constexpr std::uint32_t PIE_FILTER_SCR1 = 0xF96E4100;
constexpr std::uint32_t PIE_FILTER_SCR2 = 0xF96E4104;
constexpr std::uint32_t PIE_FILTER_TEL1R = 0xF96E4108;
constexpr std::uint32_t PIE_FILTER_TEL2R = 0xF96E410C;
constexpr std::uint32_t PIE_FILTER_TEL3R = 0xF96E4110;
constexpr std::uint32_t PIE_FILTER_COEFF_Y = 0xF96E4118;
constexpr std::uint32_t PIE_FILTER_COEFF_SF = 0xF96E412C;
constexpr std::uint32_t PIE_FILTER_COEFF_CHROMA = 0xF96E4130;

constexpr std::uint32_t PIE_SCALE_CFG = 0xF96E8000;

// What the registers hold after a reset.
constexpr std::uint32_t PIE_BDE_CFG_R = 1;
constexpr std::uint32_t PIE_CSC_CCR_R = 1;
constexpr std::uint32_t PIE_TCNS_CR_R = 1;
constexpr std::uint32_t PIE_ALIGN_PACR_R = 0x306;
constexpr std::uint32_t PIE_FILTER_SCR2_R = 0x100;
constexpr std::uint32_t PIE_SCALE_CFG_R = 0x101;

// Bit 0 takes a stage out of the way, in all of them but the filter.
constexpr unsigned pie_bypass_bit = 0;
constexpr std::uint32_t pie_bypass = 1u << pie_bypass_bit;

// Writes the value to so many registers, from `address` on.
void pie_fill(std::uint32_t address, std::uint32_t words, std::uint32_t value = 0);
void pie_filter_reset();

// Eight words a line, on the console.
void pie_dump_words(const std::uint32_t *words, int count);
