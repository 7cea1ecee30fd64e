// jpeg_hw_compress.cpp: a whole image through the encoder, in one pass.
#include <cstring>

#include "common/devices/cpu/cpu_support.h"
#include "common/devices/jpeg/jpeg_dma.h"
#include "common/devices/jpeg/jpeg_dumps.h"
#include "common/devices/jpeg/jpeg_encoder.h"
#include "common/devices/jpeg/jpeg_io.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "kits/board/cpu.h"

namespace {

constexpr std::uint8_t white = 0xFF;

// Makes a copy of the image in the strip's `adj`, with white around it up to the strip's size.
// Returns false when memory is short.
bool jpeg_fixup_any_strip(const jpeg_info_t &info, jpeg_strip_desc_t &strip)
{
    const int row_bytes = strip.row_width * strip.density;
    const int used = info.image_width * strip.density;
    const int length = row_bytes * strip.lines;
    std::uint8_t *copy = jpeg_calloc_aligned(nullptr, length);
    if (!copy)
        return false;
    std::memset(copy, white, length);
    for (int y = 0; y < info.image_height; ++y) {
        std::memcpy(copy + y * row_bytes, strip.src.buf + y * used, used);
        cpu_relax();
    }
    strip.adj = {copy, strip.row_width, strip.lines, length};
    return true;
}

// Makes the strip cover the image in whole MCUs. Returns false when that can't be done.
bool adjust_mcu_dma_framing(jpeg_session_t &session, jpeg_strip_desc_t &strip)
{
    jpeg_info_t &info = session.info;
    if (!strip.src.buf || info.image_width <= 0 || info.planes <= 0 ||
        strip.src.length / info.planes / info.image_width < info.image_height) {
        JPEG_ERROR("jpeg.compress.hw: %s(%#x) insufficient input data .. ignored\n", __func__,
                   &session);
        jpeg_add_session_err(&session, jpeg_err_short_input);
        return false;
    }
    strip.density = info.planes;
    strip.row_width = info.mcu_aligned_image_width =
        jpeg_round_up(info.image_width, info.mcu_width);
    strip.lines = info.mcu_aligned_image_height = jpeg_round_up(info.image_height, info.mcu_height);
    mem_free(strip.adj.buf);
    strip.adj = {};

    const int lines = strip.lines - info.image_height, pixels = strip.row_width - info.image_width;
    if (lines == 0 && pixels == 0)
        return true;
    JPEG_NOTE("jpeg.compress.hw: %s() padding %d line%s %d pixel%s (by %d plane%s)\n", __func__,
              lines, jpeg_plural(lines), pixels, jpeg_plural(pixels), info.planes,
              jpeg_plural(info.planes));
    if (!jpeg_fixup_any_strip(info, strip)) {
        JPEG_ERROR("jpeg.compress.hw: %s() NO strip adj\n", __func__);
        jpeg_add_session_err(&session, jpeg_err_setup);
        JPEG_ERROR("jpeg.compress.hw: %s() session setup error %x (new img %#x)\n", __func__,
                   session.error, strip.adj.buf);
        return false;
    }
    JPEG_NOTE("jpeg.compress.hw: %s() adjusted for mcu/dma constraints\n", __func__);
    return true;
}

// Returns the file's length, or -1.
int jpeg_hw_encode(jpeg_session_t &session, jpeg_strip_desc_t &strip)
{
    if (!init_encoder_io(session, strip))
        return -1;
    cpu_dcache_clean_range(strip.src.buf, strip.src.length);
    jpeg_attach_producer(session, jpeg_producer_cb);
    jpeg_attach_consumer(session, jpeg_consumer_cb);
    if (!jpeg_encoder_start(session)) {
        jpeg_add_session_err(&session, jpeg_err_general | jpeg_err_encode);
        jpeg_free_chain(strip.src);
        jpeg_free_chain(strip.dst);
        return -1;
    }
    const int bytes = jpegdrvr_get_encoder_data(session);
    if (bytes < 0) {
        JPEG_NOTE("jpeg.compress.hw: %s() err returns %d\n", __func__, bytes);
        return -1;
    }
    show_jpeg_io_stats(&session);
    jpeg_set_session_int(&session, JPEG_SESS_DST_BYTE_LEN, bytes);
    JPEG_NOTE("jpeg.compress.hw: %s() returns %d bytes available @ %#x (ret %d)\n", __func__, bytes,
              strip.dst.buf, 0);
    return bytes;
}

}  // namespace

bool jpeg_is_fit_for_encoding(jpeg_session_t &session, const char *prefix)
{
    auto refuse = [&](const char *reason, std::uint32_t error) {
        JPEG_ERROR("%s: %s(%#x) %s\n", prefix, "jpeg_is_fit_for_encoding", &session, reason);
        jpeg_add_session_err(&session, error);
        return false;
    };
    const jpeg_req_t &setup = session.setup;
    if (!session.destination().buffer)
        return refuse("no output buffer .. ignored", jpeg_err_no_output);
    if (session.destination().length <= 0)
        return refuse("no output buffer allocated?!", jpeg_err_no_output);
    if (setup.mcu_height < jpeg_block_side || setup.mcu_width < jpeg_block_side)
        return refuse("invalid mcu .. ignored", jpeg_err_bad_mcu);
    if (!setup.strip)
        return refuse("NO strip data", jpeg_err_missing);
    if (setup.strip->lines < jpeg_block_side)
        return refuse("insufficient input data .. ignored", jpeg_err_short_input);
    return true;
}

int jpeg_hw_compress(jpeg_session_t *session)
{
    if (jpeg_reset_session_err(session) != 0 ||
        !jpeg_is_fit_for_encoding(*session, "jpeg.compress.hw") ||
        jpegdrvr_open_hw_encoder(*session) != 0)
        return -1;
    jpeg_strip_desc_t &strip = *session->setup.strip;
    strip.dst.buf = session->destination().buffer;
    session->lines_consumed = session->bytes_generated = 0;

    std::uint8_t *const given_image = strip.src.buf;
    const int given_length = strip.src.length;
    const bool is_done =
        adjust_mcu_dma_framing(*session, strip) && jpeg_hw_encode(*session, strip) > 0;
    // The run may have replaced the caller's image by a padded copy.
    strip.src.buf = given_image;
    strip.src.length = given_length;
    jpeg_session_io_progress(*session);
    if (!is_done) {
        JPEG_ERROR("jpeg.compress.hw: %s(#%x) err (%d lines) .. bailing\n", __func__, session,
                   session->lines_consumed);
        JPEG_ERROR("jpeg.compress.hw: %s() err %x\n", __func__, session->error);
        return -1;
    }
    JPEG_NOTE("jpeg.compress.hw: %s() generated %d enc bytes @ %#x\n", __func__,
              session->bytes_generated, strip.dst.buf);
    return 0;
}
