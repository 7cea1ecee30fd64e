#include "common/print/parsers/support/print_parser.h"

#include <utility>

#include "common/base/debug/dbg.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

constexpr std::uint32_t stack_size = 16 * KiB;
constexpr unsigned priority = 15;
constexpr std::uint32_t time_slice_ticks = 2;
constexpr std::uint32_t cancel_poll_ticks = 10;

// A job that never began still ends for its port.
void report_refusal(IOReg &pipe)
{
    print_job_info_report(pipe.job_info, print_job_event::started);
    print_job_info_report(pipe.job_info, print_job_event::canceled);
}

}  // namespace

void print_parser::start(const print_parser_definition &definition)
{
    definition_ = &definition;
    tx_queue_create(queue_, definition.queue_name, message_words, storage_, sizeof storage_);
    router_register_queue(definition.module, &queue_);
    rm_register_resource(definition.resource, definition.module);
    for (const print_language &language : definition.languages) {
        connmgr_parser_reg_t registration{.ParserModuleID = definition.module,
                                          .CompareString = language.signature.data(),
                                          .CmpStringSize =
                                              static_cast<std::uint32_t>(language.signature.size()),
                                          .ParseString = language.name,
                                          .PipeType = e_Print};
        connmgr_register_parser(&registration);
    }
    tx_status status = threads_create(
        thread_, definition.thread_name,
        [](std::uintptr_t self) { reinterpret_cast<print_parser *>(self)->run(); },
        reinterpret_cast<std::uintptr_t>(this), stack_size, priority, priority, time_slice_ticks,
        true);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
}

// Print pipes wait for each other, so no other pipe comes while one is being served.
void print_parser::run()
{
    SysWaitForInit();
    for (;;) {
        MESSAGE message;
        tx_queue_receive(queue_, &message, TX_WAIT_FOREVER);
        if (message.msgType != MSG_START_PARSE)
            continue;  // a cancel that has crossed the return of the grant
        IOReg &pipe = *static_cast<IOReg *>(message.param3);

        bool is_complete = false;
        if (job_resources *grant = wait_for_grant(pipe)) {
            is_complete = print_document(pipe, *grant);
            sjm_return_grant(grant);  // this answers a cancel too
        } else {
            dbg_printf("%s: job refused\n", definition_->log_prefix);
            report_refusal(pipe);
        }
        if (!is_complete)
            connmgr_pass_over(&pipe);
        connmgr_end_parse(&pipe, is_complete ? 0 : -1);
    }
}

// The job before may take any time, for want of paper say. Meanwhile the port may cancel this one.
job_resources *print_parser::wait_for_grant(IOReg &pipe)
{
    if (sjm_request_job({.pipe = &pipe,
                         .job_type = definition_->job_type,
                         .resource = definition_->resource,
                         .requester = definition_->module}) != 0)
        return nullptr;
    bool is_withdrawn = false;
    for (;;) {
        MESSAGE message{};
        tx_queue_receive(queue_, &message, cancel_poll_ticks);
        if (message.msgType == MSG_ACKRECIPE)
            return static_cast<job_resources *>(message.param3);
        if (message.msgType == MSG_NAKRECIPE)
            return nullptr;
        if (pipe.job_info && pipe.job_info->cancel_requested && !std::exchange(is_withdrawn, true))
            sjm_cancel_job(definition_->resource, definition_->module);
    }
}

bool print_parser::print_document(IOReg &pipe, job_resources &grant)
{
    mlimiter_start(print_mlimiter());
    bool is_complete;
    {
        parser_job job{pipe, definition_->doc_type, grant.destination,
                       [this] { return was_cancelled(); }};
        is_complete = definition_->parse(job);
        job.finish(is_complete, definition_->log_prefix);
    }
    mlimiter_stop(print_mlimiter());
    return is_complete;
}

bool print_parser::was_cancelled()
{
    MESSAGE message;
    return tx_queue_receive(queue_, &message, TX_NO_WAIT) == TX_SUCCESS &&
           message.msgType == MSG_CANCELJOB;
}
