// engine_config.cpp: the print engine of this product.
#include "common/devices/config/engine_config.h"

#include <iterator>

namespace {

constexpr engine_config_t engine = {
    .timer_base = 0xF9801000,
    .timer_interrupt = 82,
    .drive_base = 0xF9803000,
    .adc_base = 0xF9807000,

    // Bank A keeps its power while the printer sleeps, so these three can wake it.
    .tray_sensor = {GPIO_BANK_A, 8},
    .cartridge_sensor = {GPIO_BANK_A, 9},
    .cover_sensor = {GPIO_BANK_A, 10},
    .top_sensor = {GPIO_BANK_C, 12},
    .exit_sensor = {GPIO_BANK_C, 13},
    .pick_solenoid = {GPIO_BANK_B, 20},
    .high_voltage_enable = {GPIO_BANK_B, 22},
    .heater = {GPIO_BANK_D, 7},

    // From the tray it is 40 mm to the top sensor, 55 to the transfer and 170 to the exit sensor.
    .steps_per_second = steps_of_mm(90),
    .tray_to_top_sensor = steps_of_mm(40),
    .top_sensor_to_transfer = steps_of_mm(55) - steps_of_mm(40),
    .top_sensor_to_exit_sensor = steps_of_mm(170) - steps_of_mm(40),
};

// By board_adc_key. The motor supply is measured behind a divider by 11.
constexpr adc_channel_t adc_channels[] = {
    {"fuser", 0, 3300},         {"room", 1, 3300},         {"motor supply", 2, 11 * 3300},
    {"flatbed motor", 3, 3300}, {"feeder motor", 4, 3300},
};

}  // namespace

const engine_config_t &engine_config()
{
    return engine;
}

const adc_channel_t *board_adc_lookup(int key)
{
    return key >= 0 && key < std::ssize(adc_channels) ? &adc_channels[key] : nullptr;
}
