// jpeg_dma.h: the chains of links that lead the codec's DMA engines over a strip's buffers.
//
// A chain is one block of uncached memory. Only its last link interrupts, and points to itself.
// Where building fails, the reason is in the session's error word.
#pragma once

#include "common/devices/jpeg/session/jpeg_session.h"
#include "common/devices/udma/udma.h"

constexpr std::uint32_t jpeg_link_owned = DESC_CTRL_OWNERSHIP;
constexpr std::uint32_t jpeg_link_stops = 0x3;  // and interrupts
constexpr std::uint32_t jpeg_link_ends_image = 0x100;

struct jpeg_link_t {
    std::uint32_t control, length, address, next;
};

// For pixels: one MCU row.
struct jpeg_pogo_link_t : jpeg_link_t {
    std::uint32_t r1_start, r1_end, r2_start, r2_end;
};

// Over `length` bytes, in links of `link_length` and a rest. Null when memory is short.
jpeg_link_t *jpeg_make_udma_chain(const void *buffer, int length, int link_length);
jpeg_link_t *jpeg_make_pogo_chain(const void *buffer, int length, int link_length);
// Null after the last.
jpeg_link_t *jpeg_next_link(const jpeg_link_t *link);
// Gives a used chain back to the engine. With `links` above 0 it ends the image after so many.
void jpeg_arm_chain(jpeg_link_t *chain, int links = 0);
void jpeg_free_chain(jpeg_strip_buf_t &side);

// The chains for the session's direction. Output buffers lie on whole cache lines.
jpeg_link_t *setup_idma(jpeg_session_t &session, jpeg_strip_desc_t &strip, std::uint8_t *buffer,
                        int length);
jpeg_link_t *setup_odma(jpeg_session_t &session, jpeg_strip_desc_t &strip, std::uint8_t *buffer,
                        int length);

// Start a chain on the session's device.
bool trigger_incoming(jpeg_session_t &session, const jpeg_link_t *chain);
bool trigger_outgoing(jpeg_session_t &session, const jpeg_link_t *chain);

// Whether the engine is on a link that stops it.
bool jpeg_udma_is_last(std::uint32_t udma);
// How far the engines have come in the buffers of the session's strip.
int src_bytes_dma_transferred(const jpeg_session_t &session);
int dst_bytes_dma_transferred(const jpeg_session_t &session);
