// urb_contexts.h: which transfers are under way, so that each completion finds the context that its
// transfer was started with, and a transfer that never ends is found.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kits/kernel/kernel.h"
#include "kits/usb_host/usb_host.h"

class urb_contexts {
public:
    void open();

    void add(rtu_pipe *pipe, void *data, void *context);
    // Forgets the transfer and stores its context. Returns false when it isn't known. Earlier
    // transfers of the pipe have been skipped then.
    bool take(rtu_pipe *pipe, void *data, void **context);
    // Cancels the pipes of transfers that were skipped or go out, and are ten seconds old.
    void check_stuck(bool (*goes_out)(rtu_pipe *));
    void clear();
    // Shows all transfers, and those that ended last.
    void dump();

private:
    struct record {
        rtu_pipe *pipe;
        void *data;
        void *context;
        std::uint32_t timestamp;
        bool skipped = false, released = false;
    };

    tx_mutex lock_;
    std::vector<record> records_;
    std::array<record, 16> history_{};
    unsigned next_in_history_ = 0;
};
