// sys_job_mgr.h: the system job manager lets a job begin when its resources are free.
//
// The job's class names the resources that it needs, in the order in which its data passes their
// owners. When all are free, each owner gets MSG_RESOURCES, and then MSG_ACKRECIPE; both carry its
// grant, a job_resources record. It returns the grant when its part of the job is over, and may get
// another job while later modules still work on this one. The job is done when all grants are back.
//
// Whenever a resource becomes free, the waiting jobs are looked at in the order in which they
// asked. A job that waits keeps nothing from others: while a copy waits for the printer, a scan
// gets the scanner.
//
// When a job is cancelled, its modules get MSG_CANCELJOB with SYS_START, one after another. Each
// stops its work, answers, and returns its grant. Returning the grant counts as an answer too.
#pragma once

#include <cstdint>

#include "common/base/observer/observer.h"
#include "common/system/jobs/resource_mgr.h"
#include "common/system/router/router.h"

struct IOReg;

enum JOB_TYPES : std::uint8_t {
#define JOB_TYPE(name, value) name = value,
#include "common/system/jobs/job_types.def"

    ejob_ScanToFile = ejob_ScanToMemCard,  // the same job; only the logs use the old name
};

// "other" for a number without a name.
const char *sjm_job_type_name(std::uint32_t type);

// --- asking for a job

constexpr std::uint8_t refuse_when_busy = 1;

struct sjm_start_record_t {
    IOReg *pipe = nullptr;  // that the job's data comes from, if it comes from one
    JOB_TYPES job_type;
    resource_id resource = no_resource;  // the requester's own, ahead of those of the job's class
    std::uint8_t flag = 0;               // 0: the job waits its turn; or refuse_when_busy
    MODULE_ID requester;  // gets MSG_NAKRECIPE when the job is refused, or cancelled while it waits
};
// Returns -1 when memory is short.
int sjm_request_job(const sjm_start_record_t &request);

// Cancels the job that has the resource, or the one that its owner still waits for. `on_behalf_of`
// is only logged.
void sjm_cancel_job(resource_id resource, MODULE_ID on_behalf_of);
// Cancels the one that asked first of those that run.
void sjm_cancel_current_job();

// --- taking part in a job

// What the modules know of a job. MSG_CANCELJOB names the job by the address of this record.
struct sjm_recipe_t {
    JOB_TYPES job_type;
    std::uint32_t job_id;  // counts from 1
    IOReg *pipe;
};

// One module's part in a job. It stays the job manager's.
struct job_resources {
    MODULE_ID source;            // the module that its input comes from, or no_module
    MODULE_ID destination;       // the module that its output goes to, or no_module
    sjm_recipe_t *JobResources;  // the job
    resource_t *resource;
    std::uint8_t flag;  // always 0
};
// The module has done its part. It may not use the grant any more.
void sjm_return_grant(job_resources *grant);

// The module has stopped its work for the job that MSG_CANCELJOB names.
void sjm_answer_cancel(MODULE_ID module, const MESSAGE &cancel);

// --- following jobs

// The key of the subject, and of the observers for sjm_attach_observer().
constexpr std::uint32_t SJM_JobStatus_ID = 0xFEDB;

enum sjm_job_status_t : std::uint32_t {
    sjm_job_requested,
    sjm_job_started,
    sjm_job_done,  // follows sjm_job_cancelled too, unless the job never started
    sjm_job_cancelling,
    sjm_job_cancelling_next,  // a module has answered, and the next one's turn comes
    sjm_job_cancelled,
};

// The observer is called in the job manager's thread, and asks the subject what happened.
void sjm_attach_observer(Observer_t *observer);
sjm_job_status_t sjm_get_job_status_state(const Subject_t *subject);
JOB_TYPES sjm_get_job_status_job_type(const Subject_t *subject);
std::uint32_t sjm_get_job_status_job_id(const Subject_t *subject);

// How many jobs have started and aren't done.
std::uint32_t sjm_get_active_job_count();
// The type of the job that has the resource; ejob_NULL when it is free.
JOB_TYPES sjm_get_holder(resource_id resource);
// Whether a job waits that could start as soon as this resource is free.
bool sjm_is_awaited(resource_id resource);

// Exists while a host waits to hear what has become of its job.
class sjm_host_to_tell {
public:
    sjm_host_to_tell();
    ~sjm_host_to_tell();
    sjm_host_to_tell(const sjm_host_to_tell &) = delete;
    sjm_host_to_tell &operator=(const sjm_host_to_tell &) = delete;
};

// For the shutdown: refuses all jobs from now on and those that wait, cancels the others, and
// returns when none is left and their hosts have been told, or after half a minute: the caller may
// be part of a job itself.
void sys_job_mgr_cancel_all();
// Whether that has begun. Jobs that end from then on were interrupted, not cancelled: their hosts
// should send them again.
bool sys_job_mgr_is_shutting_down();

void sys_job_mgr_init();
