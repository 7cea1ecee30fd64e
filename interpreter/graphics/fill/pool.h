// pool.h: the memory of the fill engine and the stroker.
//
// Every fill needs a few arrays for a moment. Their sizes are powers of two, and freed ones are
// kept for the next fill, so that a page of small shapes hardly asks the memory space. All states
// share the pool.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <type_traits>
#include <utility>

// Freed blocks are kept only between these two calls, which may be nested.
void NFmemPrologue();
void NFmemEpilogue();

// Null when the memory space has no more. A block is freed with the size that was asked for.
void *NFalloc(std::size_t size);
void NFfree(void *block, std::size_t size);

// Enlarges a block, which may move it. Null, with the old block kept, when there is no memory.
void *NFenlarge(void *block, std::size_t size, std::size_t newSize);

// How many bytes a request for `size` gets.
std::size_t NFblockSize(std::size_t size);

// A growing array. One that couldn't grow drops the element and remembers that, so that its user
// checks failed() once, before acting on the contents.
template <class T>
class NFarray {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    NFarray() = default;
    NFarray(NFarray &&other) noexcept { swap(other); }
    NFarray &operator=(NFarray other) noexcept
    {
        swap(other);
        return *this;
    }
    ~NFarray()
    {
        if (elements)
            NFfree(elements, capacity * sizeof(T));
    }

    bool failed() const { return hasFailed; }
    bool empty() const { return count == 0; }
    int size() const { return count; }

    T *begin() { return elements; }
    T *end() { return elements + count; }
    const T *begin() const { return elements; }
    const T *end() const { return elements + count; }
    T &operator[](int index) { return elements[index]; }
    const T &operator[](int index) const { return elements[index]; }
    T &back() { return elements[count - 1]; }
    const T &back() const { return elements[count - 1]; }

    bool push(T element)
    {
        if (count == capacity && !reserve(count + count / 4 + 1))
            return false;
        elements[count++] = element;
        return true;
    }

    void clear() { count = 0; }
    void truncate(const T *newEnd) { count = newEnd - elements; }

    template <class Predicate>
    void removeIf(Predicate unwanted)
    {
        truncate(std::remove_if(begin(), end(), unwanted));
    }

    // Makes room for so many elements. False without memory, and always after a failure.
    bool reserve(int wanted)
    {
        if (hasFailed)
            return false;
        if (wanted <= capacity)
            return true;
        wanted = NFblockSize(wanted * sizeof(T)) / sizeof(T);
        void *larger = elements ? NFenlarge(elements, capacity * sizeof(T), wanted * sizeof(T))
                                : NFalloc(wanted * sizeof(T));
        hasFailed = !larger;
        if (hasFailed)
            return false;
        elements = static_cast<T *>(larger);
        capacity = wanted;
        return true;
    }

    void swap(NFarray &other)
    {
        std::swap(elements, other.elements);
        std::swap(count, other.count);
        std::swap(capacity, other.capacity);
        std::swap(hasFailed, other.hasFailed);
    }

private:
    T *elements = nullptr;
    int count = 0;
    int capacity = 0;
    bool hasFailed = false;
};

// An insertion sort, for arrays that are nearly in order, as the edges of a sweep are from one row
// to the next. Where many edges cross at once it would take quadratic time, and gives way to a
// general sort.
template <class T, class Key>
void NFresort(NFarray<T> &array, Key T::*key)
{
    constexpr std::ptrdiff_t moves_per_element = 16;
    T *first = array.begin();
    std::ptrdiff_t moves_left = moves_per_element * array.size();
    for (int i = 1, count = array.size(); i < count; ++i) {
        if (!(first[i].*key < first[i - 1].*key))
            continue;
        T moved = first[i];
        int at = i;
        for (; at > 0 && moved.*key < first[at - 1].*key; --at)
            first[at] = first[at - 1];
        first[at] = moved;
        moves_left -= i - at;
        if (moves_left < 0)
            return std::sort(first, first + count,
                             [key](const T &a, const T &b) { return a.*key < b.*key; });
    }
}
