// list.h: records linked by their `next`, in the order in which they came.
#pragma once

template <class T>
void listAppend(T *&head, T *record)
{
    T **end = &head;
    while (*end)
        end = &(*end)->next;
    record->next = nullptr;
    *end = record;
}

// False when the record isn't in the list.
template <class T>
bool listRemove(T *&head, T *record)
{
    for (T **link = &head; *link; link = &(*link)->next)
        if (*link == record) {
            *link = record->next;
            return true;
        }
    return false;
}
