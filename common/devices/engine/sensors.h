// sensors.h: the engine's switches and paper sensors.
#pragma once

#include <cstdint>
#include <optional>

// The comments say what "active" means.
enum dec_sensor_t : std::uint8_t {
    sensor_tray,       // the tray has paper
    sensor_cartridge,  // a cartridge is fitted
    sensor_cover,      // the cover is open
    sensor_top,        // there is paper before the transfer roller
    sensor_exit,       // there is paper behind the fuser
    sensor_count,
};

bool dec_sensor_is_active(dec_sensor_t sensor);

// For the tray, the cartridge and the cover; once for each. The callback runs in interrupt context
// after each change that lasts 4 ms.
void dec_sensor_watch(dec_sensor_t sensor, void (*on_change)());

// An edge of a sheet has passed the top or the exit sensor, moved by the motor.
struct paper_edge {
    dec_sensor_t sensor;
    bool is_leading;
    std::uint32_t position;  // stepper_get_position() at that moment, latched by the hardware
};
// The oldest one that wasn't taken yet.
std::optional<paper_edge> dec_sensor_take_edge();

// Opens the pins and registers the command "sensor".
void dec_sensor_init();
