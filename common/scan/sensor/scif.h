// scif.h: the scan interface, which clocks the image sensor and its converter, lights the LEDs, and
// scans lines on command.
//
// A scan sets the interface up, switches its clock on, and queues commands. One thread at a time
// programs the interface; the interrupt handler only reads the status and acknowledges it.
#pragma once

#include <cstdint>

#include "common/devices/registers/registers.h"
#include "common/scan/sensor/scansen.h"
#include "common/scan/settings/scanvar.h"

// --- set-up

void scif_reset();
// Drops the queued commands, and keeps the settings.
void scif_soft_reset();
// The values of the scan data store that are named after a register win over the configuration's.
void scif_sensor_setup(const scan_sensor_conf &conf);
// Only what depends on the resolution.
void scif_sensor_setup_partial(const scan_sensor_conf &conf);

void scif_set_cmode(scan_cmode cmode);
// The pixels of a line, with the dark ones beside the picture.
void scif_set_scanx(std::uint32_t scanx);
// Whether there is a second sensor.
void scif_set_dual_sensor(bool second);

// The pixel's period, in scan clocks.
std::uint32_t scif_calc_pixper(std::uint32_t sensor_freq_khz);
void scif_set_pixper(std::uint32_t pixper);
std::uint32_t scif_get_pixper();

// A line's period ("sclkper") is counted in units of so many pixels.
constexpr std::uint32_t scif_sclkper_pixels = 32;
// The shortest period for a line of `scanx` pixels.
std::uint32_t scif_calc_sclkper(scan_cmode cmode, std::uint32_t dpi, std::uint32_t scanx);

// What the first line waits for, once the clock and the queue run: nothing, or the start of a
// motor, which is the flatbed's or the feeder's.
enum scif_line_start : std::uint8_t {
    scif_lines_wait_for_motor = 0,
    scif_lines_free = 2,
};
void scif_set_mcfg(scif_line_start start, bool of_flatbed = true);

// --- running

// Switching off does nothing between the passes of a grey scan: see scanimg_set_sensor_init_flag().
void scif_clock(bool enable);
// At the end of a job: switches off the clock that a grey scan may have left on, and has the next
// line wait for no motor. Returns 0, or 1 when the clock was off already.
int scif_clock_close();

// Whether commands are carried out, and whether their end interrupts.
constexpr bool scif_execute = true, scif_interrupt = true;
void scif_set_ctrl_bits(bool execute, bool interrupt = false);
// Returns whether it was enabled.
bool scif_irq_disable();
void scif_irq_enable();

// Bits of the status.
constexpr std::uint32_t SCIF_SSTAT_CMD_COMPLETE = 1u << 0;
constexpr std::uint32_t SCIF_SSTAT_CMD_OVERRUN = 1u << 2;  // complete again, unacknowledged
constexpr std::uint32_t SCIF_SSTAT_QUEUE_OVERRUN = 1u << 3;
constexpr std::uint32_t SCIF_SSTAT_QFULL = 1u << 4;  // the queue of commands
constexpr std::uint32_t SCIF_SSTAT_QEMPTY = 1u << 5;
constexpr std::uint32_t SCIF_SSTAT_EXECUTING = 1u << 6;
// The meaning of the last two isn't known, and no scan depends on them.
constexpr std::uint32_t SCIF_SSTAT_UNEXPSYNC = 1u << 7;
constexpr std::uint32_t SCIF_SSTAT_SCANYR = 0xFFFFu << 16;

std::uint32_t scif_get_status();
bool scif_command_executing();
// Spins until one of the bits is set.
void scif_wait_status(std::uint32_t mask);
// Acknowledges what the status says.
void scif_ack(std::uint32_t status);

// --- commands: `scany` rows, of three lines in colour, whose period is `sclkper`. With `data` they
// deliver pixels, else they only take their time.

constexpr bool scif_with_pixels = true;

constexpr std::uint32_t SCIF_SCMD_DATA = 1u << 30;
constexpr register_place scif_scmd_sclkper{16, 13}, scif_scmd_scany{0, 16};  // both less 1
// The rows of a command.
constexpr std::uint32_t GET_SCANY(std::uint32_t command)
{
    return scif_scmd_scany.read_from(command) + 1;
}

std::uint32_t scif_make_scmd(bool data, std::uint32_t sclkper, std::uint32_t scany);
// The queue must have room. Returns the command.
std::uint32_t scif_queue_scmd(bool data, std::uint32_t sclkper, std::uint32_t scany);

// --- LEDs

enum scif_led : std::uint8_t { scif_led_red, scif_led_green, scif_led_blue };

// The LED is lit from pixel `on` of each line to pixel `off`.
void scif_set_led_gate(scif_led led, std::uint32_t on, std::uint32_t off);
void scif_set_led_enables(bool red, bool green, bool blue);
// Programs full duty, whatever it is asked: the gates dim the LEDs.
void scif_led_duty(std::uint32_t red, std::uint32_t green, std::uint32_t blue);

void scif_dump();
