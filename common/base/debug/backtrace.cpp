#include "common/base/debug/backtrace.h"

#include "common/base/debug/assert.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"

namespace {

constexpr int most_frames = 49;
// What a frame begins with: the caller's frame pointer, and the return address.
constexpr std::uint32_t frame_size = 2 * sizeof(void *);

void print_field(const char *label, std::uint32_t value)
{
    dbg_polled_puts(label);
    dbg_polled_print_hex(value);
}

}  // namespace

void dbg_print_backtrace(const void *frame, std::uint32_t address)
{
    dbg_polled_puts("\n\rStack Backtrace:");
    for (int count = 0; frame; ++count) {
        auto host_address = reinterpret_cast<std::uintptr_t>(frame);
        auto frame_address = static_cast<std::uint32_t>(host_address);
        if (count == most_frames) {
            dbg_polled_puts("\n\rReally? - bailing out");
            return;
        }
        if (host_address > UINT32_MAX || !board_is_memory(frame_address, frame_size)) {
            print_field("\n\rFP has gone out of RAM range: ", frame_address);
            return;
        }
        cpu_frame caller = cpu_next_frame(frame);
        print_field("\n\r  SP:", frame_address);
        print_field(" IP:", address);
        print_field(" RIP:", caller.return_address);
        frame = caller.pointer;
        address = caller.return_address;
    }
}
