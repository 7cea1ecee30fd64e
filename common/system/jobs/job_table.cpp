#include "common/system/jobs/job_table.h"

#include <algorithm>
#include <array>

namespace {

using enum job_stage;

constexpr std::size_t most_jobs = 32;

struct {
    std::array<job_entry, most_jobs> jobs;
    std::size_t last_place = 0;
    std::uint32_t last_job_id = 0;
} table;

// Entries are used round-robin, so that a late answer for a finished job doesn't reach a new one.
job_entry *find_free_entry()
{
    for (std::size_t step = 1; step <= most_jobs; ++step) {
        std::size_t place = (table.last_place + step) % most_jobs;
        if (table.jobs[place].stage == no_job) {
            table.last_place = place;
            return &table.jobs[place];
        }
    }
    return nullptr;
}

bool add_to_recipe(job_entry &job, resource_id id)
{
    resource_t *resource = rm_find_resource(id);
    if (!resource || job.grant_count == job_entry::most_grants)
        return false;
    if (job.needs(resource))
        return true;
    job_grant &part = job.grants[job.grant_count++];
    part = {};
    part.JobResources = &job;
    part.resource = resource;
    part.module = resource->owner;
    return true;
}

void link_modules(std::span<job_grant> recipe)
{
    for (std::size_t i = 0; i < recipe.size(); ++i) {
        recipe[i].source = i > 0 ? recipe[i - 1].module : no_module;
        recipe[i].destination = i + 1 < recipe.size() ? recipe[i + 1].module : no_module;
    }
}

bool write_recipe(job_entry &job, const job_class_t &job_class, resource_id requesters_own)
{
    job.grant_count = 0;
    job.kept = nullptr;
    if (requesters_own != no_resource && !add_to_recipe(job, requesters_own))
        return false;
    for (resource_id id : std::span{job_class.resources, job_class.resource_count}) {
        if (!add_to_recipe(job, id))
            return false;
    }
    if (job_class.kept != no_resource)
        job.kept = rm_find_resource(job_class.kept);
    link_modules(job.recipe());
    return job.grant_count > 0;
}

template <typename Condition>
job_entry *find_oldest(Condition condition)
{
    job_entry *oldest = nullptr;
    for (job_entry &job : table.jobs) {
        if (condition(job) && (!oldest || job.job_id < oldest->job_id))
            oldest = &job;
    }
    return oldest;
}

}  // namespace

bool job_entry::needs(const resource_t *resource) const
{
    return kept == resource ||
           std::ranges::any_of(std::span{grants, grant_count},
                               [=](const job_grant &part) { return part.resource == resource; });
}

std::span<job_entry> job_table()
{
    return table.jobs;
}

job_entry *job_table_prepare(const sjm_start_record_t &request, const job_class_t &job_class)
{
    job_entry *job = find_free_entry();
    if (!job || !write_recipe(*job, job_class, request.resource))
        return nullptr;
    job->job_type = request.job_type;
    job->job_id = ++table.last_job_id;
    job->pipe = request.pipe;
    job->requester = request.requester;
    return job;
}

bool job_table_can_start(job_entry &job, const resource_t *once_free)
{
    const auto is_free = [=](const resource_t *resource) {
        return resource == once_free || resource->free.count > 0;
    };
    return (!job.kept || is_free(job.kept)) &&
           std::ranges::all_of(job.recipe(), is_free, &job_grant::resource);
}

job_entry *job_table_next_waiting(std::uint32_t after_id)
{
    return find_oldest(
        [=](const job_entry &job) { return job.stage == waiting && job.job_id > after_id; });
}

job_entry *job_table_oldest_started()
{
    return find_oldest([](const job_entry &job) { return job.has_started(); });
}
