#include "common/services/wsd/scan/wsd_scan_events.h"

#include "common/network/web_services/web_service.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/services/wsd/scan/wsd_scan.h"
#include "common/services/wsd/wsd_events.h"
#include "common/services/wsd/wsd_jobs.h"
#include "common/services/wsd/wsd_log.h"

namespace {

enum topic_kind : unsigned { job_status };

constexpr int condition_id = 1543;  // there is never more than one

wsd_event_thread events;
// The condition that subscribers were told last. Only the events' thread uses this.
std::string known_condition;

// Empty when there is none.
std::string current_condition()
{
    const char *condition = wsd_scan_get_condition();
    return condition ? condition : "";
}

void write_reason(xml_writer &out, const char *list, const char *element, const char *reason)
{
    out.element(list, [&] { out.element(element, reason); });
}

// --- jobs

void wsd_scan_event_handle_job_status(std::uint32_t job_id)
{
    WSD_LOG(LOG_DEBUG, "WSD-SCAN-EVENT: %s: Enter job_id=%d\n", __func__, job_id);
    std::optional<wsd_job> job = wsd_find_job(wsd_protocol::scan, job_id);
    if (!job) {
        WSD_LOG(LOG_INFO, "WSD-SCAN-EVENT: %s: job_info is NULL\n", __func__);
        return;
    }
    web_service_notify(wsd_scan_service, "JobStatusEvent", [&](xml_writer &out) {
        out.element("wscn:JobStatus", [&] {
            out.element("wscn:JobId", job->id);
            wsd_scan_write_job_state(out, *job);
        });
    });
}

void wsd_scan_event_handle_job_end_state(const std::optional<wsd_job> &job)
{
    if (!job) {
        WSD_LOG(LOG_INFO, "WSD-SCAN-EVENT: %s: job_info is NULL\n", __func__);
        return;
    }
    WSD_LOG(LOG_DEBUG, "WSD-SCAN-EVENT: %s: job_id=%d\n", __func__, job->id);
    web_service_notify(wsd_scan_service, "JobEndStateEvent", [&](xml_writer &out) {
        out.element("wscn:JobEndState", [&] {
            out.element("wscn:JobId", job->id);
            out.element("wscn:JobCompletedState", wsd_job_state_name(job->state));
            write_reason(out, "wscn:JobCompletedStateReasons", "wscn:JobCompletedStateReason",
                         wsd_job_reason_name(job->reason));
            out.element("wscn:JobName", job->name);
            out.element("wscn:JobOriginatingUserName", job->user_name);
            out.element("wscn:ScansCompleted", job->sheets_completed);
            out.element("wscn:JobCompletedTime", wsd_time_text(job->completed_time));
        });
    });
}

// --- the scanner

void wsd_scan_event_handle_scanner_status_summary_event(const char *state, const char *reason)
{
    web_service_notify(wsd_scan_service, "ScannerStatusSummaryEvent", [&](xml_writer &out) {
        out.element("wscn:StatusSummary", [&] {
            out.element("wscn:ScannerState", state);
            write_reason(out, "wscn:ScannerStateReasons", "wscn:ScannerStateReason", reason);
        });
    });
}

void wsd_scan_event_handle_scanner_condition_event(const std::string &condition)
{
    web_service_notify(wsd_scan_service, "ScannerStatusConditionEvent", [&](xml_writer &out) {
        out.element("wscn:DeviceCondition", {{"wscn:Id", std::to_string(condition_id)}}, [&] {
            out.element("wscn:Time", wsd_time_text(wsd_get_time()));
            out.element("wscn:Name", condition);
            out.element("wscn:Component", "ADF");
            out.element("wscn:Severity", "Warning");
        });
    });
}

void wsd_scan_event_handle_clear_scanner_condition_event()
{
    web_service_notify(wsd_scan_service, "ScannerStatusConditionClearedEvent", [](xml_writer &out) {
        out.element("wscn:DeviceConditionCleared", [&] {
            out.element("wscn:ConditionId", condition_id);
            out.element("wscn:ConditionClearTime", wsd_time_text(wsd_get_time()));
        });
    });
}

// Tells a change of the condition, and then the scanner's state. While the scanner takes no jobs,
// that is "Stopped".
void tell_state(const char *state_unless_stopped)
{
    const std::string condition = current_condition();
    if (condition != known_condition) {
        if (!known_condition.empty())
            wsd_scan_event_handle_clear_scanner_condition_event();
        if (!condition.empty())
            wsd_scan_event_handle_scanner_condition_event(condition);
        known_condition = condition;
    }
    const char *stopped = wsd_scan_get_stop_reason();
    wsd_scan_event_handle_scanner_status_summary_event(stopped ? "Stopped" : state_unless_stopped,
                                                       stopped ? stopped : "None");
}

// Tells when the scanner has failed, and when an open cover or a jam stops it or is over.
void on_scanner_status(Observer_t *, Subject_t *)
{
    scanman_status status = scanmanobs_get_status().status;
    const bool is_online = scan_is_online();
    if (!is_online || status == SCANMAN_ADF_COVER_OPEN || status == SCANMAN_ADF_PAPER_JAM ||
        status == SCANMAN_IDLE)
        events.post([is_online] {
            if (!is_online || current_condition() != known_condition)
                tell_state("Idle");
        });
}

}  // namespace

void wsd_scan_post_job_status(std::uint32_t job_id)
{
    events.post_paced({job_status, job_id}, [=] { wsd_scan_event_handle_job_status(job_id); });
}

void wsd_scan_post_job_end(std::uint32_t job_id)
{
    events.reset_pace({job_status, job_id});
    events.post([job = wsd_find_job(wsd_protocol::scan, job_id)] {
        wsd_scan_event_handle_job_end_state(job);
        tell_state("Idle");
    });
}

void wsd_scan_post_processing()
{
    events.post([] { tell_state("Processing"); });
}

void wsd_scan_post_refusal()
{
    events.post([] { tell_state("Idle"); });
}

void wsd_scan_post_scan_available(const std::string &address, const std::string &client_context,
                                  const std::string &scan_identifier)
{
    if (client_context.empty()) {
        WSD_LOG(LOG_INFO, "WSD-SCAN-EVENT: %s: Invalid client_context \n", __func__);
        return;
    }
    events.post([=] {
        WSD_LOG(LOG_DEBUG, "WSD-SCAN-EVENT: client_context=%s dest_address=%s\n",
                client_context.c_str(), address.c_str());
        web_service_notify(
            wsd_scan_service, "ScanAvailableEvent",
            [&](xml_writer &out) {
                out.element("wscn:ClientContext", client_context);
                out.element("wscn:ScanIdentifier", scan_identifier);
            },
            address);
    });
}

void wsd_scan_events_init()
{
    events.start("WSD Scan Events");
    static Observer_t observer{.update = on_scanner_status,
                               .subject_observer_oid_key = SCANMAN_OBSERVER_ID};
    scanman_obs_attach(&observer);
}
