// list.h: doubly linked lists of records that carry their own links. Nothing is allocated or owned.
//
// The owner of a list serialises all access to it; mlist.h has lists with a lock of their own.
#pragma once

// A record's link, or the head of a list. The links of an entry that is on no list are null; a head
// and its entries form a ring.
struct ATLISTENTRY {
    ATLISTENTRY *nextEntry = nullptr;
    ATLISTENTRY *prevEntry = nullptr;
};

void ATInitEntry(ATLISTENTRY *entry);
void ATInitList(ATLISTENTRY *head);
int ATIsListEmpty(const ATLISTENTRY *head);

// The entry must be on no list. The head serves as a position too: what is inserted after it
// becomes the first, and before it the last.
void ATInsertHeadList(ATLISTENTRY *head, ATLISTENTRY *entry);
void ATInsertTailList(ATLISTENTRY *head, ATLISTENTRY *entry);
void ATInsertAfterEntry(ATLISTENTRY *position, ATLISTENTRY *entry);
void ATInsertBeforeEntry(ATLISTENTRY *position, ATLISTENTRY *entry);

// Return the entry that was taken off, or null when the list is empty.
ATLISTENTRY *ATRemoveHeadList(ATLISTENTRY *head);
ATLISTENTRY *ATRemoveTailList(ATLISTENTRY *head);
// Takes the entry off whatever list it is on, if any.
void ATRemoveEntryList(ATLISTENTRY *entry);

// Return null where the list ends.
ATLISTENTRY *ATListHead(const ATLISTENTRY *head);
ATLISTENTRY *ATListTail(const ATLISTENTRY *head);
ATLISTENTRY *ATListNext(const ATLISTENTRY *head, const ATLISTENTRY *entry);
ATLISTENTRY *ATListPrev(const ATLISTENTRY *head, const ATLISTENTRY *entry);

// Walks the whole list.
int ATListCount(const ATLISTENTRY *head);
