// btree.h: a red-black tree of records that carry their own links.
//
// A record derives from BTnode, and the tree allocates nothing:
//
//     for (BTnode *node = btreeFirst(&fonts); node; node = btreeAdjacent(node))
//         list(*static_cast<font *>(node));
//
// Records keep their addresses, so a walk may delete a record once it has the next one.
#pragma once

#include <cstdint>
#include <span>

enum BTdirection : int { BT_ASCENDING, BT_DESCENDING };
enum BTcolor : std::uint8_t { BT_RED, BT_BLACK };

struct BTnode {
    BTcolor color = BT_BLACK;
    BTnode *child[2]{};  // the earlier one, the later one
    BTnode *parent = nullptr;
};

// Negative when `a` sorts before `b`.
using BTcompare = int (*)(const BTnode *a, const BTnode *b, void *userData);

// Describes a node for btreePrint(), as a string.
using BTdump = void (*)(const BTnode *node, std::span<char> text);

struct BTree {
    std::int32_t count = 0;
    BTcompare compare = nullptr;
    void *userData = nullptr;
    BTdump dump = nullptr;
    BTnode *root = nullptr;
};

void btreeInit(BTree *tree, BTcompare compare, void *userData = nullptr, BTdump dump = nullptr);

void btreeInsert(BTree *tree, BTnode *node);  // after the records that compare equal
void btreeDelete(BTree *tree, BTnode *node);  // which must be in the tree
bool btreeContains(const BTree *tree, const BTnode *node);

// Null at the end.
BTnode *btreeFirst(const BTree *tree, BTdirection direction = BT_ASCENDING);
BTnode *btreeAdjacent(const BTnode *node, BTdirection direction = BT_ASCENDING);

// Leaves the source empty and without functions.
void btreeMove(BTree *source, BTree *destination);

void btreePrint(const BTree *tree);  // a line for each node

// Checks links, balance and, with `checkOrder`, the order. Prints what is wrong.
bool btree_validate_sort_order(const BTree *tree, bool checkOrder = true);
