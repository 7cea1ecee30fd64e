#include "common/print/parsers/cmd/cmd_parser.h"

#include "common/print/parsers/cmd/cmd_job.h"
#include "common/print/parsers/support/parser_thread.h"

namespace {

constexpr parser_language languages[] = {{"CMD", cmd_job_signature}};
constexpr parser_identity identity{.thread_name = "CMDParser",
                                   .queue_name = "CMDParserQ",
                                   .module = CMDPARSER,
                                   .languages = languages,
                                   .stack_size = 1536};

parser_thread parser;

int run_job(IOReg &pipe)
{
    job_resources *grant = parser.wait_for_grant(
        {.job_type = ejob_CMD, .resource = resource_cmd_parser, .requester = CMDPARSER});
    if (!grant)
        return cmd_job_nothing_read;
    int result = cmd_parser_parse(pipe, [] { return parser.was_cancelled(); });
    sjm_return_grant(grant);
    return result;
}

}  // namespace

void cmd_parser_init()
{
    rm_register_resource(resource_cmd_parser, CMDPARSER);
    parser.start(identity, run_job);
}
