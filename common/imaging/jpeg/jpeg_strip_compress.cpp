/*
 * Turns rows into one JPEG file per page by way of a `jpeg_strip_path`, the codec's or the
 * software library's, chosen once in open. The session's `client` points to the strip_compressor,
 * which owns that path and counts the page's rows. init() starts the first page and restart() the
 * later ones; a run passes its rows on one by one while `takes_rows` is set. The page's last row
 * or a failure clears that flag, and a failure also sets `has_failed` until a page is started
 * again.
 */
#include "common/imaging/jpeg/jpeg_strip_compress.h"

#include <algorithm>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/devices/jpeg/jpeg_dev.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/imaging/jpeg/jpeg_header.h"
#include "common/imaging/jpeg/jpeg_strip_path.h"
#include "kits/board/cpu.h"

namespace {

constexpr int most_pixels = 65500;  // in each direction; the JPEG library takes no more

struct strip_compressor {
    mem_owner<jpeg_strip_path> path;
    jpeg_strip_format format{};
    int rows_received = 0;
    bool takes_rows = false;  // not after the page's end, or a failure
    bool has_failed = true;   // until it is set up
};

strip_compressor &compressor_of(jpeg_session_t *session)
{
    DBG_ASSERT(session && session->client);
    return *static_cast<strip_compressor *>(session->client);
}

void start_page(jpeg_session_t &session, strip_compressor &self)
{
    session.bytes_generated = self.rows_received = 0;
    jpeg_reset_session_err(&session);
    // A path that can't start leaves the page failed and taking no rows, so its runs return 0.
    self.takes_rows = self.path->start_page();
    self.has_failed = !self.takes_rows;
}

void add_row(strip_compressor &self, byte_span pixels)
{
    cpu_relax();
    // At once, since the rest of a small file comes only when the page ends.
    if (self.rows_received == 0)
        self.path->hand_out(jpeg_jfif_header(self.format.dpi), false);
    self.has_failed = !self.path->add_row(pixels);
    if (!self.has_failed)
        ++self.rows_received;
    // With the last row of the full height the path ends the file by itself, so end_page() then
    // finds nothing to do.
    self.takes_rows = !self.has_failed && self.rows_received < self.format.image_height;
}

void end_page(strip_compressor &self, bool pad)
{
    if (!self.takes_rows)
        return;
    // The height can still be lowered while the path allows it, on the codec until the first strip
    // is coded; the JFIF header sent with the first row doesn't contain it. If 100 of 400 rows
    // came, the page becomes 100 high here, and otherwise gets 300 white rows below.
    if (!pad && self.path->can_end_early()) {
        JPEG_INFO("jpeg.compress.strip: %s:updated the real image height =%d\n", __func__,
                  self.rows_received);
        self.has_failed = !self.path->end_early();
        self.takes_rows = false;
        return;
    }
    JPEG_INFO("jpeg.compress.strip: %s:need to pad %d lines@@@@ \n", __func__,
              self.format.image_height - self.rows_received);
    // An empty row turns out white. The loop ends because each call either counts a row or, on
    // failure, clears `takes_rows`.
    while (self.takes_rows)
        add_row(self, {});
    if (self.has_failed)
        JPEG_ERROR("jpeg.compress.strip: %s:exit for something wrong ret_value=0 for padding\n",
                   __func__);
}

}  // namespace

jpeg_session_t *jpeg_strip_compress_open(bool software)
{
    JPEG_INFO("jpeg.compress.strip: %s:enter\n", __func__);
    // A picture that is printed may wait for paper with the decoder open.
    software = software || jpeg_get_decoder_desc()->driver_open;
    jpeg_session_owner session{jpeg_create_session(nullptr, JPEG_SESS_MODE_ENCODE)};
    mem_owner<strip_compressor> self{new (mem_system) strip_compressor};
    // The hardware path acquires the codec as it is created and holds it until the compressor is
    // closed.
    if (session && self)
        self->path.reset(software ? jpeg_sw_strip_compress_open(*session)
                                  : jpeg_hw_strip_compress_open(*session));
    if (!self || !self->path) {
        JPEG_ERROR("jpeg.compress.strip: %s: alloc buf fail\n", __func__);
        return nullptr;
    }
    session->use_software = software;
    session->client = self.release();
    return session.release();
}

int jpeg_strip_compress_init(jpeg_session_t *session, int image_height, int strip_height,
                             int image_width, int dpi, std::uint8_t bytes_per_pixel,
                             std::uint8_t quality)
{
    JPEG_NOTE("%s image_height=%d,strip_height=%d,image_width=%d,bytes_per_pixel=%d\n", __func__,
              image_height, strip_height, image_width, bytes_per_pixel);
    const bool has_arguments =
        session && strip_height > 0 && image_width > 0 && bytes_per_pixel > 0;
    if (!has_arguments)
        JPEG_ERROR("jpeg.compress.strip: %s(%#x,%d,%d,%d) JPEG session parameter error\n", __func__,
                   session, image_height, image_width, bytes_per_pixel);
    DBG_ASSERT(has_arguments);
    DBG_ASSERT_TEXT("image_height>=strip_height", image_height >= strip_height);

    strip_compressor &self = compressor_of(session);
    self.format = {.image_height = image_height,
                   .strip_height = strip_height,
                   .image_width = image_width,
                   .dpi = dpi,
                   .bytes_per_pixel = bytes_per_pixel,
                   .quality = quality};
    self.takes_rows = false;
    // The path is set up only if the format passes: a side of 65500 pixels does, one of 65501
    // doesn't.
    self.has_failed = (bytes_per_pixel != 1 && bytes_per_pixel != 3) ||
                      std::max(image_width, image_height) > most_pixels ||
                      !self.path->init(self.format);
    // A height of 0 keeps a restart from starting a page on a path that wasn't set up.
    if (self.has_failed)
        self.format = {};
    else
        start_page(*session, self);
    return !self.has_failed;
}

void jpeg_strip_compress_set_callbacks(jpeg_session_t *session, jpeg_data_hook data_out,
                                       jpeg_data_hook done)
{
    // The hooks go to the path, because the hardware path uses the session's own to receive the
    // codec's output. They have to be set before the first row, as the JFIF header goes out with
    // it.
    jpeg_strip_path &path = *compressor_of(session).path;
    path.data_out = std::move(data_out);
    path.done = std::move(done);
}

int jpeg_strip_compress_run(jpeg_session_t *session, const void *data, int row_pixels, int rows,
                            bool last, bool pad)
{
    const bool has_arguments = session && data && rows > 0 && row_pixels >= 0;
    if (!has_arguments) {
        JPEG_ERROR(!session ? "jpeg: session =NULL,ERROR "
                   : !data  ? "jpeg: data =NULL,ERROR "
                            : "jpeg:  input_rows =0,ERROR ");
        JPEG_ERROR("jpeg.compress.strip: %s: parameter error\n", __func__);
    }
    DBG_ASSERT(has_arguments);

    strip_compressor &self = compressor_of(session);
    // For an image of 201 RGB pixels in rows of 208, the stride is 624 bytes, of which 603 are
    // used. A row shorter than the image is passed on as it is, and the path fills it up with
    // white.
    const std::size_t stride = std::size_t(row_pixels) * self.format.bytes_per_pixel;
    const std::size_t used = std::min<std::size_t>(stride, self.format.row_bytes());
    for (int y = 0; y < rows && self.takes_rows; ++y)
        add_row(self, {static_cast<const std::uint8_t *>(data) + y * stride, used});
    if (last)
        end_page(self, pad);
    if (self.has_failed)
        JPEG_ERROR("jpeg.compress.strip: %s:exit for something wrong ret_value=0\n", __func__);
    return !self.has_failed;
}

void jpeg_strip_compress_restart(jpeg_session_t *session)
{
    strip_compressor &self = compressor_of(session);
    // Without this condition, a restart before the first row would end an empty page.
    if (self.rows_received > 0)
        end_page(self, false);
    if (self.format.image_height > 0)
        start_page(*session, self);
    if (self.has_failed)
        JPEG_ERROR("error jpeg\n");
}

void jpeg_strip_compress_close(jpeg_session_t *session)
{
    JPEG_INFO("jpeg.compress.strip: %s:enter\n", __func__);
    // The compressor goes first, since the hardware path's destructor still needs the session to
    // detach it and release the codec.
    mem_delete(&compressor_of(session));
    jpeg_close_session(session);
}
