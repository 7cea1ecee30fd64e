/*
 * Gives a parser its system job. For each pipe the thread hands over, run_job() waits for a grant,
 * has the document parsed and printed, and returns the grant. Its result says whether the pipe now
 * stands where another job may begin; if not, connmgr_pass_over() is called for it.
 */
#include "common/print/parsers/support/print_parser.h"

#include "common/base/debug/dbg.h"
#include "common/base/memory/mlimiter.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

// A job that never began still ends for its port.
void report_refusal(IOReg &pipe)
{
    print_job_info_report(pipe.job_info, print_job_event::started);
    print_job_info_report(pipe.job_info, print_job_info_outcome_of_cancel());
}

}  // namespace

void print_parser::start(const print_parser_definition &definition)
{
    // Only the pointer is kept, and it is read again for each pipe, so the definition has to stay.
    definition_ = &definition;
    rm_register_resource(definition.resource, definition.identity.module);
    thread_.start(definition.identity, [this](IOReg &pipe) {
        if (run_job(pipe))
            return 0;
        connmgr_pass_over(&pipe);
        return -1;
    });
}

bool print_parser::run_job(IOReg &pipe)
{
    job_resources *grant = thread_.wait_for_grant({.pipe = &pipe,
                                                   .job_type = definition_->job_type,
                                                   .resource = definition_->resource,
                                                   .requester = definition_->identity.module});
    if (!grant) {
        dbg_printf("%s: job refused\n", definition_->log_prefix);
        report_refusal(pipe);
        return false;
    }
    bool is_at_next_job = print_document(pipe, *grant);
    sjm_return_grant(grant);
    return is_at_next_job;
}

bool print_parser::print_document(IOReg &pipe, job_resources &grant)
{
    mlimiter_start(print_mlimiter());
    bool is_at_next_job;
    {
        // The inner scope destroys the job before the limiter is stopped, because its input buffer
        // comes from that limiter.
        parser_job job{pipe, definition_->doc_type, grant.destination,
                       [this] { return thread_.was_cancelled(); }};
        bool is_complete = definition_->parse(job);
        job.finish(is_complete, definition_->log_prefix);
        // A restart counts as well, since the input has then put the next job back into the pipe.
        is_at_next_job = is_complete || job.input().end() == input_end::restarted;
    }
    mlimiter_stop(print_mlimiter());
    return is_at_next_job;
}
