// wsd_scan_elements.cpp: what clients can ask about the scanner and its jobs.
#include "common/scan/manager/scanman.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/settings/scancap.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/services/wsd/scan/wsd_scan.h"
#include "common/services/wsd/scan/wsd_scanapp.h"
#include "common/services/wsd/wsd.h"
#include "common/services/wsd/wsd_elements.h"
#include "common/services/wsd/wsd_jobs.h"
#include "common/services/wsd/wsd_log.h"

namespace {

using element = wsd_scan_element;

constexpr std::uint32_t status_poll_ticks = 10;

// --- the scanner's description and abilities

// Hosts may know the scanner by these texts, so they stay as they are.
void wsd_scan_get_scanner_description(xml_writer &out, const wsd_job &)
{
    out.element("wscn:ScannerName", wsd_get_friendly_name());
    out.element("wscn:ScannerInfo", "Development scanner wsd");
    out.element("wscn:ScannerLocation", "test's Cubicale");
}

void write_keywords(xml_writer &out, const char *list, const char *name, element which)
{
    out.element(list, [&] {
        for (const char *keyword : wsd_scan_get_choice(which).keywords)
            out.element(name, keyword);
    });
}

void write_range(xml_writer &out, const char *name, element which)
{
    out.element(name, [&] {
        out.element("wscn:MinValue", wsd_scan_get_choice(which).min);
        out.element("wscn:MaxValue", wsd_scan_get_choice(which).max);
    });
}

void write_numbers(xml_writer &out, const char *list, const char *name, element which)
{
    out.element(list, [&] {
        for (int number : wsd_scan_get_choice(which).numbers)
            out.element(name, number);
    });
}

void write_size(xml_writer &out, const std::string &name, int width, int height)
{
    out.element(name, [&] {
        out.element("wscn:Width", width);
        out.element("wscn:Height", height);
    });
}

void write_device_settings(xml_writer &out)
{
    write_keywords(out, "wscn:FormatsSupported", "wscn:FormatValue", element::format);
    write_range(out, "wscn:CompressionQualityFactorSupported", element::compression_quality);
    write_keywords(out, "wscn:ContentTypesSupported", "wscn:ContentTypeValue",
                   element::content_type);
    out.element("wscn:DocumentSizeAutoDetectSupported", "false");
    out.element("wscn:AutoExposureSupported", "false");
    out.element("wscn:BrightnessSupported", "true");
    out.element("wscn:ContrastSupported", "true");
    out.element("wscn:ScalingRangeSupported", [&] {
        write_range(out, "wscn:ScalingWidth", element::scaling_width);
        write_range(out, "wscn:ScalingHeight", element::scaling_height);
    });
    write_keywords(out, "wscn:RotationsSupported", "wscn:RotationValue", element::rotation);
}

// What the glass and each side of the feeder can do. The names begin with "Platen" or "ADF".
void write_source(xml_writer &out, const std::string &source)
{
    const wsd_scan_choice &resolution = wsd_scan_get_choice(element::x_resolution);
    const wsd_scan_choice &width = wsd_scan_get_choice(element::region_width);
    const wsd_scan_choice &height = wsd_scan_get_choice(element::region_height);
    std::string prefix = "wscn:" + source;
    write_size(out, prefix + "OpticalResolution", resolution.numbers.back(),
               resolution.numbers.back());
    out.element(prefix + "Resolutions", [&] {
        write_numbers(out, "wscn:Widths", "wscn:Width", element::x_resolution);
        write_numbers(out, "wscn:Heights", "wscn:Height", element::y_resolution);
    });
    write_keywords(out, (prefix + "Color").c_str(), "wscn:ColorEntry", element::color);
    write_size(out, prefix + "MinimumSize", width.min, height.min);
    write_size(out, prefix + "MaximumSize", width.max, height.max);
}

void wsd_scan_get_scanner_configuration(xml_writer &out, const wsd_job &)
{
    const scancap scanner = scancap_get();
    out.element("wscn:DeviceSettings", [&] { write_device_settings(out); });
    if (scanner.has_flatbed)
        out.element("wscn:Platen", [&] { write_source(out, "Platen"); });
    if (!scanner.has_adf)
        return;
    out.element("wscn:ADF", [&] {
        out.element("wscn:ADFSupportsDuplex", scanner.has_duplex ? "true" : "false");
        out.element("wscn:ADFFront", [&] { write_source(out, "ADF"); });
        if (scanner.has_duplex)
            out.element("wscn:ADFBack", [&] { write_source(out, "ADF"); });
    });
}

// --- the scanner's state

// Gives a running scan some time to end, before it reports that the scanner is busy.
void wsd_scan_get_scanner_status(xml_writer &out, const wsd_job &)
{
    auto is_busy = [] { return !wsd_scan_get_stop_reason() && !scanman_takes_jobs(); };
    for (std::uint32_t waited = 0; waited < wsd_scan_longest_wait_ticks && is_busy();
         waited += status_poll_ticks)
        tx_thread_sleep(status_poll_ticks);
    out.element("wscn:ScannerCurrentTime", wsd_time_text(wsd_get_time()));
    const char *stopped = wsd_scan_get_stop_reason();
    out.element("wscn:ScannerState", stopped                ? "Stopped"
                                     : scanman_takes_jobs() ? "Idle"
                                                            : "Processing");
    out.element("wscn:ScannerStateReasons",
                [&] { out.element("wscn:ScannerStateReason", stopped ? stopped : "None"); });
    out.element("wscn:ActiveConditions", "");
}

void wsd_scan_get_default_scan_ticket(xml_writer &out, const wsd_job &)
{
    wsd_scan_write_ticket(out, wsd_scan_get_default_ticket());
}

constexpr wsd_element scanner_elements[] = {
    {"ScannerDescription", wsd_scan_get_scanner_description},
    {"ScannerConfiguration", wsd_scan_get_scanner_configuration},
    {"ScannerStatus", wsd_scan_get_scanner_status},
    {"DefaultScanTicket", wsd_scan_get_default_scan_ticket},
};

// --- jobs

void wsd_scan_get_scan_job_status(xml_writer &out, const wsd_job &job)
{
    wsd_job_dump(__func__, job);
    out.element("wscn:JobId", job.id);
    wsd_scan_write_job_state(out, job);
    out.element("wscn:JobCreatedTime", wsd_time_text(job.created_time));
    if (!job.active)
        out.element("wscn:JobCompletedTime", wsd_time_text(job.completed_time));
}

void wsd_scan_get_scan_ticket(xml_writer &out, const wsd_job &job)
{
    wsd_scan_write_ticket(out, wsd_scan_details_of(job)->valid);
}

void wsd_scan_get_documents(xml_writer &out, const wsd_job &job)
{
    std::shared_ptr<wsd_scan_details> details = wsd_scan_details_of(job);
    out.element("wscn:DocumentFinalParameters", [&] {
        wsd_scan_set_doc_final_parameters(out, details->requested, details->valid);
    });
    out.element("wscn:Document", [&] {
        out.element("wscn:DocumentDescription", [&] {
            out.element("wscn:DocumentName",
                        job.doc_name.empty() ? "No document name" : job.doc_name);
        });
    });
}

constexpr wsd_element job_elements[] = {
    {"JobStatus", wsd_scan_get_scan_job_status},
    {"ScanTicket", wsd_scan_get_scan_ticket},
    {"Documents", wsd_scan_get_documents},
};

void write_summaries(xml_writer &out, bool active)
{
    for (const wsd_job &job : wsd_list_jobs(wsd_protocol::scan)) {
        if (job.active != active)
            continue;
        if (active)
            wsd_job_dump(__func__, job);
        out.element("wscn:JobSummary", [&] {
            out.element("wscn:JobId", job.id);
            out.element("wscn:JobName", job.name);
            out.element("wscn:JobOriginatingUserName", job.user_name);
            wsd_scan_write_job_state(out, job);
        });
    }
}

soap_result write_elements(service_call &call, const char *list, std::span<const wsd_element> table,
                           const wsd_job &job)
{
    soap_result result = wsd_write_elements(call, wsd_scan_service, list, table, job);
    if (result.fault)
        WSD_LOG(LOG_INFO, "WSD-SCAN: %s: Failed to find matching element Element=%s\n", __func__,
                result.detail.c_str());
    return result;
}

}  // namespace

const char *wsd_scan_get_condition()
{
    if (!scancap_get().has_adf)
        return nullptr;
    if (adf_get_cover_state())
        return "CoverOpen";
    return adf_get_error_flags() & adf_error_jam ? "MediaJam" : nullptr;
}

const char *wsd_scan_get_stop_reason()
{
    return scan_is_online() ? wsd_scan_get_condition() : "AttentionRequired";
}

void wsd_scan_write_job_state(xml_writer &out, const wsd_job &job)
{
    out.element("wscn:JobState", wsd_job_state_name(job.state));
    out.element("wscn:JobStateReasons",
                [&] { out.element("wscn:JobStateReason", wsd_job_reason_name(job.reason)); });
    out.element("wscn:ScansCompleted", job.sheets_completed);
}

// --- the operations

soap_result wsd_scan_get_scanner_elements(service_call &call)
{
    return write_elements(call, "wscn:ScannerElements", scanner_elements, {});
}

soap_result wsd_scan_get_job_elements(service_call &call)
{
    std::optional<wsd_job> job = wsd_scan_find_job(call);
    if (!job)
        return {&wsd_scan_job_id_not_found,
                "Jobid: " + std::string{call.request.child_text({wsd_scan_namespace, "JobId"})}};
    return write_elements(call, "wscn:JobElements", job_elements, *job);
}

soap_result wsd_scan_get_active_jobs(service_call &call)
{
    call.answer.element("wscn:ActiveJobs", [&] { write_summaries(call.answer, true); });
    return {};
}

soap_result wsd_scan_get_job_history(service_call &call)
{
    call.answer.element("wscn:JobHistory", [&] { write_summaries(call.answer, false); });
    return {};
}
