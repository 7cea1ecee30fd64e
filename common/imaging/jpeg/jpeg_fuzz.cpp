// Whatever a file holds, decoding it ends, stays within its buffers and gives all memory back. Seed
// it with small JPEG files.
#include <cstdlib>
#include <cstring>

#include "common/imaging/jpeg/jpeg_decompress.h"
#include "machine/core/bus.h"
#include "testing/bare_board.h"

namespace {

constexpr int strip_lines = 24;
constexpr int most_pixels = 1'000'000;  // larger ones only take longer
constexpr int guard_size = 64;

// A session that has read the header. Null when it can't, or the image is too large.
jpeg_session_owner open_session(std::uint8_t *file, int size)
{
    jpeg_session_owner session{jpeg_create_session(nullptr, JPEG_SESS_MODE_DECODE)};
    const jpeg_info_t &info = session->info;
    if (jpeg_read_header(session.get(), {file, std::size_t(size)}) != 0 ||
        std::int64_t{info.image_width} * info.image_height > most_pixels)
        return nullptr;
    return session;
}

void decode(std::uint8_t *file, int size, bool auto_header)
{
    jpeg_session_owner session = open_session(file, size);
    if (!session)
        return;
    const jpeg_info_t &info = session->info;
    const int length = info.line_width * info.planes * strip_lines;
    const mem_owner<std::uint8_t> rows{jpeg_calloc_aligned(nullptr, length + guard_size)};
    jpeg_set_session_strip(session.get(),
                           jpeg_create_strip(info.line_width, info.planes, strip_lines, file, size,
                                             rows.get(), length));
    jpeg_set_session_int(session.get(), JPEG_SESS_AUTO_HEADER, auto_header);
    session->notify_ready = [](jpeg_session_t *, jpeg_area_t *area) { return area; };
    jpeg_decompress(session.get());
    constexpr std::uint8_t untouched[guard_size] = {};
    if (std::memcmp(rows.get() + length, untouched, guard_size) != 0)
        std::abort();
}

void turn(std::uint8_t *file, int size)
{
    if (!open_session(file, size))
        return;
    std::uint8_t *turned = nullptr;
    jpeg_sw_rotate(file, &turned, size);
    mem_free(turned);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    start_bare_board();
    jpegdrvr_init();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    const std::uint32_t in_use = mlimiter_by_name("syslimiter")->current;
    std::uint8_t *file = jpeg_calloc_aligned(nullptr, size + 1);
    std::memcpy(file, data, size);
    for (bool auto_header : {false, true})
        decode(file, static_cast<int>(size), auto_header);
    if (size % 8 == 0)  // some of the files are enough
        turn(file, static_cast<int>(size));
    mem_free(file);
    if (mlimiter_by_name("syslimiter")->current != in_use ||
        mlimiter_by_name("uncached")->current != 0 || machine::misuse_count() != 0)
        std::abort();
    return 0;
}
