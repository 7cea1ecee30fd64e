// wsd_scan_jobs.cpp: creates scan jobs, hands their pages out, and cancels them.
#include <optional>
#include <utility>

#include "common/base/text/str.h"
#include "common/network/http/http_reply.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/settings/scancap.h"
#include "common/scan/settings/scanvar.h"
#include "common/services/wsd/scan/wsd_scan.h"
#include "common/services/wsd/scan/wsd_scan_events.h"
#include "common/services/wsd/scan/wsd_scan_settings.h"
#include "common/services/wsd/scan/wsd_scan_status.h"
#include "common/services/wsd/scan/wsd_scanapp.h"
#include "common/services/wsd/scan/wsd_scanto_api.h"
#include "common/services/wsd/wsd_jobs.h"
#include "common/services/wsd/wsd_log.h"

namespace {

using element = wsd_scan_element;

constexpr std::uint32_t poll_ticks = 10;
constexpr std::uint32_t paper_out_ticks = 10;  // until the panel has taken this status
constexpr std::uint32_t longest_size_wait_ticks = 25 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t longest_page_wait_ticks = 75 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t longest_data_wait_ticks = 30 * TX_TICKS_PER_SECOND;

constexpr soap_fault format_not_supported{soap_fault::sender,
                                          "wscn:ClientErrorDocumentFormatNotSupported",
                                          "Format parameter value not supported"};
// Clients get the reasons of these two as they stand: one ends in a blank.
constexpr soap_fault invalid_ticket{soap_fault::sender, "wscn:InvalidArgs",
                                    "At least one input argument is invalid "};
constexpr soap_fault invalid_args{soap_fault::sender, "wscn:InvalidArgs",
                                  "At least one input argument is invalid"};
constexpr soap_fault not_accepting{
    soap_fault::receiver, "wscn:ServerErrorNotAcceptingJobs",
    "The service is temporarily blocked and can't accept new scan job requests."};
constexpr soap_fault invalid_identifier{soap_fault::sender, "wscn:ClientErrorInvalidScanIdentifier",
                                        "ScanIdentifier parameter value not currently valid"};
constexpr soap_fault invalid_token{soap_fault::sender, "wscn:ClientErrorInvalidJobToken",
                                   "JobToken is not the one of this job"};
constexpr soap_fault no_images{soap_fault::sender, "wscn:ClientErrorNoImagesAvailable",
                               "The server has no images available to aquire"};

std::string child_text(const service_call &call, std::string_view name)
{
    return std::string{call.request.child_text({wsd_scan_namespace, name})};
}

std::string token_of(std::uint32_t job_id)
{
    return "JobToken: " + std::to_string(job_id);
}

void write_image_information(xml_writer &out, const wsd_image_params &image)
{
    out.element("wscn:ImageInformation", [&] {
        out.element("wscn:MediaFrontImageInfo", [&] {
            out.element("wscn:PixelsPerLine", image.pixels_per_line);
            out.element("wscn:NumberOfLines", image.lines);
            out.element("wscn:BytesPerLine", image.bytes_per_line());
        });
    });
}

bool cancel(std::uint32_t job_id, wsd_reason reason)
{
    bool was_active = wsd_end_job(job_id, wsd_state::canceled, reason).has_value();
    wsd_scanapp_cancel_job(job_id);
    return was_active;
}

// False also while other scans have taken up all settings.
bool is_beyond_scanner(const wsd_scan_ticket &ticket)
{
    scanvar_owner settings = wsd_scanapp_set_scan_params(ticket);
    return settings && !scanvar_is_fit(settings.get());
}

// --- new jobs

// Waits for the end of the scan before, if it's nearly over. Returns 0 when it isn't.
std::uint32_t create_job(const std::shared_ptr<wsd_scan_details> &details)
{
    std::uint32_t job_id = 0;
    for (std::uint32_t waited = 0; waited < wsd_scan_longest_wait_ticks; waited += poll_ticks) {
        if (wsd_scanapp_make_room())
            job_id = wsd_new_job(wsd_protocol::scan, details->valid.job_name,
                                 details->valid.user_name, details);
        if (job_id != 0)
            break;
        tx_thread_sleep(poll_ticks);
    }
    if (job_id == 0)
        return 0;
    for (wsd_state state : {wsd_state::started, wsd_state::pending}) {
        if (wsd_change_job(job_id, [=](wsd_job &job) { job.state = state; }))
            wsd_scan_post_job_status(job_id);
    }
    return job_id;
}

// Waits until the scanner has told how large the pages become. False: it won't.
bool wait_for_size(const wsd_scan_details &details)
{
    for (std::uint32_t waited = 0;
         details.image.lines == 0 && !details.pages.has_ended() && waited < longest_size_wait_ticks;
         waited += poll_ticks)
        tx_thread_sleep(poll_ticks);
    return details.image.lines != 0;
}

bool start(std::uint32_t job_id, const std::shared_ptr<wsd_scan_details> &details,
           scanvar_owner settings)
{
    if (!wsd_scanapp_start_job(job_id, details, std::move(settings))) {
        wsd_end_job(job_id, wsd_state::canceled, wsd_reason::none);
        wsd_scan_post_job_end(job_id);
        wsd_scanto_scan_done(wsd_scanto_status::aborted, job_id);
        return false;
    }
    wsd_scan_post_processing();
    bool has_size = wait_for_size(*details);
    if (!has_size) {
        WSD_LOG(LOG_INFO, "WSD-SCAN: %s: Tick=%d The size data were not received\n", __func__,
                tx_time_get());
        cancel(job_id, wsd_reason::none);
    }
    return has_size;
}

// The job exists, and has ended, so that the client learns from it that there are no pages.
void report_empty_feeder(std::uint32_t job_id, wsd_scan_details &details)
{
    WSD_LOG(LOG_INFO, "WSD-SCAN: %s: T=%d No paper in ADF - Refuseing CreateScanJob command\n",
            __func__, tx_time_get());
    details.image = get_image_params(details.valid);
    details.pages.end(scan_end::completed);
    cancel(job_id, wsd_reason::none);
    wsd_scanto_scan_done(wsd_scanto_status::cancelled, job_id);
    wsd_scan_post_job_end(job_id);
    wsd_scan_status_notify(WSDSCAN_ADF_PAPER_OUT);
    tx_thread_sleep(paper_out_ticks);
    wsd_scan_status_notify(WSDSCAN_IDLE);
}

// A scan that was started at the printer takes the stack, if there is one.
void choose_source(wsd_scan_ticket &ticket)
{
    bool from_feeder = scancap_get().has_adf && adf_get_paper_present();
    if (from_feeder && ticket[element::input_source] != wsd_adf)
        WSD_LOG(LOG_INFO, "WSD-SCAN: %s: Forced to use ADF\n", __func__);
    ticket.at(element::input_source).value = from_feeder ? wsd_adf : wsd_platen;
}

// --- pages

// Waits for the first piece of the next page, as long as the client does.
page_piece wait_for_page(http_request_t http, page_queue &pages)
{
    page_piece piece;
    for (std::uint32_t waited = 0;
         piece.kind == page_piece::nothing && waited < longest_page_wait_ticks &&
         !http_resource_is_broken(http);
         waited += TX_TICKS_PER_SECOND)
        piece = pages.take(TX_TICKS_PER_SECOND);
    return piece;
}

// A page on its way to the client. One that isn't sent whole is lost, and so are those behind it.
class page_delivery {
public:
    page_delivery(std::uint32_t job_id, std::shared_ptr<wsd_scan_details> details, page_piece first)
        : job_id_{job_id}, details_{std::move(details)}, piece_{std::move(first)}
    {
        details_->has_delivered = true;
    }
    ~page_delivery()
    {
        if (!is_whole_)
            give_up();
    }
    page_delivery(const page_delivery &) = delete;

    bool send(http_request_t http);

private:
    void give_up();

    std::uint32_t job_id_;
    std::shared_ptr<wsd_scan_details> details_;
    page_piece piece_;
    bool is_whole_ = false;
};

bool page_delivery::send(http_request_t http)
{
    std::uint32_t begin = tx_time_get();
    while (piece_.kind == page_piece::data) {
        if (http_resource_send_data(http, piece_.bytes.get(), piece_.length) != 0)
            return false;
        static_cast<void>(piece_.bytes.release());  // the web server's from now on
        piece_ = details_->pages.take(longest_data_wait_ticks);
    }
    if (piece_.kind != page_piece::page_end)
        return false;
    wsd_change_job(job_id_, [](wsd_job &job) { ++job.sheets_completed; });
    WSD_LOG(LOG_INFO, "WSD-SCAN: %s: t=%d Page Scan and Transmit Time = %d\n", __func__,
            tx_time_get(), tx_time_get() - begin);
    is_whole_ = true;
    details_->is_being_sent = false;  // before the client can ask for the next page
    return true;
}

void page_delivery::give_up()
{
    WSD_LOG(LOG_INFO, "WSD-SCAN: %s: job %d\n", __func__, job_id_);
    wsd_end_job(job_id_, wsd_state::aborted, wsd_reason::image_transfer_error);
    wsd_scanapp_cancel_job(job_id_);
    details_->is_being_sent = false;
}

}  // namespace

const soap_fault wsd_scan_job_id_not_found{soap_fault::sender, "wscn:ClientErrorJobIdNotFound",
                                           "Specified JobId not found"};

std::optional<wsd_job> wsd_scan_find_job(const service_call &call)
{
    const std::string id = child_text(call, "JobId");
    return wsd_find_job(wsd_protocol::scan, str_to_number<std::uint32_t>(id).value_or(0));
}

int wsd_scan_cancel_job(std::uint32_t job_id)
{
    return cancel(job_id, wsd_reason::job_canceled_by_user) ? 0 : -1;
}

// --- the operations

soap_result wsd_scan_create_scan_job(service_call &call)
{
    auto details = std::make_shared<wsd_scan_details>();
    details->requested = details->valid =
        wsd_scan_read_ticket(call.request.child({wsd_scan_namespace, "ScanTicket"}));
    wsd_scan_ticket &ticket = details->valid;
    const wsd_scan_ticket::value_t &format = ticket.at(element::format);
    if (format.is_given && !wsd_scan_get_choice(element::format).allows(format.value))
        return {&format_not_supported};
    const char *left_out;
    const bool is_valid = wsd_scan_validate_scan_ticket(ticket, &left_out);
    // Clients get this as the detail of three faults below, though it causes none of them.
    const std::string detail = left_out ? left_out : "";
    if (!is_valid)
        return {&invalid_ticket, detail};
    if (const char *reason = wsd_scan_get_stop_reason()) {
        WSD_LOG(LOG_INFO, "wsd scan can't start, %s\n", reason);
        wsd_scan_post_refusal();
        return {&not_accepting};
    }

    std::string identifier = child_text(call, "ScanIdentifier");
    bool from_printer = !identifier.empty() && !child_text(call, "DestinationToken").empty();
    if (from_printer) {
        if (!wsd_scanto_is_current(identifier))
            return {&invalid_identifier, detail};
        choose_source(ticket);
    }

    scanvar_owner settings = wsd_scanapp_set_scan_params(ticket);
    if (!settings)
        return {&not_accepting};
    if (!scanvar_is_fit(settings.get()))
        return {&invalid_ticket, detail};

    std::uint32_t job_id = create_job(details);
    if (job_id == 0) {
        WSD_LOG(LOG_INFO, "WSD-SCAN: %s:  wsd_new_job() failed\n", __func__);
        return {&not_accepting};
    }
    if (from_printer)
        wsd_scanto_take_job(identifier, job_id);
    if (ticket[element::input_source] == wsd_adf && !adf_get_paper_present())
        report_empty_feeder(job_id, *details);
    else if (!start(job_id, details, std::move(settings)))
        return {&not_accepting};

    call.answer.element("wscn:JobId", job_id);
    call.answer.element("wscn:JobToken", token_of(job_id));
    write_image_information(call.answer, details->image);
    call.answer.element("wscn:DocumentFinalParameters", [&] {
        wsd_scan_set_doc_final_parameters(call.answer, details->requested, details->valid);
    });
    return {};
}

soap_result wsd_scan_retrieve_image(service_call &call)
{
    std::optional<wsd_job> job = wsd_scan_find_job(call);
    if (!job)
        return {&wsd_scan_job_id_not_found, child_text(call, "JobId") + ": Incorrect JobId"};
    if (child_text(call, "JobToken") != token_of(job->id))
        return {&invalid_token};
    if (const xml_element_t *document =
            call.request.child({wsd_scan_namespace, "DocumentDescription"}))
        wsd_change_job(job->id, [&](wsd_job &changed) {
            changed.doc_name = document->child_text({wsd_scan_namespace, "DocumentName"});
        });

    std::shared_ptr<wsd_scan_details> details = wsd_scan_details_of(*job);
    bool from_glass = details->valid[element::input_source] == wsd_platen;
    if ((from_glass && details->has_delivered) || details->is_being_sent)
        return {&not_accepting};
    details->is_being_sent = true;
    page_piece first = wait_for_page(call.http, details->pages);
    if (first.kind != page_piece::data) {
        details->is_being_sent = false;
        bool was_last = first.kind == page_piece::job_end && first.how == scan_end::completed;
        return {was_last ? &no_images : &not_accepting};
    }
    auto delivery = std::make_shared<page_delivery>(job->id, details, std::move(first));
    call.answer.element("wscn:ScanData", [&] { call.answer.add_markup(service_attachment_link); });
    call.attachment = {"image/bmp",
                       [delivery](http_request_t http) { return delivery->send(http); }};
    return {};
}

soap_result wsd_scan_cancel_scan_job(service_call &call)
{
    std::optional<wsd_job> job = wsd_scan_find_job(call);
    if (!job)
        return {&wsd_scan_job_id_not_found, child_text(call, "JobId") + ": Incorrect JobId"};
    // A client that has all pages may cancel the job as well: it learns again how that has ended.
    if (job->state == wsd_state::completed)
        wsd_scan_post_job_end(job->id);
    else if (!job->active)
        return {&invalid_args, "JobId"};
    else if (wsd_scan_details_of(*job)->pages.has_ended() &&
             wsd_scan_details_of(*job)->pages.size() == 0)
        WSD_LOG(LOG_INFO, "WSD-SCAN: %s: T=%d Ignoring Cancel command\n", __func__, tx_time_get());
    else
        cancel(job->id, wsd_reason::none);
    return {};
}

soap_result wsd_scan_validate_ticket(service_call &call)
{
    wsd_scan_ticket ticket =
        wsd_scan_read_ticket(call.request.child({wsd_scan_namespace, "ScanTicket"}));
    bool is_valid = wsd_scan_validate_scan_ticket(ticket) && !is_beyond_scanner(ticket);
    call.answer.element("wscn:ValidationInfo", [&] {
        call.answer.element("wscn:ValidTicket", is_valid ? "true" : "false");
        write_image_information(call.answer, get_image_params(ticket));
        call.answer.element("wscn:ValidScanTicket",
                            [&] { wsd_scan_write_ticket(call.answer, ticket); });
    });
    return {};
}
