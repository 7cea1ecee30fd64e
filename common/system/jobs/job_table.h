// job_table.h: the jobs that wait or run, the resources that each needs, and whose turn it is.
//
// The table belongs to the system job manager's thread; the command "sjm list" only reads it.
#pragma once

#include <iterator>
#include <span>

#include "common/system/jobs/job_classes.h"
#include "common/system/jobs/sys_job_mgr.h"

enum class job_stage : std::uint8_t { no_job, waiting, running, cancelling, cancelled };

struct job_grant : job_resources {
    MODULE_ID module;  // the resource's owner
    bool out;          // the module holds the grant
};

struct job_entry : sjm_recipe_t {
    // The resources of its class, and the requester's own.
    static constexpr std::size_t most_grants = std::size(job_class_t{}.resources) + 1;

    job_stage stage = job_stage::no_job;
    MODULE_ID requester;
    std::size_t grant_count;
    job_grant grants[most_grants];
    resource_t *kept;  // see job_class_t; or null

    // Modules are told to cancel one after another, in the order of the grants.
    std::size_t cancelled_grants;  // how many grants are dealt with
    bool next_was_told;            // the module of the grant after them was told, and has to answer

    std::span<job_grant> recipe() { return {grants, grant_count}; }
    bool has_started() const { return stage != job_stage::no_job && stage != job_stage::waiting; }
    bool needs(const resource_t *resource) const;
};

// All entries, the free ones too.
std::span<job_entry> job_table();

// Fills a free entry, which stays free until the caller sets its stage. Null when the table is
// full, or nobody has registered a resource that the job needs.
job_entry *job_table_prepare(const sjm_start_record_t &request, const job_class_t &job_class);

// Whether all resources that the job needs are free. `once_free` counts as free already.
bool job_table_can_start(job_entry &job, const resource_t *once_free = nullptr);

// The oldest of the waiting jobs whose id is higher than `after_id`, and the oldest of those that
// have started. Null when there is none.
job_entry *job_table_next_waiting(std::uint32_t after_id);
job_entry *job_table_oldest_started();
