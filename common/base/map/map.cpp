/*
 * Builds maps on uthash, which keeps entries in a hash table and also links them in the order of
 * insertion, the order that iterators follow. A mutex in each map covers its entries and
 * iterators, and g_map_list_mtx covers the list of maps. map_init() has to come before
 * map_create(), which takes that mutex to list the new map. Entries leave through take_out(), so
 * that an iterator isn't left on freed memory.
 */
#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"

// uthash takes the memory of its tables from here. When there is none, the firmware halts.
#define uthash_malloc(size) mem_malloc(size)
// uthash falls back to its defaults for macros that aren't defined when its header is read, so
// these stand before map_record.h.
#define uthash_free(pointer, size) mem_free(pointer)
#define uthash_fatal(message) fail_for_good(message)

#include "common/base/map/map_record.h"

tx_mutex g_map_list_mtx;

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_SYSTEM);

map_t *all_maps = nullptr;  // the newest first
int g_map_list_count = 0;

[[noreturn]] void fail_for_good(const char *message)
{
    LOG_LINE(log_id, LOG_ERR, "MAP: uthash fatal error!: %s", message);
    dbg_assert("0", __FILE__, __LINE__);
}

void check(const map_t *ctxt)
{
    // map_destroy() sets the signature to 0, so a map that is being destroyed halts here.
    DBG_ASSERT_VALUE(ctxt->signature == MAP_CONTEXT_SIGNATURE,
                     reinterpret_cast<std::uintptr_t>(ctxt));
}

void check(const map_iterator_t *iter_ctxt)
{
    DBG_ASSERT(iter_ctxt->signature == MAP_ITERATOR_SIGNATURE);
    DBG_ASSERT(iter_ctxt->map_ctxt);
}

// The link to `item` in a singly linked list, or the one at the end.
template <typename Item>
Item **find_link(Item **first, const Item *item)
{
    // Stops at the link and not at the item, so that the first item needs no case of its own: in
    // A, B, C the link to B is A's next, and storing C there takes B out.
    while (*first && *first != item)
        first = &(*first)->next;
    return first;
}

map_entry *find(const map_t *map, const void *key, std::size_t key_length)
{
    map_entry *entry = nullptr;
    HASH_FIND(hh, map->head, key, key_length, entry);
    return entry;
}

// Removes an entry, and advances the iterators that point at it. Returns its value.
void *take_out(map_t *map, map_entry *entry)
{
    // Must come before the deletion, while the entry still knows its successor. In A, B, C an
    // iterator at B moves to C, and one at C gets null, its end.
    for (map_iterator_t *iterator = map->iterators; iterator; iterator = iterator->next) {
        if (iterator->current == entry)
            iterator->current = entry->next();
    }
    HASH_DELETE(hh, map->head, entry);
    void *value = entry->value;
    mem_delete(entry);
    return value;
}

void enter_in_list(map_t *ctxt)
{
    DBG_ASSERT(!ctxt->next);
    map_guard guard{g_map_list_mtx};
    ctxt->next = all_maps;
    all_maps = ctxt;
    ++g_map_list_count;
}

void leave_list(map_t *ctxt)
{
    map_guard guard{g_map_list_mtx};
    DBG_ASSERT(g_map_list_count);
    *find_link(&all_maps, ctxt) = ctxt->next;
    ctxt->next = nullptr;
    --g_map_list_count;
}

}  // namespace

map_guard::map_guard(tx_mutex &mutex) : mutex_{mutex}
{
    tx_status threadx_rcode = tx_mutex_get(mutex, TX_WAIT_FOREVER);
    DBG_ASSERT_VALUE(threadx_rcode == 0, threadx_rcode);
}

map_guard::~map_guard()
{
    tx_status threadx_rcode = tx_mutex_put(mutex_);
    DBG_ASSERT_VALUE(threadx_rcode == 0, threadx_rcode);
}

int map_init()
{
    static bool done = false;
    if (done)
        return 0;
    done = true;
    tx_status status = tx_mutex_create(g_map_list_mtx, "g_map_list_mtx", true);
    if (status != TX_SUCCESS) {
        LOG_LINE(log_id, LOG_ERR, "MAP: error creating g_map_list_mtx (posix_rcode=%d)\n", status);
        return -1;
    }
    map_register_commands();
    return 0;
}

map_t *map_create(std::uint32_t flags)
{
    DBG_ASSERT_VALUE(flags == 0, flags);
    auto *map = new (mem_system) map_t;
    if (!map) {
        LOG_LINE(log_id, LOG_ERR, "MAP: create failed!\n");
        return nullptr;
    }
    tx_status status = tx_mutex_create(map->mutex, "ctxt_mtx", true);
    if (status != TX_SUCCESS) {
        LOG_LINE(log_id, LOG_ERR, "MAP: error creating map mutex (posix_rcode=%d)\n", status);
        mem_delete(map);
        LOG_LINE(log_id, LOG_ERR, "MAP: create failed!\n");
        return nullptr;
    }
    // Listed last, so that map_by_index() can't hand out a map that has no mutex yet.
    enter_in_list(map);
    return map;
}

void map_destroy(map_t *map)
{
    check(map);
    {
        map_guard guard{map->mutex};
        map->signature = 0;
    }
    // Before anything is freed: a walk that holds g_map_list_mtx delays this, and a later one
    // won't meet the map.
    leave_list(map);
    while (map_iterator_t *cur_iter = map->iterators) {
        DBG_ASSERT(cur_iter->signature == MAP_ITERATOR_SIGNATURE);
        cur_iter->signature = 0;
        map->iterators = cur_iter->next;
        mem_delete(cur_iter);
    }
    while (map->head)
        take_out(map, map->head);
    tx_status posix_rcode = tx_mutex_delete(map->mutex);
    DBG_ASSERT_VALUE(posix_rcode == 0, posix_rcode);
    mem_delete(map);
}

int map_add(map_t *map, const void *key, std::size_t key_length, void *value)
{
    check(map);
    auto *entry = new (mem_system) map_entry{.value = value};
    if (!entry) {
        LOG_LINE(log_id, LOG_ERR, "MAP: add failed! low mem\n");
        return MAP_NO_MEMORY;
    }
    {
        map_guard guard{map->mutex};
        // HASH_ADD_KEYPTR doesn't look for duplicates. Searching and adding under one lock keeps
        // two threads from both adding the same key.
        if (!find(map, key, key_length)) {
            HASH_ADD_KEYPTR(hh, map->head, key, key_length, entry);
            return MAP_OK;
        }
    }
    LOG_LINE(log_id, LOG_ERR, "MAP: duplicate key detected! (key=%08x len=%d)\n", key,
             static_cast<int>(key_length));
    mem_delete(entry);
    return MAP_DUP_KEY;
}

void *map_lookup(map_t *map, const void *key, std::size_t key_length)
{
    check(map);
    map_guard guard{map->mutex};
    map_entry *entry = find(map, key, key_length);
    // A stored null looks like a missing key.
    return entry ? entry->value : nullptr;
}

void *map_remove(map_t *map, const void *key, std::size_t key_length)
{
    check(map);
    map_guard guard{map->mutex};
    map_entry *entry = find(map, key, key_length);
    return entry ? take_out(map, entry) : nullptr;
}

map_iterator_t *map_iterator_create(map_t *map)
{
    check(map);
    auto *iterator = new (mem_system) map_iterator_t{.map_ctxt = map};
    if (!iterator)
        return MAP_INVALID_ITERATOR;
    map_guard guard{map->mutex};
    // Null for an empty map: the iterator is then at its end, and stays there when entries are
    // added.
    iterator->current = map->head;
    iterator->next = map->iterators;
    map->iterators = iterator;
    return iterator;
}

void *map_iterator_next(map_iterator_t *iterator)
{
    if (!iterator)
        return nullptr;
    check(iterator);
    map_guard guard{iterator->map_ctxt->mutex};
    map_entry *entry = iterator->current;
    if (!entry)
        return nullptr;
    // Moves on before returning, so the caller may remove the entry whose value it gets.
    iterator->current = entry->next();
    return entry->value;
}

void map_iterator_destroy(map_iterator_t *iterator)
{
    if (!iterator)
        return;
    check(iterator);
    {
        map_guard guard{iterator->map_ctxt->mutex};
        map_iterator_t **cur_ctxt = find_link(&iterator->map_ctxt->iterators, iterator);
        DBG_ASSERT_TEXT("cur_ctxt", *cur_ctxt);
        *cur_ctxt = iterator->next;
    }
    iterator->signature = 0;
    mem_delete(iterator);
}

void *map_remove_at_iterator(map_t *map)
{
    check(map);
    map_guard guard{map->mutex};
    if (!map->iterators || !map->iterators->current)
        return nullptr;
    // take_out() also advances the iterator. With A, B, C and A's value already returned, this
    // removes B, and the next call C.
    return take_out(map, map->iterators->current);
}

int map_count()
{
    return g_map_list_count;
}

map_t *map_by_index(int index)
{
    map_guard guard{g_map_list_mtx};
    map_t *map = index < 0 ? nullptr : all_maps;
    // With three maps, index 2 takes two steps to the oldest, and index 3 runs on to null. The
    // mutex is released on return, so a caller that needs the map to stay listed must hold it too.
    while (map && index-- > 0)
        map = map->next;
    return map;
}
