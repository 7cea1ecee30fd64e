// ring.h: a first-in, first-out ring of fixed size. It has no lock: an owner who shares it with an
// interrupt handler masks interrupts.
#pragma once

#include <array>

#include "common/base/debug/assert.h"

// Holds one entry less than it has slots. One more halts.
template <class T, unsigned slots>
class ring {
public:
    bool is_empty() const { return first_ == end_; }
    unsigned count() const { return (end_ + slots - first_) % slots; }

    void push(const T &value)
    {
        DBG_ASSERT_TEXT("next != read", count() + 1 < slots);
        entries_[end_] = value;
        end_ = (end_ + 1) % slots;
    }

    // A default value when the ring is empty.
    T pop()
    {
        if (is_empty())
            return {};
        const T value = entries_[first_];
        first_ = (first_ + 1) % slots;
        return value;
    }

    // What was pushed last. Only for a ring that isn't empty.
    T &back() { return entries_[(end_ + slots - 1) % slots]; }

    template <class Visitor>
    void for_each(Visitor visit) const
    {
        for (unsigned i = first_; i != end_; i = (i + 1) % slots)
            visit(entries_[i]);
    }

private:
    std::array<T, slots> entries_{};
    unsigned first_ = 0;
    unsigned end_ = 0;
};
