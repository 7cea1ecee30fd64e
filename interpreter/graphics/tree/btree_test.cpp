/*
 * Runs the tree against a vector that is kept in the order the tree should have. Each step picks
 * one of 200 records, deletes it if it is in the tree and inserts it otherwise, then compares a
 * full walk with the vector. The seed is fixed, so a failure comes back at the same step.
 */
#include "interpreter/graphics/tree/btree.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

struct record : BTnode {
    int key = 0;
};

int by_key(const BTnode *a, const BTnode *b, void *)
{
    // The keys stay between 0 and 999, so the difference can't overflow.
    return static_cast<const record *>(a)->key - static_cast<const record *>(b)->key;
}

std::vector<record *> walk(const BTree &tree, BTdirection direction)
{
    std::vector<record *> records;
    for (BTnode *node = btreeFirst(&tree, direction); node; node = btreeAdjacent(node, direction))
        records.push_back(static_cast<record *>(node));
    return records;
}

TEST(OrderedTree, stays_balanced_and_keeps_equal_keys_in_order_of_arrival)
{
    std::mt19937 random{1};
    std::vector<record> records(200);
    std::vector<record *> expected;
    BTree tree;
    btreeInit(&tree, by_key);

    for (int step = 0; step < 5000; ++step) {
        record *picked = &records[random() % records.size()];
        bool was_there = std::erase(expected, picked) > 0;
        ASSERT_EQ(btreeContains(&tree, picked), was_there);
        if (was_there) {
            btreeDelete(&tree, picked);
        } else {
            // The key may change here because the record is out of the tree.
            picked->key = step < 1000 ? step : random() % 40;  // later on, many are equal
            btreeInsert(&tree, picked);
            // upper_bound() finds the place behind equal keys, where btreeInsert() puts the record
            // too.
            expected.insert(std::ranges::upper_bound(expected, picked->key, {}, &record::key),
                            picked);
        }
        ASSERT_TRUE(btree_validate_sort_order(&tree));
        ASSERT_EQ(walk(tree, BT_ASCENDING), expected);
    }

    BTree moved;
    btreeMove(&tree, &moved);
    std::ranges::reverse(expected);
    EXPECT_EQ(walk(moved, BT_DESCENDING), expected);
    EXPECT_EQ(moved.count, std::ssize(expected));
    EXPECT_EQ(btreeFirst(&tree), nullptr);
}

}  // namespace
