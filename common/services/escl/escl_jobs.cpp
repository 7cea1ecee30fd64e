/*
 * Creates, lists and cancels the scan jobs of eSCL clients and sends their pages over HTTP. A new
 * job has its region clamped and the scanner and feeder checked before the job manager makes it
 * and the list takes it up. A request for a page marks its job as being sent, passes the pieces
 * from the job manager to the web server, and takes the mark away again. The list is the shared
 * state; its mutex is held only to look up, copy or change entries, not during calls to the job
 * manager or the network. A job's state isn't kept here but asked for each time it is described.
 */
#include "common/services/escl/escl_jobs.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "common/base/memory/memory.h"
#include "common/network/http/http_reply.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/settings/scancap.h"
#include "common/services/escl/escl_log.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_scan.h"
#include "common/services/jobs/values/smjob_values.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::size_t most_jobs = 5;
// Waits for image data are cut into slices of this length, so that a client who has left is
// noticed between two of them. The first piece of a page gets up to 12 slices, each later one up
// to 60.
constexpr std::int32_t look_for_client_ms = 1000;
constexpr std::int32_t page_patience_ms = 12000;
// The last page from the feeder ends only when no other sheet has come.
constexpr std::int32_t rest_patience_ms = 60000;
// Both are in kernel ticks. At 100 ticks per second, for example, a cancel looks every 0.1 s and
// gives up after 2200 ticks.
constexpr std::uint32_t cancel_poll_ticks = 10, longest_cancel_ticks = 22 * TX_TICKS_PER_SECOND;

struct escl_job_param_t {
    std::uint32_t jobID;
    escl_format format;
    bool from_feeder;
    bool is_being_sent = false;  // a request has its next page
    std::uint32_t images_transferred = 0;
};

// The lock guards the vector and the fields of its entries. Code that needs a job for longer works
// on a copy.
struct {
    tx_mutex lock{.name = "escl_job_list_mutex"};
    std::vector<escl_job_param_t> jobs;  // oldest first
} list;

// The caller holds the lock.
escl_job_param_t *eSCL_FindJob(std::uint32_t job_id)
{
    // The pointer is good only while the lock is held, since adding a job can shift or reallocate
    // the entries.
    auto found = std::ranges::find(list.jobs, job_id, &escl_job_param_t::jobID);
    return found == list.jobs.end() ? nullptr : &*found;
}

void eSCL_AddJobToList(const escl_job_param_t &job)
{
    mutex_guard guard{list.lock};
    // A sixth job pushes out the oldest entry. That drops it from this list only; the job manager
    // isn't told.
    if (list.jobs.size() == most_jobs)
        list.jobs.erase(list.jobs.begin());
    list.jobs.push_back(job);
}

// Marks the job as being sent. Returns it as it was before, or nothing when there is none.
std::optional<escl_job_param_t> begin_sending(std::uint32_t job_id)
{
    mutex_guard guard{list.lock};
    escl_job_param_t *job = eSCL_FindJob(job_id);
    if (!job)
        return std::nullopt;
    // The copy is taken before the mark is set, so its is_being_sent tells the caller whether
    // another request was already at work. Looking and marking happen under one lock, so of two
    // requests only one can see false.
    escl_job_param_t before = *job;
    job->is_being_sent = true;
    return before;
}

void end_sending(std::uint32_t job_id, bool is_whole_page)
{
    mutex_guard guard{list.lock};
    // Newer jobs may have pushed this one out while its page was being sent. Then there is nothing
    // to update.
    if (escl_job_param_t *job = eSCL_FindJob(job_id)) {
        job->is_being_sent = false;
        if (is_whole_page)
            ++job->images_transferred;
    }
}

// --- states

struct state_row {
    smjob_state_t smjob_state;
    smjob_reason_t smjob_reason;  // SMJOB_STATE_REASON_UNKNOWN: any other
    escl_job_state state;
    escl_reason reason;
};

constexpr smjob_reason_t any = SMJOB_STATE_REASON_UNKNOWN;
// The first row that fits wins, so a row with a certain reason must stand before the `any` row of
// the same state. For example, a processing job whose reason is JOB_OUTGOING counts as
// transferring, and with another reason as scanning.
constexpr state_row states[] = {
    {SMJOB_STATE_PENDING, any, escl_job_state::pending, escl_reason::none},
    {SMJOB_STATE_PROCESSING, SMJOB_STATE_REASON_JOB_OUTGOING, escl_job_state::processing,
     escl_reason::transferring},
    {SMJOB_STATE_PROCESSING, any, escl_job_state::processing, escl_reason::scanning},
    {SMJOB_STATE_PAGE_DONE, any, escl_job_state::processing, escl_reason::scanning},
    {SMJOB_STATE_CANCELED, any, escl_job_state::canceled, escl_reason::canceled_by_user},
    {SMJOB_STATE_ABORTED, SMJOB_STATE_REASON_DOC_TIMEOUT_ERROR, escl_job_state::aborted,
     escl_reason::timed_out},
    {SMJOB_STATE_ABORTED, SMJOB_STATE_REASON_RESOURCES_ARE_NOT_READY, escl_job_state::aborted,
     escl_reason::resources_not_ready},
    {SMJOB_STATE_ABORTED, any, escl_job_state::aborted, escl_reason::canceled_at_device},
    {SMJOB_STATE_COMPLETED, any, escl_job_state::completed, escl_reason::completed},
};

const state_row *find_state(const smjob_job_status &status)
{
    const state_row *row = std::ranges::find_if(states, [&](const state_row &each) {
        // Only the first of the job's reasons is compared.
        return each.smjob_state == status.state &&
               (each.smjob_reason == any || each.smjob_reason == status.reasons[0]);
    });
    return row == std::end(states) ? nullptr : row;
}

escl_job_info describe(const escl_job_param_t &job)
{
    // The state stays unknown when the job manager can't tell the status or no row fits. Such a
    // job doesn't count as active.
    escl_job_info info{.job_id = job.jobID,
                       .state = escl_job_state::unknown,
                       .reason = escl_reason::none,
                       .from_feeder = job.from_feeder,
                       .images_completed = 0,
                       .images_transferred = job.images_transferred};
    smjob_job_status status;
    if (smjob_get_status(job.jobID, &status) != SMJOB_OK) {
        ESCL_LOG(LOG_INFO, "eSCLScan: %s: smjob_get_status failed.\n", __func__);
        return info;
    }
    info.images_completed = status.sheets_completed;
    // A PDF counts as one transfer, however many sheets it holds. After two sheets in one document
    // the counter is 1 and is reported as 2, so that no image seems to be left.
    if (job.format == escl_pdf && job.images_transferred > 0)  // one document has all of them
        info.images_transferred = info.images_completed;
    if (const state_row *row = find_state(status)) {
        info.state = row->state;
        info.reason = row->reason;
    }
    return info;
}

// --- new jobs

// Cuts off what lies beyond the end, and doesn't move the rest.
void clamp_side(std::int32_t &offset, std::int32_t &length, std::int32_t min, std::int32_t max)
{
    // The offset comes first, because the room for the length depends on it. It leaves at least
    // `min` before the end, so the second clamp's lower bound can't exceed its upper one. On the
    // glass, offset 1350 and width 2550 keep the offset and cut the width to 2550 - 1350 = 1200.
    offset = std::clamp(offset, 0, max - min);
    length = std::clamp(length, min, max - offset);
}

void eSCL_ClampScanRegion(ippscan_settings_t &settings)
{
    // Every source but the glass gets the feeder's limits, which allow a longer page: 4200 units
    // instead of 3550.
    const escl_input_caps &caps =
        settings.input_source == escl_platen ? escl_platen_caps : escl_adf_caps;
    clamp_side(settings.x_offset, settings.width, caps.min_width, caps.max_width);
    clamp_side(settings.y_offset, settings.height, caps.min_height, caps.max_height);
}

bool eSCL_CheckScannerBusy()
{
    if (scanman_ask_for_job())
        return false;
    ESCL_LOG(LOG_INFO, "eSCLScan: device is busy scancore_event=%d\n", scanman_get_state());
    return true;
}

// After a sheet that wasn't picked, the user may simply try again.
bool can_feed()
{
    escl_adf_state state = escl_get_adf_state();
    return scancap_get().has_adf &&
           (state == escl_adf_state::loaded || state == escl_adf_state::mispick);
}

// --- pages

// Waits for the next piece, and looks after the client meanwhile.
int retrieve(http_request_t request, std::uint32_t job_id, std::int32_t patience_ms,
             mem_owner<void> &data, std::int32_t &length)
{
    // This start value lets the loop begin. If it is still there after the loop, patience has run
    // out, which callers can tell from a failure.
    int result = SMJOB_WOULD_BLOCK;
    for (std::int32_t waited = 0; result == SMJOB_WOULD_BLOCK && waited < patience_ms;
         waited += look_for_client_ms) {
        // Checked before every slice, so a lost client holds this thread for about one slice and
        // not for the whole patience.
        if (http_resource_is_broken(request))
            return SMJOB_FAIL;
        void *piece;
        result = smjob_retrieve_image(job_id, &piece, &length, look_for_client_ms);
        data.reset(piece);
    }
    return result;
}

bool send(http_request_t request, mem_owner<void> data, std::int32_t length)
{
    // When this fails the buffer still belongs to `data`, which frees it on return.
    if (http_resource_send_data(request, data.get(), static_cast<std::uint32_t>(length)) != 0) {
        ESCL_LOG(LOG_INFO, "eSCLScan: http_resource_send_data failed\n");
        return false;
    }
    static_cast<void>(data.release());  // the web server's from now on
    return true;
}

// A new line follows each page or PDF document, and isn't part of its format.
bool send_new_line(http_request_t request)
{
    constexpr std::string_view new_line = "\r\n";
    // The text is copied to the heap because send() hands its buffer over to the web server, as it
    // does with image data.
    mem_owner<void> text{mem_malloc(new_line.size())};
    if (!text)
        return false;
    new_line.copy(static_cast<char *>(text.get()), new_line.size());
    return send(request, std::move(text), new_line.size());
}

// Returns whether the page has been sent to its end.
bool send_page(http_request_t request, std::uint32_t job_id, mem_owner<void> data,
               std::int32_t length)
{
    // A piece of length 0 marks the end of the page. Each round gives the current piece away
    // before the next one is fetched into the same owner, so the order of the two calls matters.
    while (length > 0) {
        if (!send(request, std::move(data), length) ||
            retrieve(request, job_id, rest_patience_ms, data, length) != SMJOB_OK)
            return false;
    }
    return send_new_line(request);
}

void serve_next_page(http_request_t request, const escl_job_param_t &job)
{
    // The first piece is fetched before any header goes out, because only until then can the
    // answer still be 503 or 404.
    mem_owner<void> data;
    std::int32_t length;
    int result = retrieve(request, job.jobID, page_patience_ms, data, length);
    // The page isn't ready yet. The job goes on, and the client may ask again. The mark is taken
    // away before the reply, so that a quick second request isn't refused because of this one.
    if (result == SMJOB_WOULD_BLOCK) {
        end_sending(job.jobID, false);
        ESCL_LOG(LOG_INFO, "eSCLScan: %s:@@@@HTTP_503_SERVICE_UNAVAILABLE\n", __func__);
        return escl_reply_status(request, http_service_unavailable);
    }
    // Success with length 0 means that there are no more pages, and the client learns this from
    // the 404, as it does of a job that failed or was canceled.
    if (result != SMJOB_OK || length == 0) {
        end_sending(job.jobID, false);
        ESCL_LOG(LOG_INFO, "eSCLScan: %s: first time reading image data. Code=%d\n", __func__,
                 result);
        return escl_reply_status(request, http_not_found);
    }
    http_resource_set_status(request, http_ok);
    http_resource_set_content_type(request, job.format == escl_jpeg ? http_jpeg : http_pdf);
    http_resource_send_header(request);
    bool is_whole = send_page(request, job.jobID, std::move(data), length);
    // A page that was sent in part is lost, and nobody must take its rest for a page.
    if (!is_whole)
        smjob_cancel(job.jobID);
    // This comes after the cancel, so that no other request can fetch the rest of a broken page,
    // and before the answer is finished, so that a client who asks for the next page at once finds
    // the job free.
    end_sending(job.jobID, is_whole);
    if (is_whole)
        http_resource_send_done(request);
    else
        http_resource_reset(request);  // tells the client that the page isn't whole
}

}  // namespace

std::vector<escl_job_info> escl_list_jobs()
{
    std::vector<escl_job_param_t> jobs;
    {
        // Only the copying needs the lock. The job manager is asked about each job afterwards,
        // without it.
        mutex_guard guard{list.lock};
        jobs = list.jobs;
    }
    std::vector<escl_job_info> described;
    std::ranges::transform(jobs, std::back_inserter(described), describe);
    return described;
}

http_status_t eSCL_ScanJob_Create(ippscan_settings_t settings, std::uint32_t &job_id)
{
    // `settings` is this function's own copy, so the job is created with the clamped region and
    // the caller's settings stay as they were.
    eSCL_ClampScanRegion(settings);
    if (eSCL_CheckScannerBusy())
        return http_service_unavailable;
    bool from_feeder = settings.input_source == escl_feeder;
    if (from_feeder && !can_feed())
        return http_conflict;

    smjob_job_ticket ticket;
    if (smjob_get_default_ticket(SMJOB_TYPE_SCAN, &ticket) != SMJOB_OK)
        return http_service_unavailable;
    job_id = smjob_create(&ticket, nullptr, 0, &settings);
    ESCL_LOG(LOG_INFO, "eSCLScan: %s: call smjob_create (jobId=%d).\n", __func__, job_id);
    if (job_id == 0)
        return http_service_unavailable;
    smjob_set_job_user_data(job_id, nullptr);  // the job outlives `settings`
    escl_job_param_t job{job_id, settings.document_format, from_feeder};
    // Another client may have been quicker.
    if (!describe(job).is_active())
        return http_service_unavailable;
    // A job is listed only once it is known to be active, so one that lost the scanner to another
    // client neither shows up in the status nor pushes out an older job.
    eSCL_AddJobToList(job);
    return http_created;
}

bool eSCL_ScanJobs_Cancel(std::uint32_t job_id)
{
    {
        // The lock is let go before the cancel, since the wait below can take many seconds and
        // other requests need the list meanwhile.
        mutex_guard guard{list.lock};
        if (!eSCL_FindJob(job_id))
            return false;
    }
    if (smjob_cancel(job_id) != SMJOB_OK)
        return false;
    // The wait is bounded, and the result is true even if the scanner is still held when the time
    // is up: the job itself has been canceled by then.
    for (std::uint32_t waited = 0; waited < longest_cancel_ticks && smjob_sif_has_scanner(job_id);
         waited += cancel_poll_ticks)
        tx_thread_sleep(cancel_poll_ticks);
    return true;
}

void eSCL_NextDocument(http_request_t request, std::uint32_t job_id)
{
    std::optional<escl_job_param_t> job = begin_sending(job_id);
    if (!job) {
        ESCL_LOG(LOG_INFO, "eSCLScan: job id=%d doesn't exist\n", job_id);
        return escl_reply_status(request, http_not_found);
    }
    // Two requests at once would each get half of the page.
    if (job->is_being_sent)
        return escl_reply_status(request, http_service_unavailable);
    // From here on, every way out of serve_next_page has to call end_sending(), or the job would
    // answer 503 from then on. The refusal above must not call it, since the mark belongs to the
    // other request.
    serve_next_page(request, *job);
}

void escl_reply_status(http_request_t request, http_status_t status)
{
    http_reply(request, status, http_plain_text, {});
}

escl_adf_state escl_get_adf_state()
{
    // The order sets the priority: an open cover hides a jam, and a jam hides an empty feeder.
    // Only when paper is present does the scan manager's status decide between a sheet that wasn't
    // picked and a loaded feeder.
    std::uint8_t errors = adf_get_error_flags();
    if (adf_get_cover_state())
        return escl_adf_state::door_open;
    if (errors & adf_error_jam)
        return escl_adf_state::jam;
    if (!adf_get_paper_present())
        return escl_adf_state::empty;
    return scanmanobs_get_status().status == SCANMAN_ADF_PAPER_OUT ? escl_adf_state::mispick
                                                                   : escl_adf_state::loaded;
}
