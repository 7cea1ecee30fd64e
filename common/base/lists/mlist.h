// mlist.h: the doubly linked list of list.h with a mutex, which each operation takes.
//
// To keep the list unchanged over several operations, hold its mutex around them.
#pragma once

#include "common/base/lists/list.h"
#include "kits/kernel/kernel.h"

struct MLIST {
    ATLISTENTRY list;
    tx_mutex mutex;
};

// Once, before anything else.
void MInitList(MLIST *list);
int MIsListEmpty(MLIST *list);

void MInsertHeadList(MLIST *list, ATLISTENTRY *entry);
void MInsertTailList(MLIST *list, ATLISTENTRY *entry);
void MInsertAfterEntry(MLIST *list, ATLISTENTRY *position, ATLISTENTRY *entry);
void MInsertBeforeEntry(MLIST *list, ATLISTENTRY *position, ATLISTENTRY *entry);

ATLISTENTRY *MRemoveHeadList(MLIST *list);
ATLISTENTRY *MRemoveTailList(MLIST *list);
// Removes the entry if it is on this list: returns 1, or 0 when it isn't.
int MRemoveEntryList(MLIST *list, ATLISTENTRY *entry);
// Takes the entry off without looking for it.
void MUnlinkEntry(MLIST *list, ATLISTENTRY *entry);

// Return null where the list ends. For the list's own head, where ATListNext() gives the first
// entry and ATListPrev() the last, MListNext() and MListPrev() return null too.
ATLISTENTRY *MListHead(MLIST *list);
ATLISTENTRY *MListTail(MLIST *list);
ATLISTENTRY *MListNext(MLIST *list, ATLISTENTRY *entry);
ATLISTENTRY *MListPrev(MLIST *list, ATLISTENTRY *entry);
int MListCount(MLIST *list);
