// page_queue.h: the pages of a scan on their way to a client that fetches them, piece by piece.
//
// The end of a page is given out when the next page begins or the job ends, since only then it is
// known to be right. What failed meanwhile ends the job instead.
//
// One thread writes and one reads. When the queue is full, the writer waits, and with it the
// scanner. When its data has waited too long for the reader, the queue gives up. A reader in the
// middle of a page is at work: it ends the job itself when its client is too slow.
#pragma once

#include <cstdint>

#include "common/base/lists/list.h"
#include "common/base/memory/memory.h"
#include "common/scan/client/scan_end.h"
#include "kits/kernel/kernel.h"

struct page_piece {
    enum kind_t : std::uint8_t {
        data,
        page_end,
        job_end,  // and so for every further call
        nothing,  // came in time
    };
    kind_t kind = nothing;
    scan_end how{};  // with job_end
    std::uint32_t length = 0;
    mem_owner<void> bytes{};  // as long as the piece lives, or until the reader releases it
};

class page_queue {
public:
    static constexpr std::uint32_t usual_limit = 16 * 1024 * 1024;  // in bytes
    static constexpr std::uint32_t reader_patience_ticks = 61 * TX_TICKS_PER_SECOND;

    explicit page_queue(std::uint32_t limit = usual_limit);
    ~page_queue();
    page_queue(const page_queue &) = delete;

    // --- the writer. False: the queue has ended, or has just given up, or memory is short; the
    // scan should end then.

    // Waits for room.
    [[nodiscard]] bool put(mem_owner<void> bytes, std::uint32_t length);
    [[nodiscard]] bool put_copy(const void *bytes, std::uint32_t length);
    [[nodiscard]] bool end_page();

    // --- any thread

    // No more comes. The first end counts. Unless it is `completed`, what is queued is discarded.
    void end(scan_end how);
    // The same, but also after the end: nobody wants the pages any more.
    void abandon(scan_end how);
    // Ends the queue as failed, and empties it, when its data has waited too long. The writer does
    // so while the queue is full; once it has finished, somebody else must.
    void give_up_if_unread();

    bool has_ended() const { return has_ended_; }
    // Whether it has ended, and nothing is left in it.
    bool is_used_up();
    std::uint32_t size() const { return size_; }  // in bytes

    // --- the reader

    page_piece take(std::uint32_t wait_ticks);

private:
    struct entry;

    bool append(mem_owner<void> bytes, std::uint32_t length);
    bool is_ready(const entry *first) const;
    bool take_first(page_piece &piece);
    void discard();
    std::uint32_t ticks_left() const;
    void wait(std::uint32_t flag, std::uint32_t ticks);

    tx_mutex lock_;
    tx_event_flags changed_;
    ATLISTENTRY entries_;
    const std::uint32_t limit_;
    std::uint32_t size_ = 0;
    std::uint32_t last_taken_ = 0;  // in ticks: when the reader came last, or data for it
    bool is_in_page_ = false;       // the reader
    bool has_ended_ = false;
    scan_end how_{};
};
