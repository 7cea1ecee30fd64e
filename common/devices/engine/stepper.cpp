#include "common/devices/engine/stepper.h"

#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/engine/output_pin.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

namespace {

enum drive_register : std::uint32_t {
    drive_control = 0x00,
    drive_rate = 0x04,
    drive_position = 0x08,
    drive_paper_width = 0x0C,
    drive_paper_length = 0x10,
};
constexpr std::uint32_t control_run = 0x1;

struct {
    tx_semaphore lock;  // the engine and the command both start and stop it
    output_pin solenoid;
} motor;

std::uint32_t address_of(drive_register offset)
{
    return engine_config().drive_base + offset;
}

void switch_off()
{
    bus_write32(address_of(drive_control), 0);
    motor.solenoid.set(false);
}

int run_motor(int argc, char **argv)
{
    std::string_view word = argc == 2 ? argv[1] : "";
    if (argc == 1)
        cmd_printf("motor %s, step %u\n", stepper_is_on() ? "on" : "off", stepper_get_position());
    else if (word == "on")
        stepper_start();
    else if (word == "off")
        stepper_stop();
    else
        return CMD_USAGE_ERROR;
    return CMD_OK;
}

}  // namespace

void stepper_start()
{
    semaphore_guard guard{motor.lock};
    bus_write32(address_of(drive_rate), engine_config().steps_per_second);
    bus_write32(address_of(drive_control), control_run);
}

void stepper_stop()
{
    semaphore_guard guard{motor.lock};
    switch_off();
}

bool stepper_is_on()
{
    return bus_read32(address_of(drive_control)) & control_run;
}

std::uint32_t stepper_get_position()
{
    return bus_read32(address_of(drive_position));
}

void stepper_pick(std::uint32_t paper_width, std::uint32_t paper_length)
{
    bus_write32(address_of(drive_paper_width), paper_width);
    bus_write32(address_of(drive_paper_length), paper_length);
    motor.solenoid.set(true);
}

void stepper_release_pick()
{
    if (motor.solenoid.is_on())
        motor.solenoid.set(false);
}

void stepper_init()
{
    tx_semaphore_create(motor.lock, "paper_stepper_semaphore", 1);
    motor.solenoid.open(engine_config().pick_solenoid);
    dbg_register_assert_hook(switch_off);
    cmd_register("motor", "Show or switch the paper motor", "[on | off]", nullptr, run_motor);
}
