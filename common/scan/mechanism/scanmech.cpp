/*
 * Stands between the scan code and the one registered mechanism, a record of optional operations
 * that get the mechanism itself as their first argument. A page runs through prepare, setup, run
 * and done, and both prepare and done wait until the mechanism is ready. Where the motor is held
 * still, the steps that would move it are skipped or answered here. Status changes and feeder
 * events travel the other way, as messages. Margins, target types and feeder pauses share the
 * ioctl operation.
 */
#include "common/scan/mechanism/scanmech.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/settings/scancap.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scos.h"

namespace {

// Steers nothing; assertions use it. Pausing and resuming demand RUN, and a blocking stop refuses
// IDLE.
enum scanmech_state : std::uint8_t {
    SCANMECH_STATE_NONE,
    SCANMECH_STATE_IDLE,
    SCANMECH_STATE_PREPARE,
    SCANMECH_STATE_SETUP,
    SCANMECH_STATE_RUN,
    SCANMECH_STATE_DONE,
};

enum class support : std::uint8_t { not_asked, supported, unsupported };

// Not owned: the object given to scanmech_register() has to outlive every call made through it.
scan_mech *mechanism;

// Changed on the scan task's thread only.
scanmech_state state = SCANMECH_STATE_NONE;
// Cleared for a calibration that holds still, and set again by scanmech_done().
bool motor_motion_enabled = true;
// Whether the mechanism knows the newer calibration targets. Asked once.
support new_targets = support::not_asked;

// Calls an operation that answers, or gives `otherwise` when there is none.
template <class Slot, class Result, class... Arguments>
Result call(Slot scan_mech::*slot, Result otherwise, Arguments &&...arguments)
{
    // No mechanism and no operation look the same to the caller. Optional steps pass SCANERR_NONE
    // as `otherwise`, and features whose absence matters pass SCANERR_NOT_IMPLEMENTED.
    if (mechanism == nullptr || mechanism->*slot == nullptr)
        return otherwise;
    return (mechanism->*slot)(*mechanism, std::forward<Arguments>(arguments)...);
}

// For operations without an answer; a missing one is skipped.
template <class Slot>
void tell(Slot scan_mech::*slot)
{
    if (mechanism != nullptr && mechanism->*slot != nullptr)
        (mechanism->*slot)(*mechanism);
}

bool mechanism_lists(scan_target_type target)
{
    scan_target_list list{.size = sizeof list};
    const SCANERR scerr = scanmech_get_target_types(list);
    // A mechanism that doesn't know the request counts as one without the newer targets. The list
    // starts out as zeros, so one that wasn't filled contains nothing.
    if (scerr == SCANERR_NOT_IMPLEMENTED || !scanmech_target_list_contains(list, target))
        return false;
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    return true;
}

// Gives the target that this mechanism understands.
scan_target_type choose_target(scan_target_type target)
{
    if (target != SCAN_TARGET_CAL_STILL && target != SCAN_TARGET_CAL_ALT)
        return target;
    // Whichever of the two targets is asked for first decides for both, and the answer is kept
    // from then on.
    if (new_targets == support::not_asked)
        new_targets = mechanism_lists(target) ? support::supported : support::unsupported;
    if (new_targets == support::supported)
        return target;
    scanlog_print2("scanmech_prepare falling back to old scan_target_type=%d\n", SCAN_TARGET_CAL);
    return SCAN_TARGET_CAL;
}

template <class Margins>
SCANERR get_margins(int request, std::uint32_t dpi, scan_cmode cmode, Margins &out)
{
    out = {};
    if (mechanism == nullptr || mechanism->ioctl == nullptr)
        return SCANERR_NOT_IMPLEMENTED;
    // The record carries the question too: resolution and colour mode tell the mechanism which
    // margins are wanted. Without an ioctl operation the caller gets zeros.
    out.dpi = dpi;
    out.cmode = cmode;
    return scanmech_ioctl(request, sizeof out, &out);
}

void report_status(scan_mech_status status)
{
    const SCANERR scerr = scantask_msg_send_nowait(
        {.msgType = SMSG_MECH_STATUS, .param1 = static_cast<std::uint32_t>(status)});
    DBG_ASSERT_VALUE(scerr == 0, scerr);
}

SCANERR pause_feeder(bool pause)
{
    if (!scancap_get().has_adf)
        return SCANERR_INVALID_PARAM;
    if (!scanlib_is_scanning())
        return SCANERR_NOT_PERMITTED;
    // The flag travels in the size argument, 1 to pause and 0 to go on, and there is no buffer.
    return scanmech_ioctl(smech_pause_feeder, pause, nullptr);
}

}  // namespace

void scanmech_register(scan_mech &mech)
{
    mechanism = &mech;
}

const scan_mech &scanmech_get()
{
    DBG_ASSERT_TEXT("scan_mech != NULL", mechanism != nullptr);
    return *mechanism;
}

void smech_set_mech_status(scan_mech_status status)
{
    // Only a change is reported, so setting READY twice sends one message. The status is stored
    // before the message goes out, because the scan task reads it through scanmech_get(). A
    // mechanism must be registered already.
    if (mechanism->mech_status != status) {
        mechanism->mech_status = status;
        report_status(status);
    }
}

void scanmech_send_adf_event(adf_event event, std::uint32_t value, void *data)
{
    const scan_msg_t msg{
        .msgType = SMSG_ADF_EVENT, .param1 = event, .param2 = value, .param3 = data};
    // Page positions are sent without waiting; the other events go through
    // scantask_event_to_scanman().
    const SCANERR scerr = event == ADF_EVENT_PAGE_POSITION ? scantask_msg_send_nowait(msg)
                                                           : scantask_event_to_scanman(msg);
    DBG_ASSERT_VALUE(scerr == 0, scerr);
}

SCANERR scanmech_prepare(scan_target_type target)
{
    scanlog_print2("%s target_type=%d\n", __func__, target);
    // Judged by the requested target, before choose_target() may replace it with SCAN_TARGET_CAL.
    // The motor thus also holds still on a mechanism that knows only the old target.
    if (target == SCAN_TARGET_CAL_STILL)
        motor_motion_enabled = false;
    target = choose_target(target);
    state = SCANMECH_STATE_PREPARE;
    const SCANERR prepret = call(&scan_mech::page_prepare, SCANERR_NONE, target);
    // Waits even when page_prepare failed, but the mechanism's own error then takes precedence
    // over that of the wait.
    const SCANERR ret = scan_cmdq_wait_for_ready();
    scanlog_print2("%s prepret=%d ret=%d\n", __func__, prepret, ret);
    return prepret != SCANERR_NONE ? prepret : ret;
}

void scanmech_setup()
{
    scanlog_print2("%s\n", __func__);
    state = SCANMECH_STATE_SETUP;
    // With the motor held still the mechanism's setup is skipped, so the interface is set here to
    // lines that don't depend on a motor.
    if (motor_motion_enabled)
        tell(&scan_mech::setup);
    else
        scif_set_mcfg(scif_lines_free);
}

void scanmech_run()
{
    state = SCANMECH_STATE_RUN;
    scanlog_print2("%s\n", __func__);
    if (motor_motion_enabled)
        tell(&scan_mech::run);
}

SCANERR scanmech_done(scanmech_page_end end)
{
    scanlog_print2("%s\n", __func__);
    state = SCANMECH_STATE_DONE;
    // Comes before the wait, where a cancel may be served: scanmech_blocking_stop() reaches the
    // mechanism only with this set.
    motor_motion_enabled = true;
    const SCANERR done_ret = call(&scan_mech::page_done, SCANERR_NONE, end);
    const SCANERR ret = scan_cmdq_wait_for_ready();
    // Not before the wait, since a cancel served there calls scanmech_blocking_stop(), which
    // asserts that the state isn't IDLE.
    state = SCANMECH_STATE_IDLE;
    scanlog_print2("%s done_ret=%d ret=%d\n", __func__, done_ret, ret);
    return done_ret != SCANERR_NONE ? done_ret : ret;
}

void scanmech_blocking_stop()
{
    DBG_ASSERT(!scos_in_interrupt());
    DBG_ASSERT_VALUE(state != SCANMECH_STATE_IDLE, state);
    if (motor_motion_enabled)
        tell(&scan_mech::blocking_stop);
}

void scanmech_start_pause()
{
    DBG_ASSERT_TEXT_VALUE("scanmech_state==SCANMECH_STATE_RUN", state == SCANMECH_STATE_RUN, state);
    // Without a motor the mechanism isn't asked to pause and so won't report that it stands, yet
    // the paused queue needs that message. smech_set_mech_status() wouldn't do here, as it sends
    // nothing when the status is READY already.
    if (motor_motion_enabled)
        tell(&scan_mech::start_pause);
    else
        report_status(SCAN_MECH_READY);  // nothing has to stop
}

void scanmech_resume()
{
    // The command queue calls this at the last row, whether or not a pause came before, so a
    // mechanism's resume has to bear both. Going on after a pause uses scanmech_run() instead.
    if (!motor_motion_enabled)
        return;
    DBG_ASSERT_TEXT_VALUE("scanmech_state==SCANMECH_STATE_RUN", state == SCANMECH_STATE_RUN, state);
    tell(&scan_mech::resume);
}

void scanmech_stop()
{
    // Checks neither state nor motor_motion_enabled, because a halt can come at any moment.
    tell(&scan_mech::stop);
}

void scanmech_enable_motor_motion(bool enable)
{
    motor_motion_enabled = enable;
}

SCANERR scanmech_selftest()
{
    return call(&scan_mech::selftest, SCANERR_NONE);
}

SCANERR scanmech_notchfind()
{
    return call(&scan_mech::notchfind, SCANERR_NONE);
}

SCANERR scanmech_poll()
{
    return call(&scan_mech::poll, SCANERR_NONE);
}

SCANERR scanmech_fault_msg(const scan_msg_t &msg)
{
    return call(&scan_mech::fault_msg, SCANERR_NONE, msg);
}

SCANERR scanmech_force_failure(std::uint8_t fail_code)
{
    return call(&scan_mech::force_failure, SCANERR_NONE, fail_code);
}

std::uint32_t scanmech_get_min_line_time(std::uint32_t line_time)
{
    // Stays 0 when the mechanism has no such operation, which scan_cmdq_setup() takes as no limit.
    std::uint32_t result = 0;
    if (mechanism != nullptr && mechanism->get_min_line_time != nullptr)
        mechanism->get_min_line_time(line_time, result);
    return result;
}

bool scanmech_is_overheated()
{
    return call(&scan_mech::is_overheated, false);
}

SCANERR scanmech_adf_flip()
{
    return call(&scan_mech::flip, SCANERR_NOT_IMPLEMENTED);
}

SCANERR scanmech_adf_eject()
{
    return call(&scan_mech::eject, SCANERR_NOT_IMPLEMENTED);
}

SCANERR scanmech_adf_stage()
{
    return call(&scan_mech::stage, SCANERR_NOT_IMPLEMENTED);
}

SCANERR scanmech_ioctl(int request, int size, void *buffer)
{
    return call(&scan_mech::ioctl, SCANERR_NOT_IMPLEMENTED, request, size, buffer);
}

SCANERR scanmech_get_fb_margins(std::uint32_t dpi, scan_cmode cmode, scan_flatbed_margins &out)
{
    return get_margins(smech_get_flatbed_margins, dpi, cmode, out);
}

SCANERR scanmech_get_adf_margins(std::uint32_t dpi, scan_cmode cmode, scan_feeder_margins &out)
{
    return get_margins(smech_get_feeder_margins, dpi, cmode, out);
}

SCANERR scanmech_get_adf_duplex_margins(std::uint32_t dpi, scan_cmode cmode,
                                        scan_feeder_margins &out)
{
    return get_margins(smech_get_duplex_margins, dpi, cmode, out);
}

SCANERR scanmech_set_fb_margins(scan_flatbed_margins &margins)
{
    return scanmech_ioctl(smech_set_flatbed_margins, sizeof margins, &margins);
}

SCANERR scanmech_set_adf_margins(scan_feeder_margins &margins)
{
    return scanmech_ioctl(smech_set_feeder_margins, sizeof margins, &margins);
}

SCANERR scanmech_set_adf_duplex_margins(scan_feeder_margins &margins)
{
    return scanmech_ioctl(smech_set_duplex_margins, sizeof margins, &margins);
}

SCANERR scanmech_get_target_types(scan_target_list &out)
{
    // The size argument is 0 because the list holds its own size, which the caller fills in first,
    // as mechanism_lists() does.
    return scanmech_ioctl(smech_get_target_types, 0, &out);
}

bool scanmech_target_list_contains(const scan_target_list &list, std::uint8_t type)
{
    // The list ends at its first 0 or at the end of the array. In 3, 5, 0, 7 the type 5 is found
    // and 7 isn't; asking for 0 always gives false.
    const auto end = std::ranges::find(list.types, 0);
    return std::find(std::begin(list.types), end, type) != end;
}

SCANERR scanmech_adf_pause()
{
    return pause_feeder(true);
}

SCANERR scanmech_adf_unpause()
{
    return pause_feeder(false);
}
