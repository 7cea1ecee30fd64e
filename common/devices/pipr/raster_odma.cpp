// raster_odma.cpp: writes to memory what leaves the raster pipeline. The "input" in the names of
// two functions is that output, too.
#include "common/devices/pipr/raster_odma.h"

#include <algorithm>
#include <iterator>

#include "common/base/shell/cmd.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/pipr_idma.h"
#include "common/devices/registers/registers.h"
#include "common/devices/udma/descriptor_queue.h"

namespace {

// Writes the pipeline's output to memory through a queue of linked descriptors. Added buffers wait
// in the queue until raster_odma_start_xfer() gives the engine the address of a chain's first
// descriptor. The interrupt handler turns the causes it finds into events, and releases a waiting
// thread at the end of a chain. raster_odma_desc_complete() and
// raster_odma_handle_ownership_error() then report finished buffers to the callback and start
// those that were added meanwhile. All of this shares one static handle, which must be opened
// first and whose cookie tells whether it is.
enum odma_register : std::uint32_t {
    CFG = raster_odma_base + 0x00,
    STATUS = raster_odma_base + 0x04,
    LINE_SIZE = raster_odma_base + 0x08,
    INT_ENABLE = raster_odma_base + 0x0C,
    INT_PEND = raster_odma_base + 0x10,
    INT_ACK = raster_odma_base + 0x14,
    INT_FORCE = raster_odma_base + 0x18,
    DESC_WRITE = raster_odma_base + 0x1C,
    DESC_READ = raster_odma_base + 0x20,
    XFER_LENGTH = raster_odma_base + 0x24,
    XFER_ADDR = raster_odma_base + 0x28,
    XFER_BURST = raster_odma_base + 0x2C,
    RESET = raster_odma_base + 0x34,
};

// Three bits from bit 8 on, which hold an index into bits_of_width: 8 bits have index 3 and give
// 0x300.
constexpr register_place cfg_width{8, 3};
constexpr unsigned cfg_enable_bit = 16;
constexpr std::uint32_t status_busy = 1u << 0;

// By raster_odma_width.
constexpr std::uint8_t bits_of_width[] = {1, 2, 4, 8, 16, 32, 24};

// Bits of the four interrupt registers.
constexpr std::uint32_t int_not_owned = 1u << 0;
constexpr std::uint32_t int_done = 1u << 1;
constexpr std::uint32_t int_end_of_image = 1u << 7;
// Bits 0 to 10, which are exactly the causes that events_of_causes covers.
constexpr std::uint32_t int_all = 0x7FF;

// The other causes have no name but their event's.
constexpr struct {
    // May have several bits. The generic error has four of them, 0x660 together, and posts a
    // single event even when more than one is pending.
    std::uint32_t causes;
    pipr_event_type event;
} events_of_causes[] = {
    {int_not_owned, pipr_event_output_not_owned},
    {int_done, pipr_event_output_done},
    {1u << 2, pipr_event_end_of_image_error},
    {1u << 3, pipr_event_image_alignment_error},
    {1u << 4, pipr_event_line_alignment_error},
    {1u << 5 | 1u << 6 | 1u << 9 | 1u << 10, pipr_event_generic_error},
    {int_end_of_image, pipr_event_end_of_image},
    {1u << 8, pipr_event_reset_complete},
};

constexpr std::uint32_t DESC_CFG_OWNERSHIP = 1u << 16;

// The engine gets the address of such a descriptor and reads it from memory, so the order and size
// of the four words are fixed.
struct output_link {
    static constexpr std::uint32_t start_of_image = 1u << 6;
    static constexpr std::uint32_t end_of_image = 1u << 7;
    static constexpr std::uint32_t ownership = DESC_CFG_OWNERSHIP;

    std::uint32_t config, address, length, next;
};

constexpr std::uint32_t open_cookie = 0xBBBBFEDC;  // marks the handle while it is open
constexpr std::uint32_t the_channel = 0;

}  // namespace

struct raster_odma_handle_t {
    // Zero means closed, so the static handle starts out closed.
    std::uint32_t cookie = 0;
    bool reset_pending = false;  // nothing reads it
    raster_odma_callback_t callback = nullptr;
    descriptor_queue<output_link> descriptors;
    tx_event_flags chain_done;  // bit n for channel n: its chain's last buffer is full
};

namespace {

// Has a count of one, so that two threads can't both find the handle closed and open it.
tx_semaphore opening;
// The only handle. raster_odma_open() gives out its address, while the interrupt handler and the
// event functions, which get no handle, use it directly.
raster_odma_handle_t odma;

bool is_open(const raster_odma_handle_t *handle)
{
    return handle && handle->cookie == open_cookie;
}

// Buffers that are still in use are only logged. This calls no callback for them, so their owner
// gets no report from here.
void raster_odma_free_descriptors()
{
    PIPR_TRACE("%s ENTRY\n", __func__);
    PIPR_TRACE("RASTER ODMA: num available nodes: %d, num in use nodes %d\n",
               odma.descriptors.count_available(), odma.descriptors.count_in_use());
    if (std::uint32_t first = odma.descriptors.first_in_use())
        PIPR_TRACE("%s in use list is NOT EMPTY! 0x%x\n", __func__, first);
    odma.descriptors.close();
    PIPR_TRACE("%s EXIT\n", __func__);
}

// Takes finished descriptors off the queue, with or without a callback. The record is the very
// pointer that raster_odma_add_input_buffer() was given, so the caller has to keep it alive until
// it is reported.
void retire()
{
    odma.descriptors.retire([](const output_link &, void *record) {
        if (odma.callback)
            odma.callback(static_cast<dma_config_data_t *>(record), &odma);
    });
}

}  // namespace

// Needs no handle, as it touches nothing but CFG. Opening the channel afterwards leaves the enable
// bit set, whatever `enable` was here, because the soft reset ends by setting it.
void raster_odma_set_cfg(const raster_odma_cfg_t *cfg)
{
    PIPR_TRACE("%s ENTRY chan %d\n", __func__, cfg->chan);
    DBG_ASSERT_TEXT("(cfg->chan >= 0) && (cfg->chan < NUM_RASTER_ODMA_CHANNELS)",
                    cfg->chan < NUM_RASTER_ODMA_CHANNELS);
    raster_odma_width width = cfg->data_width;
    // The field could also hold 7, but the table ends at index 6. Such a value is replaced by
    // index 1, for 2 bits, and doesn't fail.
    if (width >= std::size(bits_of_width)) {
        PIPR_TRACE("ERROR: Data size of %0d is invalid!\n\r", width);
        PIPR_TRACE("Defaulting to 2 bit per pixel...\n\r");
        width = odma_2_bits;
    }
    std::uint32_t value = register_set(CFG, {{0, 2, cfg->bits0_1},
                                             cfg_width(width),
                                             {cfg_enable_bit, 1, cfg->enable},
                                             {17, 1, cfg->bit17},
                                             {18, 1, cfg->bit18},
                                             {19, 1, cfg->bit19},
                                             {20, 1, cfg->bit20},
                                             {21, 1, cfg->bit21}});
    PIPR_TRACE("ODMA: channel %d set cfg register 0x%x to 0x%x\n", cfg->chan, CFG, value);
}

int raster_odma_open(raster_odma_handle_t **handle, std::uint32_t chan)
{
    if (chan >= NUM_RASTER_ODMA_CHANNELS) {
        PIPR_TRACE("%s open channel failed! %d\n", __func__, chan);
        return -1;
    }
    // Held until the return, so that the check of the cookie and its setting are one step for
    // other threads.
    semaphore_guard guard{opening};
    if (is_open(&odma))
        return -1;
    PIPR_TRACE("%s open channel %d\n", __func__, chan);
    odma.cookie = open_cookie;
    // A callback of the previous user doesn't survive, so it has to be registered after each open.
    odma.callback = nullptr;
    // The flags and the queue must exist before the interrupts are enabled, since the handler sets
    // the flags.
    tx_event_flags_create(odma.chain_done, "raster odma flags");
    odma.descriptors.open("raster odma driver mutex");
    // Clears causes left from earlier use. Otherwise they would interrupt as soon as they are
    // enabled.
    bus_write32(INT_ACK, ~0u);
    bus_write32(INT_ENABLE, int_all);
    PIPR_TRACE("%s channel %d, enabled ints: 0x%x\n", __func__, chan, bus_read32(INT_ENABLE));
    raster_odma_soft_reset(the_channel);
    raster_odma_soft_reset_complete(the_channel);
    *handle = &odma;
    return 0;
}

int raster_odma_close(raster_odma_handle_t *handle)
{
    if (!handle)
        PIPR_TRACE("ODMA: attempt to close a NULL HANDLE\n");
    // A null handle ends here too, since is_open() accepts null and returns false for it.
    if (!is_open(handle))
        return -1;
    // Comes first, so that no new interrupt sets the flags once they are deleted.
    bus_write32(INT_ENABLE, 0);
    // The engine must let go of the descriptors before these are freed.
    raster_odma_soft_reset(the_channel);
    tx_event_flags_delete(handle->chain_done);
    raster_odma_free_descriptors();
    // From here on, calls with this handle return -1 and raster_odma_open() can succeed again.
    handle->cookie = 0;
    return 0;
}

// Replaces the callback before. With null, finished buffers are still retired, but nobody hears of
// them.
int raster_odma_register_callback(raster_odma_handle_t *handle, raster_odma_callback_t callback)
{
    if (!is_open(handle))
        return -1;
    handle->callback = callback;
    return 0;
}

// Counts bytes, not dots: a row of 100 dots of 4 bits has 50.
int raster_odma_set_line_width_in_bytes(raster_odma_handle_t *handle, std::uint32_t bytes)
{
    if (!is_open(handle))
        return -1;
    PIPR_MEMLOG("%s line width: %d\n", __func__, bytes);
    bus_write32(LINE_SIZE, bytes);
    return 0;
}

int raster_odma_set_input_data_width(raster_odma_handle_t *handle, std::uint8_t bpp)
{
    if (!is_open(handle))
        return -1;
    // The position in the table is the code: 24 is found at index 6. A depth that isn't there,
    // such as 3, gives 7, the table's size, and fails the assertion.
    auto code = static_cast<std::uint32_t>(std::ranges::find(bits_of_width, bpp) - bits_of_width);
    DBG_ASSERT_VALUE(code < std::size(bits_of_width), bpp);
    PIPR_TRACE("RASTER ODMA: input data width is %d\n", bpp);
    register_set(CFG, {cfg_width(code)});
    return 0;
}

int raster_odma_add_input_buffer(raster_odma_handle_t *handle, void *buffer, std::uint32_t size,
                                 std::uint16_t lines, bool soi, bool eoi, dma_config_data_t *record)
{
    // Filled before the handle is checked, because the log line needs the address. Each descriptor
    // asks for an interrupt, so that buffers can be reported one by one and not just at the
    // chain's end. `next` starts as zero.
    output_link link{
        .config = descriptor_interrupt, .address = bus_address(buffer), .length = size};
    PIPR_MEMLOG("%s ENTRY SOI: %d, EOI: %d, num lines: %d, size of transfer: %d, data 0x%x\n",
                __func__, soi, eoi, lines, size, link.address);
    if (!is_open(handle)) {
        PIPR_TRACE("RASTER ODMA: %s ERROR - no handle!!!\n", __func__);
        DBG_ASSERT(is_open(handle));
    }
    // Returns before the record is written, so a refused buffer leaves it as it was.
    if (size == 0) {
        PIPR_MEMLOG("RASTER ODMA: %s size in bytes is zero.\n", __func__);
        return -1;
    }
    if (soi) {
        link.config |= output_link::start_of_image;
        PIPR_MEMLOG("ODMA: *** SOI configured ***\n");
    }
    if (eoi) {
        link.config |= output_link::end_of_image;
        PIPR_MEMLOG("ODMA: *** EOI configured ***\n");
    }
    // Written before the descriptor that refers to it is queued, so the callback can't see a
    // half-filled record.
    if (record)
        *record = {buffer, size, lines, soi, eoi};
    // The descriptor holds the whole buffer.
    std::uint32_t descriptor = handle->descriptors.add(link, record, true);
    PIPR_MEMLOG("ODMA: desc 0x%x, data 0x%x, cfg: 0x%x, size: %d\n", descriptor, link.address,
                link.config, size);
    PIPR_MEMLOG("RASTER ODMA: %s desc: 0x%x, data: 0x%x, chan: %d\n", __func__, descriptor,
                link.address, the_channel);
    return 0;
}

// Can be called at any time on an open handle: having nothing to start counts as success. Buffers
// added while a chain runs stay in the queue until raster_odma_desc_complete() calls this again.
int raster_odma_start_xfer(raster_odma_handle_t *handle)
{
    if (!is_open(handle))
        return -1;
    const output_link *chain = handle->descriptors.take_chain();
    PIPR_MEMLOG(chain ? "%s chan %d restarting raster ODMA desc 0x%x in flight %d\n"
                      : "%s chan %d Not starting raster ODMA desc 0x%x in flight %d\n",
                __func__, the_channel, bus_address(chain), handle->descriptors.in_flight());
    if (!chain)
        return 0;
    PIPR_MEMLOG("ODMA: *** Descriptor stop on finish ***\n");
    PIPR_MEMLOG("RASTER ODMA: start new transfer chan: %d, desc: 0x%x, config 0x%x length 0x%x, "
                "next 0x%x\n",
                the_channel, bus_address(chain), chain->config, chain->length, chain->next);
    // This write sets the engine going, so the whole chain must be ready in memory by now.
    bus_write32(DESC_WRITE, bus_address(chain));
    return 0;
}

// The channel must be open, as its flags exist only from open to close. A chain that ended before
// the call still satisfies it, because the flag stays set. The wait then clears it, so two chains
// that end before one wait count once.
void raster_odma_wait_for_desc_done(std::uint8_t channel)
{
    DBG_ASSERT(channel < NUM_RASTER_ODMA_CHANNELS);
    std::uint32_t flags;
    tx_status tx_res =
        tx_event_flags_get(odma.chain_done, 1u << channel, TX_AND_CLEAR, &flags, TX_WAIT_FOREVER);
    DBG_ASSERT_VALUE(tx_res == TX_SUCCESS, tx_res);
    PIPR_MEMLOG("%s req 0x%x, flags 0x%x\n", __func__, channel, flags);
}

// Writes `busy` only when it returns 0.
int raster_odma_is_busy(raster_odma_handle_t *handle, bool *busy)
{
    if (!is_open(handle))
        return -1;
    *busy = bus_read32(STATUS) & status_busy;
    return 0;
}

// Clears the enable bit and sets it again, and doesn't wait for the reset to end. The channel is
// thus left enabled even if it wasn't before.
void raster_odma_soft_reset(std::uint8_t chan)
{
    PIPR_TRACE("%s %d\n", __func__, chan);
    odma.reset_pending = true;
    register_set_bit(CFG, cfg_enable_bit, false);
    register_set_bit(CFG, cfg_enable_bit, true);
}

void raster_odma_soft_reset_complete(std::uint8_t)
{
    odma.reset_pending = false;
}

void raster_odma_isr()
{
    PIPR_MEMLOG("RASTER ODMA: %s  ENTRY\n", __func__);
    // Causes that aren't enabled are left out, so they are neither posted nor acknowledged.
    std::uint32_t pending = bus_read32(INT_PEND) & bus_read32(INT_ENABLE);
    std::uint32_t descriptor = bus_read32(DESC_READ);
    if (pending & int_not_owned)
        PIPR_MEMLOG("ODMA: ownership error! Descriptor 0x%x\n", descriptor);
    if (pending & int_end_of_image)
        PIPR_MEMLOG("ODMA: *** EOI interrupt ***\n");
    if (pending & int_done) {
        DBG_ASSERT(descriptor != 0);
        // Only a chain's last descriptor has the stop bit: of three chained buffers, the third
        // releases the waiting thread. The descriptor is read before the event is posted, because
        // the driver's thread may retire it after that.
        if (bus_pointer<output_link>(descriptor)->config & descriptor_stop)
            tx_event_flags_set(odma.chain_done, 1u << the_channel, TX_OR);
    }
    // One interrupt can post several events, in the order of the table. With 0x82 pending, the
    // finished buffer is posted before the end of the image.
    for (const auto &[causes, type] : events_of_causes) {
        pipr_event_t event{type, descriptor, the_channel};
        if (pending & causes)
            pipr_post_event(&event);
    }
    // Acknowledges only what was read on entry, so a different cause that came up meanwhile stays
    // pending.
    bus_write32(INT_ACK, pending);
}

void raster_odma_desc_complete()
{
    // The channel may have been closed between the interrupt and the handling of its event.
    if (!is_open(&odma))
        return;
    // Retiring comes first: it lets the queue see that a chain is through, and the callback may
    // add buffers, which the next line can then start.
    retire();
    raster_odma_start_xfer(&odma);
}

void raster_odma_handle_ownership_error()
{
    if (!is_open(&odma))
        return;
    PIPR_MEMLOG("RASTER ODMA: %s in flight = false\n", __func__);
    retire();
    // While the engine is busy it may still use the chain's descriptors, so they are taken back
    // only when it is idle. The start below can then hand them over again.
    if (!(bus_read32(STATUS) & status_busy))
        odma.descriptors.recall_chain();
    raster_odma_start_xfer(&odma);
}

void raster_odma_dump_regs()
{
    cmd_printf(">>>>>> ODMA registers channel: %ld <<<<<<\n\n", the_channel);
    std::uint32_t cfg = bus_read32(CFG);
    cmd_printf("ODMA CFG         0x%lx\n", cfg);
    std::uint32_t width = cfg_width.read_from(cfg);
    // Codes 0 to 3 print as 1, 2, 4 or 8. The limit also keeps 7, which the field can hold, from
    // reading past the table's end.
    if (width <= odma_8_bits)
        cmd_printf("   BPP %d\n", bits_of_width[width]);
    else
        cmd_printf("   *** BPP OUT OF RANGE ***\n");
    register_dump(0, {{DESC_READ, "ODMA DESC_READ   0x%lx\n"},
                      {DESC_WRITE, "ODMA DESC_WRITE  0x%lx\n"},
                      {INT_ACK, "ODMA INT_ACK     0x%lx\n"},
                      {INT_ENABLE, "ODMA INT_ENABLE  0x%lx\n"},
                      {INT_FORCE, "ODMA INT_FORCE   0x%lx\n"},
                      {INT_PEND, "ODMA INT_PEND    0x%lx\n"},
                      {LINE_SIZE, "ODMA LINE_SIZE   0x%lx\n"},
                      {RESET, "ODMA RESET       0x%lx\n"},
                      {STATUS, "ODMA STATUS      0x%lx\n"},
                      {XFER_ADDR, "ODMA XFER_ADDR   0x%lx\n"},
                      {XFER_BURST, "ODMA XFER_BURST  0x%lx\n"},
                      {XFER_LENGTH, "ODMA XFER_LENGTH 0x%lx\n"}});
}

void raster_odma_init()
{
    PIPR_TRACE("%s ENTRY\n", __func__);
    PIPR_TRACE("i: %d, odma base address 0x%x\n", the_channel, raster_odma_base);
    // The name shows that the semaphore exists already. This makes repeated calls harmless, and
    // one call must come before the first open.
    if (!opening.name)
        tx_semaphore_create(opening, "RASTER_ODMA", 1);
    PIPR_TRACE("%s EXIT\n", __func__);
}
