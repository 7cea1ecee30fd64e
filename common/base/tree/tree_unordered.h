// tree_unordered.h: a tree whose nodes keep their children in the order they were added. Nodes are
// fields of the user's records; nothing is allocated. The owner of a tree serialises all access.
#pragma once

#include <cstdint>

#include "common/base/lists/list.h"

constexpr std::uint32_t TREE_COOKIE = 0x54524545;  // "TREE"

struct tree_node {
    ATLISTENTRY siblings;  // null links: a root
    ATLISTENTRY children;
    std::uint32_t cookie = 0;
};

// Makes a root.
void tree_node_init(tree_node *node);
// Initialises the child, so it is added before it gets children of its own.
void tree_add_child(tree_node *parent, tree_node *child);
// The child keeps its own children. Nothing happens to a root.
void tree_remove(tree_node *child);

// Return null after the last child.
tree_node *tree_first_child(tree_node *parent);
tree_node *tree_next_child(tree_node *parent, tree_node *current);
