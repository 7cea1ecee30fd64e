/*
 * Joins the parts of the print engine and drives them in slices of mechanism time. The clock asks
 * demand() whether a slice may begin; run_slice() then advances heat and laser, picks a sheet if
 * the solenoid pulls in, and makes the motor's steps one by one. Each step moves the paper,
 * updates the sensors, exposes a line and lets a badly heated fuser spoil its row. What a person
 * does changes the same state from outside the slices, and the pins tell the firmware of it.
 */
#include "machine/engine/print_engine.h"

#include <algorithm>

#include "machine/soc/board_pins.h"
#include "machine/soc/pwm_blocks.h"

namespace machine {
namespace {

constexpr std::uint32_t block_size = 0x1000;
constexpr std::uint32_t laser_base = 0xF9251000;
constexpr std::uint32_t video_base = 0xF9253000;
constexpr std::uint32_t timer_base = 0xF9801000;
constexpr std::uint32_t drive_base = 0xF9803000;
constexpr std::uint32_t adc_base = 0xF9807000;

// All are active high.
constexpr pin pin_tray_has_paper{0, 8};
constexpr pin pin_cartridge_fitted{0, 9};
constexpr pin pin_cover_open{0, 10};
constexpr pin pin_top_sensor{2, 12};
constexpr pin pin_exit_sensor{2, 13};
constexpr pin pin_pick_solenoid{1, 20};
constexpr pin pin_high_voltage{1, 22};
constexpr pin pin_heater{3, 7};

constexpr unsigned developer_pwm_block = 5;
// Charge, developer and transfer.
constexpr unsigned high_voltage_pwm_blocks[] = {3, developer_pwm_block, 4};

enum adc_input : unsigned { adc_fuser, adc_room, adc_motor_supply };
constexpr double motor_supply_volts = 24.0 / 11;  // behind its divider

constexpr paper_size smallest_paper{dots_of_mm(print_engine::least_width),
                                    dots_of_mm(print_engine::least_length)};
constexpr paper_size largest_paper{dots_of_mm(print_engine::most_width),
                                   dots_of_mm(print_engine::most_length)};

paper_size fit_into_tray(paper_size size)
{
    return {std::clamp(size.width, smallest_paper.width, largest_paper.width),
            std::clamp(size.length, smallest_paper.length, largest_paper.length)};
}

}  // namespace

print_engine::print_engine(const wiring &wires)
    : pins_{wires.pins}, pwm_{wires.pwm}, timer_{wires.timer_interrupt},
      laser_{wires.laser_interrupt}, video_{wires.video_interrupt},
      cartridge_{wires.cartridge_cells, [this] { replace_low_cartridge(); }}
{
    attach(laser_base, block_size, blocks_.emplace_back(laser_, clock_));
    attach(video_base, block_size, blocks_.emplace_back(video_, clock_));
    attach(timer_base, block_size, blocks_.emplace_back(timer_, clock_));
    attach(drive_base, block_size, blocks_.emplace_back(drive_, clock_));
    attach(adc_base, block_size, adc_);
    // Switching the heater on must wake a resting clock, or the fuser would stay cold.
    pins_.bank(pin_heater.bank).on_write([this] { clock_.reconsider(); });

    adc_.connect(adc_fuser, [this] {
        // No slices run at rest, so the cooling since then is made up before the voltage is read.
        catch_up_with_rest();
        return fuser_.thermistor_volts();
    });
    adc_.connect(adc_room, [] { return thermistor_volts_at(fuser::room_celsius); });
    adc_.connect(adc_motor_supply, [this] { return cover_open_ ? 0 : motor_supply_volts; });

    pins_.set(pin_tray_has_paper, true);
    pins_.set(pin_cartridge_fitted, cartridge_.is_fitted());
}

bool print_engine::heater_is_on() const
{
    return pins_.get(pin_heater);
}

bool print_engine::high_voltage_is_on() const
{
    return !cover_open_ && pins_.get(pin_high_voltage) &&
           std::ranges::all_of(high_voltage_pwm_blocks,
                               [this](unsigned block) { return pwm_.runs(block); });
}

// --- time

mechanism_clock::demand print_engine::demand() const
{
    using enum mechanism_clock::demand;
    // An upper bound, so the check for the bin below can hold the clock a step early but doesn't
    // let a sheet out too soon.
    unsigned steps = drive_.most_steps_in(mechanism_clock::slice);
    if (steps > 0 && path_.waits_for_bin(steps))
        return wait_for_host;
    if (timer_.is_pending() || video_.lacks_data_for(steps))
        return wait_for_firmware;
    // heats() is asked besides the pin because a stuck heater gets power with the pin off.
    bool is_at_work = timer_.runs() || drive_.is_on() || laser_.mirror_turns() || heater_is_on() ||
                      fuser_.heats();
    return is_at_work ? run : rest;
}

void print_engine::catch_up_with_rest()
{
    // The heater counts as off: the clock doesn't go to rest with it on, and switching it on ends
    // the rest.
    if (auto rested = clock_.take_rest_time(); rested.count() > 0)
        fuser_.pass(rested, false);
}

void print_engine::run_slice()
{
    // The rest comes before this slice in time, so it has to cool the fuser before the heater's
    // current state is applied.
    catch_up_with_rest();
    fuser_.pass(mechanism_clock::slice, heater_is_on());
    laser_.pass(mechanism_clock::slice);

    bool solenoid_is_on = pins_.get(pin_pick_solenoid);
    // Only the change from off to on picks, so a solenoid that is held on takes one sheet. It is
    // remembered even while the motor stands; starting the motor later doesn't pick.
    bool solenoid_pulls_in = solenoid_is_on && !solenoid_was_on_;
    solenoid_was_on_ = solenoid_is_on;
    if (solenoid_pulls_in && drive_.turns())
        pick();
    for (unsigned steps = drive_.take_steps(mechanism_clock::slice); steps > 0; --steps)
        step();
    timer_.end_period();
}

// --- paper

void print_engine::pick()
{
    // Each pick allows one new complaint, which keeps a fault that lasts a whole page from being
    // reported on every line.
    has_complained_ = false;
    if (tray_ && tray_->count == 0)
        return;
    // Without a loaded stack, the sheet takes the size the firmware expects, clamped to what the
    // tray holds; a width of 0 becomes the smallest.
    if (!path_.feed(fit_into_tray(tray_ ? tray_->size : drive_.expected_paper())))
        return;
    // Counted only once the path has accepted the sheet.
    if (tray_ && --tray_->count == 0)
        pins_.set(pin_tray_has_paper, false);
}

void print_engine::step()
{
    // Counted first, so that an edge found by sense_paper() gets the position after this step.
    drive_.count_step();
    path_.step();
    sense_paper();
    if (video_.is_in_page())
        expose_line();
    // The order matters: smear() erases the row and must run for a broken fuser too, which only
    // silences the complaint.
    if (!fuser_.fixes_toner() && path_.smear() && !fuser_.is_broken())
        complain_once("fuser", "is too cold or too hot to fix the toner");
}

void print_engine::sense_paper()
{
    if (at_exit_sensor_ != path_.covers(paper_sensor::exit)) {
        at_exit_sensor_ = !at_exit_sensor_;
        pins_.set(pin_exit_sensor, at_exit_sensor_);
        drive_.capture(paper_sensor::exit, at_exit_sensor_);
    }
    if (at_top_sensor_ != path_.covers(paper_sensor::top)) {
        at_top_sensor_ = !at_top_sensor_;
        pins_.set(pin_top_sensor, at_top_sensor_);
        drive_.capture(paper_sensor::top, at_top_sensor_);
        // The page starts when paper arrives at the top sensor, before step() asks whether a line
        // is due, so both can happen in one step.
        if (at_top_sensor_)
            video_.start_page();
    }
}

void print_engine::expose_line()
{
    if (!laser_.scans()) {
        if (!laser_.is_broken())
            complain_once("laser", "doesn't scan during a page");
        return;
    }
    // The line is taken before the high voltage is checked, so without voltage it is used up and
    // lost. A laser that doesn't scan takes none.
    std::optional<video_block::line> line = video_.next_line();
    if (!line)
        return;
    if (!high_voltage_is_on())
        return complain_once("high voltage", "is off during a page");
    auto toner = developer_.develop(line->dots, line->bits_per_dot, pwm_.duty(developer_pwm_block));
    path_.transfer(line->left, toner, line->count, line->bits_per_dot);
}

// For the firmware's faults only, not for those of a part that the operator has broken.
void print_engine::complain_once(const char *device_name, const char *text)
{
    if (has_complained_)
        return;
    has_complained_ = true;
    report_misuse(device_name, "%s", text);
}

// --- what a person does

bool print_engine::takes(paper_size size)
{
    // A size is accepted if clamping leaves it unchanged.
    return size == fit_into_tray(size);
}

void print_engine::load(std::optional<paper_stack> stack)
{
    tray_ = stack;
    if (!drive_.turns())  // otherwise the rollers hold it
        path_.clear_entrance();
    pins_.set(pin_tray_has_paper, false);  // the hand lifts the sensor's lever
    // No stack counts as a tray that is kept filled, so the sensor reports paper.
    pins_.set(pin_tray_has_paper, !tray_ || tray_->count > 0);
}

void print_engine::set_cover_open(bool open)
{
    cover_open_ = open;
    drive_.set_power(!open);
    laser_.set_power(!open);
    pins_.set(pin_cover_open, open);
    // The cover cuts or restores the motor and the mirror, so a resting clock may have work again.
    clock_.reconsider();
}

void print_engine::clear_path()
{
    path_.clear();
    // Reset by hand, so that the next sense_paper() finds no change and captures no edge for the
    // removed paper.
    at_top_sensor_ = at_exit_sensor_ = false;
    pins_.set(pin_top_sensor, false);
    pins_.set(pin_exit_sensor, false);
}

void print_engine::fit_cartridge(std::optional<cartridge::kind> kind)
{
    // Dropped first, so that replacing one cartridge by another still shows as a change on the
    // pin.
    pins_.set(pin_cartridge_fitted, false);
    if (kind)
        cartridge_.fit(*kind);
    else
        cartridge_.remove();
    pins_.set(pin_cartridge_fitted, kind.has_value());
}

void print_engine::change_cartridge(std::optional<cartridge::kind> kind)
{
    // Once a person has chosen a cartridge or removed it, low ones are no longer replaced
    // automatically.
    replaces_cartridges_ = false;
    fit_cartridge(kind);
}

void print_engine::replace_low_cartridge()
{
    if (replaces_cartridges_ && !tray_ && cartridge_.is_low())
        fit_cartridge(cartridge::kind::fresh);
}

}  // namespace machine
