// laser.h: the laser scanning unit (LSU). The driver switches the diode on only while the mirror is
// locked, since a beam that stands still would burn the drum.
#pragma once

#include <cstdint>

enum class laser_state : std::uint8_t {
    off,
    no_lock,  // the mirror isn't at its speed
    no_beam,  // it is, but the beam detector sees nothing
    ready,
};

void dec_laser_start();
void dec_laser_stop();
laser_state dec_laser_get_state();

// A stored note for the service: which make of unit is fitted. 0: not known.
void lsu_type_set(std::uint8_t type);
std::uint8_t lsu_type_get();

// Starts the driver's thread and registers the command "lsu". Needs the settings store.
void dec_laser_init();
