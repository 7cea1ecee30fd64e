// fuser.h: keeps the fuser at its temperature. For the engine's control thread only.
#pragma once

#include <cstdint>

enum class fuser_state : std::uint8_t {
    off,
    heating,
    ready,  // hot enough for a sheet that is picked now
    // After these three the heater is off until the next dec_fuser_start().
    too_slow,  // not ready in time, or cold again
    too_hot,
    sensor_broken,
};

void dec_fuser_start();
void dec_fuser_stop();
// From 175 to 195 degrees Celsius; the toner is fixed anywhere in that range.
void dec_fuser_set_target(int celsius);
// Once for each engine tick: measures and switches the heater.
fuser_state dec_fuser_regulate();

// Opens the heater's pin and registers the command "fuser".
void dec_fuser_init();
