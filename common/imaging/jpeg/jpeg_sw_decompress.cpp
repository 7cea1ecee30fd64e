// jpeg_sw_decompress.cpp: decoding and turning with the software library.
#include <algorithm>
#include <cstring>

#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/imaging/jpeg/jpeg_decompress.h"
#include "kits/board/cpu.h"
#include "kits/kernel/outside.h"
#include "ports/libjpeg/libjpeg_port.h"

namespace {

constexpr int rgb_planes = 3;
constexpr int cmyk_planes = 4, black_plane = 3;
constexpr std::uint8_t white = 0xFF;
// In bytes, for a turned file that is longer than its source. Nothing depends on the number.
constexpr int growth_step = 10204;

// A file in memory, and whatever the session's req_more_src callback adds to it.
class file_reader : public libjpeg_reader, private jpeg_source_mgr, private jpeg_progress_mgr {
public:
    file_reader(jpeg_session_t *session, const void *buffer, int length);

    // Within trap.run().
    void read_header();
    // Gray files stay at one plane. CMYK files count as three, since read_row() turns them into
    // RGB.
    int planes() const { return num_components == 1 ? 1 : rgb_planes; }
    // The product needs 64 bits: 65535 x 65535 is 4294836225, beyond a 32-bit int.
    bool has_too_many_pixels() const
    {
        return std::int64_t{image_width} * image_height > jpeg_most_pixels;
    }

private:
    void refill();
    void skip(std::size_t count);
    void watch();

    jpeg_session_t *session_;  // null when only the header is read
};

// The object is the decoder, its data source and its progress monitor at once, so the callbacks
// get back to it by a cast from the pointer that the library hands them.
file_reader::file_reader(jpeg_session_t *session, const void *buffer, int length)
    : jpeg_source_mgr{}, jpeg_progress_mgr{}, session_{session}
{
    next_input_byte = static_cast<const JOCTET *>(buffer);
    // A null buffer or a negative length counts as no data, and the library's first read then
    // leads to refill().
    bytes_in_buffer = buffer ? std::max(length, 0) : 0;
    JPEG_NOTE("src nextbyte:%#x, bytesinbuf:%d\n", buffer, length);
    init_source = term_source = [](j_decompress_ptr) {};
    fill_input_buffer = [](j_decompress_ptr reader) -> boolean {
        static_cast<file_reader *>(reader)->refill();
        return TRUE;
    };
    // The count is signed, and a negative one would become a huge std::size_t.
    skip_input_data = [](j_decompress_ptr reader, long count) {
        static_cast<file_reader *>(reader)->skip(std::max(count, 0l));
    };
    resync_to_restart = jpeg_resync_to_restart;
    progress_monitor = [](j_common_ptr reader) {
        static_cast<file_reader *>(reader->progress)->watch();
    };
    src = this;
    progress = this;
}

void file_reader::refill()
{
    JPEG_NOTE("jpeg.swdecompress: >>cb>> %s\n", "fill_input_buffer");
    jpeg_area_t area{};
    // A reader without a session has nobody to ask, so for it the header must lie entirely within
    // the first buffer. An empty area counts as the end of the file, too, as the library needs at
    // least one byte after a refill.
    if (!session_ || !session_->req_more_src ||
        session_->req_more_src(session_, &area, false) == jpeg_no_more_input || !area.buffer ||
        area.bytes <= 0)
        trap.fail("Premature end of input file");
    next_input_byte = area.buffer;
    bytes_in_buffer = area.bytes;
}

void file_reader::skip(std::size_t count)
{
    JPEG_NOTE("jpeg.swdecompress: >>cb>> %s num_bytes:%d\n", "skip_input_data", count);
    // The gap may span several areas: to skip 300 bytes with 100 in the buffer, 200 remain for the
    // next area. If the count equals what is left, the buffer ends up empty and the library asks
    // for more at its next read.
    while (count > bytes_in_buffer) {
        count -= bytes_in_buffer;
        refill();
    }
    next_input_byte += count;
    bytes_in_buffer -= count;
}

// The library calls this for each row, and for each MCU row of each scan.
void file_reader::watch()
{
    cpu_relax();
    // A progressive file can hold very many short scans, and each costs a pass over the whole
    // image.
    if (input_scan_number > jpeg_most_scans)
        trap.fail("Too many scans");
    // Cancelling works only until the first row is out, which for a progressive file includes the
    // reading of its scans. The session isn't null here, because reading just a header doesn't
    // call the monitor.
    if (output_scanline == 0 && session_->is_cancelled && session_->is_cancelled(session_))
        trap.fail("Cancelled");
}

void file_reader::read_header()
{
    // With TRUE, a file that holds only tables and no image is an error.
    jpeg_read_header(this, TRUE);
    if (jpeg_color_space == JCS_UNKNOWN)
        trap.fail("Unknown colour space");
}

// Files with Adobe's marker hold the inks inverted.
void cmyk_to_rgb(byte_span cmyk, std::uint8_t *rgb, bool is_inverted)
{
    // XOR with 255 is the same as 255 - x. After it, 255 means no ink and 0 full ink, whichever
    // way the file stores them.
    const std::uint8_t flip = is_inverted ? 0 : white;
    for (std::size_t at = 0; at < cmyk.size(); at += cmyk_planes) {
        const unsigned light = cmyk[at + black_plane] ^ flip;
        // Each colour is dimmed by the light that black lets through, and rounded. With inks as
        // stored, cyan 55 and black 155 give 200 and 100, and (200 * 100 + 127) / 255 is 78.
        for (int plane = 0; plane < rgb_planes; ++plane)
            *rgb++ =
                static_cast<std::uint8_t>(((cmyk[at + plane] ^ flip) * light + white / 2) / white);
    }
}

// `cmyk_row` is empty for files in other colours.
void read_row(file_reader &reader, std::span<std::uint8_t> cmyk_row, std::span<std::uint8_t> row)
{
    JSAMPROW target = cmyk_row.empty() ? row.data() : cmyk_row.data();
    jpeg_read_scanlines(&reader, &target, 1);
    if (!cmyk_row.empty())
        cmyk_to_rgb(cmyk_row, row.data(), reader.saw_Adobe_marker);
    // The row is as long as the stride, so what follows the image is padding: with 100 pixels in a
    // stride of 112 and three planes, the last 36 bytes. decode() makes sure that the stride isn't
    // shorter than the image.
    std::ranges::fill(row.subspan(reader.output_width * reader.planes()), white);
}

// Within trap.run().
void decode(jpeg_session_t &session, file_reader &reader)
{
    reader.read_header();
    // In pixels, not bytes. It comes from the session and not from the header just read, so the
    // two are compared before a row is written.
    const int stride = session.info.mcu_aligned_image_width + session.video_line_padding;
    // This must precede jpeg_start_decompress(), which allocates its buffers by the image's size.
    if (reader.has_too_many_pixels())
        reader.trap.fail("Too many pixels");
    if (stride < static_cast<int>(reader.image_width) || !session.setup.strip)
        reader.trap.fail("The strip doesn't suit the image");
    jpeg_start_decompress(&reader);

    std::span<std::uint8_t> cmyk_row;
    // The library doesn't convert CMYK to RGB itself, so such rows go through a buffer of their
    // own. It belongs to the library's image pool, and there is nothing to free here, even after a
    // failure.
    if (reader.output_components == cmyk_planes) {
        const JDIMENSION size = reader.output_width * cmyk_planes;
        auto *common = reinterpret_cast<j_common_ptr>(static_cast<j_decompress_ptr>(&reader));
        cmyk_row = {*reader.mem->alloc_sarray(common, JPOOL_IMAGE, size, 1), size};
    }
    const int row_bytes = stride * reader.planes();
    jpeg_area_t room{session.destination().buffer, stride, session.setup.strip->lines,
                     session.destination().length};
    for (int left = static_cast<int>(reader.output_height); left > 0;) {
        // The smallest of the three limits counts: with 50 lines left, a strip of 16 and 18000
        // bytes for rows of 1200, 15 lines are decoded.
        const int lines = std::min({left, room.lines, room.bytes / row_bytes});
        // Without this check, room for less than one row would keep the loop from ever ending.
        if (!room.buffer || lines < 1)
            reader.trap.fail("No room for the output");
        for (int i = 0; i < lines; ++i)
            read_row(reader, cmyk_row, {room.buffer + i * row_bytes, std::size_t(row_bytes)});
        left -= lines;
        session.lines_consumed += lines;
        session.bytes_generated += lines * row_bytes;
        // Set before notify_ready, so that the callback can see that this strip is the last.
        session.setup.strip->last = left == 0;
        if (!session.notify_ready)
            continue;
        // The same variable first tells the callback what has been filled, then takes the room for
        // the next strip.
        room = {room.buffer, stride, lines, lines * row_bytes};
        const jpeg_area_t *next = session.notify_ready(&session, &room);
        // Null ends the decoding early but isn't a failure: jpeg_sw_decompress() still calls
        // notify_done and returns 0.
        if (!next)
            return;
        room = *next;
    }
}

bool can_be_turned(const void *file, int length)
{
    file_reader reader{nullptr, file, length};
    return reader.trap.run([&] { reader.read_header(); }) && !reader.has_too_many_pixels();
}

}  // namespace

int jpeg_sw_read_header(jpeg_session_t *session, const void *buffer, int length)
{
    file_reader reader{nullptr, buffer, length};
    if (!session || !reader.trap.run([&] { reader.read_header(); }))
        return -1;
    jpeg_info_t &info = session->info;
    // The aligned sizes equal the plain ones here, as decode() writes rows of any width and needs
    // no whole MCUs.
    info.image_width = info.mcu_aligned_image_width = info.line_width = reader.image_width;
    info.image_height = info.mcu_aligned_image_height = reader.image_height;
    // With blocks of 8 x 8, a sampling factor of 2 gives an MCU side of 16.
    info.mcu_width = reader.max_h_samp_factor * jpeg_block_side;
    info.mcu_height = reader.max_v_samp_factor * jpeg_block_side;
    info.planes = reader.planes();
    return 0;
}

int jpeg_sw_decompress(jpeg_session_t *session)
{
    if (!session)
        return -1;
    JPEG_NOTE("jpeg.swdecompress: %s(%#x) %d x %d (%d bpp)\n", __func__, session,
              session->info.image_width, session->info.image_height, session->info.planes);
    session->lines_consumed = session->bytes_generated = 0;
    file_reader reader{session, session->source().buffer, session->source().length};
    // A failure can come after some strips have already gone to notify_ready, so the client can't
    // take those for a whole image. Exactly one of notify_error and notify_done is called, if it
    // is set.
    if (!reader.trap.run([&] { decode(*session, reader); })) {
        if (session->notify_error)
            session->notify_error(session);
        JPEG_LOG(LOG_CRIT, "jpeg.swdecompress: JPEG-ERROR: %s\n", reader.trap.message());
        JPEG_LOG(LOG_CRIT, "jpeg.swdecompress: FATAL JPEG ERROR\n");
        return -1;
    }
    if (session->notify_done)
        session->notify_done(session);
    return 0;
}

// `destination` itself must not be null. A block that it points to must hold at least `length`
// bytes and come from mem_malloc()'s kind of memory, because it may be freed and replaced here.
int jpeg_sw_rotate(const void *source, std::uint8_t **destination, int length, int *turned_length)
{
    JPEG_NOTE("jpeg.swdecompress: %s src:%#x dst:%#x len:%d\n", __func__, source, *destination,
              length);
    // The result is collected here first, so the caller's block stays untouched if turning fails.
    std::vector<std::uint8_t> turned;
    if (can_be_turned(source, length)) {
        outside_call([&] {
            turned = libjpeg_turn_clockwise(
                {static_cast<const std::uint8_t *>(source), std::size_t(length)});
        });
    }
    if (turned.empty()) {
        JPEG_NOTE("jpeg.swdecompress: %s: transformation not performed\n", __func__);
        return -1;
    }
    const int size = static_cast<int>(turned.size());
    // The caller's block is kept while the result fits into `length`. Otherwise the excess is
    // rounded up: 50000 bytes that grow to 52000 get a block of 50000 + 10204 = 60204.
    if (!*destination || size > length) {
        std::uint8_t *block = jpeg_calloc_aligned(
            nullptr, length + jpeg_round_up(std::max(size - length, 0), growth_step));
        if (!block)
            return -1;
        // Freed only once the new block exists, so that the caller still has the old one when
        // memory is short.
        mem_free(*destination);
        *destination = block;
    }
    std::memcpy(*destination, turned.data(), turned.size());
    if (turned_length)
        *turned_length = size;
    return 0;
}
