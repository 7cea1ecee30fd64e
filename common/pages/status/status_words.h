// status_words.h: the states of the print system, as the panel and the network services know them.
//
// Bits 8 to 15 of a word are its class. The highest bit says that printing has stopped, and the
// highest four together that a part has failed.
#pragma once

#include <cstdint>

enum print_status : std::uint32_t {
    status_starting = 0x04800100,
    status_warming_up = 0x04808100,
    status_ready = 0x04808200,
    status_sleeping = 0x04808300,
    status_toner_low = 0x14000900,
    status_tray_empty = 0x14000C04,  // while no page waits for paper
    status_printing = 0x20001801,
    status_cooling_down = 0x24001817,
    status_cancelling = 0x2C001860,

    status_manual_duplex = 0xE5001220,
    status_cover_open = 0xE6100801,
    status_no_cartridge = 0xE6100B01,
    status_cartridge_mismatch = 0xE6100B02,
    status_cartridge_life_end = 0xE6100B03,
    status_paper_out = 0xE6100C01,
    status_jam_at_exit = 0xE6100D41,  // the paper never leaves the exit sensor
    status_paper_left_inside = 0xE6100D42,
    status_paper_left_at_exit = 0xE6100D43,
    status_jam_at_top_sensor = 0xE6100D44,  // never leaves it
    status_jam_before_exit = 0xE6100D45,    // never reaches the exit sensor
    status_sheet_too_short = 0xE6100D4B,
    status_jam_at_feed = 0xE6100D81,  // never reaches the top sensor
    status_initializing = 0xE6101300,

    status_fuser_slow = 0xF6002D01,
    status_fuser_too_hot = 0xF6002D02,
    status_fuser_sensor_broken = 0xF6002D03,
    status_no_mirror_lock = 0xF6002E01,
    status_no_beam = 0xF6002E02,
    status_motor_failed = 0xF6003001,
};

enum print_status_class : std::uint8_t {
    status_class_cover = 0x08,
    status_class_toner_low = 0x09,
    status_class_cartridge = 0x0B,
    status_class_paper_out = 0x0C,
    status_class_jam = 0x0D,
    status_class_prompt = 0x12,
    status_class_printing = 0x18,
    status_class_fuser = 0x2D,
    status_class_laser = 0x2E,
    status_class_motor = 0x30,
    status_class_warming_up = 0x81,
    status_class_ready = 0x82,
    status_class_sleeping = 0x83,
};

constexpr print_status_class print_status_class_of(std::uint32_t word)
{
    return static_cast<print_status_class>(word >> 8 & 0xFF);
}

constexpr bool print_status_is_stopped(std::uint32_t word)
{
    return (word & 0x80000000) != 0;
}

// The engine tests the failed part again at power-on, and when the cover is closed.
constexpr bool print_status_is_fatal(std::uint32_t word)
{
    return word >> 28 == 0xF;
}
