// jpeg_dma.h: the chains of links that lead the codec's DMA engines over a strip's buffers.
//
// A chain is one block of uncached memory. Only its last link interrupts, and points to itself.
#pragma once

#include "common/devices/jpeg/session/jpeg_session.h"
#include "common/devices/udma/udma.h"

// Bits of a link's control word.
constexpr std::uint32_t jpeg_link_owned = DESC_CTRL_OWNERSHIP;
constexpr std::uint32_t jpeg_link_stops = 0x3;  // ends the chain, and interrupts
constexpr std::uint32_t jpeg_link_ends_image = 0x100;

struct jpeg_link_t {
    std::uint32_t control, length, address, next;
};

// A link for pixels holds one MCU row. The engine can take a link's bytes from two regions, from
// r1_start to r1_end and then from r2_start. Here each of the two is the whole link.
struct jpeg_pogo_link_t : jpeg_link_t {
    std::uint32_t r1_start, r1_end, r2_start, r2_end;
};

// Make a chain over `length` bytes, in links of `link_length` and a rest: the first for JPEG data,
// the second for pixels, which pass the formatter ("pogo"). Null when memory is short.
jpeg_link_t *jpeg_make_udma_chain(const void *buffer, int length, int link_length);
jpeg_link_t *jpeg_make_pogo_chain(const void *buffer, int length, int link_length);
// Null after the last.
jpeg_link_t *jpeg_next_link(const jpeg_link_t *link);
// Prepares a used chain for its next start. The image ends after `image_links` links, if not 0.
void jpeg_arm_chain(jpeg_link_t *chain, int image_links = 0);
void jpeg_free_chain(jpeg_strip_buf_t &side);

// Build the chain over a strip's input or output buffer, for the session's direction, and count its
// links in the strip. A decoder's input is the session's source if no buffer is given; output must
// begin on a cache line. Null when memory is short, or for an unfit buffer: then the session's
// error word says why.
jpeg_link_t *setup_idma(jpeg_session_t &session, jpeg_strip_desc_t &strip, std::uint8_t *buffer,
                        int length);
jpeg_link_t *setup_odma(jpeg_session_t &session, jpeg_strip_desc_t &strip, std::uint8_t *buffer,
                        int length);

// Start a chain on the session's device. Return false, and record jpeg_err_io, if one of them is
// missing.
bool trigger_incoming(jpeg_session_t &session, const jpeg_link_t *chain);
bool trigger_outgoing(jpeg_session_t &session, const jpeg_link_t *chain);

// Whether the engine is on a link that stops it.
bool jpeg_udma_is_last(std::uint32_t udma);
// How many bytes the engines have moved of the buffers of the session's strip.
int src_bytes_dma_transferred(const jpeg_session_t &session);
int dst_bytes_dma_transferred(const jpeg_session_t &session);
