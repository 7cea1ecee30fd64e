// panel_bus.h: exchanges frames with the panel's controller. Only the link's own sources use it.
//
// Each frame goes out while as many bytes come in. It has a command, the length of what follows,
// and a check byte: the XOR of all that. The controller answers in the bytes behind the check byte,
// where the printer sends zeros: 1 when it accepts the frame.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "common/panel/panel_log.h"

constexpr std::size_t panel_longest_frame = 264;

enum panel_command : std::uint8_t {
    panel_sets_lamps = 0x01,
    panel_draws_line = 0x02,
    panel_tells_version = 0x04,
    panel_tells_key = 0x80,  // or its answer, while it gets new firmware
};

// Opens the two pins. `wake` is called in interrupt context when the controller has a key or an
// answer.
void panel_bus_init(void (*wake)());
bool panel_asks_for_attention();
void panel_reset();

std::uint8_t panel_check_byte(std::span<const std::uint8_t> bytes);

// Holds the bus for several exchanges. It nests.
class panel_bus_guard {
public:
    panel_bus_guard();
    ~panel_bus_guard();
    panel_bus_guard(const panel_bus_guard &) = delete;
    panel_bus_guard &operator=(const panel_bus_guard &) = delete;
};

// Returns what came in, which stays until the next exchange: hold the bus. All zeros when the bus
// can't be had.
std::span<const std::uint8_t> panel_spi_transfer(std::span<const std::uint8_t> frame);

// Sends the frame up to three times, until the answer at that place is 1. When the controller
// doesn't accept it, resets it and returns nothing. The name is for the log.
std::span<const std::uint8_t>
panel_bus_deliver(const char *name, std::span<const std::uint8_t> frame, std::size_t answer_place);
