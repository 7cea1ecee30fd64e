// motor_cmd.cpp: the commands "step", "current" and "scanpwm".
#include <optional>
#include <span>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/scan/motors/motor_current.h"
#include "common/scan/motors/stepper_motor.h"

namespace {

using words = std::span<char *const>;

// Empty when str_to_u32() gives anything but 0; `value` isn't read then.
std::optional<std::uint32_t> number(const char *text)
{
    std::uint32_t value;
    return str_to_u32(text, &value) == 0 ? std::optional{value} : std::nullopt;
}

// Empty for a word other than these two; then run_current() shows the currents and run_scanpwm()
// reports a usage error.
std::optional<std::int8_t> find_motor(std::string_view word)
{
    if (word == "fb")
        return smot_flatbed;
    return word == "adf" ? std::optional<std::int8_t>{smot_feeder} : std::nullopt;
}

const char *name_of(std::int8_t motor)
{
    return motor == smot_flatbed ? "FB" : "ADF";
}

// --- step

constexpr struct {
    std::string_view mode;
    std::uint32_t dpi;
    // The row in the motor's own speeds table in motor_config.cpp. The feeder's table ends at
    // colour 600, so move() has to check the row against its size.
    std::uint8_t speed;
} speeds[] = {
    {"mono", 300, smot_grey_300},   {"color", 300, smot_colour_300},
    {"mono", 600, smot_grey_600},   {"color", 600, smot_colour_600},
    {"mono", 1200, smot_grey_1200}, {"color", 1200, smot_colour_1200},
};

// Blocks until the motor stands or cmd_sleep() gives false. In both cases the motor is told to
// stop and its current goes off, so an early end doesn't leave the current on.
void wait_for_stop(std::int8_t motor)
{
    while (!smot_step_is_stopped(motor) && cmd_sleep(1))
        continue;
    smot_step_stop_now(motor);
    smot_current_off(motor);
}

int print_move_usage()
{
    cmd_printf("move: send a move command to stepper\n"
               " Usage: stepper move <id> <mode> <dpi> <steps> <dir>\n"
               "  id: motor id\n"
               "  mode: color or mono\n"
               "  dpi: 300, 600 or 1200; up to 600 for motor 1\n"
               "  steps: step number for movement\n"
               "  dir: 1 = forward, 0 = reverse\n");
    return CMD_OK;
}

// Takes the five words after "move". A bad number, an unknown mode or dpi, or a speed the motor
// doesn't have prints the usage, and no move is started.
int move(words given)
{
    if (given.size() != 5)
        return print_move_usage();
    auto motor = number(given[0]), dpi = number(given[2]), steps = number(given[3]),
         direction = number(given[4]);
    if (!motor || *motor > 1 || !dpi || !steps || !direction || *direction > 1)
        return print_move_usage();
    auto id = static_cast<std::int8_t>(*motor);
    // For "1 mono 1200 500 1" the row with grey 1200 matches, but its speed 5 isn't below the
    // feeder's 5 rows, so it is skipped and the usage follows.
    for (const auto &row : speeds) {
        if (row.mode != given[1] || row.dpi != *dpi ||
            row.speed >= stmotor_of(id).config->speeds.size())
            continue;
        LOG_LINE(smot_log_id, LOG_INFO,
                 "motor_id = %d, move_dpi = %d, move_steps = %d, move_dir = %d\n", id, *dpi, *steps,
                 *direction);
        smot_step_move(id, row.speed, *steps, static_cast<std::uint8_t>(*direction));
        wait_for_stop(id);
        return CMD_OK;
    }
    return print_move_usage();
}

// For "step move 0 mono 300 1000 1" argc is 7, and move() gets the last five words. Other words,
// or none, list the subcommands.
int smot_step_debug_callback(int argc, char **argv)
{
    words given{argv, static_cast<std::size_t>(argc)};
    for (int i = 0; i < argc; ++i)
        LOG_LINE(smot_log_id, LOG_DEBUG, "%s %d %s\n", __func__, i, argv[i]);
    if (argc > 1 && std::string_view{argv[1]} == "move")
        return move(given.subspan(2));
    cmd_printf("\nstepper debug command list\nmove: send a move command to stepper\n");
    return CMD_OK;
}

// --- current

constexpr double nanoseconds_each_count = 5.076;

int show_currents()
{
    cmd_printf("FB  current %d mv.\nADF current %d mv.\n", smot_read_current_mv(smot_flatbed),
               smot_read_current_mv(smot_feeder));
    cmd_printf("cmd usage like:\nCMD==>current stop fb|adf\n"
               "CMD==>current set fb|adf full|half|other value\n"
               "CMD==>current set period value(ns)\n");
    return CMD_OK;
}

int set_period(const char *text)
{
    constexpr std::uint32_t longest_ns = 332'000;  // the two semicycles have 16 bits together
    auto value = number(text);
    if (!value || *value < 1000 || *value > longest_ns)
        return CMD_USAGE_ERROR;
    LOG_LINE(smot_log_id, LOG_INFO, "debug:set current period is %d ns.\n", *value);
    // 100000 ns become 19700 counts, the same as the power-on period, and the longest, 332000 ns,
    // become 65405, which still fits 16 bits.
    smot_set_current_period(static_cast<std::uint16_t>(*value / nanoseconds_each_count));
    return CMD_OK;
}

int stop_current(std::int8_t motor)
{
    smot_current_off(motor);
    LOG_LINE(smot_log_id, LOG_INFO, "debug:turn off %s current.\n", name_of(motor));
    return CMD_OK;
}

int set_current(std::int8_t motor, std::string_view mode, const char *text)
{
    // Read first, so that a bad number leaves the step mode alone.
    auto duty = number(text);
    if (!duty)
        return CMD_USAGE_ERROR;
    // Another word isn't an error: the step mode stays as it is and the duty is still set. A duty
    // of 0 or above 10000 switches the current off.
    if (mode == "full" || mode == "half" || mode == "other") {
        const unsigned microsteps = mode == "full" ? 1 : mode == "half" ? 2 : 8;
        stmotor_set_step_mode(motor, microsteps);
    }
    LOG_LINE(smot_log_id, LOG_INFO, "debug:set %s current duty %d\n", name_of(motor), *duty);
    smot_set_current_duty(motor, *duty);
    return CMD_OK;
}

// Tells the forms apart by their word count: "current set period 100000" has 4 words, "current set
// fb half 2950" has 5. argv[1] and argv[2] are read after argc is known to reach them.
int run_current(int argc, char **argv)
{
    std::string_view action = argc > 2 ? argv[1] : "";
    if (argc == 4 && action == "set" && std::string_view{argv[2]} == "period")
        return set_period(argv[3]);
    if (argc > 2) {
        if (auto motor = find_motor(argv[2])) {
            if (argc == 3 && action == "stop")
                return stop_current(*motor);
            if (argc == 5 && action == "set")
                return set_current(*motor, argv[3], argv[4]);
        }
    }
    return show_currents();
}

// --- scanpwm

void show_duties(std::int8_t motor, const char *name)
{
    // Returns a copy of the entry, as a lambda's deduced return type drops the reference.
    auto duty = [=](bool microsteps, unsigned mode) {
        return smot_current_duty_entry(motor, microsteps, mode);
    };
    cmd_printf("%s%4d %4d %4d %4d|%4d %4d %4d %4d\n", name, duty(false, 0), duty(false, 1),
               duty(false, 2), duty(false, 3), duty(true, 0), duty(true, 1), duty(true, 2),
               duty(true, 3));
}

int show_duty_table()
{
    constexpr char line[] = "-----------------------------------------------------------\n";
    cmd_printf("full:                      |other:\n%s"
               "[index]    0    1    2    3|   0    1    2    3\n"
               "[mode]  300B    X    X    X|   X 300C 600B 600C/1200C/1200B\n",
               line);
    show_duties(smot_flatbed, "[fb]    ");
    show_duties(smot_feeder, "[adf]   ");
    cmd_printf("%scmd usage like:\nCMD==>scanpwm set fb|adf full|other index value\n", line);
    return CMD_OK;
}

// Changes one entry of the duty table in memory. A current that is on keeps its duty; the new one
// counts from the next smot_set_current_mode() that picks the entry. The voltages that
// check_current() expects don't change with it.
int run_scanpwm(int argc, char **argv)
{
    if (argc != 6)
        return show_duty_table();
    auto motor = find_motor(argv[2]);
    std::string_view section = argv[3];
    auto index = number(argv[4]), value = number(argv[5]);
    if (std::string_view{argv[1]} != "set" || !motor || !index || !value ||
        *value > smot_whole_duty || (section != "full" && section != "other"))
        return CMD_USAGE_ERROR;
    // Has to come before the entry is taken, since smot_current_duty_entry() doesn't check its
    // index.
    if (*index >= smot_current_modes) {
        LOG_LINE(smot_log_id, LOG_ERR, "scanpwm index %d invalid\n", *index);
        return CMD_ERROR;
    }
    smot_current_duty_entry(*motor, section == "other", *index) =
        static_cast<std::uint16_t>(*value);
    LOG_LINE(smot_log_id, LOG_INFO, "set %s %s pwm duty succ\n", name_of(*motor), argv[3]);
    return CMD_OK;
}

// A new command needs a row here as well as its callback; stmotor_cmd_init() registers the whole
// table.
constexpr cmd_definition commands[] = {
    {"step", "Move one of the scanner's motors", "[move <id> <mode> <dpi> <steps> <dir>]", nullptr,
     smot_step_debug_callback},
    {"current", "Show or set the scanner motors' currents",
     "[stop fb|adf | set fb|adf full|half|other <duty> | set period <ns>]", nullptr, run_current},
    {"scanpwm", "Show or change the duties for the scanner motors' currents",
     "[set fb|adf full|other <index> <duty>]", nullptr, run_scanpwm},
};

}  // namespace

void stmotor_cmd_init()
{
    cmd_register_all(commands);
}
