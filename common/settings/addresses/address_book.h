// address_book.h: records of one type in RAM, each stored in a variable block of its own.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <span>

#include "common/base/debug/assert.h"
#include "common/settings/nvram/nvram.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/guards.h"

template <typename Record, std::size_t count>
class address_book {
public:
    std::span<const Record> table() const { return records_; }

    // Loads the records. The blocks' labels are the prefix and the index in three digits. Changes
    // that are made before aren't stored, and return 0 all the same.
    void open(const char *name, char prefix, std::uint32_t version)
    {
        tx_mutex_create(lock_, name, true);
        for (std::size_t index = 0; index < count; ++index) {
            char label[8];
            std::snprintf(label, sizeof label, "%c%03u", prefix, static_cast<unsigned>(index));
            slots_[index].book = this;
            nvram_register_var(&slots_[index].handle, label, version, sizeof(Record), load,
                               reinterpret_cast<std::uintptr_t>(&slots_[index]));
        }
        is_open_ = true;
    }

    // A copy that no other thread is changing.
    Record get(std::size_t index)
    {
        DBG_ASSERT(index < count);
        mutex_guard guard{lock_};
        return records_[index];
    }

    // Stores the record if the change makes a difference. Returns 0, or -1 when it holds for this
    // run only.
    template <typename Change>
    int change(std::size_t index, Change change)
    {
        DBG_ASSERT(index < count);
        mutex_guard guard{lock_};
        Record changed = records_[index];
        change(changed);
        return put(index, changed);
    }

    struct addition {
        int slot;    // or -1 when none is free
        int result;  // -1 when the record holds for this run only
    };

    // Puts the record into the first free slot. Whoever tries again after a failure gets the same
    // slot, not a second record.
    addition add(const Record &record)
    {
        mutex_guard guard{lock_};
        auto place = std::ranges::find_if(records_, [&](const Record &each) {
            return slots_[index_of(each)].is_unsaved && is_same(each, record);
        });
        if (place == records_.end())
            place = std::ranges::find(records_, 0, &Record::inuse);
        if (place == records_.end())
            return {-1, -1};
        const std::size_t index = index_of(*place);
        return {static_cast<int>(index), put(index, record)};
    }

private:
    struct slot {
        address_book *book;
        nvram_handle_t *handle;
        bool is_unsaved;  // the last write failed
    };

    static bool is_same(const Record &one, const Record &other)
    {
        return std::memcmp(&one, &other, sizeof one) == 0;
    }

    std::size_t index_of(const Record &record) const
    {
        return static_cast<std::size_t>(&record - records_.data());
    }

    static int load(nvram_init_type_t init_type, std::uint32_t, void *location, std::uint32_t size,
                    std::uintptr_t user_data)
    {
        slot &self = *reinterpret_cast<slot *>(user_data);
        address_book &book = *self.book;
        Record &record = book.records_[static_cast<std::size_t>(&self - book.slots_.data())];
        DBG_ASSERT(sizeof(Record) <= size);
        plat_check_restore_pending(&init_type);
        mutex_guard guard{book.lock_};
        if (init_type == NVRAM_OK) {
            std::memcpy(&record, location, sizeof record);
            return NVRAM_WRITE_IF_CHANGED;
        }
        record = {};
        std::memcpy(location, &record, sizeof record);
        return NVRAM_WRITE_LOCATION;
    }

    int put(std::size_t index, const Record &record)
    {
        slot &slot = slots_[index];
        if (!slot.is_unsaved && is_same(records_[index], record))
            return 0;
        records_[index] = record;
        if (!is_open_)
            return 0;
        slot.is_unsaved = !slot.handle || nvram_set_var(slot.handle, &records_[index]) != 0;
        return slot.is_unsaved ? -1 : 0;
    }

    std::array<Record, count> records_{};
    std::array<slot, count> slots_{};
    tx_mutex lock_;
    bool is_open_ = false;
};
