// feeder_sensors.h: the document feeder's levers. adf_sensors.h has what others may ask.
#pragma once

#include "common/scan/mechanism/adf_sensors.h"

// Opens the pins, and on a model with a feeder starts the thread "Adfsensor App", which watches
// them.
void adfsensor_init();

// What the levers say at this moment, which may still change while they bounce.
bool adf_get_sensor_pip();    // a sheet is in the path, before the scan line
bool adf_get_sensor_pp();     // paper is in the tray
bool adf_get_sensor_cover();  // the cover is open

// How far the feeder's motor has moved since a sheet's edge was last reported at the scan line's
// lever.
std::int32_t adf_get_steps_since_edge();
