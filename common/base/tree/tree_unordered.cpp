/*
 * Keeps each node's children in a linked list that runs through the children's own `siblings`
 * links. A node must be initialised, or added as a child, before it is used as a parent; the
 * cookie set then is checked by the other calls, which halt on anything else.
 */
#include "common/base/tree/tree_unordered.h"

#include <cstddef>

#include "common/base/debug/assert.h"

namespace {

// The links are the node's first field.
tree_node *node_of(ATLISTENTRY *entry)
{
    // As the links lie at offset 0, a null entry becomes a null node, which the callers take for
    // the end.
    return reinterpret_cast<tree_node *>(entry);
}

}  // namespace

void tree_node_init(tree_node *node)
{
    DBG_ASSERT(NULL != node);
    ATInitEntry(&node->siblings);
    ATInitList(&node->children);
    node->cookie = TREE_COOKIE;
}

void tree_add_child(tree_node *parent, tree_node *child)
{
    DBG_ASSERT(NULL != parent);
    DBG_ASSERT(TREE_COOKIE == parent->cookie);
    DBG_ASSERT(NULL != child);
    // Overwrites the links without unlinking, so a child still in a tree must be removed first.
    // Its cookie needn't be set yet.
    tree_node_init(child);
    ATInsertTailList(&parent->children, &child->siblings);
}

void tree_remove(tree_node *child)
{
    DBG_ASSERT(NULL != child);
    DBG_ASSERT(TREE_COOKIE == child->cookie);
    ATRemoveEntryList(&child->siblings);
}

tree_node *tree_first_child(tree_node *parent)
{
    DBG_ASSERT(NULL != parent);
    DBG_ASSERT(TREE_COOKIE == parent->cookie);
    tree_node *first_child = node_of(ATListHead(&parent->children));
    // Null without children, which the check lets pass.
    DBG_ASSERT_TEXT("TREE_COOKIE == first_child->cookie",
                    !first_child || TREE_COOKIE == first_child->cookie);
    return first_child;
}

tree_node *tree_next_child(tree_node *parent, tree_node *current)
{
    DBG_ASSERT(NULL != parent);
    DBG_ASSERT(TREE_COOKIE == parent->cookie);
    DBG_ASSERT(NULL != current);
    DBG_ASSERT(TREE_COOKIE == current->cookie);
    tree_node *next_child = node_of(ATListNext(&parent->children, &current->siblings));
    DBG_ASSERT_TEXT("TREE_COOKIE == next_child->cookie",
                    !next_child || TREE_COOKIE == next_child->cookie);
    return next_child;
}
