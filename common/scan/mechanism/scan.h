// scan.h: the interrupt of the scan interface, and the start of the scan hardware.
//
// The interrupt handler acknowledges what the block reports, lets the command queue feed it, and
// tells the scan task about ends and stops through its queue.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"

// The chip has one set of scan blocks, for one sensor.
constexpr unsigned scan_num_blocks = 1;

// Prepares the scan hardware: pins, interrupt, command queue with the product's mechanism. Runs
// once, on the scan task. Afterwards a failed assertion anywhere stops lines and motors. Returns
// SCANERR_NONE: what fails halts.
SCANERR scan_onetime_init();

// --- the interrupt

// Returns whether the interrupt was enabled.
bool scan_interrupt_disable();
void scan_interrupt_enable();

// Keeps the scan interrupt off while it lives, and then as it was.
class scan_interrupt_guard {
public:
    scan_interrupt_guard() : was_enabled_{scan_interrupt_disable()} {}
    ~scan_interrupt_guard()
    {
        if (was_enabled_)
            scan_interrupt_enable();
    }
    scan_interrupt_guard(const scan_interrupt_guard &) = delete;
    scan_interrupt_guard &operator=(const scan_interrupt_guard &) = delete;

private:
    bool was_enabled_;
};

// What the command queue answers when a command is complete.
enum class cmdq_verdict : std::uint8_t {
    goes_on,
    finished,  // the last expected row is there
    empty,     // nothing is left for the hardware to do
    stopped,   // the scan had been stopped already
};
// Runs in the interrupt.
using scan_cmdq_handler = cmdq_verdict (*)();
// Self-tests take the command queue's place. Returns the previous handler.
scan_cmdq_handler scan_set_cmdq_interrupt_handler(scan_cmdq_handler handler);

struct scan_interrupt_counts {
    std::uint32_t total;
    std::uint32_t qover;  // the hardware's queue overran
    std::uint32_t cover;  // a command was complete before the last one was acknowledged
    std::uint32_t cmdc;   // commands complete
    std::uint32_t cmdqe;  // the command queue had nothing left
    std::uint32_t mstop;  // stops reported to the scan task
};
const scan_interrupt_counts &scan_interrupt_stats();
void scan_interrupt_stats_print();
void scan_interrupt_stats_clear();
