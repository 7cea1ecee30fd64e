#include "common/print/parsers/cmd/cmd_parser.h"

#include <cstring>

#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/print/parsers/cmd/cmd_job.h"
#include "common/system/jobs/resource_mgr.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

constexpr std::uint32_t queue_length = 10;
constexpr std::uint32_t stack_size = 1536;
constexpr unsigned priority = 15;
constexpr std::uint32_t time_slice_ticks = 2;

struct {
    tx_thread thread;
    tx_queue queue;
    std::uint32_t storage[queue_length * message_words];
    IOReg *pipe = nullptr;  // of the job at hand
} parser;

void ask_for_job()
{
    sjm_start_record_t job{
        .job_type = ejob_CMD, .resource = resource_cmd_parser, .requester = CMDPARSER};
    if (sjm_request_job(job) != 0)
        connmgr_end_parse(parser.pipe, cmd_job_foreign);
}

// Nothing but a cancel can come while a job runs, since print pipes wait for each other. Returning
// the grant answers it.
bool is_cancelled()
{
    MESSAGE message;
    return tx_queue_receive(parser.queue, &message, TX_NO_WAIT) == TX_SUCCESS &&
           message.msgType == MSG_CANCELJOB;
}

void run_job(job_resources *grant)
{
    int result = cmd_parser_parse(*parser.pipe, is_cancelled);
    sjm_return_grant(grant);
    connmgr_end_parse(parser.pipe, result);
}

void cmd_parser_thread(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        MESSAGE message;
        if (tx_queue_receive(parser.queue, &message, TX_WAIT_FOREVER) != TX_SUCCESS)
            continue;
        if (message.msgType == MSG_START_PARSE) {
            parser.pipe = static_cast<IOReg *>(message.param3);
            ask_for_job();
        } else if (message.msgType == MSG_ACKRECIPE) {
            run_job(static_cast<job_resources *>(message.param3));
        } else if (message.msgType == MSG_NAKRECIPE) {
            connmgr_end_parse(parser.pipe, cmd_job_foreign);
        }
    }
}

}  // namespace

void cmd_parser_init()
{
    if (tx_queue_create(parser.queue, "CMDParserQ", message_words, parser.storage,
                        sizeof(parser.storage)) == TX_SUCCESS)
        threads_create(parser.thread, "CMDParser", cmd_parser_thread, 0, stack_size, priority,
                       priority, time_slice_ticks, true);

    connmgr_parser_reg_t registration{
        .ParserModuleID = CMDPARSER,
        .CompareString = cmd_job_signature,
        .CmpStringSize = static_cast<std::uint32_t>(std::strlen(cmd_job_signature)),
        .ParseString = "CMD",
        .PipeType = e_Print};
    connmgr_register_parser(&registration);
    rm_register_resource(resource_cmd_parser, CMDPARSER);
    router_register_queue(CMDPARSER, &parser.queue);
}
