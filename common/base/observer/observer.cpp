#include "common/base/observer/observer.h"

#include "common/base/memory/memory.h"
#include "kits/kernel/guards.h"

namespace {

std::uint64_t changes = 0;

// The node is the observer's first field.
Observer_t *observer_of(ATLISTENTRY *entry)
{
    return reinterpret_cast<Observer_t *>(entry);
}

// The caller holds the list's mutex.
template <typename Condition>
Observer_t *find_first(MLIST *observers, Condition condition)
{
    ATLISTENTRY *entry = ATListHead(&observers->list);
    while (entry && !condition(*observer_of(entry)))
        entry = ATListNext(&observers->list, entry);
    return observer_of(entry);
}

}  // namespace

Observer_t *observer_create(std::uint32_t key, Observer_t::update_function update)
{
    auto *dest = new (mem_system) Observer_t{
        .update = update,
        .copyFunc = observer_copy,
        .freeFunc = mem_free,
        .subject_observer_oid_key = key,
    };
    DBG_ASSERT(dest);
    return dest;
}

Observer_t *observer_copy(const Observer_t *src)
{
    DBG_ASSERT(src);
    return observer_create(src->subject_observer_oid_key, src->update);
}

Observer_t *observer_find(MLIST *observers, Observer_t::update_function update)
{
    DBG_ASSERT(update);
    if (!observers)
        return nullptr;
    mutex_guard guard{observers->mutex};
    return find_first(observers, [=](const Observer_t &o) { return o.update == update; });
}

void subject_init(Subject_t *subject, std::uint32_t key)
{
    subject->subject_observer_oid_key = key;
    MInitList(&subject->observers);
}

Subject_t *subject_init_once(Subject_t *subject, std::uint32_t key)
{
    if (subject->subject_observer_oid_key != key)
        subject_init(subject, key);
    return subject;
}

void subject_attach(Subject_t *subject, Observer_t *o)
{
    if (!o)
        return;
    DBG_ASSERT((&(o)->observer_node)->nextEntry == 0);
    DBG_ASSERT((&(o)->observer_node)->prevEntry == 0);
    MInsertTailList(&subject->observers, &o->observer_node);
}

int subject_detach(Subject_t *subject, Observer_t *observer)
{
    return observer ? MRemoveEntryList(&subject->observers, &observer->observer_node) : 0;
}

// A callback may change the list in any way, so each step searches from the start for the first
// observer that hasn't been notified of this change.
void subject_notify(Subject_t *subject)
{
    mutex_guard guard{subject->observers.mutex};
    std::uint64_t change = ++changes;
    auto unaware = [=](const Observer_t &o) { return o.last_change < change; };
    while (Observer_t *observer = find_first(&subject->observers, unaware)) {
        observer->last_change = change;
        observer->update(observer, subject);
    }
}

void subject_free_observers(Subject_t *subject)
{
    while (ATLISTENTRY *entry = MRemoveHeadList(&subject->observers)) {
        Observer_t *o = observer_of(entry);
        DBG_ASSERT(o->freeFunc);
        o->subject_observer_oid_key = 0;
        o->freeFunc(o);
    }
}
