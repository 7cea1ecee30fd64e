// adf_sensors.h: the document feeder's sensors and errors. The product defines these functions; any
// thread may call them.
//
// A thread watches the sensors, and sends changes as events (see scanmech_send_adf_event()).
#pragma once

#include <cstdint>

// What the sensors last reported.
bool adf_get_paper_in_path();  // a sheet is at the sensor before the scan line
bool adf_get_paper_present();  // in the input tray
bool adf_get_cover_state();    // true: open

// --- errors, which whoever feeds has to heed

// Bits, which adf_error_set() sets or clears, leaving the others.
enum adf_error : std::uint8_t {
    adf_error_cover_open = 1,
    adf_error_mispick = 2,
    adf_error_jam = 4,
};
void adf_error_set(std::uint8_t errors, bool set);
std::uint8_t adf_get_error_flags();
