/*
 * Reads a file's first bytes and picks the page's resolution, size and number of components out of
 * two segments, JFIF and baseline frame, refusing the file if one of these values is 0.
 */
#include "common/imaging/jpeg/jpeg_page_info.h"

#include <array>

#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/files/syscalls/gloss.h"
#include "common/imaging/jpeg/jpeg_header.h"

namespace {

constexpr std::size_t header_size = 2048;

// Returns the bytes read, or -1.
int read_beginning(const char *path, std::span<std::uint8_t> bytes, std::uint32_t &file_size)
{
    gloss_stat_t status;
    const int file = gloss_open(path, gloss_read_only);
    if (file < 0)
        return -1;
    const bool has_status = gloss_fstat(file, &status) == 0;
    const int count = has_status ? gloss_read(file, bytes.data(), bytes.size()) : -1;
    gloss_close(file);
    file_size = status.size;
    return count;
}

}  // namespace

int GetJpegParam(const char *path, jpeg_page_info &info)
{
    std::array<std::uint8_t, header_size> header;
    const int count = read_beginning(path, header, info.length);
    if (count < 0) {
        JPEG_ERROR("open file failed %s\n", path);
        return -1;
    }
    // A file shorter than the buffer leaves the rest of `header` unset, so the parser gets just
    // the bytes read.
    const byte_span file{header.data(), static_cast<std::size_t>(count)};
    byte_reader jfif{jpeg_find_segment(file, jpeg_app0, "JFIF")};
    jfif.skip(8);  // name, version, unit
    // This is the horizontal density; the vertical one after it isn't read.
    info.dpi = jfif.be16();
    // A progressive file has another frame marker, so this search finds no frame in it.
    byte_reader frame{jpeg_find_segment(file, jpeg_sof0)};
    frame.skip(1);  // bits of a sample
    info.height = frame.be16();
    info.width = frame.be16();
    info.components = frame.u8();
    if (info.dpi > 0 && info.width > 0 && info.height > 0 && info.components > 0)
        return 0;
    JPEG_ERROR("not jpeg\n");
    return -1;
}
