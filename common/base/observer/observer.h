// observer.h: notifies observers when a subject changes.
//
// A producer keeps a subject: a record derived from Subject_t with its newest data. A consumer
// attaches an observer, whose callback reads the data through the subject's getters. Callbacks run
// in the producer's thread, in the order of attachment; they may attach and detach, themselves too.
// The lock of the subject's list is held meanwhile, so other threads that want it wait.
#pragma once

#include <cstdint>

#include "common/base/debug/assert.h"
#include "common/base/lists/mlist.h"

// Every kind of subject and every purpose of an observer has a key, checked on use, so that a
// pointer to something else is caught at once.
#define VALIDATE_OBJECT_KEY(pointer, type, field, key)                                             \
    DBG_ASSERT_TEXT("VALIDATE_OBJECT_KEY(" #pointer ", " #type ", " #field ", " #key ")",          \
                    (pointer) && static_cast<const type *>(pointer)->field == (key))

struct Subject_t {
    std::uint32_t subject_observer_oid_key = 0;
    MLIST observers;
};

struct Observer_t {
    using update_function = void (*)(Observer_t *observer, Subject_t *subject);

    ATLISTENTRY observer_node;  // null links: attached to no subject
    update_function update = nullptr;
    Observer_t *(*copyFunc)(const Observer_t *observer) = nullptr;
    void (*freeFunc)(void *observer) = nullptr;
    std::uint32_t subject_observer_oid_key = 0;
    std::uint64_t last_change = 0;  // the newest change that it was told of
};

// --- observers

// This and observer_copy() halt when memory is short. mem_free() frees an observer that is attached
// to no subject.
Observer_t *observer_create(std::uint32_t key, Observer_t::update_function update);
// The copy is attached to no subject.
Observer_t *observer_copy(const Observer_t *observer);
// The first observer with that callback, or null.
Observer_t *observer_find(MLIST *observers, Observer_t::update_function update);

// --- subjects

void subject_init(Subject_t *subject, std::uint32_t key);
// For a static subject that observers may attach to before its module starts. Returns the subject.
Subject_t *subject_init_once(Subject_t *subject, std::uint32_t key);
// The observer must be attached to no subject. A null one is ignored, here and below.
void subject_attach(Subject_t *subject, Observer_t *observer);
// Returns 1, or 0 when the observer wasn't attached to this subject.
int subject_detach(Subject_t *subject, Observer_t *observer);
// Notifies all observers. Store the new data first.
void subject_notify(Subject_t *subject);
// Frees all observers by their `freeFunc`, for a subject that ends before them.
void subject_free_observers(Subject_t *subject);
