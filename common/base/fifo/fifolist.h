// fifolist.h: first-in, first-out queues of data pointers. The data stays with its owner.
//
// One kind is shared by threads, which can wait for an element or for room. The other, whose
// operations end in _nolock, is for one owner alone.
//
// Data pointers may not be null.
#pragma once

#include <cstdint>

#include "common/base/lists/list.h"
#include "kits/kernel/kernel.h"

constexpr std::uint32_t fifolist_max_capacity = 100;

struct fifolist_t {
    ATLISTENTRY list;  // the newest element first
    tx_mutex mutex;
    tx_semaphore items;
    tx_semaphore space;
    std::uint32_t capacity = 0;  // 0: no bound
};

// The capacity is 0 or at most fifolist_max_capacity. With a larger one, every fifolist_put()
// fails.
void fifolist_init(fifolist_t *fifo, std::uint32_t capacity);
// `retries` bounds the wait: null waits as long as it takes, 0 doesn't wait, and a larger number is
// counted down by one each 10 ms. Returns 0 when the queue has taken the element, -1 for want of
// room, and a positive number after any other failure.
int fifolist_put(fifolist_t *fifo, void *data, std::uint32_t *retries);
// Returns null when nothing came.
void *fifolist_get(fifolist_t *fifo, std::uint32_t *retries);
int fifolist_is_empty(fifolist_t *fifo);  // returns 1 or 0
// The queue must be empty. Returns 0.
int fifolist_destroy(fifolist_t *fifo);

// The capacity is recorded, but not enforced.
void fifolist_init_nolock(fifolist_t *fifo, std::uint32_t capacity);
int fifolist_put_nolock(fifolist_t *fifo, void *data);  // returns 0
// The queue must hold something.
void *fifolist_get_nolock(fifolist_t *fifo);
int fifolist_is_empty_nolock(const fifolist_t *fifo);  // returns 1 or 0
void fifolist_destroy_nolock(fifolist_t *fifo);
