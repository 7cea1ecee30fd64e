/*
 * Cuts a strip's buffers into chains of DMA links, starts the codec's engines on them, and works
 * out from the engines' registers how far they have come. setup_idma() and setup_odma() choose by
 * the session's direction: coded data gets links as long as the session allows, pixels get one for
 * each MCU row. Both paths end in make_chain(), which fills and arms the links; a used chain must
 * go through jpeg_arm_chain() again before it is triggered. Coded input is cleaned from the data
 * cache, and output areas are invalidated, before a chain is built over them.
 */
#include "common/devices/jpeg/jpeg_dma.h"

#include <algorithm>
#include <utility>

#include "common/devices/cpu/cpu_support.h"
#include "common/devices/jpeg/jpeg_dev.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "kits/board/bus.h"

namespace {

// Fields of UDMA_UBLR.
constexpr std::uint32_t burst_length_mask = 0xFF;
constexpr std::uint32_t burst_is_last = 1u << 8;

// Rounds up: 4096 bytes in links of 4096 take 4095 / 4096 + 1 = 1 link, and 4097 bytes take 2.
int links_for(int length, int link_length)
{
    return (length - 1) / link_length + 1;
}

template <typename Link>
jpeg_link_t *make_chain(const void *buffer, int length, int link_length)
{
    const int count = links_for(length, link_length);
    auto *links = static_cast<Link *>(jpeg_calloc_uncached(count * sizeof(Link)));
    if (!links) {
        JPEG_ERROR("jpeg.hw.dma: %s() failed %d byte desc allocation\n", __func__,
                   count * sizeof(Link));
        return nullptr;
    }
    for (int i = 0; i < count; ++i) {
        Link &link = links[i];
        // The last link gets the rest: 10000 bytes in links of 4096 become 4096, 4096 and 1808.
        link.length = std::min(link_length, length - i * link_length);
        link.address = bus_address(buffer) + i * link_length;
        link.next = bus_address(&links[std::min(i + 1, count - 1)]);
        if constexpr (std::is_same_v<Link, jpeg_pogo_link_t>) {
            // The end addresses are inclusive: a link of 0x200 bytes at 0x1000 ends at 0x11FF.
            link.r1_start = link.r2_start = link.address;
            link.r1_end = link.r2_end = link.address + link.length - 1;
        }
    }
    // Must follow the loop, since arming walks the `next` addresses. Passing `count` makes the
    // last link of a new chain end the image as well; re-arming with the default of 0 leaves that
    // bit out.
    jpeg_arm_chain(links, count);
    return links;
}

bool encodes(const jpeg_session_t &session)
{
    return session.mode & JPEG_SESS_MODE_ENCODE;
}

// The sum is widened before it is multiplied, so that large widths don't overflow an int here or
// in the callers' products.
std::int64_t row_bytes(const jpeg_session_t &session, const jpeg_strip_desc_t &strip)
{
    return (std::int64_t{strip.row_width} + session.video_line_padding) * strip.density;
}

// Returns null.
jpeg_link_t *fail(jpeg_session_t &session, std::uint32_t errors)
{
    jpeg_add_session_err(&session, errors);
    return nullptr;
}

// Makes a link for each MCU row of the strip. Fails unless the buffer ends within the last.
jpeg_link_t *setup_pogo_dma_chain(jpeg_session_t &session, const jpeg_strip_desc_t &strip,
                                  const std::uint8_t *buffer, int length, int &link_count)
{
    link_count = 0;
    const int mcu_height = session.info.mcu_height;
    // If the limit cuts a link to less than an MCU row, a buffer for a strip of whole MCU rows is
    // no longer covered by the links, and is refused below.
    const std::int64_t link_length =
        std::min<std::int64_t>(row_bytes(session, strip) * mcu_height,
                               jpeg_get_session_limit(&session, JPEG_SESS_MAX_DMA_BYTES));
    // This also keeps zero out of the divisions below: an MCU height of 0 gives a link length of
    // 0.
    if (!buffer || length <= 0 || link_length <= 0) {
        JPEG_ERROR("jpeg.hw.dma: %s(%#x) no data\n", __func__, &session);
        return fail(session, jpeg_err_missing);
    }
    const int links = links_for(strip.lines, mcu_height);
    // From 1 to link_length, never 0. Rows of 1280 bytes and MCUs of 16 lines make links of 20480;
    // a strip of 40 lines has 3 of them. A buffer of 51200 bytes leaves 10240 for the last, and 2
    // * 20480 + 10240 is 51200 again, so it fits. With 40000 bytes the sum is 40960 + 19520 =
    // 60480, and the buffer is refused as too short.
    const int last_length = static_cast<int>((length - 1) % link_length + 1);
    const std::int64_t covered = (links - 1) * link_length + last_length;
    if (covered != length) {
        JPEG_ERROR("jpeg.hw.dma: %s() (%d-1) * %d + %d  = %d (delta %d)\n", __func__, links,
                   static_cast<int>(link_length), last_length, static_cast<int>(covered),
                   static_cast<int>(covered - length));
        return fail(session, jpeg_err_jpeg_length | (covered > length ? jpeg_err_short_input : 0u));
    }
    if (last_length != link_length)
        JPEG_NOTE("jpeg.hw.dma: %s(%s) last (partial) pogo/dma strip len (%#x) %d of %d (%#x)\n",
                  __func__, jpeg_dev_name(session.dev), last_length, last_length, length, length);
    jpeg_link_t *chain = jpeg_make_pogo_chain(buffer, length, static_cast<int>(link_length));
    link_count = chain ? links : 0;
    return chain;
}

// Coded data has no rows to respect, so the links are simply as long as the session allows. The
// callers have already refused empty buffers.
jpeg_link_t *setup_udma_chain(jpeg_session_t &session, const std::uint8_t *buffer, int length,
                              int &link_count)
{
    const int link_length = jpeg_get_session_limit(&session, JPEG_SESS_MAX_DMA_BYTES);
    link_count = links_for(length, link_length);
    jpeg_link_t *chain = jpeg_make_udma_chain(buffer, length, link_length);
    return chain ? chain : fail(session, jpeg_err_io | jpeg_err_missing);
}

bool trigger(jpeg_session_t &session, const jpeg_link_t *chain, bool is_input)
{
    if (!session.dev || !chain) {
        jpeg_add_session_err(&session, jpeg_err_io);
        return false;
    }
    // Writing the address of the first link to this register starts the engine. A null chain from
    // a failed setup never gets here.
    bus_write32((is_input ? session.dev->reg._idma : session.dev->reg._odma) + UDMA_UDR,
                bus_address(chain));
    return true;
}

int calc_bytes_transferred(const jpeg_session_t &session, std::uint32_t udma,
                           const std::uint8_t *start)
{
    // The engine's current address plus the length of its burst is the end of the data. This
    // counts as an offset from `start`, so `start` must be the beginning of the buffer that the
    // engine is working on: 0x1800 + 0x20 - 0x1000 gives 2080 bytes.
    const std::uint32_t end =
        bus_read32(udma + UDMA_UBAR) + (bus_read32(udma + UDMA_UBLR) & burst_length_mask);
    const int bytes = static_cast<int>(end - bus_address(start));
    if (jpeg_udma_is_last(udma))
        JPEG_NOTE("jpeg.hw.dma: %s() last dma'd byte @ %#x (%d bytes)\n", __func__, end, bytes);
    else
        JPEG_NOTE("jpeg.hw.dma: %s() NOT last pogo/odma dma @ %#x (%d bytes)\n", __func__, end,
                  bytes);
    JPEG_NOTE("jpeg.hw.dma: %s(%#x) %d-byte%s transfer\n", __func__, &session, bytes,
              jpeg_plural(bytes));
    return bytes;
}

}  // namespace

jpeg_link_t *jpeg_make_udma_chain(const void *buffer, int length, int link_length)
{
    return make_chain<jpeg_link_t>(buffer, length, link_length);
}

jpeg_link_t *jpeg_make_pogo_chain(const void *buffer, int length, int link_length)
{
    return make_chain<jpeg_pogo_link_t>(buffer, length, link_length);
}

jpeg_link_t *jpeg_next_link(const jpeg_link_t *link)
{
    return link->next == bus_address(link) ? nullptr : bus_pointer<jpeg_link_t>(link->next);
}

void jpeg_arm_chain(jpeg_link_t *chain, int image_links)
{
    int number = 1;
    for (jpeg_link_t *link = chain; link; link = jpeg_next_link(link), ++number) {
        // Overwrites the whole control word, so marks from an earlier run, such as an image end at
        // another link, are gone.
        link->control = jpeg_link_owned | (jpeg_next_link(link) ? 0 : jpeg_link_stops);
        // Numbers start at 1, so 0 matches no link. In a chain of 4 with image_links 2, the second
        // link stops the engine, and the two after it stay armed but unused.
        if (number == image_links)
            link->control |= jpeg_link_stops | jpeg_link_ends_image;
    }
}

// Frees the links, not the data they lead to, and clears the pointer so that the side keeps no
// stale chain.
void jpeg_free_chain(jpeg_strip_buf_t &side)
{
    mem_free(std::exchange(side.dma_desc, nullptr));
}

jpeg_link_t *setup_idma(jpeg_session_t &session, jpeg_strip_desc_t &strip, std::uint8_t *buffer,
                        int length)
{
    if (encodes(session))
        return setup_pogo_dma_chain(session, strip, buffer, length, strip.input_links);
    // The session's source stands in only when both are left out. A null buffer with a length is
    // an error.
    if (!buffer && length == 0) {
        buffer = session.source().buffer;
        length = session.source().length;
    }
    if (!buffer || length <= 0) {
        JPEG_ERROR("jpeg.hw.dma: %s(%#x) no data\n", __func__, &session);
        return fail(session, jpeg_err_io | jpeg_err_short_input);
    }
    // The engine reads memory, not the cache, so coded data that the CPU has just written must be
    // there first.
    cpu_dcache_clean_range(buffer, length);
    return setup_udma_chain(session, buffer, length, strip.input_links);
}

jpeg_link_t *setup_odma(jpeg_session_t &session, jpeg_strip_desc_t &strip, std::uint8_t *buffer,
                        int length)
{
    const std::uint32_t line = cpu_get_dcache_line_size();
    // Invalidating throws away whole cache lines. If the buffer began within a line, data of its
    // neighbour could be lost with it.
    if (!buffer || length <= 0 || bus_address(buffer) % line != 0) {
        JPEG_ERROR("jpeg.hw.dma: %s(%#x) no buffer %#x or insufficient byte-length %d -- err!\n",
                   __func__, &session, buffer, length);
        return fail(session, jpeg_err_no_output);
    }
    // Rounded down for the same reason: of 1000 bytes with lines of 32, 992 are invalidated, and
    // the line that reaches past the end is left alone.
    cpu_dcache_invalidate_range(buffer, length - length % line);
    if (encodes(session)) {
        const int most = jpeg_get_session_limit(&session, JPEG_SESS_MAX_DST_BUFFER_LEN);
        if (length > most)
            JPEG_NOTE("jpeg.hw.dma: %s() requested area %d > %d max bytes\n", __func__, length,
                      most);
        // Room beyond the limit is not an error; the chain just doesn't cover it.
        return setup_udma_chain(session, buffer, std::min(length, most), strip.output_links);
    }
    JPEG_NOTE("----w:%d p:%d bbp:%d l:%d\n", strip.row_width, session.video_line_padding,
              strip.density, strip.lines);
    // The chain must fit the strip exactly, so spare room in the buffer is cut off here. A buffer
    // that is too small passes only if it still ends within the last MCU row.
    const std::int64_t need = row_bytes(session, strip) * strip.lines;
    if (need > length)
        JPEG_NOTE("jpeg.hw.dma: %s() strip bytes %d > %d req bytes (override!)\n", __func__,
                  static_cast<int>(need), length);
    return setup_pogo_dma_chain(session, strip, buffer,
                                static_cast<int>(std::min<std::int64_t>(need, length)),
                                strip.output_links);
}

bool trigger_incoming(jpeg_session_t &session, const jpeg_link_t *chain)
{
    return trigger(session, chain, true);
}

bool trigger_outgoing(jpeg_session_t &session, const jpeg_link_t *chain)
{
    return trigger(session, chain, false);
}

bool jpeg_udma_is_last(std::uint32_t udma)
{
    return bus_read32(udma + UDMA_UBLR) & burst_is_last;
}

int src_bytes_dma_transferred(const jpeg_session_t &session)
{
    const jpeg_strip_desc_t *strip = session.setup.strip;
    return session.dev && strip
               ? calc_bytes_transferred(session, session.dev->reg._idma, strip->src.buf)
               : 0;
}

int dst_bytes_dma_transferred(const jpeg_session_t &session)
{
    const jpeg_strip_desc_t *strip = session.setup.strip;
    return session.dev && strip
               ? calc_bytes_transferred(session, session.dev->reg._odma, strip->dst.buf)
               : 0;
}
