// panel_controller.h: the control panel, a small controller with a display, keys and lamps, as a
// device on the printer's SPI bus.
//
//     command (1) | length (2), high byte first | payload | XOR of all that (1) | answer
//
// The controller answers while the printer sends zeros: 1 if it accepts the frame, and then what
// was asked for. A question has no payload, and gives the length of what it asks for. Frames that
// bring new firmware have no XOR. The controller queues keys, and pulls its request pin low anew
// for each.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <string>
#include <vector>

#include "machine/core/true_time.h"
#include "machine/devices/spi_device.h"
#include "machine/devices/stored_bytes.h"
#include "machine/soc/board_pins.h"

namespace machine {

class panel_controller : public spi_device {
public:
    static constexpr unsigned width = 128;
    static constexpr unsigned height = 32;
    static constexpr unsigned lamp_count = 8;

    // `firmware` keeps the controller's own firmware, whose first bytes are its version.
    panel_controller(board_pins &pins, stored_bytes &firmware);

    static constexpr std::uint32_t firmware_size = 0x10000;
    std::span<const std::byte> firmware() const { return firmware_.get(); }

    // --- what a person sees

    bool is_dark(unsigned x, unsigned y) const { return pixels_[y / 8 * width + x] >> y % 8 & 1; }
    // What a lamp does. Higher numbers than these let it blink, ever faster.
    static constexpr std::uint8_t lamp_off = 1, lamp_on = 2;
    std::uint8_t lamp(unsigned number) const { return lamps_[number]; }
    // When the picture or a lamp last changed, or the printer last read a key, in true time.
    nanoseconds last_change() const { return last_change_; }

    // --- what a person does

    // `code` is what the controller reports for the key.
    void press(std::uint8_t code);
    // Holds a key for a second, and then lets go. `code` is what is reported for a held key.
    void hold(std::uint8_t code);
    // Whether all keys have been read, and none is held.
    bool is_read() const { return keys_.empty() && !held_.pending(); }

    // --- its end of the bus

    void select() override;
    std::uint16_t exchange(std::uint16_t frame) override;
    void deselect() override;

private:
    void watch_reset();
    void restart();
    void request_attention();
    void let_go();
    std::uint8_t answer() const;
    std::size_t checked_size() const;
    std::size_t key_place() const;
    bool is_intact() const;
    void obey();
    void show();
    void update(std::uint8_t command);
    void report(std::uint8_t progress);
    std::string version() const;

    board_pins &pins_;
    stored_bytes &firmware_;
    bool is_reset_ = false;

    std::vector<std::uint8_t> received_;
    std::deque<std::uint8_t> keys_;
    std::uint8_t held_code_ = 0;
    true_event held_{[this] { let_go(); }};
    true_event ask_{[this] { request_attention(); }};

    std::array<std::uint8_t, width * height / 8> pixels_ = {};
    std::array<std::uint8_t, lamp_count> lamps_;
    nanoseconds last_change_{0};

    bool is_updating_ = false;
    std::vector<std::uint8_t> new_firmware_;
};

}  // namespace machine
