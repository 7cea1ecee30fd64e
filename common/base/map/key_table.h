// key_table.h: constant tables that name objects: an array of names and an array of objects in the
// same order, each closed by a null pointer.
#pragma once

#include "common/base/debug/assert.h"

template <typename Object>
using key_table_t = Object *const *;

// Returns the object at that place, or null outside the table.
template <typename Object>
Object *key_table_at(int index, key_table_t<Object> table)
{
    DBG_ASSERT(table);
    for (int i = 0; table[i]; ++i) {
        if (i == index)
            return table[i];
    }
    return nullptr;
}

const char *key_table_string_at(int index, key_table_t<const char> names);
// The case of letters doesn't count. Returns -1 when the name is unknown.
int key_table_index_of(const char *name, key_table_t<const char> names);

// Returns the object's first name, or null. `stab` has the names, and `otab` the objects.
template <typename Object>
const char *key_table_name_of(const Object *object, key_table_t<const char> stab,
                              key_table_t<Object> otab)
{
    DBG_ASSERT(stab);
    DBG_ASSERT(otab);
    for (int i = 0; otab[i]; ++i) {
        if (otab[i] == object)
            return key_table_string_at(i, stab);
    }
    return nullptr;
}

// Both tables together.
template <typename Object>
struct keyed_table {
    key_table_t<const char> names;
    key_table_t<Object> objects;

    Object *at(int index) const { return key_table_at<Object>(index, objects); }
    const char *name_at(int index) const { return key_table_string_at(index, names); }
    int index_of(const char *name) const { return key_table_index_of(name, names); }
    Object *by_name(const char *name) const { return at(index_of(name)); }
    const char *name_of(const Object *object) const
    {
        return key_table_name_of<Object>(object, names, objects);
    }
};
