/*
 * Holds the blocks of a partition as a linked list in RAM and brings changes to the flash through
 * a record log. put() swaps in a new record and numbers the change; write_changes() then takes the
 * lowest number, appends that record and goes on until no number is left. The mutex guards the
 * list but is not held while the log is written, so writing_ and replaced_ keep the record alive
 * that is being read.
 */
#include "common/settings/nvram/block_store.h"

#include <algorithm>
#include <cstring>

#include "common/base/memory/mlimiter.h"
#include "kits/kernel/guards.h"

namespace {

bool has_label(const nvram_handle_t &block, const char *label)
{
    return nv_same_label(block.record->label, label);
}

bool is_same(const nv_record_t &one, const nv_record_t &other)
{
    auto a = nv_record_bytes(one), b = nv_record_bytes(other);
    return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace

bool block_store::open(const nv_partition_t &partition, std::uint32_t areas,
                       std::uint32_t page_size)
{
    bool complete = true;
    auto add_stored = [&](nv_record_owner record) {
        nvram_handle_t *block = put(std::move(record));
        // What was just read is in the flash already, so it must not count as a change. A block
        // that found no memory makes the open fail, since a later restart_log() writes what is in
        // RAM and would lose it.
        if (block)
            block->change_number = 0;
        else
            complete = false;
    };
    is_open_ = partition.size > 0 && log_.open(partition, areas, page_size, add_stored) &&
               complete && (log_.exists() || restart_log());
    return is_open_;
}

nvram_handle_t *block_store::find(const char *label) const
{
    mutex_guard guard{lock_};
    nvram_handle_t *block = blocks_;
    while (block && !has_label(*block, label))
        block = block->next;
    return block;
}

nv_record_t block_store::head_of(const nvram_handle_t &block) const
{
    mutex_guard guard{lock_};
    return *block.record;
}

bool block_store::has_room(const char *label, std::uint32_t length) const
{
    mutex_guard guard{lock_};
    std::uint64_t used = nv_record_size(length);
    for (nvram_handle_t *block = blocks_; block; block = block->next) {
        // The block's own old record is left out because the new one replaces it, and deleted
        // blocks because copy_records() doesn't copy them.
        if (!has_label(*block, label) && block->record->header.length > 0)
            used += nv_record_size(block->record->header.length);
    }
    return used <= log_.capacity();
}

nvram_handle_t *block_store::put(nv_record_owner record)
{
    mutex_guard guard{lock_};
    nvram_handle_t **place = &blocks_;
    while (*place && !has_label(**place, record->label))
        place = &(*place)->next;
    nvram_handle_t *block = *place;
    if (block && is_same(*block->record, *record))
        return block;
    if (!block) {
        block = new (mem_system) nvram_handle_t{.store = this};
        if (!block)
            return nullptr;
        *place = block;
    }
    // The writer reads this record without the lock, so freeing it here would pull it away. It
    // moves to replaced_ until end_write(). A second change during the same write finds another
    // record here and leaves replaced_ alone.
    if (block->record && block->record.get() == writing_)
        replaced_ = std::move(block->record);
    block->record = std::move(record);
    // A block that still waits keeps its number: if A is change 1, B is 2 and A changes again, A
    // stays 1 and its newest content is written first.
    if (block->change_number == 0)
        block->change_number = ++changes_;
    return block;
}

bool block_store::write_changes()
{
    while (begin_write()) {
        // When the record can't be appended, writing all blocks to a fresh area covers it too, as
        // it is still in the list or already replaced by a newer one.
        bool written = log_.append(*writing_) || restart_log();
        end_write();
        if (!written)
            return false;
    }
    return true;
}

nvram_handle_t *block_store::oldest_change() const
{
    mutex_guard guard{lock_};
    nvram_handle_t *oldest = nullptr;
    for (nvram_handle_t *block = blocks_; block; block = block->next) {
        if (block->change_number != 0 && (!oldest || block->change_number < oldest->change_number))
            oldest = block;
    }
    return oldest;
}

bool block_store::begin_write()
{
    mutex_guard guard{lock_};
    nvram_handle_t *oldest = oldest_change();
    if (!oldest)
        return false;
    // Cleared before the write, not after it, so that a put() during the write gives the block a
    // new number and it is written again.
    oldest->change_number = 0;
    writing_ = oldest->record.get();
    return true;
}

void block_store::end_write()
{
    mutex_guard guard{lock_};
    writing_ = nullptr;
    replaced_.reset();
}

// Writes all blocks to a fresh area, as they are now. If none can be written, all count as changed.
bool block_store::restart_log()
{
    mem_owner<std::byte> records{static_cast<std::byte *>(
        mem_malloc_for(mlimiter_by_name("sys_retry_forever"), log_.capacity()))};
    if (records) {
        std::size_t size = copy_records(records.get());
        if (log_.restart({records.get(), size}))
            return true;
    }
    mutex_guard guard{lock_};
    // copy_records() has set the numbers to 0, and begin_write() that of the block being written,
    // so each needs a new one to be tried again.
    for (nvram_handle_t *block = blocks_; block; block = block->next)
        block->change_number = ++changes_;
    return false;
}

// Copies the records of all blocks, which then count as written. Returns their size.
std::size_t block_store::copy_records(std::byte *to)
{
    mutex_guard guard{lock_};
    std::byte *end = to;
    for (nvram_handle_t *block = blocks_; block; block = block->next) {
        std::span bytes = nv_record_bytes(*block->record);
        // A deleted block needs no record, because a fresh area holds nothing older that it would
        // have to cancel.
        if (block->record->header.length > 0)
            end = std::copy(bytes.begin(), bytes.end(), end);
        block->change_number = 0;
    }
    return static_cast<std::size_t>(end - to);
}
