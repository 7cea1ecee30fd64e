// Whatever text arrives, the decoders agree with each other and stay within their room.
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "common/base/digest/base64.h"

// The fuzzer takes the decoders' memory from the host.
void *mem_malloc_limited(struct mlimiter_t *, std::uint32_t size, int, const char *, int)
{
    return std::malloc(size);
}

void mem_free(void *pointer)
{
    std::free(pointer);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    std::vector<std::uint8_t> streamed(size / 4 * 3 + 1);
    base64_input from{data, size};
    base64_output to{streamed.data(), -1};
    int length = base64_decode_stream(base64_read_memory, &from, base64_write_memory, &to);

    char *text = base64_decode_alloc(reinterpret_cast<const char *>(data), size);
    bool whole = size % 4 == 0;  // only base64_decode_alloc() takes a last group that isn't
    if (text && whole && (length < 0 || std::memcmp(text, streamed.data(), length) != 0))
        std::abort();
    mem_free(text);

    char *encoded = base64_encode_alloc(data, size);
    std::string back(size + 3, '\0');
    if (base64_decode_string(back.data(), encoded) != static_cast<int>(size) ||
        std::memcmp(back.data(), data, size) != 0)
        std::abort();
    mem_free(encoded);
    return 0;
}
