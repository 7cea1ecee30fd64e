// Whatever a body holds, reading it ends, and gives the same parts however it is cut.
#include <cstdint>
#include <cstdlib>

#include "common/network/web/multipart_fixture.h"

namespace {

std::optional<http_pairs> read(std::string_view body, std::size_t piece_size)
{
    multipart_reader reader{"multipart/form-data; boundary=B", in_pieces(body, piece_size)};
    constexpr std::size_t limit = 3000;  // so that some bodies are too large
    return reader.read_all(limit);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    std::string_view body{reinterpret_cast<const char *>(data), size};
    if (read(body, size) != read(body, 1 + size % 7))
        std::abort();
    return 0;
}
