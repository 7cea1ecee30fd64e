/*
 * Queues data pointers by linking an allocated entry for each at the head of a list and taking
 * entries off the tail. In the shared kind two semaphores do the waiting, one counting elements
 * and the other free places, while the mutex covers just the access to the list. A put takes a
 * place, links its entry and then announces the element; a get does the reverse. The _nolock kind
 * uses the list alone.
 */
#include "common/base/fifo/fifolist.h"

#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "kits/kernel/guards.h"

namespace {

// Results of fifolist_put().
constexpr int no_room = -1;
constexpr int lock_failed = 1;
constexpr int invalid_capacity = 22;

struct fifo_entry {
    ATLISTENTRY links;  // first: an entry of the list is an element
    void *dataPtr;
};

ATLISTENTRY *make_entry(void *dataPtr)
{
    DBG_ASSERT(dataPtr != NULL);
    auto *entry = new (mem_system) fifo_entry{.links = {}, .dataPtr = dataPtr};
    DBG_ASSERT(entry != NULL);
    return &entry->links;
}

// Frees the entry and returns its data.
void *free_entry(ATLISTENTRY *links)
{
    // The cast back holds because the links are the entry's first member.
    auto *entry = reinterpret_cast<fifo_entry *>(links);
    void *dataPtr = entry->dataPtr;
    DBG_ASSERT(dataPtr != NULL);
    mem_delete(entry);
    return dataPtr;
}

// Takes the semaphore, with as many retries as the caller allows: see fifolist_put().
bool take_one(tx_semaphore &semaphore, std::uint32_t *retries)
{
    if (!retries)
        return tx_semaphore_get(semaphore, TX_WAIT_FOREVER) == TX_SUCCESS;
    // With 3 retries this tries and sleeps one tick three times, then gives up with the caller's
    // counter at 0. With 0 it tries once and returns without sleeping, which also keeps the
    // decrement below from wrapping.
    do {
        if (tx_semaphore_get(semaphore, TX_NO_WAIT) == TX_SUCCESS)
            return true;
        if (*retries == 0)
            return false;
        tx_thread_sleep(1);
    } while (--*retries > 0);
    return false;
}

}  // namespace

void fifolist_init(fifolist_t *fifo, std::uint32_t capacity)
{
    tx_status tx_res = tx_mutex_create(fifo->mutex, "flist mutex", false);
    DBG_ASSERT_VALUE(TX_SUCCESS == tx_res, tx_res);
    fifolist_init_nolock(fifo, capacity);
    // With a capacity of 2, two puts use up the space semaphore and the third has to wait for a
    // get. With capacity 0 it starts at 0 too, but put and get then pass it by.
    tx_semaphore_create(fifo->items, "flist items", 0);
    tx_semaphore_create(fifo->space, "flist space", capacity);
}

int fifolist_put(fifolist_t *fifo, void *dataPtr, std::uint32_t *retries)
{
    DBG_ASSERT(dataPtr != NULL);
    if (fifo->capacity > fifolist_max_capacity)
        return invalid_capacity;
    if (fifo->capacity > 0 && !take_one(fifo->space, retries))
        return no_room;
    // Allocated before the mutex is taken, so that other threads aren't held up by it.
    ATLISTENTRY *entry = make_entry(dataPtr);
    if (tx_mutex_get(fifo->mutex, TX_WAIT_FOREVER) != TX_SUCCESS) {
        free_entry(entry);
        return lock_failed;
    }
    ATInsertHeadList(&fifo->list, entry);
    tx_mutex_put(fifo->mutex);
    // Comes after the linking: a consumer that gets this semaphore relies on finding an entry, and
    // asserts it.
    tx_semaphore_put(fifo->items);
    return 0;
}

void *fifolist_get(fifolist_t *fifo, std::uint32_t *retries)
{
    if (!take_one(fifo->items, retries) || tx_mutex_get(fifo->mutex, TX_WAIT_FOREVER) != TX_SUCCESS)
        return nullptr;
    ATLISTENTRY *pNode = ATRemoveTailList(&fifo->list);
    tx_mutex_put(fifo->mutex);
    DBG_ASSERT(pNode != NULL);
    if (fifo->capacity > 0)
        tx_semaphore_put(fifo->space);
    return free_entry(pNode);
}

int fifolist_is_empty(fifolist_t *fifo)
{
    if (tx_mutex_get(fifo->mutex, TX_WAIT_FOREVER) != TX_SUCCESS)
        return 0;
    int empty = fifolist_is_empty_nolock(fifo);
    tx_mutex_put(fifo->mutex);
    return empty;
}

int fifolist_destroy(fifolist_t *fifo)
{
    // Checks for emptiness while the mutex and the semaphores still exist, so a halt here leaves
    // them undeleted.
    fifolist_destroy_nolock(fifo);
    tx_mutex_delete(fifo->mutex);
    tx_semaphore_delete(fifo->items);
    fifo->capacity = 0;
    return tx_semaphore_delete(fifo->space);
}

void fifolist_init_nolock(fifolist_t *fifo, std::uint32_t capacity)
{
    ATInitList(&fifo->list);
    fifo->capacity = capacity;
}

int fifolist_put_nolock(fifolist_t *fifo, void *data)
{
    ATInsertHeadList(&fifo->list, make_entry(data));
    return 0;
}

void *fifolist_get_nolock(fifolist_t *fifo)
{
    ATLISTENTRY *entry = ATRemoveTailList(&fifo->list);
    DBG_ASSERT(entry != NULL);
    return free_entry(entry);
}

int fifolist_is_empty_nolock(const fifolist_t *fifo)
{
    return ATIsListEmpty(&fifo->list);
}

void fifolist_destroy_nolock(fifolist_t *fifo)
{
    DBG_ASSERT_TEXT("FALSE", fifolist_is_empty_nolock(fifo));
}
