// cdma_chain.cpp: lists of descriptors that a client prepares. They live in uncached memory, so
// that the controller sees them as they are written.
#include <cstddef>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/cdma/cdma_channels.h"
#include "common/devices/config/hwconfig.h"
#include "kits/board/bus.h"

// Neither array is ever enlarged or moved, because the descriptors hold bus addresses into both of
// them. The words of all the descriptors lie one after another in dma_mem_v, and cursor and
// words_left advance together.
struct cdma_chain_t {
    std::uint32_t count;
    std::uint32_t capacity;
    std::uint32_t words_left;
    cdma_descriptor_t *dma_chain_v;  // the descriptors
    std::uint32_t *dma_mem_v;        // the words that they move
    std::uint32_t *cursor;           // in dma_mem_v, where the next words go
};

namespace {

// Copies words from memory to consecutive addresses.
constexpr std::uint32_t chain_control = memory_width << ctrl_source_width_shift |
                                        memory_width << ctrl_destination_width_shift |
                                        ctrl_source_increment | ctrl_destination_increment;

constexpr std::uint32_t cfg_chain = 1u << 25;  // set for every chain; nobody knows what it means
constexpr std::uint32_t cfg_to_peripheral = cdma_memory_to_peripheral << cfg_flow_shift;

template <typename T>
T *allocate_uncached(std::uint32_t count)
{
    return static_cast<T *>(
        mem_malloc_uncached(nullptr, count * sizeof(T), mem_natural_align, __FILE__, __LINE__));
}

// Takes the channel for a transfer of descriptors. False when it is busy.
bool begin(unsigned channel, cdma_callback_t callback, void *context)
{
    // The record may change only once the lock is held, since a transfer under way still needs its
    // callback and its rest.
    if (!cdma_take(channel))
        return false;
    cdma_channel[channel].callback = callback;
    cdma_channel[channel].context = context;
    // The end of the descriptors is the end of the whole transfer: nothing may be left over from
    // an earlier CdmaTransfer().
    cdma_channel[channel].rest = {};
    // cdma_start() expects a stopped channel.
    cdma_write_bits(channel, ChCfg, cfg_enable, 0);
    return true;
}

}  // namespace

// The words form one pool, so `words_each` is only an average. With 2 descriptors and 2 words each
// there is room for 4 words, of which one descriptor may take 3 and the other 1.
cdma_chain_t *CdmaChainCreate(std::uint32_t descriptors, std::uint32_t words_each)
{
    auto *s = static_cast<cdma_chain_t *>(mem_calloc(1, sizeof(cdma_chain_t)));
    DBG_ASSERT(s);
    s->capacity = descriptors;
    s->words_left = descriptors * words_each;
    s->dma_chain_v = allocate_uncached<cdma_descriptor_t>(descriptors);
    DBG_ASSERT(s->dma_chain_v);
    s->dma_mem_v = allocate_uncached<std::uint32_t>(s->words_left);
    DBG_ASSERT(s->dma_mem_v);
    s->cursor = s->dma_mem_v;
    return s;
}

// The chain must have ended: until then the controller fetches descriptors and words from this
// memory.
void CdmaChainFree(cdma_chain_t *chain)
{
    if (!chain)
        return;
    mem_free(chain->dma_chain_v);
    mem_free(chain->dma_mem_v);
    mem_free(chain);
}

void CdmaChainAddDescriptor(cdma_chain_t *chain, std::uint32_t destination,
                            const std::uint32_t *words, std::uint32_t word_count)
{
    DBG_ASSERT(chain->count < chain->capacity);
    DBG_ASSERT(word_count <= chain->words_left);
    // The byte count has to fit in the upper 16 bits of the control word. Three words make 12
    // bytes, and the whole control word is then 0x000C3A00.
    std::uint32_t byte_count = word_count * sizeof *words;
    cdma_descriptor_t &added = chain->dma_chain_v[chain->count];
    added = {.source = bus_address(chain->cursor),
             .destination = destination,
             .next = 0,
             .control = byte_count << ctrl_count_shift | chain_control};
    // The new descriptor ends the list with a link of 0, and the one before it, which was the end
    // until now, is made to point to it.
    if (chain->count > 0)
        chain->dma_chain_v[chain->count - 1].next = bus_address(&added);
    // The words are copied, so the caller's array may go away after the call.
    std::memcpy(chain->cursor, words, byte_count);
    for (std::uint32_t i = 0; i < word_count; ++i)
        LOG_LINE(devices_log_id, LOG_DEBUG_H, "cdma: dma cmd %x\n", words[i]);
    LOG_LINE(devices_log_id, LOG_DEBUG_H,
             "cdma: dma addr %x src %x dest %x link %x cntrlword %x \n", bus_address(&added),
             added.source, added.destination, added.next, added.control);
    chain->cursor += word_count;
    chain->words_left -= word_count;
    ++chain->count;
}

// The value for ChCfg is built from nothing here, so the flow and the peripherals that
// CdmaSetConfig() chose don't apply to a chain.
int CdmaChainTransfer(cdma_handle_t handle, const cdma_chain_t *chain, std::uint32_t peripheral,
                      cdma_callback_t callback, void *context)
{
    DBG_ASSERT(handle);
    DBG_ASSERT(chain);
    DBG_ASSERT(callback);
    DBG_ASSERT(context);
    unsigned channel = cdma_channel_of(handle);
    if (!begin(channel, callback, context))
        return -1;
    // Peripheral 20 gives 0x00114000: flow 1 in bit 20 on, and 20 from bit 12 on. From 64 on the
    // value is 0, which is the flow from memory to memory.
    std::uint32_t pace = peripheral < CDMA_NO_PERIPHERAL
                             ? cfg_to_peripheral | peripheral << cfg_destination_id_shift
                             : 0;
    // The chain needs at least one descriptor, as the first is used without a look at the count.
    // The others are found through their links.
    cdma_start(channel, chain->dma_chain_v[0], cfg_chain | pace);
    return OK;
}

int CdmaDescriptorTransfer(cdma_handle_t handle, const cdma_descriptor_t *descriptor,
                           cdma_callback_t callback, void *context)
{
    DBG_ASSERT(handle);
    DBG_ASSERT(callback);
    DBG_ASSERT(context);
    unsigned channel = cdma_channel_of(handle);
    if (!begin(channel, callback, context))
        return -1;
    cdma_clear_status(channel);
    // ChCfg is used as it stands, but bursts, widths and increments come from the descriptor's own
    // control word.
    cdma_start(channel, *descriptor, cdma_read(channel, ChCfg));
    return OK;
}

int CdmaChainStop(cdma_handle_t handle)
{
    unsigned channel = cdma_channel_of(handle);
    DBG_ASSERT(cdma_channel[channel].callback != NULL);
    // A link without an address marks the end, so the running descriptor finishes and has no
    // successor. The two flag bits keep their values.
    cdma_write_bits(channel, ChLink, ~link_flags, 0);
    return OK;
}

std::uint32_t CdmaGetLink(cdma_handle_t handle)
{
    return cdma_read(cdma_channel_of(handle), ChLink);
}
