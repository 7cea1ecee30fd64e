#include "common/base/debug/backtrace.h"

#include "common/base/debug/assert.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"

namespace {

constexpr int most_frames = 49;
constexpr std::uint32_t frame_size = 2 * sizeof(void *);  // the caller's frame, and the way back

void print_field(const char *label, std::uint32_t value)
{
    dbg_polled_puts(label);
    dbg_polled_print_num(value, false);
}

}  // namespace

void dbg_print_backtrace(const void *frame, std::uint32_t address)
{
    dbg_polled_puts("\n\rStack Backtrace:");
    for (int count = 0; frame; ++count) {
        auto place = reinterpret_cast<std::uintptr_t>(frame);
        auto frame_address = static_cast<std::uint32_t>(place);
        if (count == most_frames) {
            dbg_polled_puts("\n\rReally? - bailing out");
            return;
        }
        if (place != frame_address || !board_is_ram(frame_address, frame_size)) {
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
