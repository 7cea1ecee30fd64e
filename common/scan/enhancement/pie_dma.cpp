/*
 * Moves rows between memory and PIE over three read channels and one write channel. Each channel
 * has a dma_port with its register base and descriptor ring, and one set of helpers resets, loads,
 * starts and serves both directions. A channel is opened first, so that it has a ring, and is then
 * enabled, loaded and started. Finished transfers come back through pie_dma_isr(), which passes
 * them to the completion stored for their direction. The two managers use the same functions
 * through driver tables, so they share the rings and completions with callers that drive the
 * channels directly.
 */
#include "common/scan/enhancement/pie_dma.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/devices/registers/registers.h"
#include "common/devices/udma/udma.h"
#include "common/scan/enhancement/pie_driver.h"
#include "common/scan/enhancement/pie_ring.h"
#include "common/scan/enhancement/pie_scale.h"
#include "kits/board/bus.h"

namespace {

// The block's own side of a channel. Both directions have the same registers, but only reading has
// the first and the last.
enum core_register : std::uint32_t {
    core_control = udma_core_offset + 0x00,
    core_int_enable = udma_core_offset + 0x04,
    core_int_pending = udma_core_offset + 0x08,
    core_int_clear = udma_core_offset + 0x0C,
    core_line_bytes = udma_core_offset + 0x14,
    core_rows = udma_core_offset + 0x18,
};

constexpr unsigned enable_bit = 0;
constexpr std::uint32_t core_control_bits = 3;       // nobody knows their meaning
constexpr std::uint32_t uipr_second = 1u << 2;       // only counted: nobody knows what it reports
constexpr std::uint32_t core_int_allowed = 1u << 0;  // all others are errors
constexpr std::uint32_t usr_after_reset = 1u << 2 | 1u << 4;  // what the status then shows

// Code 3 in the three-bit field from bit 4, so 0x30. Both packers start from 8 bits a sample.
constexpr std::uint32_t packer_reset = pie_sample_depth(pie_depth_8).bits();

// Bits of PIE's register of pending interrupts.
constexpr std::uint32_t pending_read = 7;  // a bit for each channel
// The read channels have bits 0 to 2. Bit 3 belongs to neither mask, so pie_dma_isr() ignores it.
constexpr std::uint32_t pending_write = 1u << 4;

// One channel in one direction. `reads` tells the helpers whether they may touch the registers
// that only reading has.
struct dma_port {
    std::uint32_t base;
    bool reads;
    pie_ddma_channel ring;
    // These count status bits that serve() found set, not rows. A reset of the channel leaves them
    // as they are.
    std::uint32_t done_count, second_count;
};
// The index is the channel number. The ring carries that number too, and load() and start() check
// that the two agree.
dma_port read_ports[PIE_RDMA_NUM_CHANNELS] = {
    {.base = pie_rdma_base(0), .reads = true},
    {.base = pie_rdma_base(1), .reads = true},
    {.base = pie_rdma_base(2), .reads = true},
};
dma_port write_port{.base = pie_wdma_base};

// What each direction's finished descriptors are reported to, while it is open.
pie_dma_completion read_completion, write_completion;
// Calls of pie_dma_isr(), including those in which no channel had anything to report.
std::uint32_t interrupts;

// Channel 3 would already lie past the end of the array, so all access by number goes through this
// check.
dma_port &read_port(std::uint8_t channel)
{
    DBG_ASSERT(channel < PIE_RDMA_NUM_CHANNELS);
    return read_ports[channel];
}

// Only channel 0 passes the check, so the number selects nothing and the same port comes back.
dma_port &write_port_of(std::uint8_t channel)
{
    DBG_ASSERT(channel < PIE_WDMA_NUM_CHANNELS);
    return write_port;
}

// --- what both directions do alike

void reset(const dma_port &port)
{
    // Both interrupt enables go off before the pending bits are cleared. An event that arrives in
    // between then can't raise an interrupt.
    bus_write32(port.base + UDMA_UIER, 0);
    bus_write32(port.base + core_int_enable, 0);
    // Writing a one clears a pending bit, so this clears all of them. serve() acknowledges single
    // bits in the same way.
    bus_write32(port.base + UDMA_UICR, ~0u);
    bus_write32(port.base + core_int_clear, ~0u);
    // This takes the enable bit away too, so a channel has to be enabled again after a reset.
    bus_write32(port.base + UDMA_UCR, 0);
    if (port.reads) {
        bus_write_bits(port.base + core_control, core_control_bits, 0);
        bus_write32(port.base + core_rows, 0);
    }
    bus_write32(port.base + core_line_bytes, 0);
    DBG_ASSERT_TEXT("udma->UIER==0", bus_read32(port.base + UDMA_UIER) == 0);
}

// The channel is switched on first, and only then are its interrupts let through.
void enable(const dma_port &port)
{
    register_set_bit(port.base + UDMA_UCR, enable_bit, true);
    bus_write32(port.base + UDMA_UIER, ~0u);
    // This is 0xFFFFFFFE: the errors may interrupt, while bit 0, which serve() tolerates, does
    // not.
    bus_write32(port.base + core_int_enable, ~core_int_allowed);
}

// Clears only the enable bit. The interrupt enables, the pending bits and the ring stay as they
// are; masking interrupts takes a reset().
void disable(const dma_port &port)
{
    register_set_bit(port.base + UDMA_UCR, enable_bit, false);
}

bool is_enabled(const dma_port &port)
{
    // The shift binds tighter than the &, so this tests the one bit.
    return bus_read32(port.base + UDMA_UCR) & 1u << enable_bit;
}

// Queues one transfer, in one or two pieces, on a ring that must be open. The line length and row
// count go to registers and not into the ring, so a second load replaces those of the first.
void load(dma_port &port, std::uint8_t channel, pie_dma_rows first, pie_dma_rows second,
          std::uint32_t bytes_per_row)
{
    pie_ddma_channel *pch = &port.ring;
    DBG_ASSERT(pch->channel == channel);
    pie_ddma_load(pch, first, second, bytes_per_row);
    bus_write32(port.base + core_line_bytes, bytes_per_row);
    // The block counts both pieces as one run: 10 rows in the first place and 6 in the second give
    // 16.
    if (port.reads)
        bus_write32(port.base + core_rows, first.rows + second.rows);
}

// The ring doesn't know which registers are its own, so the port's base goes along with it.
// Something must have been loaded before.
void start(const dma_port &port, std::uint8_t channel)
{
    const pie_ddma_channel *pch = &port.ring;
    DBG_ASSERT(pch->channel == channel);
    pie_ddma_start(pch, port.base);
}

// Only reads, and acknowledges nothing. serve() calls it on an error while the bits are still
// pending, so they show in the output.
void dump(const dma_port &port)
{
    auto reg = [&](std::uint32_t offset) { return bus_read32(port.base + offset); };
    dbg_printf("UCR=%#08x  USR=%#08x UPR=%#08x  UIER=%#08x\n", reg(UDMA_UCR), reg(UDMA_USR),
               reg(UDMA_UPR), reg(UDMA_UIER));
    dbg_printf("UIPR=%#08x UDR=%#08x UBAR=%#08x UBLR=%#08x\n", reg(UDMA_UIPR), reg(UDMA_UDR),
               reg(UDMA_UBAR), reg(UDMA_UBLR));
    if (port.reads)
        dbg_printf("ICR=%#08x IIER=%#08x IIPR=%#08x ILWR=%#08x IRHR=%#08x\n", reg(core_control),
                   reg(core_int_enable), reg(core_int_pending), reg(core_line_bytes),
                   reg(core_rows));
    else
        dbg_printf("OIER=%#08x OIPR=%#08x OLWR=%#08x\n", reg(core_int_enable),
                   reg(core_int_pending), reg(core_line_bytes));
    // A closed channel has no chain of descriptors to follow.
    if (port.ring.is_open)
        pie_dma_desc_chain_dump(&port.ring);
}

// Handles both levels of a channel's interrupt status, that of the DMA engine and that of the
// block's own side. Finding nothing pending is normal, since pie_dma_isr() asks all three read
// channels when just one has reported.
void serve(dma_port &port, pie_dma_completion completion)
{
    std::uint32_t uipr = bus_read32(port.base + UDMA_UIPR);
    std::uint32_t core = bus_read32(port.base + core_int_pending);
    if (uipr == 0 && core == 0)
        return;
    // Whatever is neither "done" nor bit 2 counts as an error. The registers are printed first,
    // because the assertion shows only this one value.
    if (uipr & ~(udma_int_done | uipr_second)) {
        dump(port);
        DBG_ASSERT_TEXT_VALUE("!(uipr & udma_error)", false, uipr);
    }
    // Only bit 0 may be set here: a value of 1 passes, 2 or 3 fails.
    DBG_ASSERT_TEXT_VALUE(port.reads ? "!(iipr & idma_error)" : "!(oipr & odma_error)",
                          !(core & ~core_int_allowed), core);
    if (uipr & uipr_second) {
        bus_write32(port.base + UDMA_UICR, uipr_second);
        ++port.second_count;
    }
    if (uipr & udma_int_done) {
        // First, since the completion may start the next transfer.
        bus_write32(port.base + UDMA_UICR, udma_int_done);
        // The completion is passed in with each call because it belongs to the direction, not to
        // the port.
        pie_ddma_isr(&port.ring, completion);
        ++port.done_count;
    }
}

// --- the managers "pierdma" and "piewdma"

ice_dma_channel rdma_channels[PIE_RDMA_NUM_CHANNELS], wdma_channels[PIE_WDMA_NUM_CHANNELS];
// Of no use until the onetime_init functions give each its name, driver and channel table.
ice_dma_mm rdma_manager, wdma_manager;

// The calls that the manager makes into the channels. Its load passes a CPU pointer as well as a
// bus address, and only the bus address is used.
constexpr ice_dma_driver rdma_driver = {
    .msg_data = SMSG_PIE_RDMA_DATA,
    .reset = [](std::uint8_t channel) { reset(read_port(channel)); },
    .enable = pie_rdma_channel_enable,
    .disable = pie_rdma_channel_disable,
    .load =
        [](std::uint8_t channel, std::uint8_t *, std::uint32_t dma_handle, std::uint32_t num_rows,
           std::uint32_t bytes_per_row) {
            // A manager's buffer lies in one piece, so the second place has address 0 and no rows.
            pie_rdma_channel_load2(channel, dma_handle, num_rows, 0, 0, bytes_per_row);
        },
    .start = pie_rdma_channel_start,
    .is_enabled = pie_rdma_channel_is_enabled,
    .max_queue_depth = 1,
};

// The same as for reading, except that a write takes only one piece.
constexpr ice_dma_driver wdma_driver = {
    .msg_data = SMSG_PIE_WDMA_DATA,
    .reset = [](std::uint8_t channel) { reset(write_port_of(channel)); },
    .enable = pie_wdma_channel_enable,
    .disable = pie_wdma_channel_disable,
    .load =
        [](std::uint8_t channel, std::uint8_t *, std::uint32_t dma_handle, std::uint32_t num_rows,
           std::uint32_t bytes_per_row) {
            pie_wdma_channel_load(channel, dma_handle, num_rows, bytes_per_row);
        },
    .start = pie_wdma_channel_start,
    .is_enabled = pie_wdma_channel_is_enabled,
    .max_queue_depth = 1,
};

}  // namespace

int pie_ddma_max_descriptors()
{
    return MAX_PIE_DMA_DESCRIPTORS;
}

// For numbers that may be out of range: it answers false where read_port() would assert.
bool pie_rdma_channel_is_valid(std::uint8_t channel)
{
    return channel < PIE_RDMA_NUM_CHANNELS;
}

const ice_dma_driver &pie_rdma_get_driver()
{
    return rdma_driver;
}

const ice_dma_driver &pie_wdma_get_driver()
{
    return wdma_driver;
}

// --- channels

void pie_rdma_channel_enable(std::uint8_t channel)
{
    enable(read_port(channel));
}

void pie_wdma_channel_enable(std::uint8_t channel)
{
    enable(write_port_of(channel));
}

void pie_rdma_channel_disable(std::uint8_t channel)
{
    disable(read_port(channel));
}

void pie_wdma_channel_disable(std::uint8_t channel)
{
    disable(write_port_of(channel));
}

bool pie_rdma_channel_is_enabled(std::uint8_t channel)
{
    return is_enabled(read_port(channel));
}

bool pie_wdma_channel_is_enabled(std::uint8_t channel)
{
    return is_enabled(write_port_of(channel));
}

void pie_rdma_channel_load2(std::uint8_t channel, std::uint32_t dar1, std::uint32_t rows1,
                            std::uint32_t dar2, std::uint32_t rows2, std::uint32_t bytes_per_row)
{
    load(read_port(channel), channel, {dar1, rows1}, {dar2, rows2}, bytes_per_row);
}

void pie_wdma_channel_load(std::uint8_t channel, std::uint32_t dar, std::uint32_t rows,
                           std::uint32_t bytes_per_row)
{
    // The empty braces make a second piece without rows.
    load(write_port_of(channel), channel, {dar, rows}, {}, bytes_per_row);
}

void pie_rdma_channel_start(std::uint8_t channel)
{
    start(read_port(channel), channel);
}

void pie_wdma_channel_start(std::uint8_t channel)
{
    start(write_port_of(channel), channel);
}

// One busy channel is enough to make this false, even if the other two have finished.
bool pie_rdma_block_is_idle()
{
    return std::ranges::none_of(read_ports,
                                [](const dma_port &port) { return udma_is_busy(port.base); });
}

bool pie_wdma_block_is_idle()
{
    return !udma_is_busy(write_port.base);
}

int pie_rdma_open_channel(std::uint8_t channel)
{
    return pie_ddma_channel_open(channel, &read_port(channel).ring);
}

int pie_wdma_open_channel(std::uint8_t channel)
{
    return pie_ddma_channel_open(channel, &write_port_of(channel).ring);
}

// The ring's memory is given back here, so the hardware must no longer be following its
// descriptors.
void pie_rdma_close_channel(std::uint8_t channel)
{
    DBG_ASSERT(!pie_rdma_channel_is_enabled(channel));
    pie_ddma_channel_close(&read_port(channel).ring);
}

void pie_wdma_close_channel(std::uint8_t channel)
{
    DBG_ASSERT(!pie_wdma_channel_is_enabled(channel));
    pie_ddma_channel_close(&write_port_of(channel).ring);
}

// --- both directions

void pie_rdma_reset()
{
    for (const dma_port &port : read_ports) {
        reset(port);
        // Both bits must be set, so a status with 0x14 in it passes and one with only 0x10 fails.
        DBG_ASSERT_TEXT("(udma->USR & flags)==flags",
                        (bus_read32(port.base + UDMA_USR) & usr_after_reset) == usr_after_reset);
    }
    // The three channels share this register, so it is written once, after the loop.
    bus_write32(PIE_POGOIZER_CFG, packer_reset);
}

void pie_wdma_reset()
{
    enable(write_port);  // nobody knows why it has to be on for a reset, and the others not
    // This also undoes the enable above: UCR goes to 0 and the interrupts are masked again.
    reset(write_port);
    DBG_ASSERT_TEXT("(pie_odma_udma_registers->USR & flags)==flags",
                    (bus_read32(write_port.base + UDMA_USR) & usr_after_reset) == usr_after_reset);
    bus_write32(PIE_DEPOGOIZER_CFG, packer_reset);
    bus_write32(PIE_DEPOGOIZER_STRIPP, 0);
    DBG_ASSERT_TEXT("(*PIE_DEPOGOIZER_CFG & PIE_DEPOGOIZER_CFG_BPP(~0)) == "
                    "PIE_DEPOGOIZER_CFG_BPP(3)",
                    bus_read32(PIE_DEPOGOIZER_CFG) == packer_reset);
}

// All or nothing: after a failure no channel from the list stays open, and the earlier completion
// stays in place.
int pie_rdma_open_channels(std::span<const std::uint8_t> channels, pie_dma_completion completion)
{
    for (std::size_t i = 0; i < channels.size(); ++i) {
        if (pie_rdma_open_channel(channels[i]) != 0) {
            // If the third of three fails, i is 2, and this closes entries 1 and 0. The one that
            // failed is not closed.
            while (i > 0)
                pie_rdma_close_channel(channels[--i]);
            return -1;
        }
    }
    read_completion = completion;
    return 0;
}

// Only channel 0 is valid, so when opening it fails there is no earlier one to close again.
int pie_wdma_open_channels(std::span<const std::uint8_t> channels, pie_dma_completion completion)
{
    for (std::uint8_t channel : channels) {
        if (pie_wdma_open_channel(channel) != 0)
            return -1;
    }
    write_completion = completion;
    return 0;
}

// Goes through all three channels, whichever were opened, so none of them may still be enabled.
void pie_rdma_close_channels()
{
    for (std::uint8_t channel = 0; channel < PIE_RDMA_NUM_CHANNELS; ++channel)
        pie_rdma_close_channel(channel);
    read_completion = nullptr;
}

void pie_wdma_close_channels()
{
    pie_wdma_close_channel(0);
    write_completion = nullptr;
}

// The write channel comes first. One read bit is enough to have all three read channels looked at:
// 0x12 serves the write channel and then channels 0, 1 and 2, of which the idle ones return at
// once.
void pie_dma_isr(std::uint32_t pending)
{
    ++interrupts;
    if (pending & pending_write)
        serve(write_port, write_completion);
    if (pending & pending_read) {
        for (dma_port &port : read_ports)
            serve(port, read_completion);
    }
}

// --- the managers

ice_dma_mm &pie_rdma_manager()
{
    return rdma_manager;
}

ice_dma_mm &pie_wdma_manager()
{
    return wdma_manager;
}

void pie_rdma_onetime_init()
{
    ice_dma_init(rdma_manager, "pierdma", rdma_driver, rdma_channels);
}

void pie_wdma_onetime_init()
{
    ice_dma_init(wdma_manager, "piewdma", wdma_driver, wdma_channels);
}

int pie_rdma_open(std::span<const std::uint8_t> channels, int num_empties, int total_rows,
                  std::uint32_t bytes_per_row)
{
    DBG_ASSERT_TEXT("!(bytes_per_row & ~ICE_DMA_BYTE_ALIGN_MASK)",
                    ICE_DMA_IS_ALIGNED(bytes_per_row));
    // It captures nothing and so converts to a plain function pointer. That is why it has to name
    // its manager itself.
    auto completion = [](std::uint8_t channel) { ice_dma_isr(rdma_manager, channel); };
    // The rings come before the manager's buffers. The 0 returned here means no descriptors,
    // unlike the 0 for success that is tested in this line.
    if (pie_rdma_open_channels(channels, completion) != 0)
        return 0;
    return ice_dma_open(rdma_manager, channels, num_empties, total_rows, bytes_per_row,
                        ICEBUF_PIE_RDMA);
}

int pie_wdma_open(std::span<const std::uint8_t> channels, int num_empties, int total_rows,
                  std::uint32_t bytes_per_row)
{
    DBG_ASSERT_TEXT("!(bytes_per_row & ~ICE_DMA_BYTE_ALIGN_MASK)",
                    ICE_DMA_IS_ALIGNED(bytes_per_row));
    auto completion = [](std::uint8_t channel) { ice_dma_isr(wdma_manager, channel); };
    if (pie_wdma_open_channels(channels, completion) != 0)
        return 0;
    return ice_dma_open(wdma_manager, channels, num_empties, total_rows, bytes_per_row,
                        ICEBUF_PIE_WDMA);
}

void pie_rdma_close()
{
    // The rings go first, then what the manager holds. The completion is gone as well before the
    // manager is closed.
    pie_rdma_close_channels();
    ice_dma_close(rdma_manager);
}

void pie_wdma_close()
{
    pie_wdma_close_channels();
    ice_dma_close(wdma_manager);
}

// --- dumps

void pie_rdma_dump()
{
    for (const dma_port &port : read_ports)
        dump(port);
    dbg_printf("POGO_CFG=%#x\n", bus_read32(PIE_POGOIZER_CFG));
    std::uint32_t cfg_bpp = pie_sample_depth.read_from(bus_read32(PIE_POGOIZER_CFG));
    // Only codes 3 and 4, for 8 and 16 bits, pass, so the dump also checks the setting.
    DBG_ASSERT_TEXT("(cfg_bpp == PIE_POGOIZER_CFG_BPP(3)) || (cfg_bpp==PIE_POGOIZER_CFG_BPP(4))",
                    cfg_bpp == pie_depth_8 || cfg_bpp == pie_depth_16);
}

void pie_wdma_dump()
{
    dump(write_port);
    dbg_printf("DEPOGO_CFG=%#x DEPOGO_STRIPP=%#x\n", bus_read32(PIE_DEPOGOIZER_CFG),
               bus_read32(PIE_DEPOGOIZER_STRIPP));
}

// For each direction it prints the "done" count and then that of bit 2. Of the read channels only
// channel 0 is shown.
void pie_dma_dump_counters()
{
    dbg_printf("%s %d  w=%d %d  r=%d %d\n", __func__, interrupts, write_port.done_count,
               write_port.second_count, read_ports[0].done_count, read_ports[0].second_count);
}
