// Whatever body is posted to the whole printer, it gets a well-formed answer or a reset, and memory
// doesn't grow beyond the job history.
#include <cstdlib>

#include "common/base/memory/memory.h"
#include "common/network/http/client_fixture.h"
#include "common/services/ipp/message/message_fixture.h"
#include "common/services/jobs/smjob.h"
#include "kits/kernel/kernel.h"
#include "machine/board/board.h"
#include "machine/core/context.h"
#include "machine/core/memory.h"
#include "oem/brivan/mfp_tesmar/init/startup.h"
#include "testing/test_ram.h"

namespace {

constexpr std::uint32_t room_for_history = 4 * 1024 * 1024;

machine::context *volatile running;
machine::board *volatile board;
std::uint32_t free_at_start;

}  // namespace

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    static tx_thread self;
    machine::fit_ram(product_ram_size);
    // A board is switched off, not taken apart.
    running = new machine::context;
    board = new machine::board{{}, machine::stored_bytes::keep::changes};
    firmware_start_as(self, "fuzzer", 16);
    tx_thread_sleep(20 * TX_TICKS_PER_SECOND);
    free_at_start = mem_get_free_size();
    // No static destructors: without the interfaces, the stack's multicast groups would seem lost.
    std::atexit([] { std::_Exit(0); });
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
        tx_thread_sleep(120 * TX_TICKS_PER_SECOND);
    if (smjob_get_active_job_count(SMJOB_TYPE_PRINT) == 0 &&
        mem_get_free_size() + room_for_history < free_at_start)
        std::abort();
    return 0;
}
