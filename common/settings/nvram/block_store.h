// block_store.h: the variable blocks of one partition. RAM holds their current content, and every
// change is appended to a log in the partition.
//
// One thread at a time writes the log; any may change blocks meanwhile, and never waits for the
// flash. An nvram_handle_t is never freed.
#pragma once

#include <cstdint>

#include "common/settings/nvram/nvram.h"
#include "common/settings/nvram/record_log.h"
#include "kits/kernel/kernel.h"

class block_store;

struct nvram_handle_t {
    nvram_handle_t *next = nullptr;
    block_store *store = nullptr;
    nv_record_owner record;  // never null; of length 0 when the block was deleted. Under the lock
    std::uint32_t change_number = 0;  // the place in the order of changes; 0: it is written

    // What the block's owner has registered; `init` is null while there is none.
    char label[4] = {};
    std::uint32_t version = 0;
    std::uint32_t size = 0;
    nvram_init_fn init = nullptr;
    std::uintptr_t user_data = 0;
};

class block_store {
public:
    explicit block_store(tx_mutex &lock) : lock_{lock} {}

    // Reads what the partition holds, and makes it ready when it holds nothing. Returns false when
    // it can't be used.
    bool open(const nv_partition_t &partition, std::uint32_t areas, std::uint32_t page_size);
    bool is_open() const { return is_open_; }

    nvram_handle_t *first() const { return blocks_; }
    // The block's label, version and length as they are now.
    nv_record_t head_of(const nvram_handle_t &block) const;
    nvram_handle_t *find(const char *label) const;
    // Whether the block fits beside the others.
    bool has_room(const char *label, std::uint32_t length) const;

    // Gives a block its new content, or makes the block. Returns it, or null when memory is short.
    nvram_handle_t *put(nv_record_owner record);

    bool has_changes() const { return oldest_change() != nullptr; }
    // Writes what has changed, in the order of the changes. Returns false when the memory can't be
    // written; the changes then wait for the next call.
    bool write_changes();

private:
    nvram_handle_t *oldest_change() const;
    bool begin_write();
    void end_write();
    bool restart_log();
    std::size_t copy_records(std::byte *to);

    tx_mutex &lock_;
    record_log log_;
    bool is_open_ = false;
    nvram_handle_t *blocks_ = nullptr;
    std::uint32_t changes_ = 0;  // the newest one's number

    const nv_record_t *writing_ = nullptr;  // what write_changes() is reading, without the lock
    nv_record_owner replaced_;  // keeps that when its block gets a new content meanwhile
};
