/*
 * Drives the three write DMA channels that carry corrected rows out of PIC. Each channel has a
 * ring of descriptors, and the buffer manager piccwdma reaches the hardware through a table of
 * functions kept here. Opening sets up rings and manager; the manager then loads buffers into the
 * rings, and one call starts the open engines. A finished descriptor raises an interrupt, whose
 * handler acknowledges it, retires the descriptor and tells the manager, which may load the next
 * buffer. Closing asserts that nothing is running, so a scan that is cut short has to be cancelled
 * first.
 */
#include "common/scan/correction/pic_wdma.h"

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/registers/registers.h"
#include "common/scan/buffers/ddma_engine.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_parts.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scos.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

namespace {

enum common_register : std::uint32_t {
    DWOCR = pic_wdma_base + 0x00,   // overall configuration
    DWRTBL = pic_wdma_base + 0x04,  // router table
    DWCIS = pic_wdma_base + 0x08,   // common interrupt select: a bit for each channel
};
constexpr register_place output_mode_field{16, 2};  // of DWOCR
// Read from the low end, 0x210 gives channel 0 colour 0, channel 1 colour 1 and channel 2 colour
// 2.
constexpr std::uint32_t default_routing = 0x210;    // four bits for each channel: its colour

// A register that a channel has beside those of every engine.
constexpr std::uint32_t data_val = 0x30;

// Fields of ddma_cfg.
constexpr register_place low_field{0, 2}, bitpack_field{8, 3};
constexpr unsigned reverse_bit = 20;
constexpr std::uint32_t bitpack_8 = 3;
constexpr std::uint32_t bitpack_16 = 4;
// Neither the bit packing (from bit 8) nor the line reversal (bit 20) is set in this value, so a
// channel reset loses both, and they have to be set again after it.
constexpr std::uint32_t PIC_WDMA_CFG_R = 0x60000;  // the configuration after a reset

constexpr std::uint32_t PIC_WDMA_INT_PEND_WHO = DDMA_INT_NOT_OWNED;
constexpr std::uint32_t PIC_WDMA_INT_PEND_FIN = DDMA_INT_FIN;
constexpr std::uint32_t PIC_WDMA_INT_PEND_EOI = 1u << 7;  // the image has ended
constexpr std::uint32_t PIC_WDMA_INT_PEND_RST = 1u << 8;  // a reset is done
// What a channel may report while all is well.
constexpr std::uint32_t HAPPY_INTERRUPTS =
    PIC_WDMA_INT_PEND_FIN | PIC_WDMA_INT_PEND_EOI | PIC_WDMA_INT_PEND_RST;

// The size of each channel's ring. The manager may queue one fewer, 63.
constexpr int descriptors = 64;
// Indexed by channel number, so the order has to agree with default_routing.
constexpr scan_data_type colors[] = {SCAN_DATA_TYPE_RED, SCAN_DATA_TYPE_GREEN, SCAN_DATA_TYPE_BLUE};

// pic_wdma_print_stats() unpacks these fields by position, so a new or moved field has to be
// changed there too.
struct interrupt_counts {
    std::uint32_t total, FIN, EOI, RST;
    std::uint32_t idle;  // the channel wasn't busy
};

// The rings, indexed by channel number. The interrupt handler changes them as well as threads,
// hence the lock in load() and the masking in pic_wdma_channel_dump().
ddma_channel wdma_channels[PIC_WDMA_NUM_CHANNELS];
interrupt_counts wdma_istats[PIC_WDMA_NUM_CHANNELS];

// The manager's own state for each channel, beside the ring in wdma_channels. Both are indexed by
// the same channel number.
ice_dma_channel manager_channels[PIC_WDMA_NUM_CHANNELS];
ice_dma_mm piccwdma;

template <typename Action>
void for_all(Action action)
{
    for (std::uint8_t channel = 0; channel < PIC_WDMA_NUM_CHANNELS; ++channel)
        action(channel);
}

// Visits the rings of open channels only. The action may close the ring it is given, since the
// array itself stays as it is.
template <typename Action>
void for_open(Action action)
{
    for (ddma_channel &dch : wdma_channels) {
        if (dch.is_open)
            action(dch);
    }
}

// Sets one field of the configuration to the same value in all three channels, open or not. That
// is why reading channel 0 is enough to learn a common setting.
void configure_all(register_field field)
{
    for_all([&](std::uint8_t channel) {
        register_set(pic_wdma_channel_regs(channel) + ddma_cfg, {field});
    });
}

// Clears whatever is pending and asserts that nothing has come up since. It fits only a channel
// that is being reset; serve_channel() acknowledges just the bits it has read, so as not to lose a
// later one.
void acknowledge_all(std::uint32_t regs)
{
    bus_write32(regs + ddma_int_ack, ~0u);
    DBG_ASSERT_TEXT("dma_regs->int_pend==0", bus_read32(regs + ddma_int_pend) == 0);
}

// The manager calls this to put a buffer into the ring. A line size of 0 in the register marks a
// channel that has had no buffer since it was opened or reset: the first buffer sets it, and each
// later one must match. With rows of 5120 bytes first, a buffer with rows of 2560 fails the
// assertion.
void load(std::uint8_t channel, std::uint8_t *, std::uint32_t dma_handle, std::uint32_t num_rows,
          std::uint32_t bytes_per_row)
{
    ddma_channel &dch = wdma_channels[channel];
    std::uint32_t line_size = pic_wdma_channel_regs(channel) + ddma_line_size;
    DBG_ASSERT_TEXT("dch->channel==channel", dch.is_open && dch.channel == channel);
    DBG_ASSERT_TEXT("ICE_DMA_IS_ALIGNED(bytes_per_row)", ICE_DMA_IS_ALIGNED(bytes_per_row));
    if (bus_read32(line_size) == 0) {
        // The line size may change only while the engine is at rest, as it holds for the whole
        // channel and not for one descriptor.
        DBG_ASSERT(!ddma_engine_is_busy(pic_wdma_channel_regs(channel)));
        bus_write32(line_size, bytes_per_row);
    }
    DBG_ASSERT_TEXT("dma_regs->line_size==bytes_per_row", bus_read32(line_size) == bytes_per_row);
    // Taken only for the change to the ring; the checks above need just the registers and the
    // channel's identity.
    safetylock_sole_guard guard{dch.lock};
    ddma_channel_load(dch, dma_handle, num_rows, bytes_per_row);
}

constexpr ice_dma_driver driver = {
    .msg_data = PIC_WDMA_MSG_DATA,
    .reset = pic_wdma_channel_reset,
    .enable = pic_wdma_channel_enable,
    .disable = pic_wdma_channel_disable,
    .load = load,
    .start = [](std::uint8_t) {},  // pic_wdma_start_all() does
    .is_enabled = pic_wdma_channel_is_enabled,
    // One is left for the buffer that a completion loads before its own is free.
    .max_queue_depth = descriptors - 1,
};

// Builds the ring of one channel and leaves its engine alone. On failure the channel is closed
// again, so the caller has only the channels opened earlier to undo.
SCANERR open_channel(std::uint8_t channel)
{
    DBG_ASSERT_VALUE(channel < PIC_WDMA_NUM_CHANNELS, channel);
    ddma_channel &dch = wdma_channels[channel];
    char name[sizeof dch.name];
    dbg_snprintf(name, sizeof name, "picwdma%d", channel);
    ddma_channel_open(dch, name, channel);
    SCANERR scerr = ddma_channel_alloc_descriptors(dch, descriptors);
    if (scerr != SCANERR_NONE) {
        ddma_channel_close(dch);
        return scerr;
    }
    bus_write32(pic_wdma_channel_regs(channel) + ddma_line_size, 0);  // the first buffer sets it
    // The flag goes on the descriptor at the head, where the first buffer will go. The flush makes
    // the change visible to the engine, which reads descriptors from memory.
    dch.head_desc->config_flags |= DDMA_DESCRIPTOR_CONFIG_FIRST;
    ddma_descriptor_flush(dch.head_desc);
    return SCANERR_NONE;
}

// Handles what one channel has pending, and returns at once when that is nothing, since
// pic_wdma_interrupt() asks all channels. An unexpected bit dumps the registers before the
// assertions fail, while they still show the cause.
void serve_channel(std::uint8_t channel)
{
    std::uint32_t regs = pic_wdma_channel_regs(channel);
    std::uint32_t ipend = bus_read32(regs + ddma_int_pend);
    if (ipend == 0)
        return;
    interrupt_counts &counts = wdma_istats[channel];
    // Sampled before anything is retired, because the manager may load more work in the callback
    // below and make the engine busy again.
    if (!ddma_engine_is_busy(regs))
        ++counts.idle;
    ++counts.total;
    if (ipend & ~HAPPY_INTERRUPTS)
        pic_wdma_channel_dump(channel);
    DBG_ASSERT_VALUE(!(ipend & PIC_WDMA_INT_PEND_WHO), ipend);
    DBG_ASSERT_TEXT_VALUE("!(dma_regs->int_pend & ~HAPPY_INTERRUPTS)", !(ipend & ~HAPPY_INTERRUPTS),
                          ipend);
    // What finishes from here on interrupts again.
    bus_write32(regs + ddma_int_ack, ipend);
    if (ipend & PIC_WDMA_INT_PEND_FIN) {
        ddma_channel &dch = wdma_channels[channel];
        DBG_ASSERT_TEXT("dch->is_open", dch.is_open);
        // One interrupt may stand for several finished descriptors. The callback hands each to the
        // manager, which can load a waiting buffer through load() from here.
        ddma_channel_retire(dch, [](std::uint8_t done) { ice_dma_isr(piccwdma, done); });
        ++counts.FIN;
        // With no descriptor left running, the engine must have come to rest; otherwise the ring
        // and the hardware disagree.
        DBG_ASSERT(dch.num_running > 0 || !ddma_engine_is_busy(regs));
    }
    if (ipend & PIC_WDMA_INT_PEND_EOI)
        ++counts.EOI;
    if (ipend & PIC_WDMA_INT_PEND_RST)
        ++counts.RST;
}

}  // namespace

std::uint32_t pic_wdma_channel_regs(std::uint8_t channel)
{
    DBG_ASSERT_VALUE(channel < PIC_WDMA_NUM_CHANNELS, channel);
    return pic_wdma_channels + channel * pic_wdma_channel_stride;
}

// Goes past the manager and the ring, so it has to set the line size that load() would have set.
// The channel must be enabled already.
void pic_wdma_channel_start_at(std::uint8_t channel, ddma_descriptor *desc, std::uint32_t line_size)
{
    std::uint32_t regs = pic_wdma_channel_regs(channel);
    DBG_ASSERT_TEXT("dma_regs->cfg & PIC_WDMA_CFG_ENABLE", ddma_engine_is_enabled(regs));
    bus_write32(regs + ddma_line_size, line_size);
    ddma_engine_start_at(regs, desc);
}

void pic_wdma_onetime_init()
{
    ice_dma_init(piccwdma, "piccwdma", driver, manager_channels);
}

ice_dma_mm &pic_wdma_get_manager()
{
    return piccwdma;
}

int pic_wdma_get_max_descriptors()
{
    return descriptors;
}

// Brings all channels to a known state and sends output to memory. It mustn't run in an interrupt,
// as each channel reset waits by polling. Bit packing and line reversal are to be set after it.
void pic_wdma_reset()
{
    DBG_ASSERT_TEXT("!IN_INTERRUPT()", !scos_in_interrupt());
    for_all([](std::uint8_t channel) {
        pic_wdma_channel_disable(channel);
        pic_wdma_channel_reset(channel);
        std::uint32_t regs = pic_wdma_channel_regs(channel);
        DBG_ASSERT_TEXT("dma_regs->cfg==PIC_WDMA_CFG_R",
                        bus_read32(regs + ddma_cfg) == PIC_WDMA_CFG_R);
        DBG_ASSERT_TEXT("dma_regs->status & status",
                        bus_read32(regs + ddma_status) & DDMA_STATUS_IDLE);
        DBG_ASSERT(!ddma_engine_is_busy(regs));
    });
    pic_wdma_set_output_mode(pic_wdma_to_memory);
}

void pic_wdma_set_line_reverse(bool on)
{
    for_all([&](std::uint8_t channel) { pic_wdma_channel_set_line_reverse(channel, on); });
}

void pic_wdma_set_bpp(std::uint32_t bits_per_pixel)
{
    DBG_ASSERT_VALUE(bits_per_pixel == 8 || bits_per_pixel == 16, bits_per_pixel);
    pic_wdma_set_bitpack_mode(bits_per_pixel == 8 ? pic_wdma_8_bits : pic_wdma_16_bits);
}

// The mode isn't the register's code: pic_wdma_16_bits is 0 but writes 4, and pic_wdma_8_bits is 1
// but writes 3.
void pic_wdma_set_bitpack_mode(pic_wdma_bitpack mode)
{
    DBG_ASSERT_VALUE(mode == pic_wdma_16_bits || mode == pic_wdma_8_bits, mode);
    configure_all(bitpack_field(mode == pic_wdma_16_bits ? bitpack_16 : bitpack_8));
}

// Needs a mode set since the last reset. Until then the field reads 0, which is neither code, and
// the assertion fails.
pic_wdma_bitpack pic_wdma_get_bitpack_mode()
{
    std::uint32_t code = bitpack_field.read_from(bus_read32(pic_wdma_channel_regs(0) + ddma_cfg));
    DBG_ASSERT_VALUE(code == bitpack_8 || code == bitpack_16, code);
    return code == bitpack_8 ? pic_wdma_8_bits : pic_wdma_16_bits;
}

void pic_wdma_set_cfg_low(std::uint32_t flag)
{
    DBG_ASSERT_VALUE(flag <= 1, flag);
    configure_all(low_field(flag));
}

void pic_wdma_set_output_mode(pic_wdma_output mode)
{
    register_set(DWOCR, {output_mode_field(mode)});
}

pic_wdma_output pic_wdma_get_output_mode()
{
    return static_cast<pic_wdma_output>(output_mode_field.read_from(bus_read32(DWOCR)));
}

// Clears the interrupt select of every channel, so it belongs before pic_wdma_open(), which sets
// the bits of the channels it opens.
void pic_wdma_set_routing()
{
    bus_write32(DWRTBL, default_routing);
    bus_write32(DWCIS, 0);
}

int pic_wdma_open(std::span<const std::uint8_t> channels, int num_buffers, std::int32_t total_rows,
                  std::uint32_t bytes_per_row)
{
    DBG_ASSERT_TEXT("num_channels <= PIC_WDMA_NUM_CHANNELS",
                    channels.size() <= PIC_WDMA_NUM_CHANNELS);
    pic_wdma_clear_stats();
    for (std::uint8_t channel : channels) {
        if (open_channel(channel) != SCANERR_NONE) {
            // The manager isn't open yet, so only the rings opened so far are closed. Further
            // down, pic_wdma_close() undoes both.
            for_open(ddma_channel_close);
            return 0;
        }
        register_set_bit(DWCIS, channel, true);
    }
    int empties =
        ice_dma_open(piccwdma, channels, num_buffers, total_rows, bytes_per_row, ICEBUF_PIC_WDMA);
    if (empties <= 0) {
        pic_wdma_close();
        return 0;
    }
    // Three channels mean a colour scan, and fewer a grey one. The colour follows from the
    // channel's number, not from its place in `channels`.
    bool is_color = channels.size() == PIC_WDMA_NUM_CHANNELS;
    for (std::uint8_t channel : channels) {
        ice_dma_channel &ch = manager_channels[channel];
        ch.dtype = is_color ? colors[channel] : SCAN_DATA_TYPE_MONO;
        ch.sensor_num = 0;
    }
    return empties;
}

// The engines take up what load() has put in their rings. The channels must be enabled and loaded
// by then, since the manager's own start does nothing.
void pic_wdma_start_all()
{
    for_open([](ddma_channel &dch) { ddma_engine_start(pic_wdma_channel_regs(dch.channel), dch); });
}

void pic_wdma_add_icebuf(std::uint8_t channel, icebuf *&buffer)
{
    // The buffer comes back empty. This has to precede the next call, which takes the buffer and
    // clears the pointer.
    buffer->num_rows = 0;
    ice_dma_add_ready(piccwdma, channel, buffer);
}

// The order matters: an engine is stopped before its ring is cleared, and both are done before the
// manager takes the buffers back. Otherwise the hardware could still write to memory that has a
// new use.
void pic_wdma_cancel()
{
    for_open([](ddma_channel &dch) {
        pic_wdma_channel_reset(dch.channel);
        ddma_channel_clear(dch);
    });
    ice_dma_cancel(piccwdma);
}

// Closes the rings before the manager. The counts of interrupts stay, so they can be printed until
// the next open clears them.
void pic_wdma_close()
{
    for_open([](ddma_channel &dch) {
        DBG_ASSERT_TEXT("dch->num_running==0", dch.num_running == 0);
        ddma_channel_close(dch);
    });
    ice_dma_close(piccwdma);
}

void pic_wdma_sanity()
{
    for_open(
        [](const ddma_channel &dch) { ddma_channel_sanity("pic_wdma_sanity", __LINE__, dch); });
    ice_dma_sanity(piccwdma);
}

void pic_wdma_channel_enable(std::uint8_t channel)
{
    register_set_bit(pic_wdma_channel_regs(channel) + ddma_cfg, ddma_cfg_enable_bit, true);
    bus_write32(pic_wdma_channel_regs(channel) + ddma_int_en, ~0u);
}

void pic_wdma_channel_disable(std::uint8_t channel)
{
    register_set_bit(pic_wdma_channel_regs(channel) + ddma_cfg, ddma_cfg_enable_bit, false);
    bus_write32(pic_wdma_channel_regs(channel) + ddma_int_en, 0);
}

bool pic_wdma_channel_is_enabled(std::uint8_t channel)
{
    return ddma_engine_is_enabled(pic_wdma_channel_regs(channel));
}

// Resets the engine and waits until it reports that the reset is done. The channel is enabled for
// this, and at the end its configuration goes back to PIC_WDMA_CFG_R and its line size to 0, so
// that the next buffer sets the length anew. The ring isn't touched; pic_wdma_cancel() clears it
// separately.
void pic_wdma_channel_reset(std::uint8_t channel)
{
    constexpr int most_polls = 100;
    // The handler would acknowledge what this waits for.
    pic_interrupt_guard guard;
    std::uint32_t regs = pic_wdma_channel_regs(channel);
    bus_write32(regs + ddma_int_en, 0);
    // An old reset bit, still pending, would end the wait below before this reset is done.
    acknowledge_all(regs);
    pic_wdma_channel_enable(channel);
    ddma_engine_reset(regs, ddma_writer_reset, 10);
    for (int polls = 0; !(bus_read32(regs + ddma_int_pend) & PIC_WDMA_INT_PEND_RST); ++polls) {
        // Fails after 100 waits of 10 microseconds, so about 1 ms and the time of the dumps.
        DBG_ASSERT_TEXT_VALUE("sanity<100", polls < most_polls, bus_read32(regs + ddma_status));
        cpu_spin_delay_usec(10);
        pic_wdma_channel_dump(channel);
    }
    acknowledge_all(regs);
    bus_write32(regs + ddma_cfg, PIC_WDMA_CFG_R);
    bus_write32(regs + ddma_line_size, 0);
}

void pic_wdma_channel_set_line_reverse(std::uint8_t channel, bool on)
{
    register_set_bit(pic_wdma_channel_regs(channel) + ddma_cfg, reverse_bit, on);
}

// PIC has one interrupt for all three channels, so each is asked in turn.
void pic_wdma_interrupt()
{
    for_all(serve_channel);
}

// Also works on a closed channel, whose registers can still be read; only the check of the ring
// needs it open.
void pic_wdma_channel_dump(std::uint8_t channel)
{
    auto read = [regs = pic_wdma_channel_regs(channel)](std::uint32_t offset) {
        return bus_read32(regs + offset);
    };
    scanlog_print1("     cfg=0x%08x    status=0x%08x line_size=0x%08x\n", read(ddma_cfg),
                   read(ddma_status), read(ddma_line_size));
    scanlog_print1("  int_en=0x%08x  int_pend=0x%08x desc_read=%08x\n", read(ddma_int_en),
                   read(ddma_int_pend), read(ddma_desc_read));
    scanlog_print1("xfer_len=0x%08x  xferaddr=%08x    xferburs=0x%08x  data_val=%08x\n",
                   read(ddma_xfer_len), read(ddma_xferaddr), read(ddma_xferburs), read(data_val));
    irq_guard masked;  // a running scan changes the ring
    if (wdma_channels[channel].is_open)
        ddma_channel_sanity(__func__, __LINE__, wdma_channels[channel]);
}

void pic_wdma_common_dump()
{
    pic_print_register("DWOCR", "PIC Write DMA Overall Config Register", DWOCR);
    pic_print_register("DWRTBL", "PIC Write DMA Router Table Register", DWRTBL);
    pic_print_register("DWCIS", "PIC Write DMA Common Interrupt Select Register", DWCIS);
    for_all(pic_wdma_channel_dump);
}

void pic_wdma_debug_dump()
{
    for_open([](const ddma_channel &dch) {
        scanlog_print1("pic wdma idx=%d ch=%d num_running=%d\n", dch.channel, dch.channel,
                       dch.num_running);
    });
    ice_dma_debug_log(piccwdma);
}

void pic_wdma_clear_stats()
{
    for (interrupt_counts &counts : wdma_istats)
        counts = {};
}

void pic_wdma_print_stats()
{
    for_all([](std::uint8_t channel) {
        // The names bind in the order of the fields of interrupt_counts.
        const auto &[total, FIN, EOI, RST, idle] = wdma_istats[channel];
        scanlog_print1("[%d] total=%d FIN=%d EOI=%d RST=%d idle=%d\n", channel, total, FIN, EOI,
                       RST, idle);
    });
}
