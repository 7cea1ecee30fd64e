// Whatever a host sends, its connection ends, every job ends, and all memory comes back. Seed it
// with jobs of one language to fuzz that parser; tiny pages keep it fast.
#include <cstdlib>

#include "common/devices/config/hwconfig.h"
#include "common/devices/interrupt/irq.h"
#include "common/print/job/print_job_info.h"
#include "common/print/manager/print_memory.h"
#include "common/print/parsers/support/recorder_fixture.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"
#include "kits/kernel/start.h"
#include "machine/board/board.h"
#include "machine/core/context.h"
#include "machine/core/memory.h"

namespace {

constexpr std::uint32_t ram_size = 128 * MiB;
constexpr unsigned tick_interrupt = 54;

machine::context *volatile running;
machine::board *volatile board;
job_recorder recorder;

void define_application(void *first_free_memory)
{
    irq_controller_init();
    irq_attach_handler(tick_interrupt, 0, tx_tick_interrupt, tick_interrupt);
    irq_enable(tick_interrupt);
    auto *uncached = bus_pointer<std::byte>(hwconfig_cached_end());
    auto *cached = static_cast<std::byte *>(first_free_memory);
    mem_init_uncached_heap(uncached, hwconfig_reserved_top());
    mem_init_sys_heap(cached, static_cast<std::uint32_t>(uncached - cached));
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    static tx_thread self;
    machine::fit_ram(ram_size);
    // A board is switched off, not taken apart.
    running = new machine::context;
    board = new machine::board{{}, machine::stored_bytes::keep::changes};
    hwconfig_read_boot_words();
    cpu_set_vectors({.irq = irq_serve_request});
    tx_kernel_enter_as(self, "fuzzer", 16, define_application);
    print_memory_init();
    recorder.keeps_bytes = false;
    recorder.start();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    host sender{{reinterpret_cast<const char *>(data), size}};
    sender.piece = 1 + size % 500;
    print_ticket &ticket = print_job_info_create(sender.pipe)->ticket;
    // Enlarged pages are slow, so few inputs get them.
    if (size % 64 < 2)
        ticket = {.media_size = media_a6,
                  .scaling = size % 2 == 0 ? print_scaling::fit : print_scaling::fill};
    recorder.jobs.clear();
    recorder.serve(sender);
    print_job_info_destroy(sender.pipe);
    connmgr_unregister_pipe(sender.pipe);
    if (print_mlimiter()->current != 0)
        std::abort();
    return 0;
}
