#include "oem/brivan/mfp_tesmar/scanner/feeder.h"

#include "common/scan/manager/feeder_status.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scos.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/guards.h"
#include "oem/brivan/mfp_tesmar/scanner/carriage.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder_sensors.h"

namespace {

constexpr std::uint8_t towards_exit = smot_reverse, towards_tray = smot_forward;

// Speeds of the feeder. "Piece back": back to the tray.
constexpr std::uint8_t feed = smot_grey_300;
constexpr std::uint8_t piece_back = smot_colour_300;

constexpr std::uint32_t piece_back_steps = 15360;  // 1.6 inches
// From the lever to the exit, and back to the tray from wherever the next sheet is then.
constexpr std::uint32_t way_out_steps = 2 * paper_steps_per_inch;
constexpr std::uint32_t way_back_steps = 5 * paper_steps_per_inch;
// A sheet that has come farther since the lever felt it is being scanned.
constexpr std::int32_t most_steps_unscanned = 2 * paper_steps_per_inch;
constexpr std::uint32_t lever_ms = 60;  // until it has followed the paper

constexpr std::uint32_t watch_period_ms = 100;
// So many periods may pass until the next sheet comes, and until it has gone.
constexpr int most_empty_periods = 12;
constexpr int most_paper_periods = 33;
// More than the tray holds.
constexpr int most_sheets = 41;

tx_mutex piece_back_lock;
unsigned power_client;

// Follows the sheets that pass the lever.
class sheet_watch {
public:
    // To be called once a period. False when a sheet is stuck.
    bool watch()
    {
        const bool has_paper = adf_get_sensor_pip();
        if (has_paper == had_paper_) {
            ++periods_;
            return periods_ <= (has_paper ? most_paper_periods : most_empty_periods);
        }
        had_paper_ = has_paper;
        periods_ = 0;
        if (!has_paper)
            return true;
        ++sheets_;
        scanlog_print1("$$$$$$ adf exject paper at page:%d\n", sheets_);
        return sheets_ <= most_sheets;
    }

private:
    bool had_paper_ = adf_get_sensor_pip();
    int periods_ = 0;
    int sheets_ = 0;
};

// Waits while the feeder moves. False when a sheet is stuck.
bool sheets_pass(bool (*is_over)())
{
    sheet_watch watch;
    do {
        scos_sleep_ms(watch_period_ms);
        if (!watch.watch())
            return false;
    } while (!is_over());
    return true;
}

void start_feeding()
{
    smot_step_move(smot_feeder, feed, smot_endless_steps, towards_exit);
}

SCANERR move_paper(std::uint8_t speed, std::uint32_t steps, std::uint8_t direction)
{
    smot_step_move(smot_feeder, speed, steps, direction);
    const SCANERR scerr = smech_wait_for_stop(smot_feeder);
    smot_step_motor_off(smot_feeder);
    return scerr;
}

// A sheet that was on its way out may come back under the lever, and would begin the next scan.
SCANERR take_back(std::uint32_t steps)
{
    smot_step_set_adf_raised(1);
    const SCANERR scerr = move_paper(piece_back, steps, towards_tray);
    scos_sleep_ms(lever_ms);
    if (adf_get_sensor_pip())
        smech_report_jam();
    return scerr;
}

void stop_feeding()
{
    smech_soft_stop(smot_feeder);
    smot_step_motor_off(smot_feeder);
}

SCANERR fail_with_jam()
{
    scanlog_print1("mt-jamed####\n");
    smech_report_jam();
    return SCANERR_ADF_JAM;
}

}  // namespace

void feeder_init()
{
    tx_mutex_create(piece_back_lock, "piece back", true);
    power_client = pwr_mgr_get_uid("feeder");
}

void smech_report_jam()
{
    adf_error_set(adf_error_jam, true);
    scanman_obs_set_status(SCANMAN_ADF_PAPER_JAM);
}

SCANERR smech_brivan_clear_adf()
{
    scanlog_print2("%s\n", __func__);
    constexpr std::uint32_t way_out_ms = 760;
    start_feeding();
    const bool clear = sheets_pass([] { return !adf_get_sensor_pip() && !adf_get_sensor_pp(); });
    if (clear)
        scos_sleep_ms(way_out_ms);
    stop_feeding();
    return clear ? SCANERR_NONE : fail_with_jam();
}

SCANERR smech_brivan_keep_tray()
{
    scanlog_print2("%s\n", __func__);
    const bool is_scanned = adf_get_steps_since_edge() > most_steps_unscanned;
    if (adf_get_sensor_pip() && is_scanned) {
        start_feeding();
        const bool has_passed = sheets_pass([] { return !adf_get_sensor_pip(); });
        stop_feeding();
        if (!has_passed)
            return fail_with_jam();
    }
    if (!adf_get_sensor_pip())
        move_paper(feed, way_out_steps, towards_exit);
    return take_back(way_back_steps);
}

SCANERR adf_revise_piece_back()
{
    return take_back(piece_back_steps);
}

void smech_adf_piece_back_request()
{
    const mutex_guard guard{piece_back_lock};
    if (const smstate state = scanman_get_state(); state != SMSTATE_IDLE) {
        scanlog_print1("scanman is busy,state=%d\n", state);
        return;
    }
    const pwr_active_guard awake{power_client};
    scanman_obs_set_status(SCANMAN_INITIALIZING);
    if (adf_revise_piece_back() == SCANERR_NONE)
        scanlog_print1("piece back done!\n");
    else
        scan_set_hw_error(ScannerHWError_MotorMoveProblem);
    scanman_publish_idle();
}

void smech_wait_for_piece_back()
{
    const mutex_guard guard{piece_back_lock};
}
