/*
 * Runs the codec as a decoder: it programs the header, pixel and DMA registers, then serves event
 * flags until the image ends, the client has no further buffer, or something fails.
 * jpeg_hw_decompress() checks the session and completes its strip, and jpeg_hw_decode() builds
 * both DMA chains, starts them and tears them down. In between, _decoder_dma() calls the device's
 * in_cb and out_cb, which are JPEG_DMA_IN_cb() and POGO_DMA_OUT_cb(). They all work on the
 * session's one strip and its counters, and failures gather in the session's error word.
 */
#include "common/devices/jpeg/jpeg_decoder.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/jpeg/jpeg_dma.h"
#include "common/devices/jpeg/jpeg_dumps.h"
#include "common/devices/jpeg/jpeg_io.h"
#include "common/devices/jpeg/jpeg_isr.h"
#include "common/devices/jpeg/jpeg_regs.h"
#include "common/devices/jpeg/session/jpeg_log.h"

namespace {

// The limit holds for each wait anew, so it bounds the gap between two events and not the whole
// decode.
constexpr std::uint32_t wait_ticks = 20;  // for the next events
constexpr std::uint32_t white_in_grey = 0xFF;

// Each row whose mask shares a bit with the flags is recorded, so rows can add up. An input error
// alone matches both the combined row and its own, which gives jpeg_err_io and jpeg_err_jpeg_in.
// The texts are formats that get the flags as their argument.
constexpr jpeg_failure failures[] = {
    {jpeg_ev_jpeg_range, jpeg_err_io | jpeg_err_jpeg_range, "jpeg.hw.dec: EV-  (jpeg range err) "},
    {jpeg_ev_pogo_range, jpeg_err_io | jpeg_err_pogo_range, "jpeg.hw.dec: EV-  (pogo range err) "},
    {jpeg_ev_jpeg_length, jpeg_err_io | jpeg_err_jpeg_length,
     "jpeg.hw.dec: EV-  (jpeg length err) "},
    {jpeg_ev_pogo_length, jpeg_err_io | jpeg_err_pogo_length,
     "jpeg.hw.dec: EV-  (pogo length err) "},
    {jpeg_ev_non_eoi, jpeg_err_decode, "jpeg.hw.dec: EV- jpeg non-eoi int (flags %#x)\n"},
    {jpeg_ev_jpeg_in_error | jpeg_ev_pogo_out_error, jpeg_err_io,
     "jpeg.hw.dec: EV- jpeg dma io err\n"},
    {jpeg_ev_jpeg_in_error, jpeg_err_jpeg_in, "jpeg.hw.dec: EV- jpeg idma err\n"},
    {jpeg_ev_pogo_out_error, jpeg_err_pogo_out, "jpeg.hw.dec: EV- pogo odma err\n"},
    {jpeg_ev_core_error, jpeg_err_io | jpeg_err_general, "jpeg.hw.dec: EV- jpeg gen isr err\n"},
};

// The result is always -1, so that a function returning an int can record an error and leave in
// one statement.
int fail(jpeg_session_t &session, std::uint32_t errors)
{
    jpeg_add_session_err(&session, errors);
    return -1;
}

// The length of an output row in memory, with its padding. The line width register and the line
// count in POGO_DMA_OUT_cb() must both use it, or the count would drift from what the DMA writes.
int row_pixels(const jpeg_session_t &session)
{
    return session.info.line_width + session.video_line_padding;
}

// Builds both chains but starts neither. When the output chain fails, the input chain exists
// already, and jpeg_hw_decode() frees it.
bool init_decoder_io(jpeg_session_t &session, jpeg_strip_desc_t &strip)
{
    show_jpeg_strip_desc(&strip);
    JPEG_NOTE("jpeg.hw.dec: %s() 1st image byte (ecs offset) %d\n", __func__,
              session.info.ecs_offset);
    strip.src.dma_desc = setup_idma(session, strip, strip.src.buf, strip.src.length);
    if (!strip.src.dma_desc) {
        JPEG_ERROR("jpeg.hw.dec: %s(%#x) NO decoder idma!?\n", __func__, &session);
        fail(session, jpeg_err_missing);
        return false;
    }
    strip.dst.dma_desc = setup_odma(session, strip, strip.dst.buf, strip.dst.length);
    if (!strip.dst.dma_desc) {
        JPEG_ERROR("jpeg.hw.dec: %s() no pogo/odma?!\n", __func__);
        fail(session, jpeg_err_io | jpeg_err_no_output);
        return false;
    }
    JPEG_NOTE("jpeg.hw.dec: %s() odma built here (%d-link chain)\n", __func__, strip.output_links);
    return true;
}

void set_header_registers(jpeg_session_t &session)
{
    jpeg_info_t &info = session.info;
    info.auto_header = session.setup.auto_header != 0;
    JPEG_NOTE("jpeg.hw.dec: %s() header parsing '%s'\n", __func__,
              info.auto_header ? "AUTO" : "Manual");
    // With automatic parsing the core gets the frame and the tables from the file's own header, so
    // none of the registers below are loaded from `info`.
    if (info.auto_header) {
        jpeg_select_auto_header(*session.dev);
        return;
    }
    jpeg_load_frame(info, info.image_width, info.image_height);
    jpeg_load_tables(info);
    JPEG_NOTE("jpeg.hw.dec: %s() 1st pixel offset %d (reg %#x)\n", __func__, info.ecs_offset,
              JPEG_ECS_OFFSET);
}

void set_pixel_registers(const jpeg_session_t &session, int pixel_bytes)
{
    const jpeg_dev_desc_t &dev = *session.dev;
    JPEG_NOTE("jpeg.hw.dec: %s() line padding %d pixels\n", __func__, session.video_line_padding);
    bus_write32(JPEG_PAD, session.video_line_padding);
    bus_write32(JPEG_PAD_VAL, pixel_bytes == 1 ? white_in_grey : jpeg_white_in_ycc);
    // The width counts bytes, not pixels: 640 pixels without padding are 1920 bytes in colour and
    // 640 in grey.
    bus_write32(dev.reg._ocor + OCOR_OLWR, row_pixels(session) * pixel_bytes);

    // Only a three-plane image is converted to RGB. Grey passes through unchanged, so the matrix
    // is not loaded for it.
    const std::uint32_t csc = pixel_bytes == jpeg_color_planes ? jpeg_csc_to_rgb : jpeg_csc_bypass;
    if (pixel_bytes == jpeg_color_planes)
        jpeg_write_words(JPEG_CSC_MATRIX, jpeg_ycc_to_rgb);
    bus_write32(JPEG_CSC_CCR, csc);
    JPEG_NOTE("jpeg.hw.dec: %s() csc %#x (reg %#x)\n", __func__, csc, JPEG_CSC_CCR);

    const std::uint32_t format = jpeg_depogo_mode | jpeg_pogo_format(pixel_bytes);
    bus_write32(dev.reg._pogo + POGO_CFG, format);
    JPEG_NOTE("jpeg.hw.dec: %s() (dec)pogo cfg %d (reg %#x)\n", __func__, format, dev.reg._pogo);
}

bool _set_decoder_regs(jpeg_session_t &session, const jpeg_strip_desc_t &strip)
{
    jpeg_dev_desc_t &dev = *session.dev;
    // The hardware is stopped before a register changes. This also clears the event flags, so that
    // nothing left from an earlier run reaches the loop in _decoder_dma().
    jpeg_stop_hw(dev);
    const int pixel_bytes = session.info.planes;
    // The strip's density is its bytes per pixel. If it differed from the number of planes, rows
    // in the buffer would not have the length that the strip promises.
    if (pixel_bytes != strip.density) {
        JPEG_ERROR("jpeg.hw.dec: %s() mis-matched strip to image? (bpp %d vs %d)\n", __func__,
                   pixel_bytes, strip.density);
        fail(session, jpeg_err_bad_strip);
        return false;
    }
    // The header comes first because its automatic path resets the core.
    set_header_registers(session);
    set_pixel_registers(session, pixel_bytes);
    // Both engines are switched off and on again before their interrupts are enabled.
    for (std::uint32_t udma : {dev.reg._odma, dev.reg._idma}) {
        bus_write32(udma + UDMA_UCR, 0);
        bus_write32(udma + UDMA_UCR, jpeg_udma_on);
        bus_write32(udma + UDMA_UIER, jpeg_all_bits);
    }
    bus_write32(dev.reg._ocor + OCOR_OIER, jpeg_core_int_end);
    // Enables the core's interrupts except the one for a finished encoding, which has no use here.
    bus_write32(JPEG_IRQ_EN, ~jpeg_irq_encoded);
    return true;
}

bool jpeg_decoder_start(jpeg_session_t &session, const jpeg_strip_desc_t &strip)
{
    const bool ok = _set_decoder_regs(session, strip);
    JPEG_NOTE("jpeg.hw.dec: %s(%#x) info %#x dev %#x (ok %d)\n", __func__, &session, &session.info,
              session.dev, ok);
    // The output is started before the input, so that pixels have somewhere to go once the file's
    // bytes reach the core. When the second start fails, the first engine is running already, and
    // jpeg_hw_decode() stops it.
    if (!ok || !trigger_outgoing(session, strip.dst.dma_desc) ||
        !trigger_incoming(session, strip.src.dma_desc))
        return false;
    jpeg_attach_isr(*session.dev);
    jpeg_enable_isr(*session.dev);
    JPEG_NOTE("jpeg.hw.dec: %s dev %#x armed \n", __func__, session.dev);
    return true;
}

// Serves the codec until the image, the client or an error ends the run. Returns the bytes of the
// last output, or 0 after an error.
int _decoder_dma(jpeg_session_t &session)
{
    jpeg_dev_desc_t *dev = session.dev;
    DBG_ASSERT(dev->driver_open);
    for (;;) {
        std::uint32_t flags = 0;
        // Any flag ends the wait, and those returned are cleared in the same step. Several events
        // can arrive in one turn, which is why the tests below are separate and not an else chain.
        tx_status status =
            tx_event_flags_get(dev->events, jpeg_all_bits, TX_OR_CLEAR, &flags, wait_ticks);
        JPEG_NOTE("jpeg.hw.dec: %s() flags %#x (status %d)\n", __func__, flags, status);
        if (status != TX_SUCCESS) {
            JPEG_ERROR("jpeg.hw.dec: %s() wait-event timeout (flags x%x)\n", __func__, flags);
            fail(session, jpeg_err_timeout);
            return 0;
        }
        if (flags & jpeg_ev_non_eoi)
            show_dec_regs(dev);
        // Failures are looked at before the callbacks, so output that arrives together with an
        // error is not handed to the client.
        if (jpeg_record_failures(session, failures, flags))
            return 0;
        if (flags & jpeg_ev_encoded)
            JPEG_NOTE("jpeg.hw.dec: EV- encoding done (lurk)\n");
        if (flags & jpeg_ev_decoded)
            JPEG_NOTE("jpeg.hw.dec: %s EV- decoding done\n", __func__);
        if (flags & jpeg_ev_jpeg_in) {
            // The answer is only logged. With no more input the core still has data to finish, so
            // the loop goes on until the output side ends it.
            const bool more = dev->in_cb(session);
            JPEG_NOTE("jpeg.hw.dec: %s EV- jpeg idma (more src %d)\n", __func__, more);
        }
        if (!(flags & (jpeg_ev_pogo_out | jpeg_ev_eoi)))
            continue;
        // The count is read before out_cb runs, because that frees the chain and may start the
        // next buffer.
        const int bytes = dst_bytes_dma_transferred(session);
        // This runs for the end of the image too, since the last buffer may be only partly filled
        // and still has to be counted and handed over.
        const bool has_room = dev->out_cb(session);
        if (flags & jpeg_ev_eoi) {
            JPEG_NOTE("jpeg.hw.dec: %s EV- --EOI--\n", __func__);
            JPEG_NOTE("jpeg.hw.dec:  decode-eoi (lines %d)", session.lines_consumed);
            return bytes;
        }
        // No room means that the client gave no buffer, that the last line is out, or that the
        // next transfer couldn't be set up. The last case shows only in the session's error word,
        // as the bytes are returned all the same.
        if (!has_room) {
            JPEG_NOTE("jpeg.hw.dec: %s() odma DRY\n", __func__);
            return bytes;
        }
    }
}

int jpegdrvr_get_decoder_data(jpeg_session_t &session)
{
    JPEG_NOTE("jpeg.hw.dec: %s(%#x) gathering dev %#x %s data ..\n", __func__, &session,
              session.dev, session.dev->name);
    const int bytes = _decoder_dma(session);
    JPEG_NOTE("jpeg.hw.dec: _decoder_dma returned with genbytes:%d\n", bytes);
    // After a failure in the loop this adds jpeg_err_decode to the more exact error recorded
    // there. It also catches an image that ended without any output.
    if (bytes < 1)
        fail(session, jpeg_err_decode);
    // The device keeps a copy of the error word, which jpeg_get_dev_status() logs.
    session.dev->err = session.error;
    show_jpeg_io_stats(&session);
    JPEG_NOTE("jpeg.hw.dec: %s(%#x) returning %d decoded bytes\n", __func__, &session, bytes);
    return bytes;
}

// Returns the next buffer, if the client has one.
const jpeg_area_t *jpeg_decoder_strip_out(jpeg_session_t &session, int bytes, int lines, bool last)
{
    // It is static because its address may come back from the client and is used after this
    // function returns. Only one device can be open at a time, so two runs don't share it.
    static jpeg_area_t area;  // the client may return it, refilled
    // Without a callback there is no next buffer, so the run ends after the first one.
    if (!session.notify_ready)
        return nullptr;
    area = {session.setup.strip->dst.buf, row_pixels(session), lines, bytes};
    // This is set before the call, so that the client can see in the strip whether more rows will
    // follow.
    session.setup.strip->last = last;
    const jpeg_area_t *next = session.notify_ready(&session, &area);
    // After the last rows a buffer from the client is ignored, or another transfer would be
    // started for an image that is complete.
    return last ? nullptr : next;
}

// Records the first fault that it finds and no others. The order matters: the strip pointer is
// tested before its line count is read. The caller must have reset the error word, since an old
// error would refuse a good request.
bool is_fit_for_decoding(jpeg_session_t &session)
{
    const jpeg_req_t &setup = session.setup;
    if (!session.destination().buffer) {
        JPEG_ERROR("jpeg.dec.hw: %s(%#x) no output buffer .. ignored\n", __func__, &session);
        fail(session, jpeg_err_no_output);
    } else if (setup.mcu_width < jpeg_block_side || setup.mcu_height < jpeg_block_side) {
        JPEG_ERROR("jpeg.dec.hw: %s(%#x) invalid mcu %dx%d .. ignored\n", __func__, &session,
                   setup.mcu_width, setup.mcu_height);
        fail(session, jpeg_err_bad_mcu);
    } else if (!setup.strip || !session.info.valid) {
        JPEG_ERROR("jpeg.dec.hw: %s(%#x) NO data .. ignored\n", __func__, &session);
        fail(session, jpeg_err_missing);
    } else if (setup.strip->lines < jpeg_block_side) {
        JPEG_ERROR("jpeg.dec.hw: %s(%#x) insufficient input data .. ignored\n", __func__, &session);
        fail(session, jpeg_err_short_input);
    }
    return session.error == 0;
}

// A session that already has a device keeps it. Otherwise this opens the decoder, and records
// jpeg_err_busy when it can't.
bool attach_decoder(jpeg_session_t &session)
{
    if (session.dev)
        return true;
    const jpeg_dev_desc_t *dev = jpeg_attach_decoder_dev(session);
    JPEG_NOTE("jpeg.dec.hw: %s(%#x) initialize decoder dev %#x\n", __func__, &session, dev);
    if (!dev) {
        JPEG_ERROR("jpeg.dec.hw: %s(%#x) busy\n", __func__, &session);
        fail(session, jpeg_err_busy);
        return false;
    }
    JPEG_NOTE("jpeg.dec.hw: %s(%#x) dev %#x %s\n", __func__, &session, dev, dev->name);
    return true;
}

// Cuts the strip to the session's limit and leaves the smaller count in it. With 100 lines and a
// limit of 64 the strip gets 64, and the log names a partial strip #2 of 36 lines. The limit must
// be at least 1, since the result is used as a divisor.
void limit_lines(jpeg_session_t &session, jpeg_strip_desc_t &strip)
{
    const int total = strip.lines;
    strip.lines = std::min(total, jpeg_get_session_limit(&session, JPEG_SESS_MAX_LINES_PER_STRIP));
    if (strip.lines != total)
        JPEG_NOTE("jpeg.dec.hw: %s() strip %d (%d of %d lines (%d remaining))\n", __func__, 1,
                  strip.lines, total, total - strip.lines);
    if (int rest = total % strip.lines)
        JPEG_NOTE("jpeg.dec.hw: %s(%#x) last (partial) strip #%d %d lines\n", __func__, &session,
                  total / strip.lines + 1, rest);
    JPEG_NOTE("jpeg.dec.hw: %s() decoding strip #%d (%d of %d lines (%d remaining))\n", __func__, 1,
              strip.lines, total, total - strip.lines);
}

}  // namespace

// Runs when an input transfer has ended: it counts the bytes, lets the client add more, then has
// the producer start them. Returns whether the producer reports more.
bool JPEG_DMA_IN_cb(jpeg_session_t &session)
{
    jpeg_strip_buf_t &src = session.setup.strip->src;
    const int moved = src_bytes_dma_transferred(session);
    session.io->incoming.bytes += moved;
    if (moved != src.length)
        JPEG_NOTE("jpeg.hw.dec: %s(%#x) idma transferred only %d of %d bytes?\n", __func__,
                  &session, moved, src.length);
    // The client is asked first, so that what it adds is started at once.
    if (session.req_more_src) {
        JPEG_NOTE("jpeg.hw.dec: %s(%s) pull from %#x\n", __func__, session.dev->name,
                  session.req_more_src);
        session.req_more_src(&session, nullptr, jpeg_udma_is_last(session.dev->reg._idma));
    }
    // For a run of jpeg_hw_decode() this is jpeg_producer_cb, attached there before the start.
    jpeg_callback producer = session.setup.producer;
    JPEG_NOTE("jpeg.hw.dec: %s(%#x) dma IN notify %#x (%d bytes transferred overall)\n", __func__,
              &session, producer, static_cast<int>(session.io->incoming.bytes));
    return producer && producer(&session) != 0;
}

// Runs when an output buffer is full or the image has ended: it counts the rows, hands them to the
// client and starts a transfer into the buffer that it names. False tells _decoder_dma() that no
// further output is under way.
bool POGO_DMA_OUT_cb(jpeg_session_t &session)
{
    jpeg_strip_desc_t &strip = *session.setup.strip;
    // The count is taken while the chain still exists, as the next line frees it.
    const int bytes = dst_bytes_dma_transferred(session);
    jpeg_free_chain(strip.dst);
    if (bytes < 1) {
        JPEG_ERROR("jpeg.hw.dec: %s(%#x) no bytes transferred!?\n", __func__, &session);
        return false;
    }
    // Whole rows only, as the division drops a rest. In colour, 640 pixels a row without padding
    // are 1920 bytes, so 15360 bytes count as 8 lines.
    const int lines = bytes / (row_pixels(session) * strip.density);
    const int total = jpeg_add_session_int(&session, JPEG_SESS_LINES_CONSUMED, lines);
    // From here until a new buffer is set, the length means bytes filled and no longer the room in
    // the buffer.
    strip.dst.length = bytes;
    ++strip.dst.chains_done;
    strip.bytes_out += bytes;
    session.io->outgoing.bytes += bytes;
    jpeg_add_session_int(&session, JPEG_SESS_BYTES_GENERATED, bytes);
    JPEG_NOTE("jpeg.hw.dec: %s(%#x) %d lines transferred\n", __func__, &session, total);
    // The core puts out whole MCU rows, so the aligned height is what counts. An image of 60 lines
    // with MCUs 8 high is complete at 64.
    const bool last = total >= session.info.mcu_aligned_image_height;
    if (last)
        JPEG_NOTE("jpeg.hw.dec: ======in OUT_cb==== LAST ===== %d >= %d\n", total,
                  session.info.mcu_aligned_image_height);

    const jpeg_area_t *next = jpeg_decoder_strip_out(session, bytes, lines, last);
    if (!next)
        return false;
    strip.dst.dma_desc = setup_odma(session, strip, next->buffer, next->bytes);
    if (!strip.dst.dma_desc) {
        JPEG_ERROR("jpeg.hw.dec: %s(%#x) NO strip #%d dma desc\n", __func__, &session,
                   strip.dst.chains_done);
        fail(session, jpeg_err_decode | jpeg_err_no_output);
        return false;
    }
    // The session's destination follows the buffer in use, and the strip's length means room
    // again. Both are set before the transfer starts.
    jpeg_set_dst_buffer(&session, next->buffer, next->bytes);
    strip.dst.length = next->bytes;
    return trigger_outgoing(session, strip.dst.dma_desc);
}

// The open waits while another thread has the codec. Null therefore means that the calling thread
// itself has a device open, for another session.
jpeg_dev_desc_t *jpeg_attach_decoder_dev(jpeg_session_t &session)
{
    if (session.dev)
        return session.dev;
    if (jpeg_dev_desc_t *dev = jpeg_open(JPEG_SESS_MODE_DECODE | jpeg_open_wait)) {
        jpeg_attach_dev(&session, dev);
        JPEG_NOTE("jpeg.hw.dec: %s(%#x) bound dev %#x\n", __func__, &session, dev);
    }
    return session.dev;
}

// Refuses a wrong mode, a missing strip or a busy codec before it touches the hardware. After
// that, each path goes through the stop and the freeing at the end, whether the run worked or not.
int jpeg_hw_decode(jpeg_session_t &session)
{
    JPEG_NOTE("jpeg.hw.dec: %s(%#x)\n", __func__, &session);
    if (!(session.mode & JPEG_SESS_MODE_DECODE)) {
        JPEG_ERROR("jpeg.hw.dec: %s() invalid session mode\n", __func__);
        return fail(session, jpeg_err_general);
    }
    if (!session.setup.strip) {
        JPEG_ERROR("jpeg.hw.dec: %s(%#x) NO req/strip?\n", __func__, &session);
        return fail(session, jpeg_err_missing);
    }
    if (!jpeg_attach_decoder_dev(session)) {
        JPEG_ERROR("jpeg.hw.dec: %s(%#x) info %#x dev busy..\n", __func__, &session, &session.info);
        return fail(session, jpeg_err_busy);
    }
    jpeg_strip_desc_t &strip = *session.setup.strip;
    jpeg_init_dma_flow(session);
    // Stays -1 unless the engines were started, which tells a run that never began from one that
    // failed and gave 0.
    int result = -1;
    if (init_decoder_io(session, strip)) {
        // Both are attached before the start, because the first events may already need them.
        jpeg_attach_consumer(session, jpeg_consumer_cb);
        jpeg_attach_producer(session, jpeg_producer_cb);
        if (jpeg_decoder_start(session, strip)) {
            result = jpegdrvr_get_decoder_data(session);
        } else {
            JPEG_ERROR("jpeg.hw.dec: %s(%#x) start err ..\n", __func__, &session);
            fail(session, jpeg_err_general | jpeg_err_decode);
        }
        if (result < 0)
            JPEG_NOTE("jpeg.hw.dec: %s() err returns %d\n", __func__, result);
        // The session's length never goes negative: a run that didn't start is stored as 0 bytes.
        jpeg_set_session_int(&session, JPEG_SESS_DST_BYTE_LEN, std::max(result, 0));
    }
    // However the run has ended, the engines must not go on into memory that is freed.
    jpeg_stop_hw(*session.dev);
    jpeg_free_chain(strip.src);
    // POGO_DMA_OUT_cb() may have freed this chain already, but after a failure or a timeout it is
    // still there.
    jpeg_free_chain(strip.dst);
    JPEG_NOTE("jpeg.hw.dec: %s() returns %d bytes available @ %#x (ret %d)\n", __func__,
              std::max(result, 0), strip.dst.buf, result);
    return result;
}

int jpeg_hw_decompress(jpeg_session_t *session)
{
    JPEG_NOTE("jpeg.dec.hw: %s(%#x)\n", __func__, session);
    // The reset has to come first, since is_fit_for_decoding() judges by the whole error word.
    if (jpeg_reset_session_err(session) != 0 || !is_fit_for_decoding(*session))
        return -1;
    jpeg_strip_desc_t &strip = *session->setup.strip;
    show_jpeg_req(&session->setup);
    JPEG_NOTE("%s(%#x) strip %#x (%d x %d x %d) \n", __func__, session, &strip, strip.density,
              strip.row_width, strip.lines);
    // A busy codec does not count as a refused request: the result is 0, and jpeg_err_busy is in
    // the error word.
    if (!attach_decoder(*session))
        return 0;
    limit_lines(*session, strip);
    // A strip without a buffer of its own takes the session's. Assigning the whole struct also
    // puts its other fields, such as `chains_done`, back to their initial values.
    if (!strip.dst.buf || strip.dst.length <= 0)
        strip.dst = {.buf = session->destination().buffer, .length = session->destination().length};
    JPEG_NOTE("jpeg.dec.hw: %s(%#x) dec strip %d @ %#x\n", __func__, session, strip.dst.length,
              strip.dst.buf);
    // POGO_DMA_OUT_cb() adds to these and compares the line total with the image's height, so
    // lines left from an earlier image would end this one too soon.
    session->lines_consumed = session->bytes_generated = 0;

    JPEG_NOTE("jpeg.dec.hw: %s() decode %d/%d lines\n", __func__, strip.lines,
              session->info.image_height);
    JPEG_NOTE("jpeg.dec.hw: %s() decoding %d lines from %d bytes @ %#x\n", __func__, strip.lines,
              strip.src.length, strip.src.buf);
    // The outcome is only logged here. A caller has to read the error word and the counters, as
    // the return value is 0 in both cases.
    if (int bytes = jpeg_hw_decode(*session); bytes > 0)
        JPEG_NOTE("jpeg.dec.hw: %s(%#x) strip #%d generated %d bytes\n", __func__, session,
                  strip.dst.chains_done, bytes);
    else
        JPEG_ERROR("jpeg.dec.hw: %s(%#x) err (%d lines) .. bailing\n", __func__, session,
                   session->lines_consumed);
    jpeg_session_io_progress(*session);

    std::uint8_t *buffer;
    int bytes;
    jpeg_get_outgoing_data(session, &buffer, &bytes);
    JPEG_NOTE("jpeg.dec.hw: %s() generated %d decoded bytes @ %#x\n", __func__, bytes, buffer);
    if (session->error != 0)
        JPEG_ERROR("jpeg.dec.hw: %s() %s (err %#x)\n", __func__, jpeg_error_text(session->error),
                   session->error);
    return 0;
}

bool jpeg_hw_decoder_busy(const jpeg_dev_desc_t &)
{
    // The row is in the upper half and the column in the lower: 0x00100008 is column 8 of row 16.
    const std::uint32_t position = bus_read32(jpeg_status(1));
    if (position != 0)
        JPEG_NOTE("jpeg.hw.dec: %s() current col/row %d/%d\n", __func__, position & 0xFFFF,
                  position >> 16);
    return position != 0;
}

bool jpeg_hw_decoder_done(const jpeg_dev_desc_t &dev)
{
    const bool is_done = bus_read32(JPEG_IRQ_PEND) & jpeg_irq_decoded;
    JPEG_NOTE("jpeg.hw.dec: %s(%#x) %d?\n", __func__, &dev, is_done);
    return is_done;
}
