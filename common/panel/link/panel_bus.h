// panel_bus.h: exchanges frames with the panel's controller. Only the link's own sources use it.
//
//     command (1) | length (2), high byte first | data | XOR of all that (1) | answer
//
// While a frame goes out, as many bytes come in. The controller answers while the printer sends
// zeros: 1 if it accepts the frame, else 0, and then what was asked for. A question has no data,
// and gives the length of what it asks for. Frames that bring new firmware differ: see
// panel_update.cpp.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "common/panel/panel_log.h"

constexpr std::size_t panel_header_size = 3;      // the command and the length
constexpr std::size_t panel_longest_frame = 264;  // with the pixels of a line

enum panel_command : std::uint8_t {
    panel_sets_lamps = 0x01,
    panel_draws_line = 0x02,
    panel_tells_version = 0x04,
    panel_tells_key = 0x80,  // or its answer, while it gets new firmware
};

// Opens the pins to the controller. `wake` is called in interrupt context when it has a key or an
// answer.
void panel_bus_init(void (*wake)());
// Whether the controller has a key or an answer at present.
bool panel_asks_for_attention();
// The controller then reports like a key that it has restarted.
void panel_reset();

// The XOR of the bytes.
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

// Sends the frame, up to three times if the controller rejects it. Returns what came in, as above;
// `answer_place` is where that says whether the frame is accepted. When it isn't, or the answer is
// neither 1 nor 0, resets the controller and returns nothing. The name is for the log.
std::span<const std::uint8_t>
panel_bus_deliver(const char *name, std::span<const std::uint8_t> frame, std::size_t answer_place);
