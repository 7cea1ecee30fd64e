#include "common/scan/client/scan_client.h"

#include <utility>

#include "common/base/memory/memory.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/mechanism/smech.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_hw_error.h"
#include "kits/kernel/guards.h"

scan_client::scan_client(MODULE_ID module, resource_id own_resource)
    : module_{module}, own_resource_{own_resource}
{
    tx_mutex_create(lock_, "scan_client", true);
    observer_.subject_observer_oid_key = SJM_JobStatus_ID;
    observer_.update = follow_job;
    observer_.client = this;
    sjm_attach_observer(&observer_);
}

// --- any thread

bool scan_client::request(JOB_TYPES type, bool waits_its_turn)
{
    mutex_guard guard{lock_};
    if (stage_ != stage::idle)
        return false;
    stage_ = stage::requested;
    scanman_ask_for_job();  // only notes that the scanner is wanted: the job manager decides
    const bool is_queued =
        sjm_request_job({.job_type = type,
                         .flag = waits_its_turn ? std::uint8_t{0} : refuse_when_busy,
                         .requester = module_}) == 0;
    if (!is_queued)
        stage_ = stage::idle;
    return is_queued;
}

void scan_client::fail(SCANERR why)
{
    mutex_guard guard{lock_};
    if (stage_ == stage::idle || cancelling_)
        return;
    cancelling_ = true;
    own_failure_ = why;
    if (why == SCANERR_OUT_OF_MEMORY)
        smech_keep_documents();
    sjm_cancel_job(own_resource_, module_);
    interrupted();
}

// Somebody else may cancel the job, such as the user at the panel.
void scan_client::follow_job(Observer_t *observer, Subject_t *subject)
{
    scan_client &client = *static_cast<job_observer *>(observer)->client;
    if (sjm_get_job_status_state(subject) != sjm_job_cancelling || client.job_id_ == 0 ||
        sjm_get_job_status_job_id(subject) != client.job_id_)
        return;
    client.cancelling_ = true;  // not under the lock, whose holder may wait for this thread
    client.interrupted();
}

// --- the job, in the mailbox's thread

bool scan_client::handle(const MESSAGE &message)
{
    // Once a cancel is under way, the module only hears of the end.
    bool goes_on = !cancelling_;
    switch (message.msgType) {
    case MSG_RESOURCES:
        take_grant(static_cast<job_resources *>(message.param3));
        return true;
    case MSG_ACKRECIPE:
        if (goes_on && grant_)
            granted(*grant_);
        return true;
    case MSG_NAKRECIPE:
        take_refusal();
        return true;
    case MSG_SCAN_SIZE:
        if (goes_on)
            page_size(scan_page_size_of(message));
        return true;
    case MSG_SCAN_PAGESTART:
        if (goes_on)
            page_begins();
        return true;
    case MSG_SCAN_PLANEDATA:
        if (goes_on)
            rows(scan_rows_of(message));
        else
            mem_free(scan_rows_of(message).data);
        return true;
    case MSG_SCAN_PAGEEND:
        if (goes_on)
            page_ends();
        return true;
    case MSG_SCAN_JOBEND:
        take_settings_back();
        return true;
    case MSG_CANCELJOB:
        take_cancel(message);
        return true;
    default:
        return false;
    }
}

void scan_client::take_grant(job_resources *grant)
{
    mutex_guard guard{lock_};
    grant_ = grant;
    job_id_ = grant->JobResources->job_id;
    stage_ = stage::has_scanner;
}

void scan_client::take_refusal()
{
    if (stage_ == stage::requested)
        end(cancelling_ ? scan_end::cancelled : scan_end::refused);
}

void scan_client::start(scanvar *settings)
{
    if (settings_ && settings_ != settings)
        scanvar_delete(settings_);
    settings_ = settings;
    if (stage_ != stage::has_scanner) {
        // The job has ended meanwhile.
        if (settings_)
            scanvar_delete(settings_);
        return;
    }
    run_pass();
}

void scan_client::start_again()
{
    if (stage_ == stage::has_scanner)
        run_pass();
}

void scan_client::wait_for_self_test() const
{
    while (!cancelling_ && scanman_get_state() == SMSTATE_NONE && scan_is_online())
        tx_thread_sleep(1);
}

void scan_client::run_pass()
{
    if (cancelling_)
        return;  // the end is on its way
    if (!scanvar_is_fit(settings_)) {
        // Not by end() alone: the modules that wait for this one's data must hear of the cancel,
        // too.
        fail(SCANERR_INVALID_PARAM);
        return;
    }
    stage_ = stage::scanning;
    scan_send_job_start(module_, settings_);
}

void scan_client::take_settings_back()
{
    if (stage_ != stage::scanning)
        return;
    stage_ = stage::has_scanner;
    if (!cancelling_)
        pass_ended();
}

void scan_client::finish()
{
    if (stage_ == stage::scanning)
        cancel();
    else if (stage_ == stage::has_scanner)
        give_back();
}

// A cancel that has begun ends the job instead.
void scan_client::give_back()
{
    {
        mutex_guard guard{lock_};
        if (cancelling_)
            return;
        scan_send_job_end(module_);
        sjm_return_grant(std::exchange(grant_, nullptr));
    }
    end(scan_end::completed);
}

void scan_client::take_cancel(const MESSAGE &message)
{
    sjm_answer_cancel(module_, message);
    // The cancel may have crossed the return of the grant: then the job has ended here already.
    if (!grant_ || grant_->JobResources != message.param3)
        return;
    const bool scanner_has_failed = scanman_get_failed_job() == job_id_;
    const bool has_failed = scanner_has_failed || own_failure_ != SCANERR_NONE;
    failure_ = own_failure_;
    if (failure_ == SCANERR_NONE && scanner_has_failed)
        failure_ = scanman_get_failure();
    sjm_return_grant(std::exchange(grant_, nullptr));
    end(has_failed ? scan_end::failed : scan_end::cancelled);
}

void scan_client::end(scan_end how)
{
    if (settings_)
        scanvar_delete(settings_);
    {
        mutex_guard guard{lock_};
        stage_ = stage::idle;
        cancelling_ = false;
        own_failure_ = SCANERR_NONE;
        job_id_ = 0;
    }
    ended(how);
}
