// host_requests.cpp: the part of host_session that serves a computer's requests.
#include <algorithm>
#include <utility>

#include "common/scan/manager/scanman.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/quality/siq.h"
#include "common/scan/settings/scancap.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/to_host/host_session.h"
#include "common/system/pipes/connect_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t unused_request = 22;  // some hosts send it

}  // namespace

// Several flags can be set at once, and the first in this order wins: a jam with the cover open is
// reported as e_Jam. The caller's own status is returned if none of the three is set.
scan_pkt_status scanapp_feeder_status(scan_pkt_status otherwise)
{
    const std::uint8_t errors = adf_get_error_flags();
    return errors & adf_error_jam          ? e_Jam
           : errors & adf_error_mispick    ? e_Mispick
           : errors & adf_error_cover_open ? e_CoverOpen
                                           : otherwise;
}

// Maps a message number to the method that serves it. A number that isn't listed is answered with
// e_Unsupported, which is why even the ignored request has its entry.
constexpr host_session::request_handler host_session::requests[] = {
    {LockScanResource, &host_session::lock},
    {ReleaseScanResource, &host_session::release},
    {StartScanJob, &host_session::start_job},
    {CancelScanJob, &host_session::cancel_job},
    {GetScanJobSettings, &host_session::send_settings},
    {SetScanJobSettings, &host_session::take_settings},
    {SetDefaultScanJobSettings, &host_session::restore_settings},
    {GetADFStatus, &host_session::send_feeder_status},
    {e_ResetXmitBuffers, &host_session::reset_writes},
    {GetPlatformString, &host_session::send_platform},
    {unused_request, &host_session::ignore},
};

void host_session::parse_siq_file()
{
    // The text goes to the scan quality data. Without a job the session ends with it, while a host
    // that holds a job keeps its connection.
    siqdata_add_siqfile(input_.text());
    if (!has_job())
        end_session();
}

void host_session::serve_request()
{
    byte_reader in{as_byte_span(input_.text())};
    const auto header = scan_wire_read<scan_pkt_header_t>(in);
    const auto *known = std::ranges::find(requests, header.message, &request_handler::message);
    // Both the cookie and a listed number are needed. The handler sends its own answer, if it has
    // one.
    if (header.cookie == scan_pkt_cookie && known != std::end(requests))
        return (this->*known->serve)();
    scanapp_flush_pipe(pipe_);
    // Without the cookie it has no number that could be repeated.
    answer(header.cookie == scan_pkt_cookie ? header.message : 0, e_Unsupported);
}

// --- the scanner

void host_session::lock()
{
    // A program that was started again on the USB host knows nothing of the cancelled job.
    if (state_ == SCAN_APP_DEVCANCEL) {
        // Drops the news of the old job's end, which would otherwise reach the new program in the
        // middle of its session.
        untold_abort_.reset();
        set_state(SCAN_APP_IDLE);
    }
    if (!scan_is_online() || state_ != SCAN_APP_IDLE) {
        scanlog_print1("%s is_alive=%d state=%d sending FAILURE!\n", __func__, scan_is_online(),
                       state_);
        return answer(LockScanResource, e_Fail);
    }
    // Unlike the refusal above, which leaves the session as it is, a feeder error ends it once the
    // host has been told.
    if (adf_get_error_flags() != 0) {
        answer(LockScanResource, scanapp_feeder_status(e_Fail));
        return end_session();
    }
    // Set before the request, because ended() answers the lock only in this state. No further
    // requests are read while it lasts.
    set_state(SCAN_APP_LOCKING);
    is_interrupted_ = false;
    const bool waits_its_turn = scanman_takes_jobs();
    // Success isn't answered here but in granted(), once the scanner is ours. On failure ended()
    // answers e_Fail and closes the session.
    if (!request(ejob_ScanToHost, waits_its_turn))
        ended(scan_end::failed);
}

void host_session::release()
{
    answer(ReleaseScanResource);
    if (state_ == SCAN_APP_SCANNING)
        return abandon_job();
    if (!has_job())
        return end_session();
    // Set before finish(), since ended() reads it to close the session instead of telling the host
    // of an abort.
    is_released_ = true;
    finish();
}

void host_session::start_job()
{
    if (has_job() && state_ != SCAN_APP_LOCKED)
        return answer(StartScanJob, e_Fail);
    answer(StartScanJob);
    if (!has_job())  // it has ended already, or wasn't granted
        return answer(e_AbortJob);
    // Sent before the scan starts, so that the settings reach the host ahead of the first page.
    check_sent(scanapp_send_settings(pipe_, e_StartJob, settings_));
    set_state(SCAN_APP_SCANNING);
    if (!prepared_)  // the host has set nothing, so the job fails
        scanapp_log_event(SCANAPP_COMMUNICATION_ERR);
    // The exchange leaves prepared_ null, so ended() won't delete a scan that has been handed
    // over.
    start(std::exchange(prepared_, nullptr));
}

void host_session::cancel_job()
{
    if (state_ != SCAN_APP_SCANNING)
        return;
    // In this state the host's requests stay unread until the job has ended. ended() then sends
    // e_AbortJob.
    set_state(SCAN_APP_HSTCANCEL);
    scanapp_log_event(SCANAPP_HOST_CANCEL);
    cancel();
}

// --- settings

void host_session::send_settings()
{
    check_sent(scanapp_send_settings(pipe_, GetScanJobSettings, settings_));
}

void host_session::take_settings()
{
    // The host of a cancelled job is told when it starts the job, not here.
    if (state_ != SCAN_APP_LOCKED)
        return answer(SetScanJobSettings, state_ == SCAN_APP_DEVCANCEL ? e_Success : e_Fail);

    byte_reader in{as_byte_span(input_.text().substr(sizeof(scan_pkt_header_t)))};
    settings_ = scan_wire_read<scan_job_settings_t>(in);
    // The area is the printer's to say, so whatever the host sent for it is replaced.
    settings_.scannable_area = scanapp_default_settings().scannable_area;
    // Over Wi-Fi all scans are remote ones, and those that asked for it are for phones.
    is_phone_ = settings_.RemoteScan != 0 && comes_over_wifi();
    // This has to come after is_phone_ is worked out. A Wi-Fi host that sent 0 is no phone, yet
    // from here on its scan counts as remote.
    if (comes_over_wifi())
        settings_.RemoteScan = 1;
    apply_settings();
}

void host_session::apply_settings()
{
    // Values that fit no scan end the job. If only the preparation below fails, the host is told
    // so but stays locked, and may send other settings.
    if (VerifySettings(settings_) != SCANERR_NONE) {
        answer(SetScanJobSettings, e_BadValue);
        scanapp_log_event(SCANAPP_COMMUNICATION_ERR);
        return fail_job(SCANERR_INVALID_PARAM);
    }
    wait_for_self_test();
    SCANERR scerr = scanapp_create_scanvar(settings_, is_phone_, prepared_);
    if (scerr == SCANERR_NONE)
        scerr = setup_scan_params(*prepared_, settings_, choice_);
    // A failed preparation may or may not have left something in prepared_, hence the second test.
    if (scerr != SCANERR_NONE && prepared_)
        scanvar_delete(prepared_);
    answer(SetScanJobSettings, scerr == SCANERR_NONE ? e_Success : e_Fail);
}

void host_session::restore_settings()
{
    // Scanning is the one state that refuses, because the running job still reads these settings.
    if (state_ == SCAN_APP_SCANNING)
        return answer(SetDefaultScanJobSettings, e_Fail);
    settings_ = scanapp_default_settings();
    answer(SetDefaultScanJobSettings);
}

// --- the printer

void host_session::send_feeder_status()
{
    const bool has_feeder = scancap_get().has_adf;
    const bool has_paper = has_feeder && adf_get_paper_present();
    answer(GetADFStatus, has_feeder ? e_Success : e_Fail, has_paper);
    if (!has_feeder || has_paper)
        return;
    // The panel's notice takes the next key, so whoever goes on asking causes only one.
    constexpr std::uint32_t notice_again_ticks = 60 * TX_TICKS_PER_SECOND;
    const std::uint32_t now = tx_time_get();
    // The time is renewed at each such question, so the minute runs from the last one. A host that
    // asks at 0, 50 and 100 seconds causes one notice, at 0, since 100 - 50 is below 60.
    const auto last = std::exchange(empty_feeder_tick_, now);
    const bool goes_on_asking = last && now - *last < notice_again_ticks;
    // An open cover is reported in place of missing paper, and each time, as the limit applies to
    // the paper notice alone.
    if (adf_get_cover_state())
        scanapp_log_event(SCANAPP_EVENT_ADF_COVER_OPEN);
    else if (!adf_get_paper_in_path() && !goes_on_asking)
        scanapp_log_event(SCANAPP_NO_PAPER);
}

void host_session::reset_writes()
{
    // Gets no answer.
    pipe_->control(pipe_, e_ResetWrites, nullptr);
}

void host_session::send_platform()
{
    check_sent(send_platform_string(pipe_));
}
