// map_record.h: the internals of a map, for its commands.
#pragma once

#include "common/base/map/map.h"
#include "kits/kernel/kernel.h"

#include <uthash.h>

constexpr std::uint32_t MAP_CONTEXT_SIGNATURE = 0x484D4150;   // "HMAP"
constexpr std::uint32_t MAP_ITERATOR_SIGNATURE = 0x484C5354;  // "HLST"

struct map_entry {
    void *value = nullptr;
    UT_hash_handle hh{};

    map_entry *next() const { return static_cast<map_entry *>(hh.next); }
};

struct map_t {
    std::uint32_t signature = MAP_CONTEXT_SIGNATURE;  // 0 once the map is being destroyed
    tx_mutex mutex;
    map_entry *head = nullptr;            // the oldest
    map_t *next = nullptr;                // in the list of all maps
    map_iterator_t *iterators = nullptr;  // the newest first
};

struct map_iterator_t {
    std::uint32_t signature = MAP_ITERATOR_SIGNATURE;
    map_t *map_ctxt = nullptr;
    map_entry *current = nullptr;  // whose value comes next; null at the end
    map_iterator_t *next = nullptr;
};

// Holds the lock of a map, or of the list of all maps. With both, the list's comes first. Halts
// when the lock can't be taken, unlike mutex_guard.
class map_guard {
public:
    explicit map_guard(tx_mutex &mutex);
    ~map_guard();
    map_guard(const map_guard &) = delete;
    map_guard &operator=(const map_guard &) = delete;

private:
    tx_mutex &mutex_;
};

extern tx_mutex g_map_list_mtx;

void map_register_commands();
