// jbig_user.h: a generator's use of a JBIG block: it holds the handle and waits for its progress.
#pragma once

#include <cstdint>
#include <utility>

#include "common/devices/jbig/jbig.h"
#include "kits/kernel/kernel.h"

// Bits of the event flags.
enum jbig_progress : std::uint32_t {
    jbig_core_done = 1u << 0,
    jbig_core_failed = 1u << 1,
    jbig_output_done = 1u << 2,
    jbig_input_done = 1u << 3,
    jbig_any_progress = 0xF,
};

// The driver's callback gets a buffer's tag, but nothing that leads to the user. So each class of
// `Owner` has flags of its own. Its objects share them: they all use the same block, which one user
// holds at a time.
template <typename Owner>
class jbig_user {
public:
    // Makes the class's flags anew, which would forget a thread that waits for them. So all objects
    // must exist before one of them is used: the generators are made at the start.
    jbig_user() { tx_event_flags_create(flags_, "jbig flags"); }

    // Waits until the block, JBIG_CODEC_BLOCK or JBIG_DECODER_BLOCK, is free. Returns false when
    // the driver hasn't been started.
    bool open(std::uint8_t block) { return jbig_open(&handle_, block) == 0; }
    // Stops the transaction, if any.
    void close() { jbig_close(std::exchange(handle_, nullptr)); }
    jbig_handle_t *handle() const { return handle_; }

    void start()
    {
        tx_event_flags_set(flags_, 0, TX_AND);
        jbig_start_transaction(handle_, note_progress);
    }

    // Waits until one of the wanted flags has come. Returns those that have, and clears them.
    std::uint32_t wait_for(std::uint32_t wanted)
    {
        std::uint32_t actual;
        tx_event_flags_get(flags_, wanted, TX_OR_CLEAR, &actual, TX_WAIT_FOREVER);
        return actual & wanted;
    }

private:
    static void note_progress(void *, std::uint32_t status)
    {
        std::uint32_t flag = jbig_input_done;
        if (status & JBIG_STATUS_CORE)
            flag = status & JBIG_STATUS_ERROR_MASK ? jbig_core_failed : jbig_core_done;
        else if (status & JBIG_STATUS_OUTPUT_DONE)
            flag = jbig_output_done;
        tx_event_flags_set(flags_, flag, TX_OR);
    }

    static inline tx_event_flags flags_;
    jbig_handle_t *handle_ = nullptr;
};
