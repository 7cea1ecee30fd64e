/*
 * Queues scan commands written to registers and carries out the first of them with a timed event.
 * Register writes and the motor's sync lead to start(), which arms step_ if nothing holds the
 * queue back. When the time is up, end_step() sends a line and arms the event again, or completes
 * the command and lets the next one start. Finished commands are counted in completions_, which
 * holds the interrupt until each has been acknowledged.
 */
#include "machine/soc/scan/scan_interface.h"

namespace machine {
namespace {

enum : std::uint32_t {
    reg_sensor_config = 0x04,
    reg_control = 0x0C,
    reg_command = 0x10,
    reg_status = 0x14,
    reg_acknowledge = 0x18,
    reg_line_width = 0x1C,
    reg_start_pulse = 0x28,
    reg_motor_config = 0xA4,
    reg_first_led = 0xB8,
};
constexpr std::uint32_t led_stride = 0x08;

constexpr std::uint32_t config_color = 1u << 31;
constexpr unsigned config_first_led_bit = 16;

constexpr unsigned motor_is_flatbed_bit = 11;
constexpr unsigned motor_start_bit = 13;  // the first of two
constexpr unsigned start_with_motor = 0;

constexpr std::uint32_t control_clock = 1u << 0;
constexpr std::uint32_t control_execute = 1u << 1;
constexpr std::uint32_t control_interrupt = 1u << 2;
constexpr std::uint32_t control_reset = 1u << 4;

constexpr std::uint32_t status_complete = 1u << 0;
constexpr std::uint32_t status_full = 1u << 4;
constexpr std::uint32_t status_empty = 1u << 5;
constexpr std::uint32_t status_executing = 1u << 6;

constexpr std::size_t queue_depth = 4;
constexpr unsigned line_period_unit = 32;  // pixels: a command counts its line period in these
constexpr nanoseconds scan_clock = 4ns;

// Widths other than 8 and 6 clocks all select 300 dpi.
image_sensor::resolution resolution_of_pulse(unsigned clocks)
{
    switch (clocks) {
    case 8:
        return image_sensor::dpi_1200;
    case 6:
        return image_sensor::dpi_600;
    default:
        return image_sensor::dpi_300;
    }
}

}  // namespace

scan_interface::scan_interface(std::uint32_t base, interrupt_line interrupt, line_output output)
    : interrupt_{interrupt}, output_{std::move(output)}
{
    attach(base, register_page, *this);
}

void scan_interface::connect(scanner &source)
{
    sensor_.emplace(source);
    source.on_line_sync([this](scan_motor motor) { on_motor(motor); });
}

// Status is worked out at each read. Other registers give back what was last written.
std::uint32_t scan_interface::read(std::uint32_t offset)
{
    return offset == reg_status ? status() : reg(offset);
}

void scan_interface::write(std::uint32_t offset, std::uint32_t value)
{
    // Stored first, because control() and start() read the new value from the registers.
    reg(offset) = value;
    switch (offset) {
    case reg_control:
    case reg_motor_config:
        control();
        break;
    case reg_command: {
        if (queue_.size() == queue_depth) {
            report_misuse("scan interface", "given a command while its queue is full");
            break;
        }
        // Both fields hold one less than their period. With 4 and 99, a line takes 4 ns * 32 * 5 *
        // 100 = 64 us. The time is fixed here, so a later change of the sensor configuration
        // doesn't affect commands in the queue.
        unsigned pixel_period = bit_field(reg(reg_sensor_config), 0, 8) + 1;
        unsigned line_period = bit_field(value, 16, 13) + 1;
        queue_.push_back({.has_data = bit_field(value, 30) != 0,
                          .rows = bit_field(value, 0, 16) + 1,
                          .line_time = scan_clock * line_period_unit * pixel_period * line_period});
        start();
        break;
    }
    case reg_acknowledge:
        // One write takes back one completion, so two finished commands need two. The check for 0
        // keeps the unsigned count from wrapping.
        if ((value & status_complete) && completions_ > 0)
            --completions_;
        update_interrupt();
        break;
    }
}

std::uint32_t scan_interface::status() const
{
    return (completions_ > 0 ? status_complete : 0) |
           (queue_.size() == queue_depth ? status_full : 0) | (queue_.empty() ? status_empty : 0) |
           (step_.pending() ? status_executing : 0);
}

bool scan_interface::is_color() const
{
    return reg(reg_sensor_config) & config_color;
}

bool scan_interface::is_running() const
{
    constexpr std::uint32_t both = control_clock | control_execute;
    return (reg(reg_control) & both) == both;
}

// Stopping drops the progress of the first command but keeps the queue and the completions. When
// the queue runs again, that command begins anew with its first line and waits for the motor again
// if so configured.
void scan_interface::control()
{
    if (reg(reg_control) & control_reset)
        reset();
    if (!is_running()) {
        step_.cancel();
        lines_left_ = 0;
        motor_has_started_ = false;
        is_converting_ = false;
    }
    start();
    update_interrupt();
}

void scan_interface::on_motor(scan_motor motor)
{
    bool flatbed = bit_field(reg(reg_motor_config), motor_is_flatbed_bit);
    if (!is_running() || motor != (flatbed ? scan_motor::flatbed : scan_motor::feeder))
        return;
    // Stays set until the queue is stopped, so only the first command of a run waits.
    motor_has_started_ = true;
    start();
}

// Goes on with the first command, unless one is being carried out.
void scan_interface::start()
{
    bool waits_for_motor =
        bit_field(reg(reg_motor_config), motor_start_bit, 2) == start_with_motor &&
        !motor_has_started_;
    // Many events call this method. The check for a pending step keeps them from restarting the
    // time of the current line.
    if (!is_running() || waits_for_motor || step_.pending() || queue_.empty())
        return;
    const command &now = queue_.front();
    // Once the converter is found running, it isn't checked again until the queue stops. Without
    // it, or without a sensor, commands still take their time and complete.
    if (now.has_data && sensor_ && !is_converting_) {
        is_converting_ = !is_color() || sensor_->acquires_color();
        if (!is_converting_)
            report_misuse("scan interface", "starts colour lines without the converter's cycle");
    }
    // Counts lines, not rows: 100 rows are 300 lines in colour. Without data, one step covers the
    // time of all of them.
    lines_left_ = now.rows * (is_color() ? 3 : 1);
    // Without data, nobody sees the single lines.
    step_.after(now.has_data ? now.line_time : now.line_time * lines_left_);
}

void scan_interface::end_step()
{
    const command &now = queue_.front();
    if (now.has_data) {
        scan_line();
        if (--lines_left_ > 0) {
            step_.again(now.line_time);
            return;
        }
    }
    complete();
}

// The current line is still counted in lines_left_. With two colour rows, 6 left gives (3 - 0) % 3
// = 0, red, then 5 gives green and 4 blue.
void scan_interface::scan_line()
{
    if (!is_converting_)
        return;
    // A colour command's count of lines is a multiple of 3, and runs down from red to blue.
    auto color = is_color() ? static_cast<line_color>((3 - lines_left_ % 3) % 3) : line_color::mono;
    // Grey scans use green light alone.
    auto light = color == line_color::mono ? lamp::green : static_cast<lamp>(color);
    auto led = static_cast<unsigned>(light);
    unsigned width = bit_field(reg(reg_line_width), 0, 16) + 1;

    // Each LED has its own gate register and enable bit: blue, number 2, uses 0xB8 + 2 * 8 = 0xC8
    // and bit 18.
    std::uint32_t gate = reg(reg_first_led + led * led_stride);
    unsigned on = gate >> 16;  // in pixels from the start of the line
    unsigned off = gate & 0xFFFF;
    bool is_lit = off > on && bit_field(reg(reg_sensor_config), config_first_led_bit + led);
    double lit = is_lit ? static_cast<double>(off - on) / width : 0;

    unsigned pulse_on = bit_field(reg(reg_start_pulse), 16, 8);
    unsigned pulse_off = bit_field(reg(reg_start_pulse), 0, 8);
    auto resolution = resolution_of_pulse(pulse_off - pulse_on);
    output_({color, sensor_->read_line(light, lit, resolution, width)});
}

// The finished command must leave the queue before start(), which takes whatever is in front.
void scan_interface::complete()
{
    queue_.pop_front();
    ++completions_;
    start();
    update_interrupt();
}

void scan_interface::reset()
{
    // A step left pending would make end_step() read the front of an empty queue.
    step_.cancel();
    queue_.clear();
    lines_left_ = 0;
    completions_ = 0;
}

// The line follows the count and the enable bit together, so completions made while it is masked
// show once it is enabled.
void scan_interface::update_interrupt()
{
    interrupt_.set(completions_ > 0 && (reg(reg_control) & control_interrupt));
}

}  // namespace machine
