// scan_interface.h: clocks the image sensor, and scans lines as commands tell it.
//
// A command has a number of rows and a line period. A row of a colour scan is a red, a green and a
// blue line. Rows without the command's data bit take their time and give no lines.
//
// The model's own choices, where the chip's behaviour isn't known:
// - The queue holds four commands. One that is being carried out still counts.
// - A completion shows when the last one was acknowledged. Lines go on meanwhile, so the interface
//   never reports an overrun.
// - When the motor configuration asks for it, the first command after a start of the queue waits
//   for the motor.
// - Colour lines need the front end's acquisition cycle when the queue starts.
// - The width of the sensor's start pulse chooses its resolution.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/soc/image/block_parts.h"
#include "machine/soc/scan/image_sensor.h"
#include "machine/soc/scan/sensor_line.h"

namespace machine {

class scan_interface : public device {
public:
    scan_interface(std::uint32_t base, interrupt_line interrupt, line_output output);

    // From now on the image sensor sees what that scanner shows it.
    void connect(scanner &source);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    struct command {
        bool has_data;
        unsigned rows;
        nanoseconds line_time;
    };

    std::uint32_t &reg(std::uint32_t offset) { return registers_[offset / 4]; }
    std::uint32_t reg(std::uint32_t offset) const { return registers_[offset / 4]; }
    std::uint32_t status() const;
    bool is_color() const;
    bool is_running() const;
    void control();
    void on_motor(scan_motor motor);
    void start();
    void end_step();
    void scan_line();
    void complete();
    void reset();
    void update_interrupt();

    std::optional<image_sensor> sensor_;
    interrupt_line interrupt_;
    line_output output_;

    std::array<std::uint32_t, register_page / 4> registers_{};
    std::deque<command> queue_;
    unsigned lines_left_ = 0;  // of the command that is being carried out
    unsigned completions_ = 0;
    bool motor_has_started_ = false;
    bool is_converting_ = false;  // else the lines of commands with data are lost
    event step_{[this] { end_step(); }};
};

}  // namespace machine
