// engine_config.h: how the print engine is connected to this board, and its dimensions.
#pragma once

#include <cstdint>

#include "common/devices/gpio/gpio.h"

// A pin that belongs to the engine. All are active high.
struct engine_pin_t {
    gpio_bank_id_t bank;
    unsigned number;
};

// Lengths along the paper path are in motor steps. One step is one line, 1/600 inch.
constexpr std::uint32_t steps_of_mm(std::uint32_t millimetres)
{
    return (millimetres * 6000 + 127) / 254;
}

struct engine_config_t {
    std::uint32_t timer_base;
    unsigned timer_interrupt;
    std::uint32_t drive_base;  // the paper motor, and the capture of the paper sensors' edges
    std::uint32_t adc_base;

    engine_pin_t tray_sensor, cartridge_sensor, cover_sensor, top_sensor, exit_sensor;
    engine_pin_t pick_solenoid, high_voltage_enable, heater;

    std::uint32_t steps_per_second;
    std::uint32_t tray_to_top_sensor;
    std::uint32_t top_sensor_to_transfer;
    std::uint32_t top_sensor_to_exit_sensor;
};
const engine_config_t &engine_config();

struct adc_channel_t {
    const char *name;
    unsigned input;               // of the converter
    std::uint32_t full_scale_mv;  // at the measured point, before any divider
};

enum board_adc_key : int {
    board_adc_fuser,
    board_adc_room,
    board_adc_motor_supply,
    board_adc_flatbed_current,
    board_adc_feeder_current,
};
// Null outside the board's list.
const adc_channel_t *board_adc_lookup(int key);
