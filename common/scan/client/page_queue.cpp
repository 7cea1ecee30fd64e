#include "common/scan/client/page_queue.h"

#include <cstring>
#include <utility>

#include "common/base/memory/mlimiter.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t something_to_read = 0x1;  // or the end
constexpr std::uint32_t room = 0x2;               // or the end

}  // namespace

// An entry without bytes ends a page.
struct page_queue::entry : ATLISTENTRY {
    mem_owner<void> bytes;
    std::uint32_t length;
};

page_queue::page_queue(std::uint32_t limit) : limit_{limit}
{
    ATInitList(&entries_);
    tx_mutex_create(lock_, "page_queue", true);
    tx_event_flags_create(changed_, "page_queue");
}

page_queue::~page_queue()
{
    discard();
    tx_event_flags_delete(changed_);
    tx_mutex_delete(lock_);
}

// --- the writer

bool page_queue::put(mem_owner<void> bytes, std::uint32_t length)
{
    return bytes && append(std::move(bytes), length);
}

bool page_queue::put_copy(const void *bytes, std::uint32_t length)
{
    // The scanner needs large pieces of memory meanwhile, so these lie apart from its rows.
    mem_owner<void> copy{mem_malloc_lasting(length)};
    if (copy)
        std::memcpy(copy.get(), bytes, length);
    return put(std::move(copy), length);
}

bool page_queue::end_page()
{
    return append(nullptr, 0);
}

bool page_queue::append(mem_owner<void> bytes, std::uint32_t length)
{
    mem_owner<entry> added{new (mem_system) entry{{}, std::move(bytes), length}};
    if (!added)
        return false;
    for (;;) {
        {
            mutex_guard guard{lock_};
            if (has_ended_)
                return false;
            bool is_empty = ATIsListEmpty(&entries_);
            if (is_empty || size_ + length <= limit_) {
                if (is_empty)
                    last_taken_ = tx_time_get();
                size_ += length;
                ATInsertTailList(&entries_, added.release());
                tx_event_flags_set(changed_, something_to_read, TX_OR);
                return true;
            }
            tx_event_flags_set(changed_, ~room, TX_AND);
        }
        give_up_if_unread();
        wait(room, ticks_left());
    }
}

// --- any thread

void page_queue::end(scan_end how)
{
    mutex_guard guard{lock_};
    if (has_ended_)
        return;
    has_ended_ = true;
    how_ = how;
    if (how != scan_end::completed)
        discard();
    tx_event_flags_set(changed_, something_to_read | room, TX_OR);
}

void page_queue::abandon(scan_end how)
{
    mutex_guard guard{lock_};
    has_ended_ = true;
    how_ = how;
    discard();
    tx_event_flags_set(changed_, something_to_read | room, TX_OR);
}

void page_queue::give_up_if_unread()
{
    mutex_guard guard{lock_};
    if (!ATIsListEmpty(&entries_) && ticks_left() == 0)
        abandon(scan_end::failed);
}

bool page_queue::is_used_up()
{
    mutex_guard guard{lock_};
    return has_ended_ && ATIsListEmpty(&entries_);
}

void page_queue::discard()
{
    while (ATLISTENTRY *first = ATRemoveHeadList(&entries_))
        mem_delete(static_cast<entry *>(first));
    size_ = 0;
}

std::uint32_t page_queue::ticks_left() const
{
    std::uint32_t waited = is_in_page_ ? 0 : tx_time_get() - last_taken_;
    return waited < reader_patience_ticks ? reader_patience_ticks - waited : 0;
}

void page_queue::wait(std::uint32_t flag, std::uint32_t ticks)
{
    std::uint32_t actual;
    tx_event_flags_get(changed_, flag, TX_OR, &actual, ticks);
}

// --- the reader

page_piece page_queue::take(std::uint32_t wait_ticks)
{
    page_piece piece;
    std::uint32_t begin = tx_time_get(), waited = 0;
    // What wakes it may be the end of a page, which isn't given out yet.
    while (!take_first(piece) && waited < wait_ticks) {
        wait(something_to_read, wait_ticks - waited);
        waited = tx_time_get() - begin;
    }
    return piece;
}

// A page that was scanned to its end may still turn out to be spoilt: a sheet that is stuck, or a
// carriage that never moved, is noticed behind it. So its end waits for what follows.
bool page_queue::is_ready(const entry *first) const
{
    return first && (first->bytes || ATListNext(&entries_, first) || has_ended_);
}

bool page_queue::take_first(page_piece &piece)
{
    mutex_guard guard{lock_};
    last_taken_ = tx_time_get();
    if (is_ready(static_cast<entry *>(ATListHead(&entries_)))) {
        mem_owner<entry> first{static_cast<entry *>(ATRemoveHeadList(&entries_))};
        size_ -= first->length;
        tx_event_flags_set(changed_, room, TX_OR);
        is_in_page_ = first->bytes != nullptr;
        piece.kind = is_in_page_ ? page_piece::data : page_piece::page_end;
        piece.length = first->length;
        piece.bytes = std::move(first->bytes);
        return true;
    }
    if (has_ended_) {
        piece.kind = page_piece::job_end;
        piece.how = how_;
        return true;
    }
    tx_event_flags_set(changed_, ~something_to_read, TX_AND);
    return false;
}
