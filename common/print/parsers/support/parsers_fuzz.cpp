// Whatever a host sends, its connection ends, every job ends, and all memory comes back.
#include <cstdlib>

#include "common/pages/job/print_job_info.h"
#include "common/print/manager/print_memory.h"
#include "common/print/parsers/jpeg/jpeg_parser.h"
#include "common/print/parsers/support/recorder_fixture.h"
#include "testing/bare_board.h"

namespace {

// Shared by all inputs, since the board is started only once; its list of jobs is cleared before
// each input.
job_recorder recorder;

}  // namespace

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    start_bare_board();
    print_memory_init();
    recorder.keeps_bytes = false;
    recorder.start();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    host sender{{reinterpret_cast<const char *>(data), size}};
    // Derived from the size, so an input behaves the same when it is run again: 1234 bytes give
    // pieces of 1 + 234 = 235.
    sender.piece = 1 + size % 500;
    constexpr print_orientation orientations[] = {
        print_orientation::portrait, print_orientation::landscape,
        print_orientation::reverse_landscape, print_orientation::reverse_portrait};
    // The size picks the ticket as well: 128 bytes give fit and 65 give fill. With a JPEG
    // signature inside, 130 bytes give reverse landscape, as 130 % 4 is 2.
    print_ticket &ticket = print_job_info_create(sender.pipe)->ticket;
    // Enlarged pages are slow, so few inputs get them.
    if (size % 64 < 2)
        ticket = {.media_size = media_a6,
                  .scaling = size % 2 == 0 ? print_scaling::fit : print_scaling::fill};
    else if (sender.data.find(jpeg_signature) != std::string::npos)
        ticket = {.scaling = print_scaling::none,
                  .orientation = orientations[size % std::size(orientations)]};
    recorder.jobs.clear();
    recorder.serve(sender);
    print_job_info_destroy(sender.pipe);
    connmgr_unregister_pipe(sender.pipe);
    // Checked last, when the job info and the pipe are gone too.
    if (print_mlimiter()->current != 0)
        std::abort();
    return 0;
}
