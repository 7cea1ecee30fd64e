// tables.h: the tables that the hardware takes for a scan, computed from its settings. Those that
// users change are in scan_quality.h.
//
// Each function fills those of its tables whose validity flags are set, and makes them when they
// are missing. When memory is short the flag is cleared, and the scan goes without the table.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/settings/scanvar.h"

// An entry of the tone table has 8 bits each for Y, Cb and Cr, which begin here.
constexpr unsigned tones_y_bit = 22, tones_cb_bit = 0, tones_cr_bit = 11;
// An entry of the filter's table has a signed gain of 8 bits for Y, and one for Cb and Cr. The
// filter changes a sample by (32 + gain) / 32 of what its kernel says.
constexpr unsigned gains_y_bit = 8, gains_chroma_bit = 0;

// The tone table for grey: a line from black_clip[0] to white_clip[0]. Brightness moves its white
// end, and contrast tilts it.
void quality_build_mono_tones(scanvar &sv);
// The same for colour: brightness moves Y, contrast stretches the colours.
void quality_build_color_tones(scanvar &sv);
// The tone table from 1024 bytes, each the Y of an entry.
void quality_copy_tones(scanvar &sv, std::span<const std::uint8_t> bytes);

// A curve from 257 bytes.
void quality_copy_curve(bool &valid, uint32_array &curve, std::span<const std::uint8_t> bytes);

// The tables for halftoning to 1 bit a pixel. They don't change the picture: see `use_hp` in
// scanvar.h.
void quality_build_halftone(scanvar &sv);
