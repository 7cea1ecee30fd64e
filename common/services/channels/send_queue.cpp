/*
 * Keeps buffers in a singly linked list in order of arrival: push() appends at the tail, pop()
 * takes the head.
 */
#include "common/services/channels/send_queue.h"

#include "common/base/memory/memory.h"

struct send_queue::node {
    void *buffer;
    std::uint32_t length;
    node *next = nullptr;
};

bool send_queue::push(void *buffer, std::uint32_t length)
{
    auto *added = new (mem_system) node{buffer, length};
    if (!added)
        return false;
    if (first_)
        last_->next = added;
    else
        first_ = added;
    last_ = added;
    bytes_ += length;
    return true;
}

void *send_queue::pop(std::uint32_t *length)
{
    mem_owner<node> oldest{first_};
    *length = oldest ? oldest->length : 0;
    if (!oldest)
        return nullptr;
    // With the last node gone, `last_` is left as it was; push() looks at `first_` before it uses
    // it.
    first_ = oldest->next;
    bytes_ -= oldest->length;
    return oldest->buffer;
}

void send_queue::clear()
{
    std::uint32_t length;
    while (!empty())
        mem_free(pop(&length));
}
