// jpeg_io.h: the packets of a run of the codec. A packet is a buffer with its DMA chain; those that
// wait for the codec stand in a ring.
#pragma once

#include "common/devices/jpeg/session/jpeg_session.h"

struct jpeg_pkt_ring_t {
    int pending;  // the slot that is being worked on
    int next;     // the first free one
    int done;     // the last finished one, or -1
    std::array<jpeg_strip_buf_t, 6> slots;
    std::uint64_t bytes;  // that the run has moved
};

// Only the thread of the session that holds the codec uses it.
struct jpeg_io_t {
    jpeg_pkt_ring_t incoming, outgoing;
};

// Gives the session the driver's one record, with empty rings. Slot 0 stands for the strip's
// buffer.
void jpeg_init_dma_flow(jpeg_session_t &session);

// Move `pending`, `next` or `done` on by a slot, and return its new value. The first two stay where
// they are and return -1 when no other packet waits, or no other slot is free.
int adv_pending_pkt(jpeg_pkt_ring_t &ring);
int adv_next_pkt_offset(jpeg_pkt_ring_t &ring);
int adv_pkt_done(jpeg_pkt_ring_t &ring);

// For a decoder's req_more_src callback: queues more of the file. Returns 1, or 0 when the ring is
// full. The buffer must stay until the codec has read it.
int jpeg_add_incoming_data(jpeg_session_t *session, void *buffer, int size);
// The input packet that is being worked on. Null for a session without rings.
jpeg_strip_buf_t *get_pending_incoming_strip(jpeg_session_t &session);

// Set whom the driver calls: the producer after each input packet, the consumer after an encoded
// image. Null detaches. The next two functions are the driver's own producer and consumer.
void jpeg_attach_producer(jpeg_session_t &session, jpeg_callback notify);
void jpeg_attach_consumer(jpeg_session_t &session, jpeg_callback notify);
// Frees the finished input chain, and starts the next packet. Returns 1, or 0 when none waits: then
// the producer is detached.
int jpeg_producer_cb(jpeg_session_t *session);
// Counts the output, and asks req_more_dst for room. When the chain has ended, as an encoder's has,
// frees it, detaches the consumer and returns 0. Else returns whether there is room.
int jpeg_consumer_cb(jpeg_session_t *session);

// Gives the destination buffer, and the bytes generated. Returns 0, or -1 without a session.
int jpeg_get_outgoing_data(jpeg_session_t *session, std::uint8_t **out_buffer, int *out_bytes);
// Only logs.
void jpeg_session_io_progress(const jpeg_session_t &session);
