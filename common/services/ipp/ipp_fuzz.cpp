// Whatever body is posted to the whole printer, it gets a well-formed answer or a reset, and memory
// doesn't grow beyond the job history.
#include <cstdlib>

#include "common/base/memory/memory.h"
#include "common/network/http/client_fixture.h"
#include "common/services/ipp/message/message_fixture.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/values/smjob_values.h"
#include "testing/fuzzed_printer.h"

namespace {

constexpr std::uint32_t room_for_history = 4 * 1024 * 1024;

std::uint32_t free_at_start;

}  // namespace

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    start_fuzzed_printer();
    free_at_start = mem_get_free_size();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    test_client client{http_ipp_port};
    http_answer answer = client.post("/ipp/print", std::string{as_text({data, size})},
                                     "Content-Type: application/ipp\r\n");
    client.socket.reset();
    if (answer.status != 0 &&
        (answer.status != 200 || ipp_answer{answer.body}.status == ipp_answer::none))
        std::abort();

    // Keep the table from filling up with jobs that never get a document.
    if (!smjob_job_slot_available())
        tx_thread_sleep(smjob_multiple_operation_timeout_s * TX_TICKS_PER_SECOND);
    if (smjob_get_active_job_count(SMJOB_TYPE_PRINT) == 0 &&
        mem_get_free_size() + room_for_history < free_at_start)
        std::abort();
    return 0;
}
