#include "common/base/lists/slist.h"

#include "kits/kernel/guards.h"

namespace {

// The node before `node`, or null for the first. The last one for a node that isn't in the queue.
slist_node *find_before(const slist_t *queue, const slist_node *node)
{
    slist_node *previous = nullptr;
    for (slist_node *at = queue->head; at && at != node; at = at->next)
        previous = at;
    return previous;
}

// Removes the node if it follows `previous`, or is the first when that is null.
int unlink_after(slist_t *queue, slist_node *previous, slist_node *node)
{
    slist_node *&link = previous ? previous->next : queue->head;
    if (!node || link != node)
        return 0;
    link = node->next;
    if (queue->tail == node)
        queue->tail = previous;
    return 1;
}

}  // namespace

void slist_init(slist_t *queue)
{
    *queue = {};
}

int slist_is_empty(const slist_t *queue)
{
    return !queue->head && !queue->tail;
}

slist_node *slist_head(const slist_t *queue)
{
    return queue->head;
}

slist_node *slist_tail(const slist_t *queue)
{
    return queue->tail;
}

void slist_append(slist_t *queue, slist_node *node)
{
    irq_guard guard;
    node->next = nullptr;
    if (queue->tail)
        queue->tail->next = node;
    else
        queue->head = node;
    queue->tail = node;
}

void slist_push_head(slist_t *queue, slist_node *node)
{
    irq_guard guard;
    node->next = queue->head;
    queue->head = node;
    if (!queue->tail)
        queue->tail = node;
}

slist_node *slist_pop_head(slist_t *queue)
{
    irq_guard guard;
    slist_node *node = queue->head;
    unlink_after(queue, nullptr, node);
    return node;
}

slist_node *slist_pop_tail(slist_t *queue)
{
    irq_guard guard;
    slist_node *node = queue->tail;
    slist_remove(queue, node);
    return node;
}

int slist_remove(slist_t *queue, slist_node *node)
{
    irq_guard guard;
    return unlink_after(queue, find_before(queue, node), node);
}

int slist_remove_with_prev(slist_t *queue, slist_node *node, slist_node *previous)
{
    irq_guard guard;
    // The head and the tail are removed whatever `previous` is.
    if (node == queue->head || node == queue->tail)
        return slist_remove(queue, node);
    return previous ? unlink_after(queue, previous, node) : 0;
}
