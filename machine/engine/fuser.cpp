/*
 * Steps the roller's temperature with the exact solution of its cooling law and derives both the
 * thermistor's voltage and the fixing check from it. pass() alone moves the temperature; the other
 * methods read what the last pass left behind, so time must be passed before a reading counts as
 * current.
 */
#include "machine/engine/fuser.h"

#include <cmath>

#include "machine/core/bus.h"
#include "machine/engine/adc.h"

namespace machine {
namespace {

constexpr double heated_limit_celsius = 400;
constexpr double tau_seconds = 14.6;
constexpr double lowest_fixing_celsius = 165;
constexpr double highest_fixing_celsius = 210;
constexpr double thermostat_celsius = 230;  // opens the heater's circuit

// An NTC thermistor between the input and ground, and a resistor to the reference voltage.
constexpr double nominal_ohms = 100'000;
constexpr double nominal_kelvin = 298.15;
constexpr double beta_kelvin = 4000;
constexpr double pull_up_ohms = 2200;
constexpr double zero_celsius = 273.15;

}  // namespace

void fuser::pass(std::chrono::duration<double> time, bool heater_pin)
{
    bool too_hot = celsius_ > thermostat_celsius;
    if (!heater_pin) {
        has_complained_ = false;
    } else if (too_hot && !has_complained_) {
        has_complained_ = true;
        report_misuse("fuser", "is still heated at %.0f degrees", celsius_);
    }

    // heats_ still holds the last pass's result here, so a stuck heater goes on only if it was
    // already on. Once the thermostat has opened, it stays off until the pin switches it on again.
    bool stuck = fault_ == fault::heater_stuck_on && heats_;
    heats_ = (heater_pin || stuck) && !too_hot && fault_ != fault::heater_dead;
    double limit = heats_ ? heated_limit_celsius : room_celsius;
    // Exact for a step of any length: cooling from 180 degrees for 14.6 s gives 20 + 160 / e,
    // about 79.
    celsius_ = limit + (celsius_ - limit) * std::exp(-time.count() / tau_seconds);
}

bool fuser::fixes_toner() const
{
    return celsius_ >= lowest_fixing_celsius && celsius_ <= highest_fixing_celsius;
}

double fuser::thermistor_volts() const
{
    return fault_ == fault::thermistor_open ? adc::reference_volts : thermistor_volts_at(celsius_);
}

double thermistor_volts_at(double celsius)
{
    double ohms =
        nominal_ohms * std::exp(beta_kelvin * (1 / (celsius + zero_celsius) - 1 / nominal_kelvin));
    return adc::reference_volts * ohms / (ohms + pull_up_ohms);
}

}  // namespace machine
