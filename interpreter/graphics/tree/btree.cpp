// The algorithms are those of Cormen et al., "Introduction to Algorithms". Each case and its mirror
// image are written once: `side` is the index of a child, `left` or `right`, and !side that of its
// sibling.
#include "interpreter/graphics/tree/btree.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "interpreter/runtime/bios/bios.h"

namespace {

constexpr int dump_text_size = 256;
constexpr int left = 0, right = 1;

// A missing child counts as black.
bool is_red(const BTnode *node)
{
    return node && node->color == BT_RED;
}

// Needs a parent. Anything that isn't the right child is reported as left, so the answer means
// something only for a node that really hangs there.
int side_of(const BTnode *node)
{
    return node == node->parent->child[right] ? right : left;
}

BTnode *outermost(BTnode *node, int side)
{
    while (node && node->child[side])
        node = node->child[side];
    return node;
}

void attach(BTnode *parent, int side, BTnode *child)
{
    parent->child[side] = child;
    if (child)
        child->parent = parent;
}

// Hangs `replacement`, which may be null, where `node` hangs.
void replace(BTree *tree, const BTnode *node, BTnode *replacement)
{
    // The links of `node` itself stay as they were; btreeDelete() still reads its parent
    // afterwards.
    if (node->parent)
        node->parent->child[side_of(node)] = replacement;
    else
        tree->root = replacement;
    if (replacement)
        replacement->parent = node->parent;
}

// `node` goes down to that side, and its other child takes its place.
void rotate(BTree *tree, BTnode *node, int side)
{
    // The rising child must exist. Its inner subtree moves over first, because `node` then takes
    // that slot, and `node` must be replaced while its parent link is still the old one. Rotating
    // 5 to the left with right child 8, whose children are 6 and 9, puts 8 on top, 5 on its left
    // and 6 to the right of 5.
    BTnode *rising = node->child[!side];
    attach(node, !side, rising->child[side]);
    replace(tree, node, rising);
    attach(rising, side, node);
}

void balance_after_insert(BTree *tree, BTnode *node)
{
    // The only rule that can be broken here is that a red node has no red child. A red parent is
    // never the root, which is black, so the grandparent exists.
    while (is_red(node->parent)) {
        BTnode *parent = node->parent, *grandparent = parent->parent;
        int side = side_of(parent);
        grandparent->color = BT_RED;
        // With a red uncle, recolouring is enough at this level, but the grandparent is now red
        // and may clash with its own parent.
        if (BTnode *uncle = grandparent->child[!side]; is_red(uncle)) {
            parent->color = uncle->color = BT_BLACK;
            node = grandparent;
            continue;
        }
        // An inner grandchild is first turned to the outside. That makes the old parent the lower
        // of the two, so the names are swapped.
        if (side_of(node) != side) {
            rotate(tree, parent, side);
            std::swap(node, parent);
        }
        // The black parent ends the loop. Inserting 1, 2, 3 gets here with 3 under 2 under 1: 2
        // turns black and rises, with red 1 and 3 below.
        parent->color = BT_BLACK;
        rotate(tree, grandparent, !side);
    }
    // The root is red after a first insertion, or when recolouring has climbed up to it.
    tree->root->color = BT_BLACK;
}

// The paths through `node`, which may be null, lack one black node.
void balance_after_delete(BTree *tree, BTnode *node, BTnode *parent)
{
    // Stops at the root, where all paths are short alike, or at a red node, which is blackened
    // below to make up for the missing one.
    while (parent && !is_red(node)) {
        int side = node == parent->child[left] ? left : right;
        // A red sibling is rotated above the parent, so that the cases below meet a black one.
        if (is_red(parent->child[!side])) {
            std::swap(parent->color, parent->child[!side]->color);
            rotate(tree, parent, side);
        }
        // Can't be null: the paths on its side hold one black node more than those through `node`.
        BTnode *sibling = parent->child[!side];
        // Reddening the sibling makes its side equally short, so the shortage passes to the
        // parent.
        if (!is_red(sibling->child[left]) && !is_red(sibling->child[right])) {
            sibling->color = BT_RED;
            node = std::exchange(parent, parent->parent);
            continue;
        }
        // The red child is on the near side. This rotation brings it above the sibling, which
        // becomes the red child on the far side that the last step needs.
        if (!is_red(sibling->child[!side])) {
            std::swap(sibling->color, sibling->child[side]->color);
            rotate(tree, sibling, !side);
            sibling = sibling->parent;
        }
        // The sibling rises with the parent's colour and the parent goes down black, which gives
        // the short side its missing node. The far child turns black to replace the sibling on the
        // other side.
        sibling->color = std::exchange(parent->color, BT_BLACK);
        sibling->child[!side]->color = BT_BLACK;
        rotate(tree, parent, side);
        return;
    }
    if (node)
        node->color = BT_BLACK;
}

struct depth_range {
    int least = INT_MAX, most = 0;
};

// Also notes the depths at which children are missing.
bool btree_validate_structure(const BTree *tree, const BTnode *node, int depth, depth_range &depths)
{
    if (!node) {
        depths = {std::min(depths.least, depth), std::max(depths.most, depth)};
        return true;
    }
    const void *address = node;
    if (node->color != BT_RED && node->color != BT_BLACK) {
        BIOSprintf("btree_validate_structure ERROR: node %p color is not black or red!\n", address);
        return false;
    }
    if (!node->parent && node != tree->root) {
        BIOSprintf("btree_validate_structure ERROR: node %p is NULL but tree root is %p!\n",
                   address, static_cast<void *>(tree->root));
        return false;
    }
    for (int side : {left, right}) {
        const BTnode *child = node->child[side];
        // A child without any parent passes here, but fails the parent check in its own call.
        if (child && child->parent && child->parent != node) {
            BIOSprintf(
                "btree_validate_structure ERROR: node %p %s child points to different parent %p!\n",
                address, side == right ? "right" : "left", static_cast<void *>(child->parent));
            return false;
        }
        if (!btree_validate_structure(tree, child, depth + 1, depths))
            return false;
    }
    return true;
}

bool is_in_order(const BTree *tree)
{
    const BTnode *previous = nullptr;
    int index = 0;
    for (const BTnode *node = btreeFirst(tree); node; node = btreeAdjacent(node), ++index) {
        // Equal neighbours are in order.
        if (previous && tree->compare(previous, node, tree->userData) > 0) {
            BIOSprintf(
                "btree_validate_sort_order: ERROR: sort out of order at index %d (btree = %p)\n",
                index, static_cast<const void *>(tree));
            return false;
        }
        previous = node;
    }
    return true;
}

}  // namespace

void btreeInit(BTree *tree, BTcompare compare, void *userData, BTdump dump)
{
    *tree = {.compare = compare, .userData = userData, .dump = dump};
}

void btreeInsert(BTree *tree, BTnode *node)
{
    // `link` is the slot to fill, so an empty tree needs no case of its own.
    BTnode *parent = nullptr, **link = &tree->root;
    while (*link) {
        parent = *link;
        // An equal node goes to the right, after those already there.
        bool sorts_before = tree->compare(node, parent, tree->userData) < 0;
        link = &parent->child[sorts_before ? left : right];
    }
    *node = {.color = BT_RED, .parent = parent};
    *link = node;
    balance_after_insert(tree, node);
    ++tree->count;
}

void btreeDelete(BTree *tree, BTnode *node)
{
    // A node with two children stays until its successor is unlinked, which then takes its place.
    BTnode *unlinked = node;
    // The successor is the leftmost node of the right subtree, so it has no left child and can be
    // unlinked like any node with a single child.
    if (node->child[left] && node->child[right])
        unlinked = outermost(node->child[right], left);
    BTnode *only_child = unlinked->child[left] ? unlinked->child[left] : unlinked->child[right];
    replace(tree, unlinked, only_child);
    // Losing a red node changes no path's count of black ones.
    if (unlinked->color == BT_BLACK)
        balance_after_delete(tree, only_child, unlinked->parent);

    if (unlinked != node) {
        // The colour and children are read only now, because balancing may have changed them.
        // Relinking the successor, not copying its contents, keeps callers' pointers to it valid.
        unlinked->color = node->color;
        replace(tree, node, unlinked);
        for (int side : {left, right})
            attach(unlinked, side, node->child[side]);
    }
    *node = {};
    --tree->count;
}

bool btreeContains(const BTree *tree, const BTnode *node)
{
    // Each step up checks that the parent really points back. A deleted node has no parent and
    // isn't the root, so it is not found.
    while (node->parent && node->parent->child[side_of(node)] == node)
        node = node->parent;
    return node == tree->root;
}

BTnode *btreeFirst(const BTree *tree, BTdirection direction)
{
    return outermost(tree->root, direction == BT_ASCENDING ? left : right);
}

BTnode *btreeAdjacent(const BTnode *node, BTdirection direction)
{
    int ahead = direction == BT_ASCENDING ? right : left;
    if (node->child[ahead])
        return outermost(node->child[ahead], !ahead);
    // Climbs as long as it comes from the side ahead, whose parents have been visited. With 2
    // above 1 and 3, 1 leads straight to 2, while 3 climbs to the root and gives null, the end.
    while (node->parent && side_of(node) == ahead)
        node = node->parent;
    return node->parent;
}

// Whatever the destination held is dropped. The source loses its comparison function too, so it
// needs btreeInit() before another insertion.
void btreeMove(BTree *source, BTree *destination)
{
    *destination = std::exchange(*source, {});
}

void btreePrint(const BTree *tree)
{
    for (const BTnode *node = btreeFirst(tree); node && tree->dump; node = btreeAdjacent(node)) {
        char text[dump_text_size] = "";
        tree->dump(node, std::span{text});
        BIOSprintf("%s\n", text);
    }
}

bool btree_validate_sort_order(const BTree *tree, bool checkOrder)
{
    depth_range depths;
    if (!btree_validate_structure(tree, tree->root, 0, depths))
        return false;
    // Red nodes can at most alternate with black ones, so no path is over twice as long as
    // another: depths of 2 and 4 pass, 2 and 5 don't.
    if (depths.most > 2 * depths.least) {
        BIOSprintf("btree_validate_depth: maximum sentinel depth (%d) must be no more than 2 times "
                   "the minimum depth (%d)\n",
                   depths.most, depths.least);
        return false;
    }
    // The order comes last because its walk relies on the links checked above.
    return !checkOrder || is_in_order(tree);
}
