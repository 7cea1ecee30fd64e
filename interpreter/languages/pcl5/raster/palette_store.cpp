/*
 * Keeps palettes in singly linked lists whose nodes each own a reference, and hands out the active
 * one to read or to change. link_to() returns the pointer that leads to a node, so Find() and
 * Remove() unlink the first node like any other. The manager's functions find the active palette
 * in the store by activeID, and replace it through PALMGR_Store().
 */
#include "interpreter/languages/pcl5/raster/palette_store.h"

#include <memory>
#include <utility>

#include "interpreter/graphics/page/render_state.h"

PALLIST::node **PALLIST::link_to(int id)
{
    node **link = &first;
    while (*link && (*link)->id != id)
        link = &(*link)->next;
    return link;
}

// What is found moves to the front, so the active palette is found at once.
RefPtr<PALETTE> *PALLIST::Find(int id)
{
    node **link = link_to(id);
    if (!*link)
        return nullptr;
    node *found = std::exchange(*link, (*link)->next);
    found->next = std::exchange(first, found);
    return &found->palette;
}

// The list isn't searched for the ID, so a second palette with the same one hides the older until
// it is removed.
bool PALLIST::Insert(RefPtr<PALETTE> palette, int id)
{
    void *memory = palette ? PDI1alloc(sizeof(node)) : nullptr;
    if (memory)
        first = new (memory) node{first, std::move(palette), id};
    return memory != nullptr;
}

RefPtr<PALETTE> PALLIST::Remove(int id)
{
    node **link = link_to(id);
    if (!*link)
        return nullptr;
    node *removed = std::exchange(*link, (*link)->next);
    // The reference leaves the node before the node is destroyed, and passes to the caller.
    RefPtr<PALETTE> palette = std::move(removed->palette);
    std::destroy_at(removed);
    PDI1free(removed);
    return palette;
}

void PALLIST::Clear()
{
    while (first)
        Remove(first->id);
}

void PALMGR_Free(PALMGR &manager)
{
    manager.stack.Clear();
    manager.store.Clear();
    manager.activeID = 0;
}

PALETTE *PALMGR_GetActive(PALMGR &manager)
{
    RefPtr<PALETTE> *active = manager.store.Find(manager.activeID);
    return active ? active->get() : nullptr;
}

PALETTE *PALMGR_GetActiveForWrite(PALMGR &manager)
{
    PALETTE *active = PALMGR_GetActive(manager);
    if (!active || active->refCount == 1)
        return active;
    // The store takes a reference of its own, so the returned pointer outlives `copy`.
    RefPtr<PALETTE> copy = PALETTE_Copy(*active);
    return PALMGR_Store(manager, copy, manager.activeID) ? copy.get() : nullptr;
}

bool PALMGR_Store(PALMGR &manager, RefPtr<PALETTE> palette, int id)
{
    // A null palette skips the search and is refused by Insert(), so what is stored under the ID
    // stays.
    RefPtr<PALETTE> *stored = palette ? manager.store.Find(id) : nullptr;
    if (!stored)
        return manager.store.Insert(std::move(palette), id);
    *stored = std::move(palette);
    return true;
}

bool PALMGR_ReplaceActive(PALMGR &manager, RefPtr<PALETTE> palette)
{
    if (!PALMGR_Store(manager, std::move(palette), manager.activeID))
        return false;
    PDI1nr.foregroundIndex = -1;
    return true;
}

bool PALMGR_InstallActive(PALMGR &manager, RefPtr<PALETTE> palette)
{
    // Comes before the replacement, which may free the old palette.
    if (const PALETTE *active = PALMGR_GetActive(manager))
        PALETTE_CopySettings(*active, *palette);
    return PALMGR_ReplaceActive(manager, std::move(palette));
}
