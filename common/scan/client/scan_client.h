// scan_client.h: one module's scan job, from the request to the return of the scanner.
//
// The module derives its application from scan_client, registers its mailbox and its resource, and
// passes each message that it reads to handle(). That calls the functions below, in this order:
//
//     request()
//         granted()                              then the module calls start(), now or later
//         page_size()                            for each pass
//             page_begins() rows()... page_ends()    for each page
//         pass_ended()                           then start_again() or finish()
//     ended()
//
// There is exactly one ended() for each request() that returned true, whatever happens. It may come
// at any point, and nothing comes after it. A module that other jobs lead to, such as the copier,
// also gets grants that it didn't ask for; they end in the same way.
#pragma once

#include "common/base/observer/observer.h"
#include "common/scan/client/scan_end.h"
#include "common/scan/manager/scan_messages.h"
#include "common/scan/support/scan_errors.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "kits/kernel/kernel.h"

struct scanvar;

class scan_client {
public:
    // `own_resource` is the module's, in the class of its jobs (common/system/jobs). To be made
    // when the system job manager has started, and to last forever.
    scan_client(MODULE_ID module, resource_id own_resource);
    virtual ~scan_client() = default;
    scan_client(const scan_client &) = delete;

    // --- any thread

    // Unless the job waits its turn, it is refused while the scanner is busy. False: the last job
    // hasn't ended yet, or memory is short; then nothing is called.
    bool request(JOB_TYPES type, bool waits_its_turn = true);
    // At any stage. The end follows soon. Without a job, or when it is being cancelled already,
    // nothing happens.
    void cancel() { fail(SCANERR_NONE); }
    // The same, but a job that has the scanner ends as failed. When memory is short, the documents
    // that haven't been scanned stay in the feeder's tray.
    void fail(SCANERR why);

    // --- the thread that reads the module's mailbox

    // False: it isn't one of a scan job's messages.
    bool handle(const MESSAGE &message);

    // The first pass. Takes the settings over, and deletes them in the end. Null or unfit ones end
    // the job as failed.
    void start(scanvar *settings);
    // One more pass, with the same settings.
    void start_again();
    // Gives the scanner back, and calls ended() before it returns. During a pass, it cancels the
    // job instead.
    void finish();

    // The current job's settings, or null. They may be changed between two passes.
    scanvar *settings() const { return settings_; }
    // 0 before the grant, and again when ended() is called.
    std::uint32_t job_id() const { return job_id_; }

protected:
    virtual void granted(const job_resources &grant) = 0;
    virtual void page_size(const scan_page_size &size) = 0;
    virtual void page_begins() = 0;
    // The buffer is the module's, which frees it with mem_free().
    virtual void rows(scan_rows rows) = 0;
    virtual void page_ends() = 0;
    virtual void pass_ended() { finish(); }
    // Scanner and settings are gone already; a new request() may follow at once.
    virtual void ended(scan_end how) = 0;
    // The scanner's self-test finds where the glass and the sheets lie: it must be over before the
    // module computes a scan's area. A cancel, or a scanner out of service, also ends the wait.
    void wait_for_self_test() const;
    // Why the job failed, as far as it is known. Only for an ended() with scan_end::failed.
    SCANERR failure() const { return failure_; }

    // A cancel has begun. The functions above must not wait for anybody outside any more (a client,
    // a server), since they hold up the cancel. Called in any thread, perhaps more than once; must
    // not wait itself.
    virtual void interrupted() {}

private:
    enum class stage : std::uint8_t { idle, requested, has_scanner, scanning };

    struct job_observer : Observer_t {
        scan_client *client = nullptr;
    };
    static void follow_job(Observer_t *observer, Subject_t *subject);

    void take_grant(job_resources *grant);
    void take_refusal();
    void take_cancel(const MESSAGE &message);
    void take_settings_back();
    void run_pass();
    void give_back();
    void end(scan_end how);

    const MODULE_ID module_;
    const resource_id own_resource_;
    job_observer observer_;
    tx_mutex lock_;  // held where a job begins or ends, so that a cancel meets the one it is for
    stage stage_ = stage::idle;
    bool cancelling_ = false;
    std::uint32_t job_id_ = 0;
    job_resources *grant_ = nullptr;
    scanvar *settings_ = nullptr;
    SCANERR own_failure_ = SCANERR_NONE;  // of the module, not the scanner
    SCANERR failure_ = SCANERR_NONE;
};
