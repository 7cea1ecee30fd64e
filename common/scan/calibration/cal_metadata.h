// cal_metadata.h: what a calibration measures, for a client that asked for it
// (scanvar::capture_cal). The scan's callback gets the records as messages SMSG_DATA_BLOB, and a
// client of the scan manager as MSG_SCAN_DATABLOB. No page follows.
//
// All words have the highest byte first, but samples the lowest:
//
//     value record     tag, 4, value
//     array record     tag, 4 * n, n values
//     pixel record     tag, 2 * n + 12, 0xBE85ECEF, colour, n, n samples of 16 bits
//
// The colour is a scan_data_type: red, green or blue, and in a grey scan mono.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "common/scan/calibration/cal_case.h"

enum cal_tag : std::uint32_t {
    cal_tag_vres = 101,
    cal_tag_hres = 102,
    cal_tag_cmode = 103,
    // The next five are each the first of three: red, green and blue.
    cal_tag_led_enable = 104,
    cal_tag_pwm = 107,
    cal_tag_exposure = 110,
    cal_tag_gain = 113,  // in percent
    cal_tag_offset = 116,
    cal_tag_bits = 119,
    cal_tag_rows = 120,
    cal_tag_pixels = 121,
    cal_tag_scan_id = 122,      // what the next pass is for: cal_scan_id
    cal_tag_mono_bands = 123,   // an array: how many pixels are in each cal_band
    cal_tag_color_bands = 124,  // the first of three, too
    cal_tag_white = 127,
    cal_tag_black = 128,
    cal_tag_version = 129,
    cal_tag_raw_rows = 130,
    cal_tag_sensor = 131,
};

enum cal_scan_id : std::uint32_t {
    cal_id_dummy = 50,
    cal_id_analog_gain = 110,
    cal_id_led_pwm = 200,
    cal_id_black = 300,
    cal_id_white = 310,
};

struct cal_value {
    std::uint32_t tag, value;
};

// Nothing is sent when no client captures, or when memory is short.
void cal_send_values(std::initializer_list<cal_value> values);
void cal_send_scan_id(cal_scan_id id);
// Red, green and blue, under the tag and the next two.
template <class T>
void cal_send_triple(cal_tag tag, const scan_triple<T> &triple)
{
    auto value = [&](unsigned i) { return static_cast<std::uint32_t>(triple[i]); };
    cal_send_values({{tag, value(0)}, {tag + 1u, value(1)}, {tag + 2u, value(2)}});
}
void cal_send_all_calcase_metadata(const calibration_case &cal);
void cal_send_band_counts(const calibration_case &cal);
// Fails only when memory is short.
cal_error cal_send_pixel_array(cal_tag tag, const calibration_case &cal, unsigned color,
                               std::span<const std::uint16_t> samples);
