/*
 * Gives the functions of list.h a mutex: a list_guard on the stack takes it, the plain function
 * runs on the ring inside, and the guard's destructor lets go once the result is known.
 * MInitList() must have run first, as it creates the mutex. An owner may take a ThreadX mutex
 * again, so these calls also work for a thread that holds it around several of them. An entry that
 * is returned is no longer covered by the lock.
 */
#include "common/base/lists/mlist.h"

#include "common/base/debug/assert.h"

namespace {

// Halts when the mutex can't be taken, unlike mutex_guard.
class list_guard {
public:
    explicit list_guard(MLIST *list) : mutex_{list->mutex}
    {
        tx_status tx_res = tx_mutex_get(mutex_, TX_WAIT_FOREVER);
        DBG_ASSERT_VALUE(TX_SUCCESS == tx_res, tx_res);
    }
    ~list_guard() { tx_mutex_put(mutex_); }
    list_guard(const list_guard &) = delete;
    list_guard &operator=(const list_guard &) = delete;

private:
    tx_mutex &mutex_;
};

// Looks for the entry, and notices a ring that is damaged.
bool holds(const MLIST *pListHead, const ATLISTENTRY *pNode)
{
    for (ATLISTENTRY *next = pListHead->list.nextEntry; next != &pListHead->list;
         next = next->nextEntry) {
        // An entry that leads to itself would keep this loop going for ever.
        DBG_ASSERT(next != next->nextEntry);
        if (next == pNode)
            return true;
    }
    return false;
}

}  // namespace

void MInitList(MLIST *list)
{
    tx_mutex_create(list->mutex, "list mutex", false);
    ATInitList(&list->list);
}

int MIsListEmpty(MLIST *list)
{
    list_guard guard{list};
    return ATIsListEmpty(&list->list);
}

void MInsertHeadList(MLIST *list, ATLISTENTRY *entry)
{
    list_guard guard{list};
    ATInsertHeadList(&list->list, entry);
}

void MInsertTailList(MLIST *list, ATLISTENTRY *entry)
{
    list_guard guard{list};
    ATInsertTailList(&list->list, entry);
}

void MInsertAfterEntry(MLIST *pListHead, ATLISTENTRY *position, ATLISTENTRY *entry)
{
    // Comes before the guard, whose constructor already reads the list.
    DBG_ASSERT(pListHead);
    list_guard guard{pListHead};
    // The position isn't looked up: it must be on this list or be its head, since the mutex covers
    // no other ring.
    ATInsertAfterEntry(position, entry);
}

void MInsertBeforeEntry(MLIST *pListHead, ATLISTENTRY *position, ATLISTENTRY *entry)
{
    DBG_ASSERT(pListHead);
    list_guard guard{pListHead};
    ATInsertBeforeEntry(position, entry);
}

ATLISTENTRY *MRemoveHeadList(MLIST *list)
{
    list_guard guard{list};
    return ATRemoveHeadList(&list->list);
}

ATLISTENTRY *MRemoveTailList(MLIST *list)
{
    list_guard guard{list};
    return ATRemoveTailList(&list->list);
}

int MRemoveEntryList(MLIST *pListHead, ATLISTENTRY *pNode)
{
    DBG_ASSERT(pListHead && pNode);
    list_guard guard{pListHead};
    // The links are null until MInitList() has run, and the search would follow them.
    DBG_ASSERT(pListHead->list.nextEntry && pListHead->list.prevEntry);
    if (!holds(pListHead, pNode))
        return 0;
    DBG_ASSERT(pNode->nextEntry && pNode->prevEntry);
    ATRemoveEntryList(pNode);
    return 1;
}

void MUnlinkEntry(MLIST *list, ATLISTENTRY *entry)
{
    list_guard guard{list};
    // The entry must be on this list or on none: the mutex doesn't cover the neighbours it has
    // elsewhere.
    ATRemoveEntryList(entry);
}

ATLISTENTRY *MListHead(MLIST *list)
{
    list_guard guard{list};
    return ATListHead(&list->list);
}

ATLISTENTRY *MListTail(MLIST *list)
{
    list_guard guard{list};
    return ATListTail(&list->list);
}

ATLISTENTRY *MListNext(MLIST *head, ATLISTENTRY *entry)
{
    DBG_ASSERT(head);
    list_guard guard{head};
    return entry == &head->list ? nullptr : ATListNext(&head->list, entry);
}

ATLISTENTRY *MListPrev(MLIST *head, ATLISTENTRY *entry)
{
    DBG_ASSERT(head);
    list_guard guard{head};
    return entry == &head->list ? nullptr : ATListPrev(&head->list, entry);
}

int MListCount(MLIST *pListHead)
{
    DBG_ASSERT(pListHead);
    list_guard guard{pListHead};
    return ATListCount(&pListHead->list);
}
