// urb_contexts.h: which transfers (USB request blocks) are under way, so that each completion finds
// the context that its transfer was started with, and a transfer that never ends is found.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kits/kernel/kernel.h"
#include "kits/usb_host/usb_host.h"

class urb_contexts {
public:
    void open();

    // `data` is the transfer's buffer.
    void add(rtu_pipe *pipe, void *data, void *context);
    // Forgets a transfer that has ended, and stores its context. Returns false when it isn't known.
    // Transfers that were started before it on the same pipe count as skipped from then on.
    bool take(rtu_pipe *pipe, void *data, void **context);
    // Cancels the pipes of transfers that were skipped ten seconds ago, or go out and were started
    // ten seconds ago.
    void check_stuck(bool (*goes_out)(rtu_pipe *));
    void clear();
    // Shows all transfers, and those that ended last.
    void dump();

private:
    struct record {
        rtu_pipe *pipe;
        void *data;
        void *context;
        std::uint32_t timestamp;  // ticks: when the transfer was started, or else skipped
        bool skipped = false;
        bool released = false;  // its pipe was cancelled
    };

    tx_mutex lock_;
    std::vector<record> records_;
    std::array<record, 16> history_{};  // of those that ended last
    unsigned next_in_history_ = 0;
};
