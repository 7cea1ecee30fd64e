// stored_record.h: a module's settings as a record in RAM, whose changes are stored in a variable
// block.
//
//     struct tray_settings {
//         std::uint8_t paper = 0;  // the defaults
//     };
//     stored_record<tray_settings> settings;
//
//     settings.open("TRAY", 1);
//     settings.change([=](tray_settings &s) { s.paper = paper; });
//     use(settings->paper);
//
// A record whose size or version changes begins with its defaults: what users have set is lost. So
// give a new setting a record of its own, or the record a `load` that reads the older version.
#pragma once

#include <cstring>
#include <type_traits>

#include "common/settings/nvram/nvram.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/guards.h"

template <typename Record>
class stored_record {
    static_assert(std::is_trivially_copyable_v<Record>);

public:
    // The newest values. Readers need no lock for a single field.
    const Record &operator*() const { return record_; }
    const Record *operator->() const { return &record_; }

    // Loads what is stored. The defaults take its place when there is nothing, when it has another
    // version or isn't valid, and when settings are reset.
    void open(const char *label, std::uint32_t version, bool (*is_valid)(const Record &) = nullptr)
    {
        is_valid_ = is_valid;
        open(label, version, load);
    }
    // For a block that has rules of its own. `load` gets this object as its user data, and returns
    // what take() or put() answers.
    void open(const char *label, std::uint32_t version, nvram_init_fn load)
    {
        tx_mutex_create(lock_, label, true);
        is_stored_ = nvram_register_var(&handle_, label, version, sizeof(Record), load,
                                        reinterpret_cast<std::uintptr_t>(this)) == 0;
    }

    // For `load`: take() loads the record from the location, put() gives new values to both.
    int take(const void *location)
    {
        mutex_guard guard{lock_};
        std::memcpy(&record_, location, sizeof record_);
        return NVRAM_WRITE_IF_CHANGED;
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
    static int load(nvram_init_type_t init_type, std::uint32_t, void *location, std::uint32_t,
                    std::uintptr_t self)
    {
        auto &settings = *reinterpret_cast<stored_record *>(self);
        plat_check_restore_pending(&init_type);
        Record stored;
        std::memcpy(&stored, location, sizeof stored);
        bool is_good = init_type == NVRAM_OK && (!settings.is_valid_ || settings.is_valid_(stored));
        return is_good ? settings.take(location) : settings.put({}, location);
    }

    Record record_;
    tx_mutex lock_;
    nvram_handle_t *handle_ = nullptr;
    bool is_stored_ = false;  // or on its way
    bool (*is_valid_)(const Record &) = nullptr;
};
