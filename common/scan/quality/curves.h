// curves.h: the built-in tone curves, which follow the PIC's tone table.
//
// The sensor measures light, of which white paper gives 25/32 of the range. The PIC's table bends
// that by the class's gamma and stretches it between its clip levels. The curve makes the rest of
// the way to what a screen expects.
#pragma once

#include <array>
#include <cstdint>
#include <span>

// What each level from 0 to 255 becomes, and a last entry for the end of the range.
using quality_curve_bytes = std::array<std::uint8_t, 257>;

// Curves 0 to 24 of the bank; 0 to 14 and 18 to 20 are triples of red, green and blue. Then six for
// grey copies, numbered from quality_mono_curve(1).
constexpr int quality_mono_curve(int number)
{
    return 24 + number;
}
quality_curve_bytes quality_curve(int number);

// Reads the file that a service technician may have stored. Its curves then take the place of 3 to
// 5. Without a usable file nothing changes.
void quality_load_calibrated_curves();

enum class fax_quality : std::uint8_t;  // in classes.h
// The tones of a fax class, for quality_copy_tones(): straight for normal faxes, darker for others.
std::array<std::uint8_t, 1024> quality_fax_tones(fax_quality quality);
