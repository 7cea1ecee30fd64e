// slist.h: singly linked queues that interrupt handlers and threads share: each change masks
// interrupts for a moment.
#pragma once

// The first field of every record that is queued.
struct slist_node {
    slist_node *next = nullptr;
};

struct slist_t {
    slist_node *head = nullptr;
    slist_node *tail = nullptr;
};

void slist_init(slist_t *queue);
int slist_is_empty(const slist_t *queue);
slist_node *slist_head(const slist_t *queue);
slist_node *slist_tail(const slist_t *queue);

void slist_append(slist_t *queue, slist_node *node);
void slist_push_head(slist_t *queue, slist_node *node);

// Return null when the queue is empty. Popping the tail walks the queue.
slist_node *slist_pop_head(slist_t *queue);
slist_node *slist_pop_tail(slist_t *queue);

// Return 1 when the node was found and removed, else 0. The second form is told which node stands
// before it, to save the walk.
int slist_remove(slist_t *queue, slist_node *node);
int slist_remove_with_prev(slist_t *queue, slist_node *node, slist_node *previous);
