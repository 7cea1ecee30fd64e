// stored_record.h: a record in memory that a variable block follows.
#pragma once

#include <cstring>
#include <type_traits>

#include "common/nvram/nvram.h"
#include "kits/kernel/guards.h"

template <typename Record>
class stored_record {
    static_assert(std::is_trivially_copyable_v<Record>);

public:
    // The newest values. Readers need no lock for a single field.
    const Record &operator*() const { return record_; }
    const Record *operator->() const { return &record_; }

    // Has the block loaded. For stored content that doesn't do, `load` answers with the record to
    // put in its place.
    void open(const char *name, const char *label, nvram_init_fn load)
    {
        tx_mutex_create(lock_, name, true);
        is_stored_ = nvram_register_var(&handle_, label, 1, sizeof(Record), load, 0) == 0;
    }

    // For `load`: takes what the location holds, or puts the record there.
    int take(const void *location)
    {
        mutex_guard guard{lock_};
        std::memcpy(&record_, location, sizeof record_);
        return 0;
    }
    int put(const Record &record, void *location)
    {
        mutex_guard guard{lock_};
        record_ = record;
        std::memcpy(location, &record_, sizeof record_);
        return NVRAM_WRITE_LOCATION;
    }

    // Returns 0, or -1 when the change holds for this run only.
    template <typename Change>
    int change(Change change)
    {
        mutex_guard guard{lock_};
        Record changed = record_;
        change(changed);
        if (is_stored_ && std::memcmp(&changed, &record_, sizeof changed) == 0)
            return 0;
        record_ = changed;
        is_stored_ = handle_ && nvram_set_var(handle_, &record_) == 0;
        return is_stored_ ? 0 : -1;
    }

private:
    Record record_;
    tx_mutex lock_;
    nvram_handle_t *handle_ = nullptr;
    bool is_stored_ = false;  // or on its way
};
