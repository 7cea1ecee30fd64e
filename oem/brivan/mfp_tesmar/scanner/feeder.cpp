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

// Speeds of the feeder, as indexes into the motor's table.
constexpr std::uint8_t feed = 1;
constexpr std::uint8_t piece_back = 2;

constexpr std::uint32_t piece_back_steps = 15360;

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
    // False when a sheet is stuck.
    bool watch()
    {
        const bool has_paper = adf_get_sensor_pip();
        if (has_paper == had_paper_)
            return ++periods_ <= (has_paper ? most_paper_periods : most_empty_periods);
        had_paper_ = has_paper;
        periods_ = 0;
        if (!has_paper)
            return true;
        scanlog_print1("$$$$$$ adf exject paper at page:%d\n", ++sheets_);
        return sheets_ <= most_sheets;
    }

private:
    bool had_paper_ = adf_get_sensor_pip();
    int periods_ = 0;
    int sheets_ = 0;
};

bool take_sheets_out()
{
    sheet_watch watch;
    do {
        scos_sleep_ms(watch_period_ms);
        if (!watch.watch())
            return false;
    } while (adf_get_sensor_pip() || adf_get_sensor_pp());
    return true;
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
    scanlog_print2("%s\n", "smech_brivan_clear_adf");
    constexpr std::uint32_t way_out_ms = 760;
    smot_step_move(smot_feeder, feed, feeder_endless, smot_reverse, false, 0);
    const bool clear = take_sheets_out();
    if (clear)
        scos_sleep_ms(way_out_ms);
    smech_soft_stop(smot_feeder);
    smot_step_motor_off(smot_feeder);
    if (clear)
        return SCANERR_NONE;
    scanlog_print1("mt-jamed####\n");
    smech_report_jam();
    return SCANERR_ADF_JAM;
}

SCANERR adf_revise_piece_back()
{
    smot_step_set_adf_raised(1);
    smot_step_move(smot_feeder, piece_back, piece_back_steps, smot_forward, false, 0);
    const SCANERR scerr = smech_wait_for_stop(smot_feeder);
    smot_step_motor_off(smot_feeder);
    return scerr;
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
