// sys_job_mgr.h: the system job manager lets a job begin when its resources are free.
#pragma once

#include <cstdint>

#include "common/system/resource_mgr.h"
#include "common/system/router.h"

enum JOB_TYPES : std::uint8_t { ejob_CMD = 6 };

// Asks for a job. It goes with MSG_STARTRECIPE, comes from mem_malloc(), and is the job manager's
// from then on. When the job may begin, MSG_ACKRECIPE comes to the owner of its resource, who sends
// the same parameters back with MSG_FREERECIPE in the end.
struct sjm_start_record_t {
    void *pipe;  // null: bound to none
    JOB_TYPES job_type;
    resource_id resource;
    std::uint8_t flag;
    MODULE_ID requester;
};
