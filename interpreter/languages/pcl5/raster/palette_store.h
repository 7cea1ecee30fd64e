// palette_store.h: the palettes of a job: a store by ID, of which one is active, and a stack.
#pragma once

#include "interpreter/languages/pcl5/raster/palette.h"

// A list of palettes; each node holds a reference. The stack uses the front.
class PALLIST {
public:
    // The palette with this ID, or null. Valid until the list changes.
    RefPtr<PALETTE> *Find(int id);

    bool Insert(RefPtr<PALETTE> palette, int id);  // at the front; false without memory
    RefPtr<PALETTE> Remove(int id);                // the first with this ID, or null
    void Clear();

private:
    struct node {
        node *next;
        RefPtr<PALETTE> palette;
        int id;
    };

    node **link_to(int id);

    node *first = nullptr;
};

struct PALMGR {
    PALLIST stack, store;
    int activeID = 0;
};

void PALMGR_Free(PALMGR &manager);

// Null when memory was lacking. Change only what GetActiveForWrite() returns: it copies a palette
// that is shared.
PALETTE *PALMGR_GetActive(PALMGR &manager);
PALETTE *PALMGR_GetActiveForWrite(PALMGR &manager);

// These are false without memory, and for a null palette. PALMGR_InstallActive() hands the lasting
// settings of the old one on to the new one, which must exist.
bool PALMGR_Store(PALMGR &manager, RefPtr<PALETTE> palette, int id);
bool PALMGR_ReplaceActive(PALMGR &manager, RefPtr<PALETTE> palette);
bool PALMGR_InstallActive(PALMGR &manager, RefPtr<PALETTE> palette);
