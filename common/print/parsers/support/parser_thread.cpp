/*
 * Runs a parser on a thread of its own, fed by one queue. start() registers the queue and the
 * languages before it starts the thread, and run() serves one pipe for each start message. While
 * the handler works, wait_for_grant() and was_cancelled() receive from the same queue, so a
 * message goes to whichever of the three is receiving.
 */
#include "common/print/parsers/support/parser_thread.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/pages/job/print_job_info.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

// A port's cancel only sets a flag and sends nothing to this queue, so the wait for a grant wakes
// up this often to look.
constexpr std::uint32_t cancel_poll_ticks = 10;

bool port_has_cancelled(const IOReg *pipe)
{
    return pipe && pipe->job_info && pipe->job_info->cancel_requested;
}

}  // namespace

void parser_thread::start(const parser_identity &identity, pipe_handler serve)
{
    serve_ = std::move(serve);
    tx_status Status =
        tx_queue_create(queue_, identity.queue_name, message_words, storage_, sizeof storage_);
    DBG_ASSERT_VALUE(Status == TX_SUCCESS, Status);
    router_register_queue(identity.module, &queue_);
    for (const auto &[name, signature, is_document, has_command] : identity.languages) {
        connmgr_parser_reg_t registration{.ParserModuleID = identity.module,
                                          .CompareString = signature.data(),
                                          .CmpStringSize =
                                              static_cast<std::uint32_t>(signature.size()),
                                          .ParseString = name,
                                          .PipeType = e_Print,
                                          .is_document = is_document,
                                          .has_command = has_command};
        connmgr_register_parser(&registration);
    }
    // The thread gets `this` as an integer and run() never returns, so the object has to outlive
    // the thread.
    Status = threads_start(
        thread_, identity.thread_name,
        [](std::uintptr_t self) { reinterpret_cast<parser_thread *>(self)->run(); },
        {.stack_size = identity.stack_size, .argument = reinterpret_cast<std::uintptr_t>(this)});
    DBG_ASSERT_VALUE(Status == TX_SUCCESS, Status);
}

// Documents wait for each other in the connection manager, and commands in the queue.
void parser_thread::run()
{
    SysWaitForInit();
    for (;;) {
        MESSAGE message;
        tx_queue_receive(queue_, &message, TX_WAIT_FOREVER);
        if (message.msgType != MSG_START_PARSE)
            continue;  // a cancel that was sent just before the grant was returned
        auto *pipe = static_cast<IOReg *>(message.param3);
        connmgr_end_parse(pipe, serve_(*pipe));
    }
}

// The job before may take any time, for want of paper say. Meanwhile the port may cancel this one.
job_resources *parser_thread::wait_for_grant(const sjm_start_record_t &request)
{
    if (sjm_request_job(request) != 0)
        return nullptr;
    bool is_withdrawn = false;
    for (;;) {
        // Cleared because a receive that times out writes no message, and its type is compared all
        // the same.
        MESSAGE message{};
        tx_queue_receive(queue_, &message, cancel_poll_ticks);
        if (message.msgType == MSG_ACKRECIPE)
            return static_cast<job_resources *>(message.param3);
        if (message.msgType == MSG_NAKRECIPE)
            return nullptr;
        // The withdrawal is sent once, and then the loop still waits for the answer. A grant may
        // already be on its way; if this returned early, run() would drop that message and nobody
        // would return the grant.
        if (!is_withdrawn && port_has_cancelled(request.pipe)) {
            is_withdrawn = true;
            sjm_cancel_job(request.resource, request.requester);
        }
    }
}

bool parser_thread::was_cancelled()
{
    MESSAGE message;
    // Takes at most one message and doesn't wait, so the caller has to remember a cancel.
    return tx_queue_receive(queue_, &message, TX_NO_WAIT) == TX_SUCCESS &&
           message.msgType == MSG_CANCELJOB;
}
