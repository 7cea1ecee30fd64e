/*
 * Checks order, removal and damaged links for plain lists, locked lists and singly linked queues
 * on two fixtures. Both turn entries into letters by their place in an array, so that a test
 * compares a whole list with a string such as "abcd". Each walk() also compares the links with one
 * another, which makes it a test of the structure as well as of the order.
 */
#include "common/base/lists/list.h"
#include "common/base/lists/mlist.h"
#include "common/base/lists/slist.h"
#include "testing/board_fixture.h"

class Lists : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        ATInitList(&head);
        MInitList(&shared);
    }

    // Returns the entries' letters in their order. Walking backwards must meet the same ones.
    std::string walk()
    {
        std::string forwards, backwards;
        for (auto *at = ATListHead(&head); at; at = ATListNext(&head, at))
            forwards += letter(at);
        for (auto *at = ATListTail(&head); at; at = ATListPrev(&head, at))
            backwards.insert(0, 1, letter(at));
        EXPECT_EQ(forwards, backwards);
        EXPECT_EQ(ATListCount(&head), static_cast<int>(forwards.size()));
        return forwards;
    }
    // Pointer subtraction gives the index, so the entry must lie in entries: &entries[2] gives 'a'
    // + 2, or 'c'.
    char letter(const ATLISTENTRY *entry) { return static_cast<char>('a' + (entry - entries)); }

    ATLISTENTRY head, entries[5];
    ATLISTENTRY &a = entries[0], &b = entries[1], &c = entries[2], &d = entries[3];
    MLIST shared;
};

TEST_F(Lists, keep_the_order_that_was_asked_for)
{
    EXPECT_EQ(walk(), "");
    ATInsertTailList(&head, &b);
    ATInsertHeadList(&head, &a);
    ATInsertAfterEntry(&b, &d);
    ATInsertBeforeEntry(&d, &c);
    EXPECT_EQ(walk(), "abcd");

    ATRemoveEntryList(&b);
    ATRemoveEntryList(&b);
    EXPECT_EQ(walk(), "acd");
    EXPECT_EQ(ATRemoveTailList(&head), &d);
    EXPECT_EQ(ATRemoveHeadList(&head), &a);
    // Null links show that a is on no list, as inserting it again requires.
    EXPECT_EQ(a.nextEntry, nullptr);
    // The head is a position too.
    ATInsertAfterEntry(&head, &a);
    ATInsertBeforeEntry(&head, &d);
    EXPECT_EQ(walk(), "acd");
}

TEST_F(Lists, survive_a_damaged_first_entry)
{
    ATInsertTailList(&head, &a);
    // The head still leads to a, but a leads nowhere. Taking it off would put a null into the
    // head, so the removal must refuse and change nothing.
    a.nextEntry = nullptr;
    EXPECT_EQ(ATRemoveHeadList(&head), nullptr);
    EXPECT_EQ(head.nextEntry, &a);
}

TEST_F(Lists, with_a_lock_remove_only_what_is_theirs)
{
    ATInsertTailList(&head, &a);
    MInsertTailList(&shared, &b);
    EXPECT_EQ(MRemoveEntryList(&shared, &a), 0);
    EXPECT_EQ(walk(), "a");
    EXPECT_EQ(MListNext(&shared, &shared.list), nullptr);
    EXPECT_EQ(MRemoveEntryList(&shared, &b), 1);
    EXPECT_EQ(MRemoveEntryList(&shared, &b), 0);

    MInsertTailList(&shared, &b);
    // b now leads to itself, so a search for c would never come back to the head. holds() has to
    // halt instead.
    b.nextEntry = &b;
    EXPECT_HALT(MRemoveEntryList(&shared, &c), "next != next->nextEntry");
    MLIST never_initialised;
    EXPECT_HALT(MRemoveEntryList(&never_initialised, &c),
                "pListHead->list.nextEntry && pListHead->list.prevEntry");
}

class Queues : public testing::Test {
protected:
    // Returns the nodes' letters in their order. The last one must be the tail.
    std::string walk()
    {
        std::string letters;
        slist_node *last = nullptr;
        for (slist_node *at = slist_head(&queue); at; at = at->next) {
            letters += static_cast<char>('a' + (at - nodes));
            last = at;
        }
        EXPECT_EQ(slist_tail(&queue), last);
        EXPECT_EQ(slist_is_empty(&queue), letters.empty());
        return letters;
    }

    slist_t queue;
    slist_node nodes[4];
    slist_node &a = nodes[0], &b = nodes[1], &c = nodes[2], &d = nodes[3];
};

TEST_F(Queues, lose_nodes_at_any_place)
{
    EXPECT_EQ(slist_pop_head(&queue), nullptr);
    EXPECT_EQ(slist_pop_tail(&queue), nullptr);
    slist_append(&queue, &b);
    slist_append(&queue, &c);
    slist_push_head(&queue, &a);
    slist_append(&queue, &d);
    EXPECT_EQ(walk(), "abcd");
    // b stands between a and c, so a->next isn't c and nothing may change.
    EXPECT_EQ(slist_remove_with_prev(&queue, &c, &a), 0);
    EXPECT_EQ(walk(), "abcd");
    EXPECT_EQ(slist_remove_with_prev(&queue, &c, &b), 1);
    // The search for a missing node ends with d, whose link is null and not c.
    EXPECT_EQ(slist_remove(&queue, &c), 0);
    // A null node would equal d's null link, so unlink_after() tests for it first.
    EXPECT_EQ(slist_remove(&queue, nullptr), 0);
    EXPECT_EQ(walk(), "abd");
    EXPECT_EQ(slist_pop_tail(&queue), &d);
    EXPECT_EQ(slist_remove(&queue, &a), 1);
    EXPECT_EQ(walk(), "b");
    EXPECT_EQ(slist_pop_tail(&queue), &b);
    EXPECT_EQ(walk(), "");
}
