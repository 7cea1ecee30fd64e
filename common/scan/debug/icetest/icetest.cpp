/*
 * Drives the registers of the test-pixel block and its one DMA channel, in either of two ways.
 * With the manager, icetest_idma_open() opens the channel, queued buffers start with
 * icetest_idma_channel_start(), and the interrupt handler hands each finished one to the manager.
 * With a single descriptor the channel stays closed, and the same handler sets an event that
 * icetest_idma_run_desc() waits for. The handler tells the two apart by icetest_idma.is_open
 * alone. icetest_onetime_init() comes before all else, as it attaches the handler and creates the
 * event flags and the manager.
 */
#include "common/scan/debug/icetest/icetest.h"

#include "common/base/debug/assert.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/registers/registers.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scos.h"
#include "kits/board/bus.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t icetest_base = 0xF9600000;

enum icetest_register : std::uint32_t {
    config = icetest_base + 0x00,
    int_en = icetest_base + 0x10,
    int_pend = icetest_base + 0x14,
    int_ack = icetest_base + 0x18,
};
enum config_bit : unsigned { input_type_2_bit = 0, path_on_bit = 1, path_off_bit = 2 };
constexpr std::uint32_t engine = icetest_base + 0x40;

// Bits of int_pend. Every cause but the DMA's halts the firmware.
enum pending_bit : std::uint32_t {
    ICE_TEST_INTPEND_UNDERINTPEND_MASK = 1u << 0,  // an underrun
    ICE_TEST_INTPEND_DMAINTPEND_MASK = 1u << 1,
};
// The DMA engine's interrupts that are enabled. What the last one is for isn't known.
constexpr std::uint32_t dma_interrupts = DDMA_INT_NOT_OWNED | DDMA_INT_FIN | 1u << 2;
constexpr std::uint32_t IDMA_ERROR_INTERRUPTS = ~0x3Eu;  // all but bits 1 to 5
constexpr std::uint32_t ICETEST_IDLE = 0x16;             // status bits, all set while it is idle
constexpr std::uint32_t dma_cfg_after_reset = 0x1000000;

constexpr unsigned interrupt = 47;
constexpr std::int32_t descriptors = 16;
constexpr std::uint32_t event_done = 1;

// Counts of interrupts and of finished buffers, which only a debugger shows.
struct {
    std::uint32_t total, done;
} icetest_istats;

tx_event_flags done_event;
ddma_channel icetest_idma;
ice_dma_channel manager_channels[ICETEST_IDMA_NUM_CHANNELS];
ice_dma_mm icetestidma;

void serve_dma()
{
    std::uint32_t dma_ipend = bus_read32(engine + ddma_int_pend);
    DBG_ASSERT_VALUE(!(dma_ipend & IDMA_ERROR_INTERRUPTS), dma_ipend);
    // Acknowledges just the causes read above, so one that arises in the meantime stays pending in
    // the engine.
    bus_write32(engine + ddma_int_ack, dma_ipend);
    if (icetest_idma.is_open) {
        ddma_channel_retire(icetest_idma, [](std::uint8_t channel) {
            ++icetest_istats.done;
            ice_dma_isr(icetestidma, channel);
        });
        // The engine may be busy only while descriptors are still running; with none left it must
        // have stopped.
        DBG_ASSERT(icetest_idma.num_running > 0 || !ddma_engine_is_busy(engine));
    } else {
        // The channel is closed, so this was the descriptor of icetest_idma_run_desc(), which
        // sleeps until the flag is set.
        DBG_ASSERT(!ddma_engine_is_busy(engine));
        tx_status txretcode = tx_event_flags_set(done_event, event_done, TX_OR);
        DBG_ASSERT_VALUE(txretcode == TX_SUCCESS, txretcode);
    }
}

void icetest_interrupt(std::uint32_t)
{
    std::uint32_t ipend = bus_read32(int_pend);
    ++icetest_istats.total;
    // An underrun gives ipend = 1, which survives the mask ~2 and halts; the DMA's own bit, 2, is
    // masked away.
    DBG_ASSERT_TEXT_VALUE("!(ipend & ICETEST_ERROR_INTERRUPTS)",
                          !(ipend & ~ICE_TEST_INTPEND_DMAINTPEND_MASK), ipend);
    if (ipend & ICE_TEST_INTPEND_DMAINTPEND_MASK)
        serve_dma();
    // Comes last, after serve_dma() has acknowledged the engine's own causes.
    bus_write32(int_ack, ~0u);
}

// Leaves the engine with its interrupts masked and no line width, and overwrites all of ddma_cfg,
// so what icetest_setup() wrote there is gone too.
void icetest_idma_reset()
{
    ddma_engine_reset(engine, ddma_reader_reset, 1);
    bus_write32(engine + ddma_line_size, 0);
    bus_write32(engine + ddma_int_ack, ~0u);
    bus_write32(engine + ddma_int_en, 0);
    bus_write32(engine + ddma_cfg, dma_cfg_after_reset);
}

// The width must fit in 16 bits. With 4 bytes for a pixel, the longest line is 16383 pixels, or
// 65532 bytes.
void set_line_width(std::uint32_t bytes)
{
    DBG_ASSERT_TEXT_VALUE("(line_width_bytes & ~TESTIDMA_LINE_WIDTH_LINE_WIDTH_MASK )==0",
                          bytes <= 0xFFFF, bytes);
    bus_write32(engine + ddma_line_size, bytes);
}

// The manager reaches the engine through these hooks. They ignore the channel number, because
// there is only one channel.
constexpr ice_dma_driver driver = {
    .msg_data = ICETEST_MSG_DATA,
    .reset = [](std::uint8_t) { icetest_idma_reset(); },
    .enable = [](std::uint8_t) { icetest_idma_enable(); },
    .disable = [](std::uint8_t) { icetest_idma_disable(); },
    .load =
        [](std::uint8_t, std::uint8_t *, std::uint32_t dma_handle, std::uint32_t num_rows,
           std::uint32_t bytes_per_row) {
            // The width is a register of the engine and not a part of the descriptor, so buffers
            // that are queued together need the same bytes_per_row.
            set_line_width(bytes_per_row);
            ddma_channel_load(icetest_idma, dma_handle, num_rows, bytes_per_row);
        },
    .start = [](std::uint8_t) {},  // icetest_idma_channel_start() does
    .is_enabled = [](std::uint8_t) { return ddma_engine_is_enabled(engine); },
    .max_queue_depth = 10,
};

}  // namespace

SCANERR icetest_onetime_init()
{
    // Masks the block's and the engine's interrupts, so the handler stays quiet while the event
    // flags and the manager are still being created.
    icetest_reset();
    irq_attach_handler(interrupt, irq_unvectored, icetest_interrupt, interrupt);
    irq_enable(interrupt);
    tx_status txretcode = tx_event_flags_create(done_event, "icetest");
    DBG_ASSERT_VALUE(txretcode == TX_SUCCESS, txretcode);
    ice_dma_init(icetestidma, "icetestidma", driver, manager_channels);
    return SCANERR_NONE;
}

// Clearing config drops both path bits and the input type, so a caller chooses these again after a
// reset.
void icetest_reset()
{
    icetest_idma_reset();
    bus_write32(int_en, 0);
    bus_write32(int_ack, ~0u);
    bus_write32(config, 0);
    icetest_istats = {};
}

// Afterwards the block's interrupts are on but the engine's are still masked;
// icetest_idma_enable() or icetest_interrupts_enable() turns those on. Each entry for ddma_cfg is
// a first bit, a width and a value: {8, 3, 5} puts 5 in bits 8 to 10. The last one clears bit 24,
// which the reset has just set.
void icetest_setup()
{
    icetest_interrupts_disable();
    icetest_reset();
    bus_write32(int_en, ~0u);
    // What these bits mean isn't known.
    register_set(engine + ddma_cfg, {{0, 1, 0}, {1, 1, 1}, {8, 3, 5}, {24, 1, 0}});
}

void icetest_set_input_type(int type)
{
    DBG_ASSERT_VALUE(type == 1 || type == 2, type);
    register_set_bit(config, input_type_2_bit, type == 2);
}

void icetest_enable_path(bool on)
{
    // The two bits are opposites: on gives 1 and 0, off gives 0 and 1. After icetest_reset() both
    // are 0, until the first call.
    register_set(config, {{path_on_bit, 1, on}, {path_off_bit, 1, !on}});
    if (on)
        icetest_interrupts_enable();
    else
        icetest_interrupts_disable();
}

void icetest_interrupts_enable()
{
    bus_write32(int_en, ~0u);
    bus_write32(engine + ddma_int_en, dma_interrupts);
}

bool icetest_interrupts_disable()
{
    // Both masks are read before they are cleared. One nonzero mask is enough for true.
    bool were_enabled = bus_read32(int_en) != 0 || bus_read32(engine + ddma_int_en) != 0;
    bus_write32(int_en, 0);
    bus_write32(engine + ddma_int_en, 0);
    return were_enabled;
}

void icetest_dump()
{
    auto read_engine = [](std::uint32_t offset) { return bus_read32(engine + offset); };
    scanlog_print1("%s\n", __func__);
    scanlog_print1("   config=0x%08x     int_en=0x%08x   int_pend=0x%08x\n", bus_read32(config),
                   bus_read32(int_en), bus_read32(int_pend));
    scanlog_print1("   dmacfg=0x%08x  dmastatus=0x%08x line_width=0x%08x\n", read_engine(ddma_cfg),
                   read_engine(ddma_status), read_engine(ddma_line_size));
    scanlog_print1("dmaint_en=0x%08x  dmaint_st=0x%08x\n", read_engine(ddma_int_en),
                   read_engine(ddma_int_pend));
    scanlog_print1("desc_read=0x%08x   xfer_len=0x%08x   xferaddr=0x%08x\n",
                   read_engine(ddma_desc_read), read_engine(ddma_xfer_len),
                   read_engine(ddma_xferaddr));
    if (icetest_idma.is_open)
        ddma_descriptor_list_dump(icetest_idma.desc_list);
}

ice_dma_mm &icetest_idma_manager()
{
    return icetestidma;
}

int icetest_idma_open(int num_empties, std::int32_t total_rows, std::uint32_t bytes_per_row)
{
    constexpr std::uint8_t channel = 0;
    ddma_channel_open(icetest_idma, "icetestidma 0", channel);
    // Without descriptors the channel is closed again, or the interrupt handler would go on taking
    // the manager's branch.
    if (ddma_channel_alloc_descriptors(icetest_idma, descriptors) != SCANERR_NONE) {
        ddma_channel_close(icetest_idma);
        return 0;
    }
    return ice_dma_open(icetestidma, {&channel, 1}, num_empties, total_rows, bytes_per_row,
                        ICEBUF_TEST);
}

void icetest_idma_cancel()
{
    // The engine must stop first: until then it may still read the descriptors and buffers that
    // the next two calls take back.
    icetest_idma_reset();
    ddma_channel_clear(icetest_idma);
    ice_dma_cancel(icetestidma);
}

void icetest_idma_close()
{
    scanlog_print2("%s\n", __func__);
    // The channel may be closed already, as after an icetest_idma_open() that ran out of
    // descriptors.
    if (icetest_idma.is_open)
        ddma_channel_close(icetest_idma);
    ice_dma_close(icetestidma);
}

// Changes the engine only. Its interrupts arrive only if int_en is set too, by icetest_setup() or
// icetest_interrupts_enable().
void icetest_idma_enable()
{
    register_set_bit(engine + ddma_cfg, ddma_cfg_enable_bit, true);
    bus_write32(engine + ddma_int_en, dma_interrupts);
}

void icetest_idma_disable()
{
    register_set_bit(engine + ddma_cfg, ddma_cfg_enable_bit, false);
    bus_write32(engine + ddma_int_en, 0);
}

// The driver's start hook is empty, so queued buffers wait until this is called.
void icetest_idma_channel_start()
{
    DBG_ASSERT_TEXT("dch->is_open", icetest_idma.is_open);
    ddma_engine_start(engine, icetest_idma);
}

void icetest_idma_sanity()
{
    if (icetest_idma.is_open)
        ddma_channel_sanity(__func__, __LINE__, icetest_idma);
    ice_dma_sanity(icetestidma);
}

void icetest_idma_run_desc(ddma_descriptor *desc, std::uint32_t line_width_bytes)
{
    constexpr int most_polls = 10;
    DBG_ASSERT(desc->length < 1u << 24);
    DBG_ASSERT(!ddma_engine_is_busy(engine));
    // A cause left from earlier would raise the interrupt at once, and end the wait below before
    // this descriptor is done.
    bus_write32(engine + ddma_int_ack, ~0u);
    set_line_width(line_width_bytes);
    ddma_engine_start_at(engine, desc);

    std::uint32_t flags = 0;
    // There is no timeout, so the interrupts of both the block and the engine must be on.
    // TX_OR_CLEAR takes the flag away again, so that the next run waits for its own.
    tx_status txretcode =
        tx_event_flags_get(done_event, event_done, TX_OR_CLEAR, &flags, TX_WAIT_FOREVER);
    DBG_ASSERT_VALUE(txretcode == TX_SUCCESS, txretcode);
    // All three bits of 0x16 must be set: a status of 0x06 leaves 0x06 after the mask, and isn't
    // idle.
    auto is_idle = [] { return (bus_read32(engine + ddma_status) & ICETEST_IDLE) == ICETEST_IDLE; };
    // The event can come before the status shows idle, so it gets up to 10 sleeps of 100 ms, about
    // a second.
    for (int polls = 0; !is_idle() && polls < most_polls; ++polls)
        scos_sleep_ms(100);
    DBG_ASSERT_TEXT("(status & ICETEST_IDLE)==ICETEST_IDLE", is_idle());
}
