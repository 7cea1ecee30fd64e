// sys_job_mgr.cpp: the manager's thread, which starts, cancels and ends the jobs of job_table.h.
#include "common/system/jobs/sys_job_mgr.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/system/jobs/job_table.h"
#include "common/system/jobs/sjm_cmd.h"
#include "common/system/pipes/connect_mgr.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/router/message_queue.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_SYSTEM, 12);
constexpr std::uint32_t queue_length = 100;

constexpr std::uint32_t longest_cancel_ticks = 30 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t answers_leave_ticks = 50;  // until the last answers to hosts are sent

// param2 of a MSG_CANCELJOB with SYS_REQUSER.
constexpr std::uint32_t current_job = 0;
constexpr std::uint32_t every_job = 1;

using enum job_stage;

// The subject that observers are attached to. It has room for one event, so an observer must read
// it while it is being called: the next notify() overwrites it.
struct job_status : Subject_t {
    JOB_TYPES job_type;
    sjm_job_status_t state;
    std::uint32_t job_id;
};

struct {
    tx_thread thread;
    message_queue<queue_length> mailbox;
    std::uint32_t active = 0;
    bool shutting_down = false;
    std::uint32_t hosts_to_tell = 0;
    unsigned power_client;
    job_status status;
} sjm;

const job_status &status_of(const Subject_t *subject)
{
    VALIDATE_OBJECT_KEY(subject, Subject_t, subject_observer_oid_key, SJM_JobStatus_ID);
    return *static_cast<const job_status *>(subject);
}

void notify(const job_entry &job, sjm_job_status_t state)
{
    sjm.status.job_type = job.job_type;
    sjm.status.state = state;
    sjm.status.job_id = job.job_id;
    subject_notify(&sjm.status);
}

void refuse(MODULE_ID requester)
{
    MESSAGE refusal{.msgType = MSG_NAKRECIPE};
    router_send_msg(requester, &refusal);
}

// --- the life of a job

bool tell_all(job_entry &job, AGMSG type)
{
    bool told = true;
    for (job_grant &part : job.recipe()) {
        MESSAGE message{.msgType = type, .param3 = static_cast<job_resources *>(&part)};
        told &= router_send_msg(part.module, &message) == 0;
    }
    return told;
}

// Frees the resource at once, so a waiting job can take it while this job's later modules still
// work. Callers check part.out first: a second put would raise the count to 2 and let two jobs in.
void take_back(job_grant &part)
{
    part.out = false;
    tx_semaphore_put(part.resource->free);
}

// Only marks the job; go_on_cancelling() sends the messages. A job that is cancelling already must
// keep its cancelled_grants, or its modules would be told again from the first one on.
void cancel(job_entry &job)
{
    if (job.stage != running) {
        LOG_LINE(log_id, LOG_NOTICE, "SJM:job %d has been cancelling already,ignore\n", job.job_id);
        return;
    }
    job.stage = cancelling;
    job.cancelled_grants = 0;
    job.next_was_told = false;
    notify(job, sjm_job_cancelling);
}

// The caller must have seen job_table_can_start() succeed. Only this thread takes resources, so
// the semaphores are still free then and TX_NO_WAIT is enough.
void start(job_entry &job)
{
    if (sjm.active == 0)
        pwr_mgr_go_active_wait(sjm.power_client);
    ++sjm.active;
    job.stage = running;
    for (job_grant &part : job.recipe()) {
        tx_semaphore_get(part.resource->free, TX_NO_WAIT);
        part.out = true;
    }
    if (job.kept)
        tx_semaphore_get(job.kept->free, TX_NO_WAIT);
    // Observers hear of the start before the modules do. After that, all grants are sent before
    // the first MSG_ACKRECIPE, and none of those is sent if a grant couldn't be delivered.
    notify(job, sjm_job_started);
    // A job can't run without all of its modules.
    if (!tell_all(job, MSG_RESOURCES) || !tell_all(job, MSG_ACKRECIPE))
        cancel(job);
}

// Follows the return of the last grant, whether the job ran through or was cancelled. The kept
// resource has no module to return it, so it is freed here.
void finish(job_entry &job)
{
    if (job.kept)
        tx_semaphore_put(job.kept->free);
    job.stage = no_job;
    if (--sjm.active == 0)
        pwr_mgr_go_idle(sjm.power_client);
    notify(job, sjm_job_done);
}

// For a job that never started: it holds no resources and isn't counted in `active`. Setting
// no_job also takes it off the waiting jobs, which lets the loop in cancel_all() end.
void drop(job_entry &job)
{
    job.stage = no_job;
    notify(job, sjm_job_cancelled);
    refuse(job.requester);
}

void start_waiting_jobs()
{
    // Job numbers count from 1, so 0 begins with the oldest. A job that can't start is passed
    // over: while job 2 waits for the printer, job 4 may begin with the scanner.
    for (job_entry *job = job_table_next_waiting(0); job;
         job = job_table_next_waiting(job->job_id)) {
        if (job_table_can_start(*job))
            start(*job);
    }
}

void take_request(sjm_start_record_t *record)
{
    mem_owner<sjm_start_record_t> request{record};
    const job_class_t *job_class = sjm_find_job_class(request->job_type);
    if (!job_class)
        dbg_printf("SJM:undefined job type = %d\n", request->job_type);
    DBG_ASSERT(job_class);

    // Null also when the table is full or a needed resource isn't registered. Observers hear
    // nothing of a refused job, since it is announced only after this check.
    job_entry *job = sjm.shutting_down ? nullptr : job_table_prepare(*request, *job_class);
    if (!job || (request->flag == refuse_when_busy && !job_table_can_start(*job))) {
        refuse(request->requester);
        return;
    }
    job->stage = waiting;
    notify(*job, sjm_job_requested);
}

// --- cancelling

// A module with a full mailbox may be waiting for this thread, so the message is retried later.
void tell_to_cancel(job_entry &job, job_grant &part)
{
    MESSAGE message{.msgType = MSG_CANCELJOB,
                    .param1 = SYS_START,
                    .param2 = SJMID,
                    .param3 = static_cast<sjm_recipe_t *>(&job)};
    int result = router_try_send_msg(part.module, &message);
    // next_was_told stays false, which makes the thread look again after one tick.
    if (result == router_mailbox_full)
        return;
    LOG_LINE(log_id, LOG_NOTICE,
             &part == job.grants ? "SJM:cancel job start from first module 0x%x %s\n"
                                 : "SJM:cancel job start for module 0x%x %s\n",
             part.module, router_module_name(part.module));
    job.next_was_told = true;
    // Nobody is there to answer, so the manager takes the grant back itself and go_on_cancelling()
    // moves on.
    if (result == router_no_mailbox)
        take_back(part);
}

// Advances to the next module that still holds its grant, until one has to answer.
void go_on_cancelling(job_entry &job)
{
    // cancelled_grants is the index of the module whose turn it is. If the first of three modules
    // has returned its grant, the loop steps from 0 to 1, tells that module and leaves; a later
    // pass goes on from there.
    while (job.cancelled_grants < job.grant_count) {
        job_grant &part = job.grants[job.cancelled_grants];
        if (part.out && !job.next_was_told)
            tell_to_cancel(job, part);
        if (part.out)
            return;
        ++job.cancelled_grants;
        job.next_was_told = false;
    }
    // Each module has had its turn, but one that answered may still hold its grant. The job then
    // stays in this stage until the grant is back.
    job.stage = cancelled;
    LOG_LINE(log_id, LOG_NOTICE, "SJM:cancel done for job type %d,id %d\n", job.job_type,
             job.job_id);
    notify(job, sjm_job_cancelled);
}

void take_cancel_answer(MODULE_ID module, const void *recipe)
{
    for (job_entry &job : job_table()) {
        // Only the module whose turn it is counts. One that returned its grant before answering
        // has been passed by then, so its late answer meets another module or stage and is
        // ignored. next_was_told is tested before the index is used, as it is true only while the
        // index names a module that was told.
        if (static_cast<sjm_recipe_t *>(&job) != recipe || job.stage != cancelling ||
            !job.next_was_told || job.grants[job.cancelled_grants].module != module)
            continue;
        ++job.cancelled_grants;
        job.next_was_told = false;
        if (job.cancelled_grants < job.grant_count)
            notify(job, sjm_job_cancelling_next);
    }
}

// Looks at grants that are still out. A copy that has returned the scanner is no longer its
// holder, though it still runs, and a resource that a job merely keeps isn't found.
job_entry *find_holder(resource_id id)
{
    for (job_entry &job : job_table()) {
        for (const job_grant &part : job.recipe()) {
            if (job.has_started() && part.out && part.resource->id == id)
                return &job;
        }
    }
    return nullptr;
}

// Cancels the job that has the resource, or else the first that its owner asked for and that still
// waits.
void cancel_holder(resource_id id)
{
    if (job_entry *holder = find_holder(id))
        return cancel(*holder);
    const resource_t *resource = rm_find_resource(id);
    for (job_entry *job = job_table_next_waiting(0); job;
         job = job_table_next_waiting(job->job_id)) {
        // The requester must be the owner, so waiting jobs of other modules that need the same
        // resource are left alone.
        if (resource && job->needs(resource) && job->requester == resource->owner) {
            drop(*job);
            return;
        }
    }
}

void cancel_all()
{
    // Set before the waiting jobs are dropped, and read by take_request() in this same thread, so
    // no new job can join them afterwards.
    sjm.shutting_down = true;
    while (job_entry *job = job_table_next_waiting(0))
        drop(*job);
    for (job_entry &job : job_table()) {
        if (job.stage == running)
            cancel(job);
    }
}

void take_cancel(const MESSAGE &message)
{
    switch (message.param1) {
    case SYS_REQUEST: {
        auto resource = static_cast<resource_id>(reinterpret_cast<std::uintptr_t>(message.param3));
        LOG_LINE(log_id, LOG_NOTICE, "SJM:got job cancel request from %d for resource 0x%08x\n",
                 message.param2, resource);
        cancel_holder(resource);
        break;
    }
    case SYS_REQUSER:
        if (message.param2 == every_job)
            cancel_all();
        else if (job_entry *job = job_table_oldest_started())
            cancel(*job);
        break;
    case SYS_ACK:
        take_cancel_answer(static_cast<MODULE_ID>(message.param2), message.param3);
        break;
    }
}

// --- the thread

void take_returned_grant(const void *returned)
{
    for (job_entry &job : job_table()) {
        if (!job.has_started())
            continue;
        for (job_grant &part : job.recipe()) {
            // The address is compared, never followed. A grant that isn't out is ignored, so
            // returning it twice doesn't free the resource twice.
            if (static_cast<job_resources *>(&part) == returned && part.out)
                take_back(part);
        }
    }
}

void handle(const MESSAGE &message)
{
    switch (message.msgType) {
    case MSG_STARTRECIPE:
        take_request(static_cast<sjm_start_record_t *>(message.param3));
        break;
    case MSG_FREERECIPE:
    case MSG_FREEIO:
        take_returned_grant(message.param3);
        break;
    case MSG_CANCELJOB:
        take_cancel(message);
        break;
    }
}

// Takes at most one message per pass, then brings all jobs up to date. The order counts: a
// cancellation is announced as complete before finish() reports the job done, and finish() frees
// the kept resource before the waiting jobs are looked at, so the next copy can start in the same
// pass.
void sjm_thread(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        // True after a full mailbox, and for a job whose start failed at the end of the last pass.
        // Both need another pass even if no message comes, so the wait is then one tick.
        bool must_tell = std::ranges::any_of(job_table(), [](const job_entry &job) {
            return job.stage == cancelling && !job.next_was_told;
        });
        MESSAGE message;
        if (tx_queue_receive(sjm.mailbox.queue, &message, must_tell ? 1 : TX_WAIT_FOREVER) ==
            TX_SUCCESS)
            handle(message);
        for (job_entry &job : job_table()) {
            if (job.stage == cancelling)
                go_on_cancelling(job);
            if (job.has_started() && std::ranges::none_of(job.recipe(), &job_grant::out))
                finish(job);
        }
        start_waiting_jobs();
    }
}

// --- requests

void tell_manager(const MESSAGE &message)
{
    router_send_msg(SJMID, &message);
}

void ask_to_cancel(std::uint32_t which)
{
    tell_manager({.msgType = MSG_CANCELJOB, .param1 = SYS_REQUSER, .param2 = which});
}

}  // namespace

const char *sjm_job_type_name(std::uint32_t type)
{
    switch (type) {
#define JOB_TYPE(name, value)                                                                      \
    case value:                                                                                    \
        return #name;
#include "common/system/jobs/job_types.def"
    default:
        return "other";
    }
}

// Copies the request to the heap, because the manager reads it later in its own thread, which also
// frees it. 0 means only that the request was sent; a refusal comes as MSG_NAKRECIPE.
int sjm_request_job(const sjm_start_record_t &request)
{
    auto *record = new (mem_system) sjm_start_record_t{request};
    if (!record)
        return -1;
    tell_manager({.msgType = MSG_STARTRECIPE, .param3 = record});
    return 0;
}

void sjm_cancel_job(resource_id resource, MODULE_ID on_behalf_of)
{
    tell_manager({.msgType = MSG_CANCELJOB,
                  .param1 = SYS_REQUEST,
                  .param2 = on_behalf_of,
                  .param3 = reinterpret_cast<void *>(resource)});
}

void sjm_cancel_current_job()
{
    ask_to_cancel(current_job);
}

void sjm_return_grant(job_resources *grant)
{
    tell_manager({.msgType = MSG_FREERECIPE, .param3 = grant});
}

void sjm_answer_cancel(MODULE_ID module, const MESSAGE &cancel)
{
    tell_manager(
        {.msgType = MSG_CANCELJOB, .param1 = SYS_ACK, .param2 = module, .param3 = cancel.param3});
}

void sjm_attach_observer(Observer_t *observer)
{
    subject_attach(&sjm.status, observer);
}

sjm_job_status_t sjm_get_job_status_state(const Subject_t *subject)
{
    return status_of(subject).state;
}

JOB_TYPES sjm_get_job_status_job_type(const Subject_t *subject)
{
    return status_of(subject).job_type;
}

std::uint32_t sjm_get_job_status_job_id(const Subject_t *subject)
{
    return status_of(subject).job_id;
}

std::uint32_t sjm_get_active_job_count()
{
    return sjm.active;
}

JOB_TYPES sjm_get_holder(resource_id resource)
{
    const job_entry *job = find_holder(resource);
    return job ? job->job_type : ejob_NULL;
}

// If copy 1 has scanner and printer and copy 3 waits for both, the scanner isn't awaited: copy 3
// would still lack the printer. A waiting scan to a host makes the result true.
bool sjm_is_awaited(resource_id id)
{
    const resource_t *resource = rm_find_resource(id);
    return std::ranges::any_of(job_table(), [=](job_entry &job) {
        return job.stage == waiting && job_table_can_start(job, resource);
    });
}

sjm_host_to_tell::sjm_host_to_tell()
{
    ++sjm.hosts_to_tell;
}

sjm_host_to_tell::~sjm_host_to_tell()
{
    --sjm.hosts_to_tell;
}

void sys_job_mgr_cancel_all()
{
    // Read before the jobs are cancelled: by the end the hosts may have been told and the count
    // may be 0 again.
    bool has_hosts = sjm.hosts_to_tell > 0;
    ask_to_cancel(every_job);
    std::uint32_t start = tx_time_get();
    do
        tx_thread_sleep(1);
    while (sjm.active + sjm.hosts_to_tell > 0 && tx_time_get() - start < longest_cancel_ticks);
    if (has_hosts)
        tx_thread_sleep(answers_leave_ticks);
}

bool sys_job_mgr_is_shutting_down()
{
    return sjm.shutting_down;
}

// Needs resource_mgr_init() to have run, which would otherwise drop resource_copy_path from the
// list again. The mailbox must exist before the thread that reads it starts.
void sys_job_mgr_init()
{
    subject_init(&sjm.status, SJM_JobStatus_ID);
    sjm.power_client = pwr_mgr_get_uid("SJM");
    rm_register_resource(resource_copy_path, no_module);
    host_places::printer.watch([] {
        const resource_t *printer = rm_find_resource(e_Printer);
        return std::ranges::any_of(job_table(), [=](const job_entry &job) {
            return job.stage == waiting && job.needs(printer);
        });
    });
    sjm.mailbox.create("SJMQ");
    router_register_queue(SJMID, &sjm.mailbox.queue);
    threads_start(sjm.thread, "SJM", sjm_thread, {.stack_size = 4096});
    sjm_cmd_init();
}
