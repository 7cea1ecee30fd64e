/*
 * Keeps doubly linked lists as circles that run through a head, with the links stored inside the
 * elements. An empty list is a head that points to itself, so inserting and removing need no
 * special case at the ends. Entries outside a list have null links, which removal sets and also
 * checks. Nothing here allocates or locks.
 */
#include "common/base/lists/list.h"

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"

namespace {

void link_between(ATLISTENTRY *before, ATLISTENTRY *entry, ATLISTENTRY *after)
{
    // In an empty list both neighbours are the head, which then points to the new entry in both
    // directions.
    entry->prevEntry = before;
    entry->nextEntry = after;
    before->nextEntry = entry;
    after->prevEntry = entry;
}

// Returns null at the list head, so that loops end there.
ATLISTENTRY *unless_head(const ATLISTENTRY *head, ATLISTENTRY *entry)
{
    return entry == head ? nullptr : entry;
}

}  // namespace

void ATInitEntry(ATLISTENTRY *pNode)
{
    DBG_ASSERT(pNode);
    *pNode = {};
}

void ATInitList(ATLISTENTRY *pListHead)
{
    DBG_ASSERT(pListHead);
    pListHead->nextEntry = pListHead->prevEntry = pListHead;
}

int ATIsListEmpty(const ATLISTENTRY *head)
{
    return head->nextEntry == head;
}

void ATInsertHeadList(ATLISTENTRY *pListHead, ATLISTENTRY *entry)
{
    DBG_ASSERT(pListHead);
    ATInsertAfterEntry(pListHead, entry);
}

void ATInsertTailList(ATLISTENTRY *pListHead, ATLISTENTRY *entry)
{
    DBG_ASSERT(pListHead);
    ATInsertBeforeEntry(pListHead, entry);
}

void ATInsertAfterEntry(ATLISTENTRY *position, ATLISTENTRY *entry)
{
    // Inserting after the head makes the entry the first, and inserting before it makes it the
    // last. The two list functions above rest on this.
    if (position && entry)
        link_between(position, entry, position->nextEntry);
}

void ATInsertBeforeEntry(ATLISTENTRY *position, ATLISTENTRY *entry)
{
    if (position && entry)
        link_between(position->prevEntry, entry, position);
}

ATLISTENTRY *ATRemoveHeadList(ATLISTENTRY *pListHead)
{
    DBG_ASSERT(pListHead);
    ATLISTENTRY *first = pListHead->nextEntry;
    if (first == pListHead)
        return nullptr;
    // The list was never initialised, or somebody has overwritten the entry's links.
    if (!first || !first->nextEntry) {
        dbg_printf("%s pNode 0x%x\n", __func__, first);
        return nullptr;
    }
    ATRemoveEntryList(first);
    return first;
}

ATLISTENTRY *ATRemoveTailList(ATLISTENTRY *pListHead)
{
    DBG_ASSERT(pListHead);
    // Null when the list is empty. Removal ignores null, so the caller gets it back as the sign of
    // an empty list.
    ATLISTENTRY *last = ATListTail(pListHead);
    ATRemoveEntryList(last);
    return last;
}

void ATRemoveEntryList(ATLISTENTRY *entry)
{
    // Null links mean that the entry is in no list, so removing it a second time does nothing.
    if (!entry || !entry->nextEntry || !entry->prevEntry)
        return;
    entry->prevEntry->nextEntry = entry->nextEntry;
    entry->nextEntry->prevEntry = entry->prevEntry;
    *entry = {};
}

ATLISTENTRY *ATListHead(const ATLISTENTRY *head)
{
    return unless_head(head, head->nextEntry);
}

ATLISTENTRY *ATListTail(const ATLISTENTRY *head)
{
    return unless_head(head, head->prevEntry);
}

ATLISTENTRY *ATListNext(const ATLISTENTRY *head, const ATLISTENTRY *entry)
{
    // A removed entry has null links and so ends the loop. A loop that removes entries must fetch
    // the next one first.
    return entry ? unless_head(head, entry->nextEntry) : nullptr;
}

ATLISTENTRY *ATListPrev(const ATLISTENTRY *head, const ATLISTENTRY *entry)
{
    return entry ? unless_head(head, entry->prevEntry) : nullptr;
}

int ATListCount(const ATLISTENTRY *head)
{
    int count = 0;
    // Walks the whole circle and stops just at the head, so the list must have been initialised.
    for (const ATLISTENTRY *entry = head->nextEntry; entry != head; entry = entry->nextEntry)
        ++count;
    return count;
}
