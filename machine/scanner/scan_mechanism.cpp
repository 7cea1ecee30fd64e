#include "machine/scanner/scan_mechanism.h"

#include <algorithm>
#include <cmath>

#include "machine/engine/adc.h"
#include "machine/soc/stepper_block.h"

namespace machine {
namespace {

constexpr pin pin_home{3, 1};        // 1: the carriage is at home
constexpr pin pin_cover{2, 31};      // 1: open
constexpr pin pin_tray{2, 30};       // 0: there is paper
constexpr pin pin_path_lever{3, 6};  // 0: there is paper

constexpr motor_drive::connection flatbed_wires = {
    .enable = {3, 18},
    .direction = {1, 16},
    .step_mode_a = {2, 9},
    .step_mode_b = {1, 18},
    .awake = {1, 19},
    .current_pwm = 8,
};
constexpr motor_drive::connection paper_wires = {
    .enable = {3, 19},
    .direction = {1, 21},
    .step_mode_a = {2, 11},
    .step_mode_b = {1, 25},
    .awake = {1, 26},
    .current_pwm = 9,
};
constexpr unsigned adc_flatbed_current = 3, adc_paper_current = 4;

// The time between two looks at the levers while a motor turns.
constexpr microseconds beat = 500us;
constexpr milliseconds lever_delay = 35ms;

constexpr double home_edge_steps = 32;
constexpr double far_end_line = 8300;
constexpr double paper_steps_per_inch = 9757;

// --- the bed

// How far the carriage goes over an inch of the glass. The speeds that the firmware has for each
// resolution fit the time of a row within 0.2% only. This value lies between those that they need.
constexpr double lines_per_inch = 600.9;
constexpr double window_end_line = 100;
constexpr double glass_line = 807;

// Across the sensor, in inches from its first dot.
constexpr double dots_per_inch = 1200;
constexpr double glass_left = 0.04;
constexpr double feeder_centre = 4.358;

constexpr std::uint16_t reflects(double share)
{
    return static_cast<std::uint16_t>(share * 65535);
}
constexpr std::uint16_t dark = reflects(0.04), white = reflects(1);

// Between the feeder's window and the glass.
constexpr struct {
    double end_line;
    std::uint16_t light;
    bool has_mark;
} surfaces[] = {
    {560, dark, false},         // the frame
    {730, white, false},        // the strip, up to its mark
    {769, white, true},         // with the mark
    {800, white, false},        // and behind it
    {glass_line, dark, false},  // the edge of the glass
};
constexpr std::size_t mark_dots = 4002;  // 3.335 inch from the first dot

// The speck on the feeder's window.
constexpr std::size_t speck_dot = 3600, speck_dots = 8;
constexpr std::uint16_t speck_light = reflects(0.1);

// Rows of a document that pass between two looks are seen together. After a longer way, the sensor
// hasn't been looking.
constexpr double longest_look = 1.0 / 100;  // inch

// The light that each sRGB sample stands for.
const std::array<std::uint16_t, 256> &linear_light()
{
    static const auto table = [] {
        std::array<std::uint16_t, 256> made;
        for (std::size_t i = 0; i < made.size(); ++i) {
            double value = static_cast<double>(i) / 255;
            made[i] =
                reflects(value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4));
        }
        return made;
    }();
    return table;
}

void drive(board_pins &pins, pin which, bool high)
{
    if (pins.get(which) != high)
        pins.set(which, high);
}

}  // namespace

scan_mechanism::scan_mechanism(const wiring &wires)
    : pins_{wires.pins}, front_end_{wires.front_end},
      flatbed_{flatbed_wires, wires.pins, wires.pwm, wires.flatbed_block},
      paper_{paper_wires, wires.pins, wires.pwm, wires.feeder_block},
      lever_moves_{[this] { drive(pins_, pin_path_lever, !lever_was_up_); }}
{
    wires.voltages.connect(adc_flatbed_current, [this] { return flatbed_.sense_volts(); });
    wires.voltages.connect(adc_paper_current, [this] { return paper_.sense_volts(); });
    for (unsigned bank = 1; bank <= 3; ++bank)  // those with the motors' pins
        pins_.bank(bank).on_write([this] { follow(); });
    wires.flatbed_block.on_change([this] { follow(); });
    wires.feeder_block.on_change([this] { follow(); });
    wires.flatbed_block.on_line_sync([this] { begin_lines(scan_motor::flatbed); });
    wires.feeder_block.on_line_sync([this] { begin_lines(scan_motor::feeder); });
    pins_.set(pin_path_lever, true);
    set_sensor_pins();
}

// --- what moves

void scan_mechanism::follow()
{
    double steps = flatbed_.take_steps();
    if (!carriage_is_broken_)
        carriage_ = std::clamp(carriage_ + steps, 0.0, far_end_line * steps_per_line);
    feeder_.move(paper_.take_steps() / paper_steps_per_inch);
    set_sensor_pins();
    if (carriage_ <= home_edge_steps)
        glass_is_read_ = false;
    if (pace_.has_true_speed() && !is_in_page(page_motor_))
        pace_.end_true_speed();
    if (!moves()) {
        has_paused_ = true;
        return;
    }
    pace_.hurry();
    if (!beat_.pending())
        beat_.after(beat);
}

// Whether lines that begin now go on with a page.
bool scan_mechanism::is_in_page(scan_motor motor) const
{
    return motor == scan_motor::feeder ? feeder_.at_line().document != nullptr : glass_is_read_;
}

void scan_mechanism::set_sensor_pins()
{
    drive(pins_, pin_home, carriage_ <= home_edge_steps);
    drive(pins_, pin_cover, feeder_.cover_is_open());
    drive(pins_, pin_tray, !feeder_.has_paper());
    const bool lever_is_up = feeder_.lever_is_up();
    if (lever_is_up != lever_was_up_) {
        lever_was_up_ = lever_is_up;
        lever_moves_.after(lever_delay);
    }
}

void scan_mechanism::begin_lines(scan_motor motor)
{
    follow();
    page_motor_ = motor;
    if (has_paused_ && is_in_page(motor))
        pace_.begin_true_speed();
    has_paused_ = false;
    if (motor == scan_motor::flatbed)
        glass_is_read_ = carriage_line() >= glass_line;
    line_sync_(motor);
}

void scan_mechanism::lay_on_glass(std::shared_ptr<const picture> document)
{
    document_ = std::move(document);
}

void scan_mechanism::set_dusty(bool dusty)
{
    is_dusty_ = dusty;
    row_view_ = {};
    row_ = {};
}

// --- what the sensor sees

scanner::row scan_mechanism::look(lamp colour)
{
    follow();
    pace_.hurry();
    view now_seen = find_view(colour);
    if (now_seen != row_view_) {
        row_view_ = now_seen;
        if (row_view_.document)
            show_document();
        else
            show_bed();
        if (is_dusty_ && row_view_.in_feeder)
            std::fill_n(row_.begin() + speck_dot, speck_dots,
                        std::min(speck_light, row_view_.light));
    }
    return row_;
}

scan_mechanism::view scan_mechanism::find_view(lamp colour)
{
    if (lamp_is_broken_)
        return {};
    double line = carriage_line();
    if (line < window_end_line) {
        auto [sheet, from_top] = feeder_.at_line();
        view seen = find_rows(sheet, from_top, colour);
        seen.in_feeder = true;
        return seen;
    }
    if (line >= glass_line)
        return find_rows(document_, (line - glass_line) / lines_per_inch, colour);
    auto surface = std::ranges::find_if(surfaces, [=](auto &each) { return line < each.end_line; });
    return {.light = surface->light, .has_mark = surface->has_mark};
}

// The rows since the last look, if the sensor has gone on over the same document.
scan_mechanism::view scan_mechanism::find_rows(feeder::sheet document, double from_top, lamp colour)
{
    if (!document || from_top >= document->height_inches())
        return {.light = white};
    auto row = std::min(static_cast<unsigned>(from_top * document->dots_per_inch()),
                        document->height() - 1);
    unsigned first = row;
    if (document == last_document_ && row_view_.document) {
        if (row_view_.last_row == row)
            first = row_view_.first_row;
        else if (row_view_.last_row < row &&
                 row - row_view_.last_row <= longest_look * document->dots_per_inch())
            first = row_view_.last_row + 1;
    }
    last_document_ = std::move(document);
    // A grey row is the same under each colour, and isn't made again.
    return {.document = last_document_.get(),
            .first_row = first,
            .last_row = row,
            .light = white,
            .colour = last_document_->stride() == 1 ? lamp::green : colour};
}

// The feeder's window shows a sheet from behind the scan line, so that left and right change
// places.
void scan_mechanism::place_columns(bool in_feeder)
{
    columns_.resize(sensor_dots);
    double left = in_feeder ? feeder_centre - last_document_->width_inches() / 2 : glass_left;
    for (std::size_t dot = 0; dot < sensor_dots; ++dot) {
        double from_left = (static_cast<double>(dot) + 0.5) / dots_per_inch - left;
        if (in_feeder)
            from_left = last_document_->width_inches() - from_left;
        double column = std::floor(from_left * last_document_->dots_per_inch());
        columns_[dot] = column >= 0 && column < last_document_->width()
                            ? static_cast<int>(column * last_document_->stride())
                            : -1;
    }
}

// Several rows are averaged.
void scan_mechanism::show_document()
{
    if (columns_document_ != last_document_ || columns_in_feeder_ != row_view_.in_feeder) {
        columns_document_ = last_document_;
        columns_in_feeder_ = row_view_.in_feeder;
        place_columns(row_view_.in_feeder);
    }
    show_row(row_view_.first_row);
    if (row_view_.first_row == row_view_.last_row)
        return;
    std::array<float, sensor_dots> sum;
    std::ranges::copy(row_, sum.begin());
    for (unsigned y = row_view_.first_row + 1; y <= row_view_.last_row; ++y) {
        show_row(y);
        for (std::size_t dot = 0; dot < sensor_dots; ++dot)
            sum[dot] += row_[dot];
    }
    float share = 1 / static_cast<float>(row_view_.last_row - row_view_.first_row + 1);
    for (std::size_t dot = 0; dot < sensor_dots; ++dot)
        row_[dot] = static_cast<std::uint16_t>(sum[dot] * share);
}

void scan_mechanism::show_row(unsigned y)
{
    const auto &light = linear_light();
    const std::uint8_t *samples = last_document_->row(y, row_view_.colour);
    for (std::size_t dot = 0; dot < sensor_dots; ++dot)
        row_[dot] = columns_[dot] < 0 ? row_view_.light : light[samples[columns_[dot]]];
}

void scan_mechanism::show_bed()
{
    row_.fill(row_view_.light);
    if (row_view_.has_mark)
        std::fill_n(row_.begin(), mark_dots, dark);
}

}  // namespace machine
