/*
 * Builds a root with three children and checks their order through removal and adding again, then
 * that nodes without a valid cookie halt the firmware.
 */
#include "common/base/tree/tree_unordered.h"

#include "testing/board_fixture.h"

class Tree : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        tree_node_init(&root);
        for (tree_node &child : children)
            tree_add_child(&root, &child);
    }

    std::string walk()
    {
        std::string letters;
        // The letter is the node's index in `children`, so "ac" means 0 and 2. Only nodes of that
        // array may hang below the root here.
        for (auto *at = tree_first_child(&root); at; at = tree_next_child(&root, at))
            letters += static_cast<char>('a' + (at - children));
        return letters;
    }

    tree_node root, children[3], grandchild;
};

TEST_F(Tree, keeps_children_in_their_order)
{
    EXPECT_EQ(walk(), "abc");
    tree_add_child(&children[1], &grandchild);
    tree_remove(&children[1]);
    EXPECT_EQ(walk(), "ac");
    EXPECT_EQ(tree_first_child(&children[1]), &grandchild);
    tree_remove(&root);

    // Added again, a node starts without children.
    tree_add_child(&root, &children[1]);
    EXPECT_EQ(walk(), "acb");
    EXPECT_EQ(tree_first_child(&children[1]), nullptr);
}

TEST_F(Tree, takes_only_nodes)
{
    // Never initialised, so its cookie is still 0.
    tree_node stranger;
    EXPECT_HALT(tree_first_child(&stranger), "TREE_COOKIE == parent->cookie");
    // The root stays valid, so the halt comes from the check on the child found.
    children[0].cookie = 0;
    EXPECT_HALT(tree_first_child(&root), "TREE_COOKIE == first_child->cookie");
}
