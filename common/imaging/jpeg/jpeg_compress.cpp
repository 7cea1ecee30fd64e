#include "common/imaging/jpeg/jpeg_compress.h"

#include <algorithm>

#include "common/devices/jpeg/jpeg_dumps.h"
#include "common/devices/jpeg/jpeg_encoder.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "kits/board/cpu.h"
#include "ports/libjpeg/libjpeg_port.h"

namespace {

std::span<std::uint8_t> bytes_of(const jpeg_req_t::side &side)
{
    return {side.buffer, side.buffer ? static_cast<std::size_t>(std::max(side.length, 0)) : 0};
}

// Returns the next buffer.
std::span<std::uint8_t> jpeg_sw_flush_output(jpeg_session_t &session, std::span<std::uint8_t> coded)
{
    const int bytes = static_cast<int>(coded.size());
    JPEG_NOTE("jpeg.swcompress: >IJGcb>%s buf:%p, len:%d\n", __func__, coded.data(), bytes);
    session.bytes_generated += bytes;
    if (!session.notify_ready)
        return {};
    // The callback's record is made for rows, so the piece counts as rows of one byte a pixel.
    jpeg_area_t area{coded.data(), session.setup.width, bytes / session.setup.width, bytes};
    if (bytes > 0)
        session.notify_ready(&session, &area);
    return bytes_of(session.destination());
}

int compress_on_codec(jpeg_session_t &session)
{
    show_jpeg_req(&session.setup);
    JPEG_NOTE("jpeg.compress: %s(%#x) locking encoder\n", __func__, &session);
    jpeg_acquire_codec(&session);
    jpeg_lock_session(&session);
    const jpeg_strip_desc_t &strip = *session.setup.strip;
    if (strip.src.buf)
        jpeg_set_src_buffer(&session, strip.src.buf, strip.src.length);
    if (strip.dst.buf)
        jpeg_set_dst_buffer(&session, strip.dst.buf, strip.dst.length);
    const int result = jpeg_hw_compress(&session);
    if (session.error != 0)
        JPEG_NOTE("jpeg.compress: %s(%#x) (%#x) %s concern?\n", __func__, &session, session.error,
                  jpeg_error_text(session.error));
    jpeg_release_codec(&session);
    if (result == 0 && session.notify_done)
        session.notify_done(&session);
    jpeg_unlock_session(&session);
    JPEG_NOTE("jpeg.compress: %s(%#x) relinquish encoder session\n", __func__, &session);
    return result;
}

}  // namespace

int jpeg_compress(jpeg_session_t *session)
{
    if (!session)
        return -1;
    jpeg_req_t &setup = session->setup;
    if (!setup.strip) {
        JPEG_NOTE("jpeg.compress: %s(%#x) use full-scale image\n", __func__, session);
        setup.strip = jpeg_alloc_strip();
        if (!setup.strip)
            return -1;
        *setup.strip = {.lines = setup.height,
                        .src = {.buf = setup.raw.buffer, .length = setup.raw.length},
                        .dst = {.buf = setup.jpeg.buffer, .length = setup.jpeg.length}};
    }
    if (!jpeg_get_session_buf(session, JPEG_SESS_DST_BUFFER)) {
        JPEG_ERROR("jpeg.compress: %s(%#x) no output buffer provided .. ignored\n", __func__,
                   session);
        jpeg_add_session_err(session, jpeg_err_no_output);
        return -1;
    }
    if (int result = compress_on_codec(*session); result < 0) {
        JPEG_NOTE("jpeg.compress: %s() session %#x ret %d (lines/bytes %d/%d)\n", __func__, session,
                  result, session->lines_consumed, session->bytes_generated);
        return jpeg_sw_encoder(session);
    }
    JPEG_NOTE("jpeg.compress: %s(%#x) encoded %d lines -> %d bytes\n", __func__, session,
              session->lines_consumed, session->bytes_generated);
    return 0;
}

int jpeg_sw_encoder(jpeg_session_t *session)
{
    if (!session)
        return -1;
    const jpeg_req_t &setup = session->setup;
    JPEG_NOTE("jpeg.swcompress: %s(%#x) %d x %d (%d bpp)\n", __func__, session, setup.width,
              setup.height, setup.density);
    session->bytes_generated = 0;
    libjpeg_writer writer{[session](std::span<std::uint8_t> coded, bool) {
        return jpeg_sw_flush_output(*session, coded);
    }};
    bool is_well = writer.start({setup.width, setup.height, setup.density, setup.quality},
                                bytes_of(session->destination()));
    byte_reader pixels{bytes_of(session->source())};
    for (int y = 0; is_well && y < setup.height; ++y) {
        const byte_span row = pixels.bytes(std::size_t(setup.width) * setup.density);
        is_well = !pixels.failed() && writer.write_row(row.data());
        cpu_relax();
    }
    if (!is_well || !writer.finish()) {
        if (session->notify_error)
            session->notify_error(session);
        JPEG_LOG(LOG_CRIT, "jpeg.swcompress: JPEG-ERROR: %s\n",
                 pixels.failed() ? "Too few rows" : writer.message());
        JPEG_LOG(LOG_CRIT, "jpeg.swcompress: FATAL JPEG ERROR\n");
        return -1;
    }
    if (session->notify_done)
        session->notify_done(session);
    return 0;
}
