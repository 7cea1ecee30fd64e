// scanimg.h: the image sensor as the scan pipeline sees it: geometry, LEDs and analog settings.
//
//     open -> setup -> run -> (pause, resume) -> stop -> close
//
// Opening sets LEDs and analog settings back to their defaults; they then hold from pass to pass
// until the sensor is closed. Everything runs on the scan task. Wrong states and values out of
// range are programming errors.
#pragma once

#include <cstdint>

#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_errors.h"

// The product has one sensor: its number, and its bit in a bitmask of sensors.
constexpr std::uint32_t scanimg_only_sensor = 0;
constexpr std::uint32_t scanimg_only_sensor_bit = 1u << scanimg_only_sensor;

// Resets the interface, the front end and the sensor's pins.
void scanimg_hw_init();

// `sensor_bitmask` is scanimg_only_sensor_bit.
void scanimg_open(scan_cmode cmode, std::uint32_t dpi, std::uint32_t sensor_bitmask);
// These four return what the product's functions in scansen.h return.
SCANERR scanimg_setup();
SCANERR scanimg_run();
SCANERR scanimg_scanning_pause();
SCANERR scanimg_scanning_resume();
// These two do nothing when the sensor is closed.
void scanimg_stop();
void scanimg_close();

// While the flag is set, the next opening programs the scan interface anew. A grey scan then clears
// it, so that the sensor stays clocked through its calibration and its page. The mechanism sets it
// when the page is done. (In the start-up's self-test it stays set.)
void scanimg_set_sensor_init_flag(bool on);
bool scanimg_get_sensor_init_flag();

// --- geometry, of the open sensor

scan_cmode scanimg_get_cmode();
std::uint32_t scanimg_get_dpi();
std::uint32_t scanimg_get_sensor_bitmask();
// The line's width in pixels with its dark ones, and a pixel's period in scan clocks.
std::uint32_t scanimg_get_scanx();
std::uint32_t scanimg_get_pixper();
void scanimg_set_scanx(std::uint32_t scanx);
// Rounds to a multiple of `align_to`: up, or down without `pad`.
void scanimg_align_scanx(std::uint32_t &scanx, std::uint32_t align_to, bool pad);

// --- line time in microseconds, and line period ("sclkper") in units of 32 pixels. The sensor must
// be open and set up.

// A time that is too short for the sensor's line is logged, and converted all the same.
std::uint32_t scanimg_calc_sclkper_from_line_time(std::uint32_t line_time);
std::uint32_t scanimg_calc_line_time(std::uint32_t sclkper);
// The line time of the running scan.
std::uint32_t scanimg_get_line_time();

// --- LEDs and analog settings: red, green and blue. They take effect with the next run, and the
// analog ones with scanimg_apply_afe(). `sensor` is scanimg_only_sensor.

using scanimg_percents = scan_triple<std::uint32_t>;

void scanimg_set_exposure(std::uint32_t sensor, const scanimg_percents &exposure);  // 0 to 100
scanimg_percents scanimg_get_exposure(std::uint32_t sensor);
void scanimg_set_led_duty(std::uint32_t sensor, const scanimg_percents &duty);  // 1 to 100
scanimg_percents scanimg_get_led_duty(std::uint32_t sensor);
void scanimg_set_led_enable(std::uint32_t sensor, const scan_triple<bool> &on);
scan_triple<bool> scanimg_get_led_enable(std::uint32_t sensor);

void scanimg_set_analog_gain(std::uint32_t sensor, const scanimg_percents &gain);  // 1 to 1000
// The same, but the sensor may be closed.
void scanimg_force_analog_gain(std::uint32_t sensor, const scanimg_percents &gain);
scanimg_percents scanimg_get_analog_gain(std::uint32_t sensor);
// In steps of a 16-bit sample. To set them, the sensor may be closed.
void scanimg_set_analog_offset(std::uint32_t sensor, const scan_triple<std::int32_t> &offset);
scan_triple<std::int32_t> scanimg_get_analog_offset(std::uint32_t sensor);
void scanimg_apply_afe();
