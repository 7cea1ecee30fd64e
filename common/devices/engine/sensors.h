// sensors.h: the engine's switches and paper sensors.
#pragma once

#include <cstdint>
#include <optional>

// Active means: the tray has paper, a cartridge is fitted, the cover is open, paper is there.
enum dec_sensor_t : std::uint8_t {
    sensor_tray,
    sensor_cartridge,
    sensor_cover,
    sensor_top,
    sensor_exit,
    sensor_count,
};

bool dec_sensor_is_active(dec_sensor_t sensor);

// For the first three. The callback runs in interrupt context after each change that lasts 4 ms.
void dec_sensor_watch(dec_sensor_t sensor, void (*on_change)());

// An edge of a sheet has passed the top or the exit sensor, moved by the motor.
struct paper_edge {
    dec_sensor_t sensor;
    bool is_leading;
    std::uint32_t position;  // the motor's at that moment, latched by the hardware
};
// The oldest one that wasn't taken yet.
std::optional<paper_edge> dec_sensor_take_edge();

// Opens the pins and registers the command "sensor".
void dec_sensor_init();
