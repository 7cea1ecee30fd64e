#include "common/devices/jpeg/jpeg_io.h"

#include "common/devices/jpeg/jpeg_dev.h"
#include "common/devices/jpeg/jpeg_dma.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "kits/kernel/guards.h"

namespace {

jpeg_io_t driver_io;

const char *jpeg_io_ring_name(const jpeg_pkt_ring_t &ring)
{
    return &ring == &driver_io.incoming   ? " IN "
           : &ring == &driver_io.outgoing ? " OUT "
                                          : "<no more io>";
}

int slot_after(const jpeg_pkt_ring_t &ring, int offset)
{
    return (offset + 1) % static_cast<int>(ring.slots.size());
}

// Only notes the chain. Nothing reads the slots of the outgoing ring: the codec is started with the
// strip's own chain.
void jpeg_add_outgoing_dma(jpeg_session_t &session, jpeg_link_t *chain)
{
    if (!session.io || !chain)
        return;
    JPEG_NOTE("jpeg.hw.io: %s(%s) jpeg/odma chain %#x next %#x\n", __func__,
              jpeg_dev_name(session.dev), chain, chain->next);
    jpeg_pkt_ring_t &ring = session.io->outgoing;
    ring.slots[ring.next].dma_desc = chain;
}

bool jpeg_hw_consumer_cb(jpeg_session_t &session, jpeg_strip_desc_t &strip)
{
    const bool encodes = session.mode & JPEG_SESS_MODE_ENCODE;
    const int produced =
        encodes ? jpeg_dev_output_count(*session.dev) : dst_bytes_dma_transferred(session);
    JPEG_NOTE("jpeg.hw.io: %s(%#x) transferred %d of %d bytes expected\n", __func__, &session,
              produced, strip.dst.length);
    ++strip.dst.chains_done;
    if (produced != 0) {
        strip.bytes_out += produced;
        mutex_guard guard{session.progress_lock};
        session.progress.expected_out = strip.dst.length;
        session.progress.last_out = produced;
        session.progress.total_out += produced;
    }
    bool has_more = false;
    if (session.req_more_dst) {
        JPEG_NOTE("jpeg.hw.io: %s(%#x) more dst buffer ..\n", __func__, &session);
        has_more = session.req_more_dst(&session, nullptr, false) != 0;
    }
    if (!encodes && !jpeg_udma_is_last(session.dev->reg._odma))
        return has_more;
    JPEG_NOTE("jpeg.hw.io: %s(%#x) last of %d bytes!\n", __func__, &session, produced);
    JPEG_NOTE("jpeg.hw.io: %s(%#x) generated %d of %d bytes, done!?\n", __func__, &session,
              produced, strip.dst.length);
    jpeg_attach_consumer(session, nullptr);
    jpeg_free_chain(strip.dst);
    return false;
}

}  // namespace

void jpeg_init_dma_flow(jpeg_session_t &session)
{
    jpeg_pkt_ring_t &in = driver_io.incoming, &out = driver_io.outgoing;
    in = out = {.pending = 0, .next = 1, .done = -1};
    session.io = &driver_io;
    JPEG_NOTE("jpeg.hw.io: %s(%#x) src (%d %d %d) dst (%d %d %d)\n", __func__, &session, in.done,
              in.pending, in.next, out.done, out.pending, out.next);
}

int adv_pending_pkt(jpeg_pkt_ring_t &ring)
{
    if (slot_after(ring, ring.pending) == ring.next) {
        JPEG_NOTE("jpeg.io: %s(%s) (next #%d) dry ..\n", __func__, jpeg_io_ring_name(ring),
                  ring.next);
        return -1;
    }
    ring.pending = slot_after(ring, ring.pending);
    JPEG_NOTE("jpeg.io: %s(%s) -> %d\n", __func__, jpeg_io_ring_name(ring), ring.pending);
    return ring.pending;
}

int adv_next_pkt_offset(jpeg_pkt_ring_t &ring)
{
    if (slot_after(ring, ring.next) == ring.pending) {
        JPEG_ERROR("jpeg.io: %s(%s) overrun!? (pending #%d)\n", __func__, jpeg_io_ring_name(ring),
                   ring.pending);
        return -1;
    }
    ring.next = slot_after(ring, ring.next);
    JPEG_NOTE("jpeg.io: %s(%s) -> %d\n", __func__, jpeg_io_ring_name(ring), ring.next);
    return ring.next;
}

int adv_pkt_done(jpeg_pkt_ring_t &ring)
{
    ring.done = slot_after(ring, ring.done);
    JPEG_NOTE("jpeg.io: %s(%s) -> %d\n", __func__, jpeg_io_ring_name(ring), ring.done);
    return ring.done;
}

int jpeg_add_incoming_data(jpeg_session_t *session, void *buffer, int size)
{
    JPEG_NOTE("jpeg.io: %s(%#x) %d bytes @ %#x\n", __func__, session, size, buffer);
    if (!session || !session->io)
        return 0;
    jpeg_pkt_ring_t &ring = session->io->incoming;
    jpeg_strip_buf_t &slot = ring.slots[ring.next];
    slot = {.buf = static_cast<std::uint8_t *>(buffer), .length = size};
    JPEG_NOTE("jpeg.io: %s(%s) next src[%d] @ %#x buf[%d @ %#x]\n", __func__,
              jpeg_io_ring_name(ring), ring.next, &slot, size, buffer);
    return adv_next_pkt_offset(ring) >= 0;
}

jpeg_strip_buf_t *get_pending_incoming_strip(jpeg_session_t &session)
{
    JPEG_NOTE("jpeg.io: %s(%#x) io %#x\n", __func__, &session, session.io);
    if (!session.io)
        return nullptr;
    jpeg_strip_buf_t &slot = session.io->incoming.slots[session.io->incoming.pending];
    JPEG_NOTE("jpeg.io: %s(%#x) strip %#x %d @ %#x\n", __func__, &session, &slot, slot.length,
              slot.buf);
    return &slot;
}

void jpeg_attach_producer(jpeg_session_t &session, jpeg_callback notify)
{
    session.setup.producer = notify;
    if (notify)
        JPEG_NOTE("jpeg.io: %s(%#x) src monitor %#x ..\n", __func__, &session, notify);
    else
        JPEG_NOTE("jpeg.io: %s(%#x) src drained ..\n", __func__, &session);
}

void jpeg_attach_consumer(jpeg_session_t &session, jpeg_callback notify)
{
    mutex_guard guard{session.io_lock};
    session.setup.consumer = notify;
    if (!notify) {
        JPEG_NOTE("jpeg.hw.io: %s(%#x) dst full ..\n", __func__, &session);
        JPEG_NOTE("jpeg.io: %s(%#x) NO more drain ..\n", __func__, &session);
        return;
    }
    if (session.setup.strip)
        jpeg_add_outgoing_dma(session, session.setup.strip->dst.dma_desc);
    JPEG_NOTE("jpeg.io: %s(%#x) done (attached %d)\n", __func__, &session,
              session.setup.strip != nullptr);
    JPEG_NOTE("jpeg.io: %s(%#x) dst monitor %#x ..\n", __func__, &session, notify);
}

int jpeg_producer_cb(jpeg_session_t *session)
{
    jpeg_strip_desc_t *strip = session->setup.strip;
    JPEG_NOTE("jpeg.io: %s(%#x) info %#x req %#x strip %#x\n", __func__, session, &session->info,
              &session->setup, strip);
    if (!strip) {
        JPEG_ERROR("jpeg.io: %s() session %#x req %#x missing strip!?\n", __func__, session,
                   &session->setup);
        jpeg_add_session_err(session, jpeg_err_general | jpeg_err_missing);
        return 0;
    }
    jpeg_strip_buf_t &src = strip->src;
    strip->bytes_in += src.length;
    JPEG_NOTE("jpeg.io: %s(%#x) %d bytes in\n", __func__, session, strip->bytes_in);
    {
        mutex_guard guard{session->progress_lock};
        session->progress.last_in = src.length;
        session->progress.total_in += src.length;
    }
    JPEG_NOTE("jpeg.io: %s(%#x) cleanup strip %#x idma desc %#x\n", __func__, session, strip,
              src.dma_desc);
    jpeg_free_chain(src);
    JPEG_NOTE("jpeg.io: %s(%#x) strip #%d of idma %d done (bytes %d) \n", __func__, session,
              src.chains_done, strip->input_links, src.length);
    adv_pkt_done(session->io->incoming);
    if (adv_pending_pkt(session->io->incoming) < 0) {
        JPEG_NOTE("jpeg.io: %s(%#x) drained\n", __func__, session);
        jpeg_attach_producer(*session, nullptr);
        return 0;
    }
    const jpeg_strip_buf_t &packet = *get_pending_incoming_strip(*session);
    src.buf = packet.buf;
    src.length = packet.length;
    ++src.chains_done;
    JPEG_NOTE("jpeg.io: %s(%#x) dma uninitialized..\n", __func__, session);
    src.dma_desc = setup_idma(*session, *strip, src.buf, src.length);
    return trigger_incoming(*session, src.dma_desc);
}

int jpeg_consumer_cb(jpeg_session_t *session)
{
    if (session->setup.strip && session->dev)
        return jpeg_hw_consumer_cb(*session, *session->setup.strip);
    JPEG_ERROR("jpeg.io: %s(%#x) req %#x NO strip!?\n", __func__, session, &session->setup);
    jpeg_add_session_err(session, jpeg_err_missing);
    return 0;
}

int jpeg_get_outgoing_data(jpeg_session_t *session, std::uint8_t **out_buffer, int *out_bytes)
{
    if (!session)
        return -1;
    JPEG_NOTE("jpeg.io: %s(%#x) waiting..\n", __func__, session);
    mutex_guard guard{session->io_lock};
    std::uint8_t *buffer = jpeg_get_session_buf(session, JPEG_SESS_DST_BUFFER);
    const int bytes = session->bytes_generated;
    if (out_buffer)
        *out_buffer = buffer;
    if (out_bytes)
        *out_bytes = bytes;
    JPEG_NOTE("jpeg.io: %s(%#x) %d lines transferred %d byte%s @ %#x..\n", __func__, session,
              session->lines_consumed, bytes, jpeg_plural(bytes), buffer);
    return 0;
}

void jpeg_session_io_progress(const jpeg_session_t &session)
{
    JPEG_NOTE("jpeg.io: %s(%#x) lines/bytes generated sofar %d/%d\n", __func__, &session,
              session.lines_consumed, session.bytes_generated);
}
