// datafs_fuzz.cpp: whatever a gzip member holds, reading it ends, and pieces of it are the same in
// any order.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "common/base/memory/memory.h"
#include "common/files/datafs/datafs_zlib.h"

// The fuzzer takes the stream's memory from the host.
void *mem_malloc_limited(mlimiter_t *, std::uint32_t size, int, const char *, int)
{
    return std::malloc(size);
}
void *mem_calloc_limited(mlimiter_t *, std::uint32_t count, std::uint32_t size, int, const char *,
                         int)
{
    return std::calloc(count, size);
}
// Being noexcept, a null result makes the new expression yield null without running the
// constructor, which is what the null check in datafs_zstream_t::open() relies on.
void *operator new(std::size_t size, mlimiter_t *, const char *, int) noexcept
{
    return std::malloc(size);
}
void operator delete(void *pointer, mlimiter_t *, const char *, int) noexcept
{
    std::free(pointer);
}
void mem_free(void *pointer)
{
    std::free(pointer);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    // A small member can inflate to a huge size, so at most this much is read and compared.
    constexpr std::uint32_t most = 100'000;
    auto stream = datafs_zstream_t::open(data, size);
    if (!stream)
        return 0;
    std::vector<std::uint8_t> whole(most);
    std::int64_t length = stream->read(0, whole.data(), most);
    // Zero has to leave here as well, or end - 1 below would wrap around.
    if (length <= 0)
        return 0;
    std::uint8_t piece[700];
    auto end = static_cast<std::uint64_t>(length);
    // With 3000 bytes the offsets are 1500, 1000, 2999 and 0, so the stream has to go back, skip
    // ahead and go back to the start again.
    for (std::uint64_t at : {end / 2, end / 3, end - 1, std::uint64_t{0}}) {
        // Each offset lies below the length, so at least one byte is expected and a short count is
        // a mismatch.
        std::int64_t expected =
            std::min<std::int64_t>(sizeof(piece), length - static_cast<std::int64_t>(at));
        if (stream->read(at, piece, static_cast<std::uint32_t>(expected)) != expected ||
            std::memcmp(piece, whole.data() + at, static_cast<std::size_t>(expected)) != 0)
            std::abort();
    }
    return 0;
}
