// pic_parts.h: where the parts of PIC have their registers, and what they do for the block as a
// whole.
#pragma once

#include <cstdint>

constexpr std::uint32_t pic_base = 0xF9680000;
constexpr std::uint32_t pic_normaliser_base = pic_base + 0x1000;
constexpr std::uint32_t pic_margins_base = pic_base + 0x2000;
constexpr std::uint32_t pic_scaler_base = pic_base + 0x5000;
constexpr std::uint32_t pic_bdr_table = pic_base + 0x6000;  // the tone table
constexpr std::uint32_t pic_shading_base = pic_base + 0x8000;
constexpr std::uint32_t pic_shading_dma_base = pic_base + 0xB000;
constexpr std::uint32_t pic_wdma_base = pic_base + 0x10000;
constexpr std::uint32_t pic_wdma_channels = pic_base + 0x11000;
constexpr std::uint32_t pic_wdma_channel_stride = 0x1000;
constexpr std::uint32_t pic_second_margins_base = pic_base + 0x19000;
constexpr std::uint32_t pic_chipgap_base = pic_base + 0x1A000;

// Puts the shading stage back into bypass, and stops the DMA that reads its table.
void pic_prnudsnu_reset();

// Prints a line of the register dump.
void pic_print_register(const char *name, const char *description, std::uint32_t address);
// Prints the registers that all write channels share, and then those of each.
void pic_wdma_common_dump();
