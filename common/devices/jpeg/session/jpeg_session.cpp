/*
 * Builds, tracks and tears down the record of one JPEG compression or decompression, and decides
 * who may use the hardware codec. jpegdrvr_init() must run first, because it creates the two
 * semaphores that all sessions share. A session then gets its locks, limits and default request,
 * takes over a strip with the caller's buffers, and collects error bits and progress while the
 * work runs. Destruction goes the other way: device, strip, locks, the record, and last the
 * limiter that the record was allocated from.
 */
#include "common/devices/jpeg/session/jpeg_session.h"

#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/memory/mlimiter.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/jpeg/jpeg_dev.h"
#include "common/devices/jpeg/jpeg_io.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "kits/kernel/guards.h"

namespace {

constexpr int default_quality = 98;
constexpr int link_alignment = 32;

tx_semaphore encoder_free, decoder_free;

// The encode bit is tested first, so a mode with both bits counts as an encoder. A mode with
// neither gives null, and then acquiring and releasing do nothing.
tx_semaphore *semaphore_of(const jpeg_session_t &session)
{
    if (session.mode & JPEG_SESS_MODE_ENCODE)
        return &encoder_free;
    return session.mode & JPEG_SESS_MODE_DECODE ? &decoder_free : nullptr;
}

// Creates the lock, too, so it is only for new sessions.
void jpeg_reset_progress(jpeg_session_t &session)
{
    session.progress = {};
    tx_mutex_create(session.progress_lock, "<session.progress>", true);
}

}  // namespace

// --- life cycle

void jpegdrvr_init()
{
    JPEG_NOTE("jpeg.api: %s()\n", __func__);
    // Each semaphore starts at 1, so one encoder and one decoder can hold the codec side by side,
    // but not two of a kind.
    tx_status stat = tx_semaphore_create(decoder_free, "JPEG_DECODE", 1);
    DBG_ASSERT(stat == TX_SUCCESS);
    stat = tx_semaphore_create(encoder_free, "JPEG_ENCODE", 1);
    DBG_ASSERT(stat == TX_SUCCESS);
    jpeg_init_hw();
}

int jpeg_init_hw()
{
    return jpeg_hw_init();
}

jpeg_session_t *jpeg_create_session(mlimiter_t *limiter, std::uint32_t mode)
{
    // The limiter has to run before the session is allocated from it. If that allocation fails,
    // the start is undone here, since no session is left whose destruction would do it.
    if (limiter)
        mlimiter_start(limiter);
    auto *session =
        new (limiter) jpeg_session_t{.mode = static_cast<int>(mode), .limiter = limiter};
    if (!session && limiter)
        mlimiter_stop(limiter);
    return jpeg_init_session(session);
}

jpeg_session_t *jpeg_init_session(jpeg_session_t *session)
{
    if (!session)
        return nullptr;
    JPEG_NOTE("jpeg_init_session ,set buffer range \n\n ");
    // A null session makes the getter return the default. The first limit's number is subtracted,
    // so that limit lands at index 0.
    for (int id = JPEG_SESS_MIN_SRC_BUFFER_LEN; id <= JPEG_SESS_MAX_LINES_PER_STRIP; ++id)
        session->limits[id - JPEG_SESS_MIN_SRC_BUFFER_LEN] = jpeg_get_session_limit(nullptr, id);
    jpeg_reset_progress(*session);
    tx_mutex_create(session->io_lock, "<session.io>", true);
    tx_mutex_create(session->settings_lock, "<session.settings>", true);
    // The info of a session from jpeg_create_session() is still zero here. With 0 planes it isn't
    // grey, so the request starts with MCUs of 16 x 16, packing 1 and no size.
    jpeg_init_req(&session->setup, &session->info);
    return session;
}

void jpeg_init_req(jpeg_req_t *setup, const jpeg_info_t *info)
{
    setup->auto_header = 1;
    setup->quality = default_quality;
    setup->fill_color = jpeg_white_in_ycc;
    // Without an info record the geometry in the request stays as it was.
    if (!info)
        return;
    setup->height = info->image_height;
    setup->width = info->image_width;
    // One byte for each plane: three planes make 3 bytes a pixel.
    setup->density = setup->planes = info->planes;
    const bool is_grey = info->planes == 1;
    setup->packing = is_grey ? 0 : 1;
    // A grey image has MCUs of a single 8 x 8 block. All others get 16 x 16, whatever sampling
    // factors the info holds.
    setup->mcu_width = setup->mcu_height = is_grey ? jpeg_block_side : 2 * jpeg_block_side;
}

jpeg_session_t *jpeg_destroy_session(jpeg_session_t *session)
{
    if (!session)
        return nullptr;
    // The device goes first, while the session and its strip still exist.
    jpeg_detach_dev(session);
    int bytes = jpeg_cleanup_strip(session->setup.strip) + sizeof *session;
    for (tx_mutex *lock : {&session->progress_lock, &session->io_lock, &session->settings_lock})
        tx_mutex_delete(*lock);
    // Saved because the limiter is stopped only after the session's memory has gone back, when the
    // record can't be read any more.
    mlimiter_t *limiter = session->limiter;
    mem_delete(session);
    if (limiter)
        mlimiter_stop(limiter);
    JPEG_NOTE("%s() flushed %d byte%s\n", __func__, bytes, jpeg_plural(bytes));
    return nullptr;
}

// Gives 0 for a null session as well. The caller's pointer is dead afterwards.
int jpeg_close_session(jpeg_session_t *session)
{
    jpeg_destroy_session(session);
    return 0;
}

int jpeg_detach_session(jpeg_session_t *session)
{
    jpeg_detach_dev(session);
    return session != nullptr;
}

// Waits without a time limit. A session that acquires twice without a release in between blocks
// itself, as the count is only 1.
void jpeg_acquire_codec(jpeg_session_t *session)
{
    if (tx_semaphore *semaphore = session ? semaphore_of(*session) : nullptr) {
        tx_status ret = tx_semaphore_get(*semaphore, TX_WAIT_FOREVER);
        DBG_ASSERT(ret == TX_SUCCESS);
    }
}

// Must pair with one jpeg_acquire_codec(). A put without a get would raise the count and let two
// sessions of one direction in together.
void jpeg_release_codec(jpeg_session_t *session)
{
    if (tx_semaphore *semaphore = session ? semaphore_of(*session) : nullptr) {
        session->info.codec_open = false;
        tx_semaphore_put(*semaphore);
    }
}

int jpeg_lock_session(jpeg_session_t *session)
{
    JPEG_NOTE("jpeg.api: %s(%#x)\n", __func__, session);
    return session && tx_mutex_get(session->settings_lock, TX_WAIT_FOREVER) == TX_SUCCESS;
}

// The thread that took the lock has to give it back; a put that fails shows as 0.
int jpeg_unlock_session(jpeg_session_t *session)
{
    JPEG_NOTE("jpeg.api: %s(%#x)\n", __func__, session);
    return session && tx_mutex_put(session->settings_lock) == TX_SUCCESS;
}

// --- strips

jpeg_strip_desc_t *jpeg_alloc_strip()
{
    return new (mem_system) jpeg_strip_desc_t{};
}

jpeg_strip_desc_t *jpeg_create_strip(int row_width, int density, int lines, void *src_buffer,
                                     int src_length, void *dst_buffer, int dst_length)
{
    // A buffer without a length, or a length without a buffer, doesn't count as a side.
    bool has_a_side = (src_buffer && src_length != 0) || (dst_buffer && dst_length != 0);
    jpeg_strip_desc_t *strip = has_a_side ? jpeg_alloc_strip() : nullptr;
    if (!strip)
        return nullptr;
    JPEG_NOTE("new strip= %#x\n", strip);
    *strip = {.lines = lines,
              .density = density,
              .row_width = row_width,
              .src = {.buf = static_cast<std::uint8_t *>(src_buffer), .length = src_length},
              .dst = {.buf = static_cast<std::uint8_t *>(dst_buffer), .length = dst_length}};
    return strip;
}

int jpeg_set_session_strip(jpeg_session_t *session, jpeg_strip_desc_t *strip)
{
    if (!session || !strip)
        return 0;
    // Setting the same strip again is allowed, and takes over its changed height and buffers
    // without freeing it. A strip may belong to one session only, or it would be freed twice.
    if (session->setup.strip != strip)
        jpeg_cleanup_strip(session->setup.strip);
    // Replaces the pointer to the strip just freed before the setters below run, since setting a
    // session's buffer also changes its strip.
    session->setup.strip = strip;
    jpeg_set_session_int(session, JPEG_SESS_IMG_HEIGHT, strip->lines);
    // A side without a buffer leaves the session's setting for that side alone.
    if (strip->src.buf && strip->src.length != 0)
        jpeg_set_src_buffer(session, strip->src.buf, strip->src.length);
    if (strip->dst.buf && strip->dst.length != 0)
        jpeg_set_dst_buffer(session, strip->dst.buf, strip->dst.length);
    return 1;
}

int jpeg_cleanup_strip(jpeg_strip_desc_t *strip)
{
    if (!strip)
        return 0;
    if (const jpeg_strip_buf_t &src = strip->src; src.buf)
        JPEG_NOTE("jpeg.api: %s() strip %#x src %#x (%d @ buf %#x)\n", __func__, strip, &src,
                  src.length, src.buf);
    if (const jpeg_strip_buf_t &dst = strip->dst; dst.buf)
        JPEG_NOTE("jpeg.api: %s() strip %#x dst %#x (%d @ buf %#x)\n", __func__, strip, &dst,
                  dst.length, dst.buf);
    // Counted before the memory goes. Only the record and the padded copy are included, as the
    // source and destination buffers stay the caller's and are merely logged above.
    const int bytes = sizeof *strip + strip->adj.length;
    if (strip->adj.buf) {
        JPEG_NOTE("jpeg.api: %s() strip %#x adj (%d @ buf %#x)\n", __func__, strip,
                  strip->adj.length, strip->adj.buf);
        JPEG_NOTE("jpeg.api: %s() bytes reclaimed %d\n", __func__, bytes);
    }
    mem_free(strip->adj.buf);
    mem_delete(strip);
    return bytes;
}

// --- errors and progress

const char *jpeg_error_text(std::uint32_t bits)
{
    // Messages name the errors in this order, which is fixed.
    static constexpr jpeg_error order[] = {
        jpeg_err_encode,      jpeg_err_decode,    jpeg_err_busy,       jpeg_err_setup,
        jpeg_err_timeout,     jpeg_err_general,   jpeg_err_no_output,  jpeg_err_short_input,
        jpeg_err_missing,     jpeg_err_bad_strip, jpeg_err_bad_mcu,    jpeg_err_io,
        jpeg_err_jpeg_in,     jpeg_err_jpeg_out,  jpeg_err_jpeg_range, jpeg_err_jpeg_length,
        jpeg_err_pogo,        jpeg_err_pogo_in,   jpeg_err_pogo_out,   jpeg_err_pogo_range,
        jpeg_err_pogo_length,
    };
    // One buffer serves all callers, and jpeg_add_session_err() writes to it too when notices are
    // logged. The 21 errors together take 72 digits, so the text fits with its final zero; a
    // longer list needs this checked again.
    static char text[100];
    std::size_t length = 0;
    text[0] = '\0';
    // Bits outside the list are left out. For 0x540 the order gives encode, setup and io, so the
    // text is "40100400".
    for (jpeg_error bit : order) {
        if (bits & bit)
            length += dbg_snprintf(text + length, sizeof text - length, "%x", bit);
    }
    return text;
}

int jpeg_get_session_error(jpeg_session_t *session)
{
    // The listed errors stay below the sign bit, so a word made of them is never -1. Callers
    // should compare with -1 before they test bits, because -1 has all of them set.
    if (!session)
        return -1;
    JPEG_NOTE("jpeg.dat: %s(%#x) last err %d\n", __func__, session, session->error);
    return static_cast<int>(session->error);
}

int jpeg_add_session_err(jpeg_session_t *session, std::uint32_t bits)
{
    if (!session)
        return -1;
    JPEG_NOTE("jpeg.err: %s(%#x) %d %s\n", __func__, session, bits, jpeg_error_text(bits));
    // Returns all bits collected so far, not just the new ones: adding 0x200 to 0x4 gives 0x204.
    return static_cast<int>(session->error |= bits);
}

int jpeg_reset_session_err(jpeg_session_t *session)
{
    if (!session)
        return -1;
    JPEG_NOTE("jpeg.err: %s(%#x) (currently %d)\n", __func__, session, session->error);
    session->error = 0;
    return 0;
}

int jpeg_get_session_status(jpeg_session_t *session, int *out_error)
{
    // Comes before the null check, so that a null session also puts -1 into the caller's variable.
    if (out_error)
        *out_error = jpeg_get_session_error(session);
    if (!session)
        return -1;
    jpeg_get_dev_status(session, nullptr);
    // The lock counts are read without taking the locks, so they are a snapshot for the log and
    // nothing to decide by.
    JPEG_NOTE("jpeg.api: %s(%#x) (io busy %#x) (settings busy %#x) err %d\n", __func__, session,
              session->io_lock.count, session->settings_lock.count, session->error);
    if (const jpeg_io_t *io = session->io) {
        const jpeg_pkt_ring_t &in = io->incoming, &out = io->outgoing;
        JPEG_NOTE("jpeg.api: %s(%#x) io %#x incoming %#x outgoing %#x\n", __func__, session, io,
                  &in, &out);
        JPEG_NOTE("jpeg.api: %s(%#x) incoming %#x in(%d) out(0)\n", __func__, session, &in,
                  static_cast<int>(in.bytes));
        JPEG_NOTE("jpeg.api: %s(%#x) outgoing %#x in(0) out(%d)\n", __func__, session, &out,
                  static_cast<int>(out.bytes));
    }
    JPEG_NOTE("jpeg.api: %s(%#x) notify_ready %#x\n", __func__, session, session->notify_ready);
    JPEG_NOTE("jpeg.api: %s(%#x) notify_error %#x\n", __func__, session, session->notify_error);
    JPEG_NOTE("jpeg.api: %s(%#x) req_more_src %#x\n", __func__, session, session->req_more_src);
    JPEG_NOTE("jpeg.api: %s(%#x) req_more_dst %#x\n", __func__, session, session->req_more_dst);
    JPEG_NOTE("jpeg.api: %s(%#x)  notify_done %#x\n", __func__, session, session->notify_done);
    return static_cast<int>(session->error);
}

jpeg_progress_t *jpeg_get_session_progress(jpeg_session_t *session, jpeg_progress_t *out)
{
    if (!session || !out)
        return nullptr;
    // Held until the function returns, so the five counters are copied as one consistent set.
    mutex_guard guard{session->progress_lock};
    *out = session->progress;
    return out;
}

// --- callbacks that only log

int jpeg_err_default_cb(jpeg_session_t *session)
{
    JPEG_ERROR("jpeg.api: %s(%#x) ..\n", __func__, session);
    return 0;
}

int jpeg_need_more_cb(jpeg_session_t *session, jpeg_area_t *area, bool last)
{
    JPEG_ERROR("jpeg.api: %s(%#x) area %#x last %d ..\n", __func__, session, area, last);
    // 0 differs from jpeg_no_more_input (-3), so this doesn't tell the software decoder that its
    // input has ended.
    return 0;
}

jpeg_area_t *jpeg_buf_ready_cb(jpeg_session_t *session, jpeg_area_t *area)
{
    JPEG_ERROR("jpeg.api: %s(%#x) buf %#x..\n", __func__, session, area);
    if (area)
        JPEG_ERROR("jpeg.api: %s() %d bytes @ %#x\n", __func__, area->bytes, area->buffer);
    // Null offers no next buffer, which stops the output after this area.
    return nullptr;
}

int jpeg_op_done_cb(jpeg_session_t *session)
{
    JPEG_ERROR("jpeg.api: %s(%#x) ..\n", __func__, session);
    return 0;
}

// --- memory

void *jpeg_calloc(mlimiter_t *limiter, std::uint32_t size)
{
    // File and line name this place, not the caller, in whatever the allocator records.
    return mem_calloc_limited(limiter, 1, size, mem_natural_align, __FILE__, __LINE__);
}

std::uint8_t *jpeg_calloc_aligned(mlimiter_t *limiter, std::uint32_t size)
{
    // Only the start is aligned. The size is passed on as it is, so a caller that needs the last
    // cache line to itself must ask for whole lines.
    return static_cast<std::uint8_t *>(mem_calloc_limited(
        limiter, 1, size, static_cast<int>(cpu_get_dcache_line_size()), __FILE__, __LINE__));
}

void *jpeg_calloc_uncached(std::uint32_t size)
{
    // The null limiter means that these bytes aren't charged to a session's limiter. The block is
    // cleared by hand, since this is a malloc.
    void *block = mem_malloc_uncached(nullptr, size, link_alignment, __FILE__, __LINE__);
    return block ? std::memset(block, 0, size) : nullptr;
}
