/*
 * Decodes in two calls on one session. The first parses the header into the session's info and
 * settles in use_software whether the codec or the software library does the work. The second
 * decodes by that choice, so the header has to be read before it. On the codec's path the session
 * stays locked until the outcome is logged.
 */
#include "common/imaging/jpeg/jpeg_decompress.h"

#include "common/devices/jpeg/jpeg_decoder.h"
#include "common/devices/jpeg/jpeg_dev.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/imaging/jpeg/jpeg_header.h"

int jpeg_read_header(jpeg_session_t *session, byte_span file)
{
    const int length = static_cast<int>(file.size());
    const jpeg_header_result result = jpeg_parse_header(session, file.data(), length);
    if (result == jpeg_header_refused)
        return -1;
    // A scan keeps the encoder open until its last page, which may take minutes.
    session->use_software = result == jpeg_header_needs_software ||
                            jpeg_get_dev_desc(JPEG_SESS_MODE_ENCODE)->driver_open;
    if (session->use_software)
        return jpeg_sw_read_header(session, file.data(), length);
    // Parsing also succeeds when the segments run out before a frame header or a scan, so both are
    // checked here.
    return session->info.valid && session->info.ecs_offset > 0 ? 0 : -1;
}

int jpeg_decompress(jpeg_session_t *session)
{
    if (!session)
        return -1;
    const jpeg_strip_desc_t *strip = session->setup.strip;
    if (strip)
        JPEG_NOTE("jpeg.decompress: %s() %d-byte strip @ %#x\n", __func__, strip->src.length,
                  strip->src.buf);
    if (session->use_software) {
        JPEG_NOTE("jpeg.decompress: ------ NOTE: using IJG library --------\n");
        return jpeg_sw_decompress(session);
    }

    jpeg_acquire_codec(session);
    jpeg_lock_session(session);
    const int result = jpeg_hw_decompress(session);
    // Copied before notify_done gets the session and the codec is released, so the log and the
    // return value describe this decoding.
    const int lines = session->lines_consumed, bytes = session->bytes_generated;
    const std::uint32_t error = session->error;
    if (session->notify_done)
        session->notify_done(session);
    jpeg_release_codec(session);
    JPEG_NOTE("jpeg.decompress: %s(%#x) (%d lines from %d bytes) ret %d err %#x\n", __func__,
              session, lines, bytes, result, error);
    jpeg_unlock_session(session);
    if (result < 0 || error != 0)
        return -1;
    JPEG_NOTE("jpeg.decompress: %s(%#x) decoded %d lines -> %d bytes\n", __func__, session, lines,
              bytes);
    return bytes;
}
