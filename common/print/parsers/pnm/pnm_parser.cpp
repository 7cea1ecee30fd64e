/*
 * Turns a raw PNM image from a pipe into JPEG files, one for each strip, on a parser thread of its
 * own. PNM_parser_main() waits for a grant, pnmParse() checks the header, and encode_image() then
 * reads and compresses strip after strip through one pair of buffers and one codec session. The
 * codec reports each finished strip to _encoder_done_cb(), which has to save it before the next
 * strip reuses the buffer. A failure anywhere makes the main function drop the rest of the job.
 */
#include "common/print/parsers/pnm/pnm_parser.h"

#include <algorithm>
#include <cstdio>
#include <optional>
#include <string>

#include "common/base/memory/mlimiter.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/jpeg/debug/jpeg_cmd.h"
#include "common/devices/jpeg/session/jpeg_log.h"  // puts the function's name in place of "%s()"
#include "common/files/syscalls/gloss.h"
#include "common/files/whole_files/files.h"
#include "common/imaging/jpeg/jpeg_compress.h"
#include "common/print/parsers/support/parser_input.h"
#include "common/print/parsers/support/parser_thread.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

constexpr parser_language languages[] = {{"PNM"}};
constexpr parser_identity identity{.thread_name = "tJpegEncodePNM",
                                   .queue_name = "qJpegEncodePNM",
                                   .module = PNMPARSERID,
                                   .languages = languages,
                                   .stack_size = 128 * KiB};

constexpr std::uint32_t io_timeout_seconds = 5;
constexpr int parse_done = -2;  // shows in the log
constexpr std::size_t read_size = 512;
// In bytes, with all four line ends. The header is peeked at before it is taken, up to one byte
// more than this, which stays well within the input buffer of read_size bytes.
constexpr std::size_t longest_header = 104;
constexpr int header_lines = 4;
constexpr int color_type = 6;
// Keeps within the 16 bits that JPEG has for each dimension. It also bounds the int arithmetic on
// strips: the widest colour row has 196500 bytes, and a row of MCUs 16 times that, 3144000.
constexpr int most_pixels = 65500;  // in each direction
constexpr int most_strip_bytes = 1 * MiB;
constexpr int room_for_header = 2 * KiB;  // of the JPEG file
constexpr int packing = 1;                // the codec doesn't use it
constexpr int quality = 98;

struct {
    parser_thread thread;
    int files = 0;  // of this job
} parser;

struct pnm_header {
    int type, width, height;

    int jpeg_pnm_components() const { return type == color_type ? 3 : 1; }
    int jpeg_pnm_mcu_size() const { return type == color_type ? 16 : 8; }
    int row_bytes() const { return width * jpeg_pnm_components(); }
};

// Reads nothing unless the header can be used.
std::optional<pnm_header> _parse_pnm_header(parser_input &input)
{
    std::string text;
    int lines = 0;
    while (lines < header_lines) {
        // Looks one byte further each time without consuming anything. Getting no more than last
        // time means that the input has ended or stalled.
        const byte_span seen = input.peek(text.size() + 1);
        if (seen.size() == text.size()) {
            JPEG_NOTE("jpeg.pnm: PNM: read %d of %d bytes desired\n", seen.size(), longest_header);
            return std::nullopt;
        }
        if (seen.size() > longest_header)
            return std::nullopt;
        text += static_cast<char>(seen.back());
        if (text.back() == '\n')
            ++lines;
    }
    // The index of the second line end; both searches succeed because the text holds four. In
    // "P5\n# x\n640 480\n255\n" it is 6, and sscanf() skips that line end before it reads 640 and
    // 480. The fourth line is counted but not evaluated.
    const std::size_t end_of_comment = text.find('\n', text.find('\n') + 1);
    pnm_header header{};
    // Six digits at most keep the numbers far from overflowing an int, so the limits can be
    // checked afterwards.
    if (std::sscanf(text.c_str(), "P%6d", &header.type) != 1 ||
        std::sscanf(text.c_str() + end_of_comment, "%6d %6d", &header.width, &header.height) != 2 ||
        std::min(header.width, header.height) < 1 ||
        std::max(header.width, header.height) > most_pixels)
        return std::nullopt;
    input.take(text.size());
    return header;
}

// The file's bytes lie in the strip's coded buffer, which the session only borrows. The result is
// 0 when saving is switched off or has worked, and -1 when the file can't be written.
int _encoder_done_cb(jpeg_session_t *session)
{
    const std::uint8_t *file = session->destination().buffer;
    JPEG_NOTE("jpeg.pnm: %s(%#x) --CBdone-- notification\n", __func__, session);
    JPEG_NOTE("jpeg.pnm: %s() generated %d bytes @ %#x (from %d)\n", __func__,
              session->bytes_generated, file, session->source().length);
    if (!jpeg_save_images)
        return 0;
    char path[40];
    // Numbers start again at 1 with each job, so a file left by an earlier job is replaced.
    dbg_snprintf(path, sizeof path, "%s/enc.%d.jpg", jpeg_image_folder, ++parser.files);
    gloss_unlink(path);  // since the next call appends
    if (file_write_all(path, file, session->bytes_generated) == 0)
        return 0;
    JPEG_ERROR("jpeg.pnm: %s() err 'failed to open %s'\n", __func__, path);
    return -1;
}

struct strip_buffers {
    int lines;
    mem_owner<std::uint8_t> raw, coded;
    int coded_size;
};

// Takes fewer rows of MCUs when memory is short. Without room for one, the buffers are null.
strip_buffers allocate_strip(const pnm_header &header)
{
    const int mcu = header.jpeg_pnm_mcu_size();
    // A colour image of 1000 x 1000 has rows of 3000 bytes: 1 MiB holds 349 of them, which makes
    // 21 rows of MCUs or 336 lines. Its strips then have 336, 336 and 328 lines.
    const int wanted =
        std::min(most_strip_bytes / header.row_bytes(), jpeg_round_up(header.height, mcu));
    // At least one row of MCUs is tried, even if it is larger than the limit. After a failure the
    // number is halved, here 21, 10, 5, 2, 1, and the division of 1 by 2 ends the loop. What a
    // failed round did get is released before the next, smaller one.
    for (int mcu_rows = std::max(wanted / mcu, 1); mcu_rows > 0; mcu_rows /= 2) {
        const int size = mcu_rows * mcu * header.row_bytes();
        // At this quality, noise takes more room than its pixels.
        const int coded_size =
            jpeg_round_up(2 * size + room_for_header, cpu_get_dcache_line_size());
        strip_buffers strip{.lines = mcu_rows * mcu,
                            .raw = mem_owner<std::uint8_t>{jpeg_calloc_aligned(nullptr, size)},
                            .coded =
                                mem_owner<std::uint8_t>{jpeg_calloc_aligned(nullptr, coded_size)},
                            .coded_size = coded_size};
        if (strip.raw && strip.coded) {
            JPEG_NOTE("jpeg.pnm: %s() buffer %d bytes @ %#x\n", __func__, coded_size,
                      strip.coded.get());
            return strip;
        }
        JPEG_ERROR("jpeg.pnm: %s() %d bytes unavailable, retrying\n", __func__, size);
    }
    // The number of lines is 0 here too, so a caller must check the buffers before it counts down
    // by it.
    return {};
}

// Compresses the first `lines` rows of the raw buffer. The buffers are lent to the session for
// this one call.
bool encode_strip(jpeg_session_t *encoder, const pnm_header &header, const strip_buffers &buffers,
                  int lines)
{
    if (!jpeg_set_session_strip(encoder,
                                jpeg_create_strip(header.width, header.jpeg_pnm_components(), lines,
                                                  buffers.raw.get(), lines * header.row_bytes(),
                                                  buffers.coded.get(), buffers.coded_size))) {
        JPEG_ERROR("jpeg.pnm: %s() failed src data .. bailing\n", __func__);
        return false;
    }
    // Set again for each strip, as the last one may be shorter.
    jpeg_set_session_limit(encoder, JPEG_SESS_MAX_LINES_PER_STRIP, lines);
    const int result = jpeg_compress(encoder);
    // Detached before the result is looked at, so that it happens after a failure as well.
    jpeg_detach_session(encoder);
    if (result != 0)
        JPEG_ERROR("jpeg.pnm: %s() jpeg err %d %s\n", __func__, encoder->error,
                   jpeg_error_text(encoder->error));
    return result == 0;
}

bool encode_image(parser_input &input, const pnm_header &header)
{
    // Declared before the session, and so destroyed after it: the session never outlives the
    // buffers it works on.
    const strip_buffers buffers = allocate_strip(header);
    const jpeg_session_owner encoder{jpeg_create_session(nullptr, JPEG_SESS_MODE_ENCODE)};
    // Checking one buffer is enough, because allocate_strip() returns both or neither.
    if (!buffers.raw || !encoder) {
        JPEG_ERROR("jpeg.pnm: %s() insufficient working memory, punting\n", __func__);
        return false;
    }
    const int mcu = header.jpeg_pnm_mcu_size();
    jpeg_set_image_format(encoder.get(), header.width, header.height, mcu, mcu,
                          header.jpeg_pnm_components(), packing, quality);
    // Must be in place before the first strip is compressed, or its file would be lost.
    encoder->notify_done = _encoder_done_cb;
    std::uint32_t bytes_read = 0, bytes_made = 0;
    // The last step may take `left` below zero: 328 - 336 gives -8, which ends the loop just as 0
    // does.
    for (int left = header.height; left > 0; left -= buffers.lines) {
        const int lines = std::min(left, buffers.lines), size = lines * header.row_bytes();
        // A strip that doesn't arrive in full isn't encoded. Files of the strips before it stay.
        if (!input.read({buffers.raw.get(), std::size_t(size)})) {
            JPEG_ERROR("jpeg.pnm: %s() missing %d img data bytes\n", __func__, size);
            return false;
        }
        if (!encode_strip(encoder.get(), header, buffers, lines))
            return false;
        bytes_read += size;
        bytes_made += encoder->bytes_generated;
    }
    JPEG_NOTE("jpeg.pnm: %s() encoded %d byte%s -> %d byte%s\n", __func__, bytes_read,
              jpeg_plural(bytes_read), bytes_made, jpeg_plural(bytes_made));
    return true;
}

// The time-out is a stored setting that all ports share, so the user's value is put back.
class short_io_timeout {
public:
    short_io_timeout()
    {
        // Read before it is overwritten, as this is the only copy of the user's value.
        oid_get_uint32(OID_PLATFORM_IO_TIMEOUT, 0, &usual_seconds_);
        oid_set_uint32(OID_PLATFORM_IO_TIMEOUT, 0, io_timeout_seconds);
    }
    ~short_io_timeout() { oid_set_uint32(OID_PLATFORM_IO_TIMEOUT, 0, usual_seconds_); }
    // A copy would write the old value back a second time, perhaps after somebody has changed it.
    short_io_timeout(const short_io_timeout &) = delete;

private:
    std::uint32_t usual_seconds_ = 0;
};

// Returns false when the rest of the job is to be dropped.
bool pnmParse(IOReg &pipe)
{
    // Declared first, so the usual time-out comes back only after the input object is gone, on
    // each way out of the function.
    short_io_timeout timeout;
    JPEG_NOTE("jpeg.pnm: %s() set io timeout %d\n", __func__, io_timeout_seconds);
    parser.files = 0;
    std::uint8_t buffer[read_size];
    parser_input input{pipe, buffer, [] { return parser.thread.was_cancelled(); }};
    // An exit language in place of an image, or no data at all, is no failure, so nothing gets
    // dropped.
    if (input.starts_with(universal_exit_language))
        return true;
    if (input.peek(1).empty()) {
        JPEG_NOTE("jpeg.pnm: PNM: NO data read..\n");
        return true;
    }
    const std::optional<pnm_header> header = _parse_pnm_header(input);
    if (!header)
        JPEG_ERROR("jpeg.pnm: %s() Invalid PNM header, ignored..\n", __func__);
    const bool is_encoded = header && encode_image(input, *header);
    JPEG_NOTE("jpeg.pnm: %s() done\n", __func__);
    return is_encoded;
}

// Jobs of the type ejob_PJL need nothing but their parser.
int PNM_parser_main(IOReg &pipe)
{
    JPEG_NOTE("jpeg.pnm: %s() start PNM parse\n", __func__);
    job_resources *grant = parser.thread.wait_for_grant(
        {.job_type = ejob_PJL, .resource = resource_pnm_parser, .requester = PNMPARSERID});
    // Without a grant the pipe isn't parsed at all, and the job is dropped just as after a bad
    // image.
    if (!grant || !pnmParse(pipe))
        connmgr_pass_over(&pipe);
    // Returned after failures too, and only once the rest of the job has been passed over.
    if (grant) {
        JPEG_NOTE("jpeg.pnm: %s() ACK job boundary ..\n", __func__);
        sjm_return_grant(grant);
    }
    return parse_done;
}

}  // namespace

void jpeg_pnm_parser_init()
{
    // Registered before the thread starts, because the thread asks for a grant of this resource
    // with its first job.
    rm_register_resource(resource_pnm_parser, PNMPARSERID);
    parser.thread.start(identity, PNM_parser_main);
}
