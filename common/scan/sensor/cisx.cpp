/*
 * Drives a block that gathers the segments of a sensor's line into rows of memory and reads them
 * back as whole lines. Opening sets the pixel counts, gives each DMA channel a ring of two
 * descriptors and allocates the two rows; starting points the descriptors into those rows and
 * hands the rings to the engines. The channel table and the row memory are shared by all these
 * steps, so a close must come between two opens. An interrupt stops the scan and ends in a failed
 * assertion.
 */
#include "common/scan/sensor/cisx.h"

#include <span>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/registers/registers.h"
#include "common/scan/buffers/ddma_engine.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"
#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t odma_base = 0xF9610000;
constexpr std::uint32_t odma_stride = 0x1000;
constexpr std::uint32_t idma_base = 0xF9613000;
constexpr std::uint32_t cisx_base = 0xF9614000;

enum cisx_register : std::uint32_t {
    CisxCfg = cisx_base + 0x00,
    stat = cisx_base + 0x04,
    chan0pix = cisx_base + 0x08,  // the pixels of a segment; the next two registers are alike
    inten = cisx_base + 0x14,
    intpend = cisx_base + 0x18,
    intack = cisx_base + 0x1C,
};

// Fields of CisxCfg. Its lowest two bits are the `append` flags of the first two segments; that of
// the last one has no bit.
constexpr unsigned bypass_bit = 24, color_bit = 22;
// The value 3 fills both bits of the field, so its mask is also its value; cisx_reset() writes the
// mask for that reason.
constexpr register_field three_channels = {12, 2, 3};
constexpr std::uint32_t CISX_INT_CISXCFG_BYPASS_MASK = 1u << bypass_bit;
constexpr std::uint32_t CISX_INT_CISXCFG_NUMCHANS_MASK = three_channels.mask();
constexpr register_place pace_field{16, 4};
constexpr register_place sensor_field{8, 3};

// Fields of chan0pix.
constexpr register_place dummy_pixels{16, 10}, data_pixels{0, 16};

// What opening a channel sets. Nobody knows the other bits that it clears, and the interrupts that
// it leaves out.
constexpr register_field burst = {8, 3, 4};
constexpr std::uint32_t odma_interrupts = ~(1u << 8);
constexpr std::uint32_t idma_interrupts = ~(1u << 3);

constexpr std::uint32_t odma_cfg_after_reset = 0x60000;

constexpr unsigned interrupt = 46;
constexpr std::int32_t default_pace = 10;
constexpr std::uint32_t default_sensor_config = 3;
constexpr unsigned segments = CISX_ODMA_NUM_CHANNELS;
constexpr std::int32_t rows = 2;  // the block fills one while it reads the other

// Three output channels write the segments of a row one after another, and the last channel reads
// the row back. The hardware walks their rings for good, and doesn't look at the flags.
struct cisx_channel {
    // Labels the descriptor list when it is allocated.
    const char *name;
    // Base address of the engine's registers; the ddma_ offsets are added to it.
    std::uint32_t engine;
    // For an output channel the bytes of its own segment, for the input channel those of the whole
    // row. Set on opening, and used for both the line size and the descriptors.
    std::uint32_t bytes_per_row = 0;
    ddma_descriptor_list desc_list;
};

cisx_channel channels[] = {
    {"cisxodma0", odma_base},
    {"cisxodma1", odma_base + odma_stride},
    {"cisxodma2", odma_base + 2 * odma_stride},
    {"cisxidma0", idma_base},
};
// These two are views of the table above, so its order matters: the writers come first. Functions
// that take a channel recognise the reader by its address, and must therefore get a reference into
// the table, not a copy.
const std::span<cisx_channel, segments> odma{channels, segments};
cisx_channel &idma = channels[segments];

// While the block is open.
struct {
    std::uint8_t *cisx_buf = nullptr;  // both rows
    // Of both rows together, padding included; half of it is the distance from one row to the
    // next.
    std::uint32_t size = 0;
    // Which allocator the rows came from, and so which one must take them back.
    bool is_fast_memory = false;
    // Set by cisx_start(), and cleared when the rows are freed.
    bool is_running = false;
} row_memory;

// Leaves the descriptors and the rows alone, so it can also be used in the interrupt handler.
void disable(const cisx_channel &cch)
{
    register_set_bit(cch.engine + ddma_cfg, ddma_cfg_enable_bit, false);
    bus_write32(cch.engine + ddma_int_en, 0);
}

// The engine is disabled before its pending interrupts are acknowledged, so that it raises no new
// ones in between. Only the writers go through the engine's reset; the reader is instead required
// to be idle at the end.
void reset(const cisx_channel &cch)
{
    disable(cch);
    bool writes = &cch != &idma;
    if (writes)
        ddma_engine_reset(cch.engine, ddma_writer_reset, 10);
    bus_write32(cch.engine + ddma_int_ack, ~0u);
    bus_write32(cch.engine + ddma_cfg, writes ? odma_cfg_after_reset : 0);
    bus_write32(cch.engine + ddma_line_size, 0);
    std::uint32_t status = bus_read32(cch.engine + ddma_status);
    DBG_ASSERT_VALUE(writes || status == DDMA_STATUS_IDLE, status);
}

// A pace in the scan data store wins over the argument, even when the argument comes from the
// sensor's own settings.
void set_pace(std::int32_t usual_pace)
{
    std::int32_t pace = 0;
    SCANERR scerr = scands_get_or_default("cbiout_pace", pace, usual_pace);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    register_set(CisxCfg, {pace_field(static_cast<std::uint32_t>(pace))});
}

// This only ever sets an `append` flag. A flag from an earlier scan goes away in cisx_reset(),
// which writes the whole register.
void set_pixels(std::uint32_t channel, const cisx_segment &segment)
{
    const auto &[dummy, data, append] = segment;
    scanlog_print2("cisx_set_pixels ch=%d dummy=%d data=%d append=%d\n", channel, dummy, data,
                   append);
    register_write(chan0pix + 4 * channel, {dummy_pixels(dummy), data_pixels(data)});
    if (append && channel < 2)
        register_set_bit(CisxCfg, channel, true);
}

// Returns 0, or the error of the descriptor allocation, in which case the engine's registers are
// untouched. The engine is enabled here but has no descriptors until start().
int open_channel(cisx_channel &cch, std::uint32_t bytes_per_row)
{
    cch.bytes_per_row = bytes_per_row;
    int retcode = ddma_descriptor_list_alloc(cch.desc_list, cch.name, rows);
    if (retcode != 0)
        return retcode;
    for (std::int32_t i = 0; i < rows; ++i)
        cch.desc_list.list[i].config_flags = 0;
    bool writes = &cch != &idma;
    register_set(cch.engine + ddma_cfg, {{0, 2, 0}, burst, {ddma_cfg_enable_bit, 1, 1}});
    if (writes)
        register_set(cch.engine + ddma_cfg, {{17, 5, 0}});
    else
        register_set_bit(cch.engine + ddma_cfg, 24, false);
    bus_write32(cch.engine + ddma_int_en, writes ? odma_interrupts : idma_interrupts);
    return 0;
}

// Writers and reader alike take their address from `src_addr`, so for an output channel it is the
// place to write to.
void load(const cisx_channel &cch, std::int32_t row, std::uint8_t *data)
{
    ddma_descriptor &descriptor = cch.desc_list.list[row];
    descriptor.src_addr = descriptor.fw_src_addr = bus_address(data);
    descriptor.length = cch.bytes_per_row;
    scanlog_print2("cisx_channel_load cpu_addr=%x dma_addr=%x len=%d\n", descriptor.src_addr,
                   descriptor.src_addr, descriptor.length);
    // The engine reads the descriptor from memory, so the CPU's writes must have got there before
    // start() hands over the ring.
    ddma_descriptor_flush(&descriptor);
}

// The line size goes in first, so that it is in place when the engine learns where its ring
// begins.
void start(const cisx_channel &cch)
{
    DBG_ASSERT_TEXT("cch->is_open", cch.desc_list.list);
    bus_write32(cch.engine + ddma_line_size, cch.bytes_per_row);
    bus_write32(cch.engine + ddma_desc_write, cch.desc_list.list->dma_ptr_self);
}

// Tries the fast memory first and falls back on ordinary DMA memory. On failure the record is
// emptied again, so the block counts as closed.
SCANERR alloc_rows(std::uint32_t size)
{
    row_memory.size = size;
    row_memory.cisx_buf =
        static_cast<std::uint8_t *>(scanmem_fast_alloc(SCANMEM_CISX_ROWS, row_memory.size, 0));
    row_memory.is_fast_memory = row_memory.cisx_buf;
    if (!row_memory.cisx_buf)
        row_memory.cisx_buf = ice_dma_alloc(row_memory.size);
    if (!row_memory.cisx_buf) {
        scanlog_print1("cisx_open unable to allocate numbytes=%d\n", row_memory.size);
        row_memory = {};
        return SCANERR_OUT_OF_MEMORY;
    }
    scanlog_print2("cisx_open using numbytes=%d of %s memory\n", row_memory.size,
                   row_memory.is_fast_memory ? "fast" : "regular");
    return SCANERR_NONE;
}

// Clearing the record also marks the block as closed and not running, which cisx_open() and
// cisx_sanity() go by.
void free_rows()
{
    if (row_memory.is_fast_memory)
        scanmem_fast_free(SCANMEM_CISX_ROWS, row_memory.cisx_buf, row_memory.size, 0);
    else
        mem_free(row_memory.cisx_buf);
    row_memory = {};
}

void cisx_interrupt(std::uint32_t)
{
    // The registers are logged before the acknowledgement, while they still show the cause.
    cisx_dump();
    std::uint32_t ipend = cisx_get_intpend();
    bus_write32(intack, ipend);
    scanlog_print1("%s cisx=%d ipend=%x\n", __func__, 0, ipend);
    // Clock, lines, engines and command queue are all stopped before the assertion, which fails
    // for any `ipend`, so nothing is left moving data when it does.
    scif_clock(false);
    scif_set_ctrl_bits(!scif_execute);
    for (const cisx_channel &cch : channels)
        disable(cch);
    scan_cmdq_halt();
    scanlog_print1("ERROR! %s ipend=%#x\n", __func__, ipend);
    DBG_ASSERT_VALUE(0, ipend);
}

}  // namespace

// The block's interrupts are masked while the handler is being attached. The last call turns them
// on again.
SCANERR cisx_onetime_init()
{
    scanlog_print2("%s\n", __func__);
    cisx_irq_disable_all();
    irq_attach_handler(interrupt, irq_unvectored, cisx_interrupt, interrupt);
    irq_enable(interrupt);
    cisx_set_cbiout_pace();
    return SCANERR_NONE;
}

void cisx_set_cbiout_pace()
{
    // The reset must come first: it writes all of CisxCfg and would wipe out the pace and the
    // sensor field set below.
    cisx_reset();
    cisx_irq_enable_all();
    set_pace(default_pace);
    register_set(CisxCfg, {three_channels, sensor_field(default_sensor_config)});
    cisx_set_bypass(true);
}

void cisx_reset()
{
    cisx_irq_disable_all();
    // A plain write, not a change of single fields: colour, `append`, pace and sensor fields all
    // become 0.
    bus_write32(CisxCfg, CISX_INT_CISXCFG_BYPASS_MASK | CISX_INT_CISXCFG_NUMCHANS_MASK);
    for (unsigned i = 0; i < segments; ++i)
        bus_write32(chan0pix + 4 * i, 0);
    bus_write32(intack, ~0u);
    for (const cisx_channel &cch : channels)
        reset(cch);
}

void cisx_set_bypass(bool on)
{
    register_set_bit(CisxCfg, bypass_bit, on);
}

// Sizes everything from the data pixels, at 2 bytes each; dummies take no memory. Three segments
// of 864 make output rows of 1728 bytes and an input row of 5184. The block stays in bypass until
// cisx_start().
SCANERR cisx_open(scan_cmode cmode, const cisxsensor &sensor, std::uint32_t num_sensors)
{
    DBG_ASSERT_VALUE(num_sensors <= 1, num_sensors);
    DBG_ASSERT_TEXT("cisxsensor->num_segments==3", sensor.num_segments == segments);
    DBG_ASSERT_TEXT("mm->cisx_buf==NULL", !row_memory.cisx_buf);
    if (sensor.cbiout_pace != 0)
        set_pace(static_cast<std::int32_t>(sensor.cbiout_pace));

    std::uint32_t total = 0;
    int retcode = 0;
    // Stops at the first channel that fails, and the error then skips the steps that follow.
    for (unsigned i = 0; i < segments && retcode == 0; ++i) {
        set_pixels(i, sensor.segments[i]);
        retcode = open_channel(odma[i], sensor.segments[i].num_data * 2);
        total += sensor.segments[i].num_data;
    }
    if (retcode == 0)
        retcode = open_channel(idma, total * 2);
    // Each row is aligned before the doubling, so the second one begins on an aligned address too.
    // cisx_close() undoes whatever was opened up to here.
    if (retcode != 0 || alloc_rows(rows * ice_dma_align_up(total * 2)) != SCANERR_NONE) {
        cisx_close();
        return SCANERR_OUT_OF_MEMORY;
    }
    register_set(CisxCfg, {{color_bit, 1, cmode != SCAN_CMODE_MONO}, sensor_field(sensor.config)});
    return SCANERR_NONE;
}

// Needs a successful cisx_open(). Both rows are described to all channels before any engine
// starts.
void cisx_start()
{
    cisx_set_bypass(false);
    for (std::int32_t row = 0; row < rows; ++row) {
        std::uint8_t *data =
            row_memory.cisx_buf + static_cast<std::uint32_t>(row) * (row_memory.size / rows);
        load(idma, row, data);
        // The writers share the row end to end: with 1000, 1000 and 600 bytes they begin at 0,
        // 1000 and 2000, and the reader takes 2600 from 0.
        for (const cisx_channel &cch : odma) {
            load(cch, row, data);
            data += cch.bytes_per_row;
        }
    }
    // In the table's order, so the writers are started before the reader.
    for (const cisx_channel &cch : channels)
        start(cch);
    row_memory.is_running = true;
    cisx_irq_enable_all();
}

// Also cleans up after an open that failed halfway. The engines must be off before their
// descriptors and rows are freed, or they could go on using memory that has a new owner. The reset
// at the end leaves bypass on and interrupts off.
void cisx_close()
{
    cisx_irq_disable_all();
    cisx_set_bypass(true);
    for (cisx_channel &cch : channels) {
        disable(cch);
        ddma_descriptor_list_free(cch.desc_list);
    }
    free_rows();
    cisx_reset();
}

// Reads the counts back from the registers, so it is 0 after a reset. A register of 0x00100360
// holds 16 dummies and 864 data pixels, and adds 880.
std::uint32_t cisx_get_total_pixels()
{
    std::uint32_t total = 0;
    for (unsigned i = 0; i < segments; ++i) {
        std::uint32_t counts = bus_read32(chan0pix + 4 * i);
        total += dummy_pixels.read_from(counts) + data_pixels.read_from(counts);
    }
    return total;
}

std::uint32_t cisx_get_intpend()
{
    return bus_read32(intpend);
}

void cisx_irq_enable_all()
{
    bus_write32(inten, ~0u);
}

void cisx_irq_disable_all()
{
    bus_write32(inten, 0);
}

// Masks the source in the block first, then the line, and only then takes the handler away.
void cisx_irq_detach()
{
    cisx_irq_disable_all();
    irq_disable(interrupt);
    irq_detach_handler(interrupt);
}

void cisx_odma_disable(std::uint8_t channel)
{
    DBG_ASSERT_TEXT("channel < CISX_ODMA_NUM_CHANNELS", channel < CISX_ODMA_NUM_CHANNELS);
    disable(odma[channel]);
}

void cisx_idma_disable(std::uint8_t channel)
{
    DBG_ASSERT_TEXT("channel < CISX_IDMA_NUM_CHANNELS", channel < CISX_IDMA_NUM_CHANNELS);
    disable(idma);
}

void cisx_sanity()
{
    for (const cisx_channel &cch : channels) {
        DBG_ASSERT_TEXT("desc_list->num_descriptors==0",
                        cch.desc_list.num_descriptors == (cch.desc_list.list ? rows : 0));
        // Addresses and lengths are filled in by cisx_start(), so between open and start only the
        // number of descriptors is checked.
        for (std::int32_t i = 0; row_memory.is_running && i < rows; ++i) {
            const ddma_descriptor &curr = cch.desc_list.list[i];
            DBG_ASSERT_TEXT("curr->src_addr", curr.src_addr);
            DBG_ASSERT_TEXT("curr->length", curr.length == cch.bytes_per_row);
        }
    }
    scanlog_print2("%s running=%d readies=%d\n", __func__, row_memory.is_running ? rows : 0,
                   row_memory.cisx_buf && !row_memory.is_running ? rows : 0);
}

// Only reads and logs, so it can be called in any state: lists that aren't allocated are skipped,
// and the rows are printed only while running.
void cisx_dump()
{
    auto read = [](std::uint32_t address) { return bus_read32(address); };
    scanlog_print1("%s\n", __func__);
    scanlog_print1("     cfg=0x%08x     stat=0x%08x    inten=0x%08x intpend=0x%08x\n",
                   read(CisxCfg), read(stat), read(inten), read(intpend));
    scanlog_print1("chan0pix=0x%08x chan1pix=0x%08x chan2pix=0x%08x \n", read(chan0pix),
                   read(chan0pix + 4), read(chan0pix + 8));
    for (const cisx_channel &cch : odma) {
        scanlog_print1("     cfg=0x%08x    status=0x%08x line_size=0x%08x\n",
                       read(cch.engine + ddma_cfg), read(cch.engine + ddma_status),
                       read(cch.engine + ddma_line_size));
        scanlog_print1("  int_en=0x%08x  int_pend=0x%08x desc_read=0x%08x\n",
                       read(cch.engine + ddma_int_en), read(cch.engine + ddma_int_pend),
                       read(cch.engine + ddma_desc_read));
        scanlog_print1("xfer_len=0x%08x  xferaddr=0x%08x  xferburs=0x%08x\n",
                       read(cch.engine + ddma_xfer_len), read(cch.engine + ddma_xferaddr),
                       read(cch.engine + ddma_xferburs));
    }
    scanlog_print1("     cfg=0x%08x   status=0x%08x line_width=0x%08x\n",
                   read(idma.engine + ddma_cfg), read(idma.engine + ddma_status),
                   read(idma.engine + ddma_line_size));
    scanlog_print1("  int_en=0x%08x   int_st=0x%08x   descread=0x%08x\n",
                   read(idma.engine + ddma_int_en), read(idma.engine + ddma_int_pend),
                   read(idma.engine + ddma_desc_read));
    scanlog_print1("xfer_len=0x%08x xferaddr=0x%08x ctrl_word=0x%08x\n",
                   read(idma.engine + ddma_xfer_len), read(idma.engine + ddma_xferaddr),
                   read(idma.engine + ddma_xferburs));
    for (const cisx_channel &cch : channels) {
        if (cch.desc_list.list)
            ddma_descriptor_list_dump(cch.desc_list);
    }
    if (row_memory.is_running)
        cisx_ddma_data_peek();
}

// Needs the rows to be allocated. The 64 bytes are the first 32 pixels.
void cisx_ddma_data_peek()
{
    scanlog_print1("%s\n", __func__);
    DBG_ASSERT(row_memory.cisx_buf);
    scanlog_hex_dump(row_memory.cisx_buf, 64);
}
