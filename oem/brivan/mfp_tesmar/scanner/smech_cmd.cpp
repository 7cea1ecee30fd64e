#include "oem/brivan/mfp_tesmar/scanner/smech_cmd.h"

#include <algorithm>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/support/scan_hw_error.h"
#include "kits/kernel/kernel.h"
#include "oem/brivan/mfp_tesmar/scanner/bed.h"
#include "oem/brivan/mfp_tesmar/scanner/carriage.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder_sensors.h"

namespace {

// `argument` is the number behind the sub-command, or null.
using action = int (*)(const std::uint32_t *argument);

int result_of(SCANERR scerr)
{
    return scerr == SCANERR_NONE ? CMD_OK : CMD_ERROR;
}

int show_sensors(const std::uint32_t *type)
{
    struct {
        const char *format;
        bool (*read)();
    } constexpr sensors[] = {
        {"FB home sensor=%d\n", flatbed_sensor_home_is_found},
        {"ADF page detect=%d\n", adf_get_sensor_pp},
        {"ADF page position=%d\n", adf_get_sensor_pip},
        {"ADF cover=%d\n", adf_get_sensor_cover},
    };
    if (type == nullptr) {
        cmd_printf(" Usage: smech sensor <type>\n"
                   "  type: 0 = FLATBED home sensor\n"
                   "  type: 1 = ADF page detect\n"
                   "  type: 2 = ADF page position\n"
                   "  type: 3 = ADF cover\n"
                   "  type: 4 = All\n");
        return CMD_ERROR;
    }
    for (unsigned i = 0; i < std::size(sensors); ++i) {
        if (*type == i || *type >= std::size(sensors))
            cmd_printf(sensors[i].format, sensors[i].read());
    }
    return CMD_OK;
}

int set_zero(const std::uint32_t *)
{
    cmd_printf("Resetting abs position to zero!\n");
    smot_step_set_position(smot_flatbed, 0);
    return CMD_OK;
}

int set_ready(const std::uint32_t *)
{
    smech_set_mech_status(SCAN_MECH_READY);
    return CMD_OK;
}

int go_home(const std::uint32_t *)
{
    return result_of(smech_brivan_move_to_home());
}

int go_to_calibration(const std::uint32_t *)
{
    return result_of(
        smech_brivan_move_to_position(bed_get_calibration_line() * steps_per_line, true));
}

int go_to_position(const std::uint32_t *position)
{
    constexpr std::uint32_t farthest = 15 * carriage_steps_per_inch;
    if (position == nullptr || *position > farthest)
        return CMD_USAGE_ERROR;
    return result_of(smech_brivan_move_to_position(*position, true));
}

int kick_paper_out(const std::uint32_t *)
{
    return result_of(smech_brivan_clear_adf());
}

int show_sheet(const std::uint32_t *)
{
    cmd_printf(adf_get_sensor_pip() ? "TRUE\n" : "FALSE\n");
    return CMD_OK;
}

// The shape of the motor's current, for scans in grey at 300 dpi.
int set_tvt(const std::uint32_t *value)
{
    if (value != nullptr) {
        cmd_printf("Setting 300M_tvt to %d\n", *value);
        smot_step_set_tvt(smot_flatbed, smot_grey_300, *value);
    } else {
        cmd_printf("300M_tvt=%d\n", smot_step_get_tvt(smot_flatbed, smot_grey_300));
    }
    return CMD_OK;
}

// Ten ways there and back at each speed.
int test_speeds(const std::uint32_t *)
{
    constexpr std::uint32_t way = 23'929;  // steps, some 1.25 inches
    constexpr std::uint8_t speeds = smot_colour_1200 + 1;
    constexpr std::uint32_t pause_ticks = 50;
    SCANERR scerr = smech_brivan_move_to_home();
    for (std::uint8_t speed = 0; speed < speeds && scerr == SCANERR_NONE; ++speed) {
        cmd_printf("profile %d\n", speed);
        for (int i = 0; i < 20; ++i) {
            smot_step_move(smot_flatbed, speed, way, i % 2 == 0 ? smot_forward : smot_reverse);
            smech_wait_for_stop(smot_flatbed);
            if (!cmd_sleep(pause_ticks))
                return CMD_ERROR;
        }
        scerr = smech_brivan_move_to_home();
    }
    return result_of(scerr);
}

// "set22": 22 is the error's number.
int take_out_of_service(const std::uint32_t *)
{
    cmd_printf(" Setting ScannerHWError_MotorMoveProblem\n");
    scan_set_hw_error(ScannerHWError_MotorMoveProblem);
    return CMD_OK;
}

constexpr struct {
    std::string_view name;
    action run;
} actions[] = {
    {"sensor", show_sensors},
    {"setzero", set_zero},
    {"ready", set_ready},
    {"home", go_home},
    {"mv2cal", go_to_calibration},
    {"abspos", go_to_position},
    {"kick", kick_paper_out},
    {"pip", show_sheet},
    {"tvt", set_tvt},
    {"test", test_speeds},
    {"set22", take_out_of_service},
};

int smech_brivan_debug_callback(int argc, char **argv)
{
    if (argc < 2) {
        cmd_printf("\nsmech debug command list\n"
                   "sensor: read smech sensors\n"
                   "abspos: move to absolute position\n");
        return CMD_OK;
    }
    const auto found = std::ranges::find(actions, argv[1], [](auto &each) { return each.name; });
    if (found == std::end(actions))
        return CMD_USAGE_ERROR;
    std::uint32_t number = 0;
    if (argc > 2 && str_to_u32(argv[2], &number) != 0)
        return CMD_USAGE_ERROR;
    return found->run(argc > 2 ? &number : nullptr);
}

}  // namespace

void smech_register_commands()
{
    cmd_register("smech", "Move the scanner's parts, while nothing is scanned",
                 "[sensor|setzero|ready|home|mv2cal|abspos|kick|pip|tvt|test|set22] [number]",
                 nullptr, smech_brivan_debug_callback);
}
