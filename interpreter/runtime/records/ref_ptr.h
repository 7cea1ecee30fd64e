// ref_ptr.h: holds one reference to a counted record, and drops it on every way out.
//
// A function that takes a RefPtr by value takes over that reference, whatever its result:
//
//     context->DrawPatch(std::move(patch));           // hands the caller's reference over
//     context->DrawCharacter(RefShare(glyph), x, y);  // the caller keeps its own
#pragma once

#include <concepts>
#include <cstddef>
#include <utility>

#include "interpreter/runtime/records/ref_count.h"

template <class T>
class RefPtr {
public:
    RefPtr() = default;
    RefPtr(std::nullptr_t) {}
    RefPtr(const RefPtr &other) : object(other.object)
    {
        if (object)
            RefCountAdd(object);
    }
    RefPtr(RefPtr &&other) noexcept : object(other.take()) {}
    template <std::derived_from<T> Derived>
    RefPtr(RefPtr<Derived> &&other) noexcept : object(other.take())
    {
    }
    ~RefPtr()
    {
        if (object)
            RefCountRemove(object);
    }
    RefPtr &operator=(RefPtr other) noexcept
    {
        std::swap(object, other.object);
        return *this;
    }

    T *get() const { return object; }
    T *operator->() const { return object; }
    T &operator*() const { return *object; }
    explicit operator bool() const { return object != nullptr; }
    bool operator==(const RefPtr &) const = default;

    // Gives the reference to the caller, who must drop it with RefCountRemove().
    [[nodiscard]] T *take() { return std::exchange(object, nullptr); }

private:
    template <class U>
    friend RefPtr<U> RefAdopt(U *object);

    T *object = nullptr;
};

// Takes over a reference that the caller holds. `object` may be null.
template <class T>
RefPtr<T> RefAdopt(T *object)
{
    RefPtr<T> holder;
    holder.object = object;
    return holder;
}

// Adds a reference. `object` may be null.
template <class T>
RefPtr<T> RefShare(T *object)
{
    if (object)
        RefCountAdd(object);
    return RefAdopt(object);
}
