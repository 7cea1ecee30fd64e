/*
 * Turns the state of the scanner and its feeder into statuses for the scan manager's observers.
 * When the scanner becomes idle, the checks run from the gravest condition down, and the first
 * that applies decides what is published. Faults found that way are also kept as feeder error
 * flags, which scanman_feeder_has_error() reads later. Events from the feeder take another path,
 * through a table, and don't touch those flags here.
 */
#include "common/scan/manager/feeder_status.h"

#include "common/base/debug/assert.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"

namespace {

// The flag is set first, so it is already in place when the observers learn of the status.
void publish_fault(adf_error error, scanman_status status, const char *text)
{
    adf_error_set(error, true);
    scanman_obs_set_status(status);
    scanlog_print1("%s", text);
}

struct event_status {
    std::uint8_t event;
    scanman_status status;
    const char *stored_as;  // in the scan data store
};

constexpr event_status statuses[] = {
    {ADF_EVENT_PAPER_PRESENT, SCANMAN_ADF_PAPER_PRESENT, "adf_paper_present"},
    {ADF_EVENT_PAPER_JAM, SCANMAN_ADF_PAPER_JAM, "adf_paper_jam"},
    {ADF_EVENT_PAPER_NOPICK, SCANMAN_ADF_PAPER_OUT, "adf_paper_nopick"},
    {ADF_EVENT_COVER, SCANMAN_ADF_COVER_OPEN, nullptr},
};

}  // namespace

bool scanman_feeder_has_error()
{
    return scanplat_has_adf() && adf_get_error_flags() != 0;
}

void scanman_publish_hw_error()
{
    switch (scan_get_hw_error()) {
    case ScannerHWError_Calibration:
        return scanman_obs_set_status(SCANMAN_INTERNAL_ERR_11);
    case ScannerHWError_MotorMoveProblem:
        return scanman_obs_set_status(SCANMAN_INTERNAL_ERR_12);
    case ScannerHWError_NoHome:
        return scanman_obs_set_status(SCANMAN_INTERNAL_ERR_13);
    default:
        break;
    }
    // Also reached when the scanner is out of service without one of the three errors above.
    scanman_obs_set_status(SCANMAN_SCAN_OFFLINE);
}

// Being offline goes before the feeder's state, and an open cover before paper in the path. Of the
// remaining flags only the mispick is cleared, so the next call can publish SCANMAN_IDLE if no
// other flag is set.
void scanman_publish_idle()
{
    if (!scan_is_online())
        return scanman_publish_hw_error();
    if (scanplat_has_adf() && adf_get_cover_state())
        return publish_fault(adf_error_cover_open, SCANMAN_ADF_COVER_OPEN, "[ADF]COVER_OPEN_ERR\n");
    if (scanplat_has_adf() && adf_get_paper_in_path())
        return publish_fault(adf_error_jam, SCANMAN_ADF_PAPER_JAM, "[ADF]PAPER_JAM_ERR\n");
    // A sheet that wasn't picked holds back SCANMAN_IDLE only this once.
    if (scanman_feeder_has_error())
        adf_error_set(adf_error_mispick, false);
    else
        scanman_obs_set_status(SCANMAN_IDLE);
}

bool scanman_publish_adf_event(std::uint8_t event, std::uint32_t value)
{
    scanlog_print2("scanman received adf paper event evt=%d value=%d\n", event, value);
    // An event that isn't in the table publishes and stores nothing.
    for (const event_status &known : statuses) {
        if (known.event != event)
            continue;
        // The store gets only yes or no, while the observers get the value itself: 2 is stored as
        // true and published as 2.
        if (known.stored_as)
            scands_set(known.stored_as, value != 0);
        scanman_obs_set_status(known.status, static_cast<std::int32_t>(value));
    }
    // The closing of the cover comes as the same event with value 0, and doesn't end the job.
    return event == ADF_EVENT_COVER && value != 0;
}
