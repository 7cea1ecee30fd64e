// descriptor_queue.h: the descriptors of one DMA channel of a print pipeline.
//
// They stand in one list, in the order in which they were added: first the chain that the engine
// has, then those that wait. The waiting ones are linked into a chain only when they are handed
// over, so the engine never sees a chain that changes. Finished descriptors are kept for reuse
// until the channel is closed. Any thread may call; interrupt handlers may not.
//
// `Link` is the hardware's part of a descriptor. It has the words `config` and `next`, and the
// constant `ownership`, the bit of `config` that the engine clears when it is done.
#pragma once

#include <cstdint>
#include <new>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

// Bits of `config` in every kind of link.
constexpr std::uint32_t descriptor_stop = 1u << 0;
constexpr std::uint32_t descriptor_interrupt = 1u << 1;

template <typename Link>
class descriptor_queue {
public:
    void open(const char *lock_name)
    {
        tx_status status = tx_mutex_create(lock_, lock_name, false);
        DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    }

    // The engine must have been stopped.
    void close()
    {
        while (oldest_)
            mem_free(take_first(oldest_));
        while (spare_)
            mem_free(take_first(spare_));
        newest_ = waiting_ = nullptr;
        tx_mutex_delete(lock_);
    }

    // `ends_buffer`: retire() reports this descriptor, with `user_data`. The last link of a chain
    // always interrupts, others only if their `config` says so. Returns the descriptor's address.
    std::uint32_t add(const Link &link, void *user_data, bool ends_buffer)
    {
        mutex_guard guard{lock_};
        void *desc = spare_ ? take_first(spare_)
                            : mem_malloc_uncached(nullptr, sizeof(descriptor), alignof(descriptor),
                                                  __FILE__, __LINE__);
        DBG_ASSERT(desc != NULL);
        auto *added = new (desc) descriptor{link, user_data, ends_buffer};
        if (oldest_)
            newest_->later = added;
        else
            oldest_ = added;
        newest_ = added;
        if (!waiting_)
            waiting_ = added;
        return bus_address(added);
    }

    // Links what waits into a chain, for the caller to give to the engine. Null when nothing waits
    // or the engine still has a chain.
    const Link *take_chain()
    {
        mutex_guard guard{lock_};
        if (in_flight() || !waiting_)
            return nullptr;
        for (descriptor *each = waiting_; each; each = each->later) {
            each->link.next = bus_address(each->later);
            each->link.config = (each->link.config & ~descriptor_stop) | Link::ownership;
        }
        newest_->link.config |= descriptor_stop | descriptor_interrupt;
        const Link *first = &waiting_->link;
        waiting_ = nullptr;
        return first;
    }

    // Takes back, in order, what the engine has finished. Calls `on_buffer(link, user_data)`,
    // without the lock, for each descriptor that ends a caller's buffer.
    void retire(auto on_buffer)
    {
        descriptor done;
        while (take_finished(done)) {
            if (done.ends_buffer)
                on_buffer(done.link, done.user_data);
        }
    }

    // For an engine that has stopped in the middle of its chain: the rest waits again, and goes
    // into the next chain. retire() must come first, or what the engine has finished runs again.
    void recall_chain()
    {
        mutex_guard guard{lock_};
        waiting_ = oldest_;
    }

    // Whether the engine has a chain, or has finished one that wasn't retired yet.
    bool in_flight() const { return oldest_ != waiting_; }
    // The address of the oldest descriptor that is in use, or 0.
    std::uint32_t first_in_use() const { return bus_address(oldest_); }
    int count_in_use() const { return length_of(oldest_); }
    int count_available() const { return length_of(spare_); }

private:
    struct alignas(32) descriptor {
        Link link;
        void *user_data;
        bool ends_buffer;
        descriptor *later = nullptr;
    };

    static int length_of(const descriptor *list)
    {
        int length = 0;
        for (; list; list = list->later)
            ++length;
        return length;
    }

    // Removes it from the list, which must not be empty.
    static descriptor *take_first(descriptor *&list) { return std::exchange(list, list->later); }

    bool take_finished(descriptor &copy)
    {
        mutex_guard guard{lock_};
        if (!in_flight() || (oldest_->link.config & Link::ownership))
            return false;
        descriptor *done = take_first(oldest_);
        copy = *done;
        done->later = spare_;
        spare_ = done;
        return true;
    }

    tx_mutex lock_;
    descriptor *oldest_ = nullptr;
    descriptor *waiting_ = nullptr;  // the first that the engine hasn't got
    descriptor *newest_ = nullptr;
    descriptor *spare_ = nullptr;
};
