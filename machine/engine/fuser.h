// fuser.h: the hot roller that fixes the toner, with its heater and its thermistor.
//
// The temperature T follows dT/dt = (limit - T) / tau, where the limit is 400 degrees Celsius with
// the heater on and the room's 20 without. That is 8 s from cold to 180.
#pragma once

#include <chrono>

namespace machine {

class fuser {
public:
    static constexpr double room_celsius = 20;

    enum class fault { none, heater_dead, heater_stuck_on, thermistor_open };

    void pass(std::chrono::duration<double> time, bool heater_pin);

    double celsius() const { return celsius_; }
    bool fixes_toner() const;
    // Whether it gets power, whatever the pin says.
    bool heats() const { return heats_; }
    double thermistor_volts() const;

    void set_fault(fault which) { fault_ = which; }
    bool is_broken() const { return fault_ != fault::none; }

private:
    double celsius_ = room_celsius;
    bool heats_ = false;
    bool has_complained_ = false;  // since the pin was switched on
    fault fault_ = fault::none;
};

// What the ADC sees of a thermistor at that temperature.
double thermistor_volts_at(double celsius);

}  // namespace machine
