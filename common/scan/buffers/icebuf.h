// icebuf.h: image rows in memory, as all blocks of the scan pipeline pass them on.
//
// An icebuf and its data have exactly one holder: a list, a message, or who received that message.
// Functions that take one over through a reference to the caller's pointer clear it.
#pragma once

#include <cstdint>

#include "common/base/lists/list.h"
#include "common/scan/buffers/scan_data_type.h"

// Buffers, and rows in them, begin at a multiple of this.
constexpr std::uint32_t ICE_DMA_BYTE_ALIGN = 32;
constexpr std::uint32_t ICE_DMA_BYTE_ALIGN_MASK = ~(ICE_DMA_BYTE_ALIGN - 1);

constexpr bool ICE_DMA_IS_ALIGNED(std::uint32_t bytes)
{
    return bytes % ICE_DMA_BYTE_ALIGN == 0;
}

constexpr std::uint32_t ice_dma_align_up(std::uint32_t bytes)
{
    return (bytes + ICE_DMA_BYTE_ALIGN - 1) & ICE_DMA_BYTE_ALIGN_MASK;
}

constexpr std::uint32_t ICE_DMA_COOKIE = 0x49434521;  // "ICE!"

// Who allocated a buffer. HP is the halftone stage, PIEMS the multi-strip DMA.
enum icebuf_tag : std::uint8_t {
    ICEBUF_PIC_WDMA = 1,
    ICEBUF_PIE_RDMA = 2,
    ICEBUF_PIE_WDMA = 3,
    ICEBUF_HP_RDMA = 4,
    ICEBUF_HP_WDMA = 5,
    ICEBUF_PIEMS_RDMA = 6,
    ICEBUF_PIEMS_WDMA = 7,
    ICEBUF_NETWORK = 8,
    ICEBUF_PIEMS_STRIP = 9,
    ICEBUF_FILTER = 10,
    ICEBUF_CISX = 13,
    ICEBUF_FWMARGIN_READ = 14,
    ICEBUF_FWMARGIN_WRITE = 15,
    ICEBUF_TEST = 16,
    ICEBUF_PAGER = 17,
};

constexpr std::uint8_t ICEBUF_NO_CHANNEL = 255;

struct icebuf {
    std::uint32_t cookie;
    ATLISTENTRY listnode;
    std::uint8_t channel;  // of its DMA manager
    icebuf_tag tag;
    std::uint8_t *data;  // null: an empty descriptor
    std::uint32_t datalen;
    std::uint32_t num_rows;  // to transfer, and then those delivered
    std::uint32_t max_rows;
    std::uint32_t bytes_per_row;
    std::int32_t base_row;     // the first row's place in the page
    std::uint32_t dma_handle;  // the data's address for the hardware, 0 while it may not use it
    scan_data_type dtype;
    std::uint8_t sensor_num;

    static icebuf *of(ATLISTENTRY *node);
};

// --- row data: scan memory, and the system's own. Null when memory is short.

std::uint8_t *ice_dma_alloc(std::uint32_t size);
std::uint8_t *ice_dma_alloc_system(std::uint32_t size);
// Lets the processor read what a DMA wrote. For whole cache lines.
void ice_dma_invalidate(const void *data, std::uint32_t size);

// --- descriptors

// Return null when memory is short.
icebuf *icebuf_new(icebuf_tag tag);
icebuf *icebuf_new_with_data(std::uint32_t max_rows, std::uint32_t bytes_per_row, icebuf_tag tag);
// Makes an empty descriptor in the caller's memory. Its tag isn't set yet.
void icebuf_init(icebuf &buffer);
// Frees the data too, and clears the pointer.
void icebuf_free(icebuf *&buffer);
// Keeps the descriptor. The data must be mapped.
void icebuf_free_data(icebuf &buffer);

// Lets the hardware use the data, or takes that back.
void icebuf_map(icebuf &buffer);
void icebuf_unmap(icebuf &buffer);

// Halts on what is no icebuf.
void icebuf_sanity(const icebuf *buffer);

// --- lists of them

void icebuf_append(ATLISTENTRY &list, icebuf *buffer);
// Null when the list is empty.
icebuf *icebuf_pop(ATLISTENTRY &list);
// The list must have as many entries.
void icebuf_free_list(ATLISTENTRY &list, int expected_cnt);
void icebuf_free_all(ATLISTENTRY &list);
std::uint32_t icebuf_list_rows(const ATLISTENTRY &list);
