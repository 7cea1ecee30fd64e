// job_classes.h: which resources each kind of job needs.
#pragma once

#include "common/system/jobs/sys_job_mgr.h"

struct job_class_t {
    JOB_TYPES job_type;
    std::uint8_t resource_count;
    resource_id resources[15];  // in the order in which the job's data passes their owners
    resource_id kept;  // held by the job as a whole until it is done, by no module; or no_resource
};

// Whether the job copies onto paper: ejob_CopyToHost doesn't.
bool sjm_is_copy(JOB_TYPES type);

// Null for a job type that has no class. The class may be changed, for jobs to come.
job_class_t *sjm_find_job_class(JOB_TYPES type);
