#include "common/devices/jpeg/jpeg_encoder.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/jpeg/jpeg_dma.h"
#include "common/devices/jpeg/jpeg_io.h"
#include "common/devices/jpeg/jpeg_isr.h"
#include "common/devices/jpeg/jpeg_regs.h"
#include "common/devices/jpeg/session/jpeg_log.h"

namespace {

constexpr std::uint32_t wait_ticks = 200;  // for the next events
constexpr int most_pixels = 0xFFFF;        // in each direction

constexpr jpeg_failure failures[] = {
    {jpeg_ev_jpeg_range, jpeg_err_io | jpeg_err_jpeg_range, "jpeg.hw.enc: jpeg range/err\n"},
    {jpeg_ev_jpeg_length, jpeg_err_io | jpeg_err_jpeg_length, "jpeg.hw.enc: jpeg length/err\n"},
    {jpeg_ev_non_eoi, jpeg_err_encode, "jpeg.hw.enc: jpeg non-eoi (flags %#x) (early?)\n"},
    {jpeg_ev_jpeg_in_error | jpeg_ev_jpeg_out_error, jpeg_err_io, "jpeg.hw.enc: jpeg dma io err\n"},
    {jpeg_ev_core_error | jpeg_ev_pogo_not_owned, jpeg_err_general,
     "jpeg.hw.enc: jpeg gen err (flags %#x)\n"},
    {jpeg_ev_pogo_range, jpeg_err_pogo_in | jpeg_err_pogo_range, "jpeg.hw.enc: pogo range/err\n"},
    {jpeg_ev_pogo_length, jpeg_err_pogo_in | jpeg_err_pogo_length,
     "jpeg.hw.enc: pogo length/err\n"},
};

bool fail(jpeg_session_t &session, std::uint32_t errors)
{
    jpeg_add_session_err(&session, errors);
    return false;
}

int raw_size(const jpeg_strip_desc_t &strip)
{
    return strip.density * strip.row_width * strip.lines;
}

int jpeg_adv_dma_progress(jpeg_strip_buf_t &side, int bytes)
{
    return side.total += bytes;
}

void _setup_encoder_info(jpeg_session_t &session)
{
    jpeg_info_t &info = session.info;
    jpeg_req_t &req = session.setup;
    info.planes = req.density;
    // jpeg_hw_compress() rounds the aligned sizes up later. The strip compressor leaves them so.
    info.mcu_aligned_image_width = info.line_width = info.image_width = req.width;
    info.mcu_aligned_image_height = info.image_height = req.height;
    info.mcu_width = req.mcu_width;
    info.mcu_height = req.mcu_height;
    // 4:2:0: in both directions, Y has twice as many samples as Cb and Cr.
    const std::uint32_t sampling_of_y = info.planes > 1 ? 2 : 1;
    info.components[0].h_m1 = info.components[0].v_m1 = sampling_of_y - 1;
    req.auto_header = info.auto_header = req.auto_header != 0;
    JPEG_NOTE("jpeg.hw.enc: %s() header generation '%s'\n", __func__,
              info.auto_header ? "AUTO" : "NO");
}

bool _validate_dma_settings(const jpeg_session_t &session, const jpeg_strip_desc_t &strip)
{
    const int planes = session.info.planes;
    const bool density_fits =
        strip.density >= 1 && strip.density <= jpeg_most_planes && strip.density == planes;
    const bool width_fits = strip.row_width > 0 && session.setup.width <= most_pixels;
    const bool height_fits = std::max(strip.lines, session.setup.height) <= most_pixels;
    if (density_fits && width_fits && height_fits)
        return true;
    if (!density_fits)
        JPEG_ERROR("jpeg.hw.enc: %s() invalid bytes_per_pixel @ %d (%d bytes/pixel)\n", __func__,
                   strip.density, planes);
    else if (!width_fits)
        JPEG_ERROR("jpeg.hw.enc: %s() strip dma width %d err!\n", __func__, strip.row_width);
    JPEG_ERROR("jpeg.hw.enc: %s() invalid setup (%d x %d x %d -> %d bytes)\n", __func__,
               strip.density, strip.row_width, strip.lines, raw_size(strip));
    return false;
}

void _set_encoder_regs(jpeg_session_t &session, const jpeg_strip_desc_t &strip)
{
    jpeg_dev_desc_t &dev = *session.dev;
    const jpeg_req_t &req = session.setup;
    jpeg_stop_hw(dev);
    if (req.auto_header != 0)
        jpeg_select_auto_header(dev);
    if (req.height > strip.lines)
        JPEG_NOTE("jpeg.hw.enc: %s() used image_height %d update the DIM  y not the original "
                  "strip_desc->lines=%d\n",
                  __func__, req.height, strip.lines);
    jpeg_load_frame(session.info, req.width, std::max(req.height, strip.lines));
    bus_write32(dev.reg._icor + ICOR_IRHR, req.mcu_height);
    bus_write32(dev.reg._icor + ICOR_ILWR, strip.row_width * strip.density);
    bus_write32(JPEG_PAD, 0);
    bus_write32(JPEG_PAD_VAL, 0);
    jpeg_setup_huffman_hw(session.info);

    const bool is_color = strip.density == jpeg_color_planes;
    bus_write32(JPEG_CSC_CCR, is_color ? jpeg_csc_to_ycc : jpeg_csc_bypass);
    if (is_color)
        jpeg_write_words(JPEG_CSC_MATRIX, jpeg_rgb_to_ycc);
    bus_write32(dev.reg._pogo + POGO_CFG, 0);
    bus_write32(dev.reg._pogo + POGO_CFG, jpeg_pogo_format(strip.density));
    bus_write32(dev.reg._idma + UDMA_UCR, 0);
    bus_write32(dev.reg._idma + UDMA_UCR, jpeg_udma_on);
    bus_write32(dev.reg._odma + UDMA_UCR, jpeg_udma_on);
    jpeg_set_cr(jpeg_cr_encode, true);

    bus_write32(dev.reg._idma + UDMA_UIER, jpeg_all_bits);
    bus_write32(dev.reg._icor + ICOR_IIER, jpeg_all_bits);
    bus_write32(dev.reg._odma + UDMA_UIER, jpeg_all_bits);
    bus_write32(JPEG_IRQ_EN, ~jpeg_irq_decoded);
}

bool _initiate_encoder_dma(jpeg_session_t &session, const jpeg_strip_desc_t &strip)
{
    if (!trigger_outgoing(session, strip.dst.dma_desc) ||
        !trigger_incoming(session, strip.src.dma_desc))
        return false;
    jpeg_attach_isr(*session.dev);
    jpeg_enable_isr(*session.dev);
    return true;
}

bool is_open(jpeg_session_t &session)
{
    if (session.dev && session.info.codec_open && session.setup.strip)
        return true;
    JPEG_ERROR("jpeg.hw.enc: %s(%#x) %s\n", __func__, &session,
               !session.dev               ? "(NO dev)"
               : !session.info.codec_open ? "driver_open = false"
                                          : "info->req->strip == null");
    return fail(session, jpeg_err_missing);
}

// Returns 0 when the time is over.
std::uint32_t _wait_encoder_isr_event(jpeg_dev_desc_t &dev)
{
    std::uint32_t flags = 0;
    tx_status status =
        tx_event_flags_get(dev.events, jpeg_all_bits, TX_OR_CLEAR, &flags, wait_ticks);
    return status == TX_SUCCESS ? flags : 0;
}

// Records a time-out or the failures among the events. Returns whether the run can go on.
bool check_events(jpeg_session_t &session, std::uint32_t flags)
{
    if (flags == 0) {
        JPEG_ERROR("jpeg.hw.enc: %s(%s) Initial timeout status (%d %d)\n", __func__,
                   session.dev->name, TX_NO_EVENTS, session.dev->status);
        return fail(session, jpeg_err_timeout);
    }
    return !jpeg_record_failures(session, failures, flags);
}

bool wait_for_image(jpeg_session_t &session)
{
    jpeg_dev_desc_t &dev = *session.dev;
    for (;;) {
        const std::uint32_t flags = _wait_encoder_isr_event(dev);
        if (!check_events(session, flags))
            return false;
        if (flags & jpeg_ev_pogo_in)
            dev.in_cb(session);
        if (flags & (jpeg_ev_eoi | jpeg_ev_encoded)) {
            dev.out_cb(session);
            return true;
        }
        if (flags & jpeg_ev_jpeg_out) {  // the file is longer than the buffer
            JPEG_NOTE("jpeg.hw.enc: %s() odma DRY\n", __func__);
            return fail(session, jpeg_err_no_output);
        }
    }
}

// Every piece of the output begins at the start of the destination buffer.
bool hand_over_output(jpeg_session_t &session, bool is_last)
{
    const jpeg_strip_buf_t &dst = session.setup.strip->dst;
    const int bytes = static_cast<int>(jpeg_dev_output_count(*session.dev));
    if (bytes < 1) {
        JPEG_ERROR("jpeg.hw.enc: %s(%#x) returning %d encoded bytes ODMA wrong\n", __func__,
                   &session, bytes);
        return fail(session, jpeg_err_encode);
    }
    JPEG_NOTE("jpeg.hw.enc: %s() %s %d\n", __func__,
              is_last ? "term_dst_buffer" : "output_dst_buffer", bytes);
    jpeg_add_session_int(&session, JPEG_SESS_BYTES_GENERATED, bytes);
    if (const jpeg_data_hook &hook = is_last ? session.done : session.data_out)
        hook(dst.buf, bytes);
    cpu_dcache_invalidate_range(dst.buf, dst.length);
    jpeg_arm_chain(dst.dma_desc);
    return is_last || trigger_outgoing(session, dst.dma_desc);
}

}  // namespace

int jpegdrvr_open_hw_encoder(jpeg_session_t &session)
{
    constexpr std::uint32_t mode = JPEG_SESS_MODE_ENCODE | jpeg_open_wait;
    session.setup.is_encode = true;
    if (!session.dev)
        jpeg_attach_dev(&session, jpeg_open(mode));
    if (!session.dev) {
        fail(session, jpeg_err_busy);
        return -1;
    }
    jpeg_stop_hw(*session.dev);
    jpeg_init_dma_flow(session);
    session.mode = mode;
    session.video_line_padding = 0;

    jpeg_info_t &info = session.info;
    info.req = &session.setup;
    info.update_needed = session.setup.update = true;
    _init_image_info(&info);
    _setup_encoder_info(session);
    info.codec_open = true;
    return 0;
}

bool init_encoder_io(jpeg_session_t &session, jpeg_strip_desc_t &strip)
{
    if (!is_open(session))
        return false;
    if (strip.density <= 0) {
        strip.density = session.info.planes;
        JPEG_NOTE("jpeg.hw.enc: %s() override strip density -> %d\n", __func__, strip.density);
    }
    if (strip.adj.buf) {
        strip.src.buf = strip.adj.buf;
        strip.src.length = strip.adj.length;
    }
    const int size = raw_size(strip);
    if (strip.src.dma_desc)
        JPEG_NOTE("jpeg.hw.enc: %s() stale idma desc\n", __func__);
    jpeg_free_chain(strip.src);
    jpeg_free_chain(strip.dst);
    strip.src.dma_desc = setup_idma(session, strip, strip.src.buf, size);
    if (!strip.src.dma_desc) {
        JPEG_ERROR("jpeg.hw.enc: %s() NO (%d-byte) idma chain\n", __func__, size);
        return fail(session, jpeg_err_missing);
    }
    if (int rest = strip.lines % session.info.mcu_height)
        JPEG_NOTE("jpeg.hw.enc: %s() strip short %d lines?\n", __func__,
                  session.info.mcu_height - rest);

    const int room = session.destination().length;
    if (room > size)
        JPEG_NOTE("jpeg.hw.enc: %s attention: updated jpeg/odma buf size from %d to %d\n", __func__,
                  size, room);
    else if (room < size)
        JPEG_NOTE("jpeg.hw.enc: %s() strip area %d > %d (delta %d)?\n", __func__, size, room,
                  size - room);
    strip.dst.dma_desc = setup_odma(session, strip, strip.dst.buf, room);
    if (!strip.dst.dma_desc) {
        JPEG_ERROR("jpeg.hw.enc: %s() no jpeg/odma?!\n", __func__);
        jpeg_free_chain(strip.src);
        return fail(session, jpeg_err_io | jpeg_err_no_output);
    }
    return true;
}

bool jpeg_encoder_start(jpeg_session_t &session)
{
    if (!is_open(session))
        return false;
    const jpeg_strip_desc_t &strip = *session.setup.strip;
    if (!_validate_dma_settings(session, strip))
        return fail(session, jpeg_err_bad_strip);
    _set_encoder_regs(session, strip);
    return _initiate_encoder_dma(session, strip);
}

int jpegdrvr_get_encoder_data(jpeg_session_t &session)
{
    if (!is_open(session))
        return -1;
    const bool is_complete = wait_for_image(session);
    jpeg_stop_hw(*session.dev);
    jpeg_free_chain(session.setup.strip->src);
    jpeg_free_chain(session.setup.strip->dst);
    if (session.bytes_generated == 0)
        fail(session, jpeg_err_encode);
    session.dev->err = session.error;
    JPEG_NOTE("jpeg.hw.enc: %s(%#x) returning %d encoded bytes @ %#x\n", __func__, &session,
              session.bytes_generated, session.destination().buffer);
    return is_complete ? session.bytes_generated : -1;
}

int jpeg_hw_strip_get_encoder_data(jpeg_session_t &session, bool is_last)
{
    if (!is_open(session))
        return 0;
    int result = 0;
    while (!(result & (is_last ? jpeg_strip_eoi : jpeg_strip_input_done))) {
        const std::uint32_t flags = _wait_encoder_isr_event(*session.dev);
        if (!check_events(session, flags))
            return 0;
        if (flags & jpeg_ev_eoi) {
            JPEG_NOTE("jpeg.hw.enc: %s() got eoi\n", __func__);
            result |= jpeg_strip_eoi;
        }
        if (flags & jpeg_ev_encoded)
            result |= jpeg_strip_encoded;
        if (flags & jpeg_ev_pogo_in) {
            result |= jpeg_strip_input_done;
            jpeg_arm_chain(session.setup.strip->src.dma_desc);
        }
        if (flags & jpeg_ev_jpeg_out) {
            result |= jpeg_strip_output_done;
            if (!hand_over_output(session, result & jpeg_strip_eoi))
                return 0;
        }
    }
    return result;
}

bool POGO_DMA_IN_cb(jpeg_session_t &session)
{
    jpeg_strip_desc_t &strip = *session.setup.strip;
    jpeg_adv_dma_progress(strip.src, strip.src.length);
    session.io->incoming.bytes += strip.src.length;
    jpeg_add_session_int(&session, JPEG_SESS_LINES_CONSUMED, strip.lines);
    if (jpeg_callback producer = session.setup.producer) {
        JPEG_NOTE("jpeg.hw.enc: %s() dma IN notify\n", __func__);
        producer(&session);
    }
    jpeg_free_chain(strip.src);
    ++strip.src.chains_done;
    JPEG_NOTE("jpeg.hw.enc: %s() .. last src strip #%d of %d..\n", __func__, strip.src.chains_done,
              strip.input_links);
    if (session.req_more_src)
        session.req_more_src(&session, nullptr, true);
    return false;
}

bool JPEG_DMA_OUT_cb(jpeg_session_t &session)
{
    const int bytes = static_cast<int>(jpeg_dev_output_count(*session.dev));
    session.io->outgoing.bytes += bytes;
    jpeg_add_session_int(&session, JPEG_SESS_BYTES_GENERATED, bytes);
    jpeg_adv_dma_progress(session.setup.strip->dst, bytes);
    if (jpeg_callback consumer = session.setup.consumer)
        consumer(&session);
    return false;
}
