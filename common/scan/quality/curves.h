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

// Most are named after the first class in class_table.cpp that uses them. Where the next number is
// three higher, this is the red one, and green and blue follow.
enum quality_curve_number : int {
    curve_factory_test = 0,
    curve_color_host = 3,
    curve_color_light = 6,
    curve_gray_from_color = 9,
    curve_extra_copy_color = 12,
    curve_mono_host = 15,
    curve_mono_true = 16,
    curve_mono_true_2 = 17,
    curve_color_true = 18,
    curve_mono_host_14 = 21,
    curve_fax_best = 22,
    curve_fax_normal = 23,
    curve_fax_better = 24,
    curve_copy_text = 25,
    curve_copy_picture = 26,
    curve_copy_mixed = 27,
    curve_copy_mixed_sharp = 28,
    curve_extra_copy_b = 29,
    curve_extra_copy_a = 30,
};
quality_curve_bytes quality_curve(int number);

// Reads the file that a service technician may have stored. Its curves then take the place of
// curve_color_host and the two after it. Without a usable file nothing changes.
void quality_load_calibrated_curves();

enum class fax_quality : std::uint8_t;  // in classes.h
// The tones of a fax class, for quality_copy_tones(): straight for normal faxes, darker for others.
std::array<std::uint8_t, 1024> quality_fax_tones(fax_quality quality);
