/*
 * Turns the codec's pending interrupt bits into event flags of the device that holds the line.
 * jpeg_attach_isr() hands that device to the handler as its argument, and jpeg_enable_isr()
 * unmasks the line. jpeg_isr() then runs post_events(), which reads and clears the core and engine
 * registers until nothing is pending, and posts the gathered events in one call. The same routine
 * runs outside the interrupt for what came up while the line was masked. `line` records whether a
 * handler is attached, so that detaching can be repeated.
 */
#include "common/devices/jpeg/jpeg_isr.h"

#include <span>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/jpeg/jpeg_dma.h"
#include "common/devices/jpeg/jpeg_regs.h"
#include "common/devices/jpeg/session/jpeg_log.h"

namespace {

// Bits of JPEG_TOP_IRQ_PEND.
constexpr std::uint32_t top_pogo_in = 1u << 0;
constexpr std::uint32_t top_pogo_out = 1u << 1;
constexpr std::uint32_t top_jpeg_in = 1u << 2;
constexpr std::uint32_t top_jpeg_out = 1u << 3;
constexpr std::uint32_t top_core = 1u << 4;

// `bit` may be a mask of several bits, and one pending bit of it is enough to match. Events of 0
// post nothing, and a row without `log` is silent.
struct cause {
    std::uint32_t bit;
    std::uint32_t events;
    const char *log;  // a format, which gets the pending bits
};

// jpeg_core_events() also uses this table as the list of known bits. jpeg_irq_unknown posts
// nothing, but without its row that bit would fail the assertion there.
constexpr cause core_causes[] = {
    {jpeg_irq_decoded, jpeg_ev_decoded},
    {jpeg_irq_encoded, jpeg_ev_encoded},
    {jpeg_irq_unknown, 0},
    {jpeg_irq_eoi, jpeg_ev_eoi},
    {jpeg_irq_non_eoi, jpeg_ev_non_eoi},
    {jpeg_irq_restart_error, jpeg_ev_core_error, "jpeg.isr: -isr restart (pending %p)\n"},
    {jpeg_irq_eoi_error, jpeg_ev_core_error, "jpeg.isr: -isr eoi/err (pending %p)\n"},
    {jpeg_irq_no_code, jpeg_ev_core_error, "jpeg.isr: -isr no/code (pending %p)\n"},
    {jpeg_irq_multiple_codes, jpeg_ev_core_error, "jpeg.isr: -isr multi/code (pending %p)"},
};

constexpr cause pixel_engine_causes[] = {
    {udma_int_not_owned, jpeg_ev_pogo_not_owned},
    {jpeg_udma_int_write_error, 0, "jpeg.isr:  bresp "},
    {jpeg_udma_int_read_error, 0, "jpeg.isr:  rresp "},
    {jpeg_udma_int_out_of_range, jpeg_ev_pogo_range},
};

// The complement in the last row matches whatever the first two leave: pending 0x5 logs the first
// row for bit 0 and the last row for bit 2.
constexpr cause pixel_output_causes[] = {
    {jpeg_core_int_end, 0, "jpeg.isr:  (odma/pogo eos) %#x "},
    {jpeg_core_int_length_error, 0, "jpeg.isr:  (odma/pogo length/err) %#x "},
    {~(jpeg_core_int_end | jpeg_core_int_length_error), 0, "jpeg.isr:  (unhandled core/pogo %#x) "},
};

// jpeg_core_int_end has no row and is left out of the last mask, so it passes silently.
constexpr cause pixel_input_causes[] = {
    {jpeg_core_int_length_error, jpeg_ev_pogo_length | jpeg_ev_pogo_in_error},
    {~(jpeg_core_int_end | jpeg_core_int_length_error), 0, "jpeg.isr:  (unhandled core/pogo %#x) "},
};

struct {
    bool has_handler = false;
    int pushes = 0;  // since the start: a pop doesn't lower it
    unsigned interrupts = 0;
} line;

std::uint32_t events_of(std::span<const cause> causes, std::uint32_t pending)
{
    std::uint32_t events = 0;
    for (const cause &each : causes) {
        if (!(pending & each.bit))
            continue;
        events |= each.events;
        if (each.log)
            JPEG_NOTE(each.log, pending);
    }
    return events;
}

// Returns the pending bits, and clears them.
std::uint32_t acknowledge(std::uint32_t pending_register)
{
    // Writing back just the value that was read leaves a bit that is raised in between pending for
    // the next round.
    const std::uint32_t pending = bus_read32(pending_register);
    if (pending != 0)
        bus_write32(pending_register + 4, pending);  // every clear register follows its pending one
    return pending;
}

std::uint32_t jpeg_core_events()
{
    const std::uint32_t pending = acknowledge(JPEG_IRQ_PEND);
    // Taking out the known bits leaves the unhandled ones. The register is clear by now, so the
    // message needs this copy.
    std::uint32_t pending_core_int = pending;
    for (const cause &each : core_causes)
        pending_core_int &= ~each.bit;
    if (pending_core_int != 0)
        JPEG_ERROR("jpeg.isr: %s() unhandled jpeg interrupt %#x (io %#x)\n", __func__,
                   pending_core_int, bus_read32(JPEG_TOP_IRQ_PEND));
    DBG_ASSERT_TEXT("pending_core_int==0", pending_core_int == 0);
    return events_of(core_causes, pending);
}

// `done` and `failed` are the events of the engine's direction.
std::uint32_t pixel_engine_events(std::uint32_t udma, const char *direction, std::uint32_t done,
                                  std::uint32_t failed)
{
    const std::uint32_t pending = acknowledge(udma + UDMA_UIPR);
    std::uint32_t events = events_of(pixel_engine_causes, pending);
    // The causes that carry events are errors, so they bring the failure event of this direction
    // with them.
    if (events != 0)
        events |= failed;
    if (pending & jpeg_udma_int_out_of_range)
        JPEG_ERROR("jpeg.isr:  %s/pogo (%#x) flags (%#x) (transfer @ %#x %#x %s) ", direction,
                   pending, events, bus_read32(udma + UDMA_UBAR), bus_read32(udma + UDMA_UBLR),
                   jpeg_udma_is_last(udma) ? "last" : "NOT last");
    return events | (pending & udma_int_done ? done : 0);
}

std::uint32_t _fundamental_decoder_events(const jpeg_dev_desc_t &dev, std::uint32_t io)
{
    std::uint32_t events = 0;
    if (io & top_jpeg_in) {
        acknowledge(dev.reg._idma + UDMA_UIPR);
        events |= jpeg_ev_jpeg_in;
    }
    if (io & top_pogo_out) {
        events |= events_of(pixel_output_causes, acknowledge(dev.reg._ocor + OCOR_OIPR));
        events |=
            pixel_engine_events(dev.reg._odma, "odma", jpeg_ev_pogo_out, jpeg_ev_pogo_out_error);
    }
    return events;
}

std::uint32_t _fundamental_encoder_events(const jpeg_dev_desc_t &dev, std::uint32_t io)
{
    std::uint32_t events = 0;
    if (io & top_pogo_in) {
        // This is 0 unless the transfer is the last, so the end of an earlier one doesn't end the
        // input. It is kept because a length error below posts it too.
        const std::uint32_t done = jpeg_udma_is_last(dev.reg._idma) ? jpeg_ev_pogo_in : 0u;
        events |= pixel_engine_events(dev.reg._idma, "idma", done, jpeg_ev_pogo_in_error);
        events |= events_of(pixel_input_causes, acknowledge(dev.reg._icor + ICOR_IIPR));
        if (events & jpeg_ev_pogo_length)
            events |= done;  // it ends the input, too
    }
    if (io & top_jpeg_out) {
        if (acknowledge(dev.reg._ocor + OCOR_JPEG_PENDING) & jpeg_core_int_end) {
            JPEG_NOTE("jpeg.isr: %s() eoi\n", __func__);
            events |= jpeg_ev_eoi;
        }
        // The end of the JPEG output needs udma_int_done. Without it, whatever was pending is
        // cleared and just noted.
        const std::uint32_t pending = acknowledge(dev.reg._odma + UDMA_UIPR);
        if (pending & udma_int_done)
            events |= jpeg_ev_jpeg_out;
        else
            JPEG_NOTE("jpeg.isr: %s() jpeg/odma residual pending io %#x\n", __func__, pending);
    }
    return events;
}

// The events of one interrupt are posted together: the end of the image with its last output.
void post_events(jpeg_dev_desc_t &dev)
{
    const bool encodes = dev.capability == JPEG_SESS_MODE_ENCODE;
    // The engines of the device's direction. The functions called below clear the sources of these
    // top bits and of no others, so the device's capability must match what the codec is running.
    const std::uint32_t own = encodes ? top_pogo_in | top_jpeg_out : top_jpeg_in | top_pogo_out;
    std::uint32_t events = 0;
    // Another round picks up what was raised while the last one was clearing, and its events join
    // those already gathered.
    for (;;) {
        const std::uint32_t io = bus_read32(JPEG_TOP_IRQ_PEND) & ~top_core;
        if (io == 0 && bus_read32(JPEG_IRQ_PEND) == 0)
            break;
        const std::uint32_t pending_io = io & ~own;
        if (pending_io)
            JPEG_ERROR("jpeg.isr: %s() unhandled jpeg top %#x io %#x\n", __func__, io, pending_io);
        DBG_ASSERT(!pending_io);
        events |= jpeg_core_events();
        events |=
            encodes ? _fundamental_encoder_events(dev, io) : _fundamental_decoder_events(dev, io);
    }
    if (events == 0)
        return;
    JPEG_NOTE("jpeg.isr: %s() %s [%d (%#x)]\n", __func__, jpeg_events_text(events), line.interrupts,
              events);
    // TX_OR adds to the flags that are set already, so events that no thread has taken yet are
    // kept.
    tx_event_flags_set(dev.events, events, TX_OR);
}

// The argument is the device.
void jpeg_isr(std::uint32_t argument)
{
    ++line.interrupts;
    irq_disable(jpeg_interrupt);
    auto *dev = bus_pointer<jpeg_dev_desc_t>(argument);
    // After jpegdrvr_pop() the handler has no device to post to. This return leaves the line
    // masked, with nothing acknowledged.
    if (!dev) {
        JPEG_ERROR("jpeg.isr: %s(%d) NO dev\n", __func__, line.interrupts);
        return;
    }
    post_events(*dev);
    irq_enable(jpeg_interrupt);
}

void attach_handler(jpeg_dev_desc_t *dev)
{
    // The old handler goes first, so that `line.has_handler` stands for one handler at most. The
    // new one keeps the address of `dev`, which must stay valid until the line is released or
    // attached anew.
    jpeg_release_irq();
    irq_attach_handler(jpeg_interrupt, jpeg_interrupt_slot, jpeg_isr, bus_address(dev));
    line.has_handler = true;
}

// Posts what is pending while the line is masked.
void jpeg_nonisr_events(jpeg_dev_desc_t &dev)
{
    const std::uint32_t pending = bus_read32(JPEG_TOP_IRQ_PEND) | bus_read32(JPEG_IRQ_PEND);
    if (pending == 0)
        return;
    JPEG_NOTE("jpeg.isr: %s() %s pending %#x\n", __func__, dev.name, pending);
    JPEG_NOTE("jpeg.isr: non-isr_%s()\n", dev.name);
    post_events(dev);
}

void jpeg_enable_interrupts()
{
    JPEG_NOTE("jpeg.isr: \njpeg_enable_interrupts ..\n");
    irq_enable(jpeg_interrupt);
}

}  // namespace

void jpeg_attach_isr(jpeg_dev_desc_t &dev)
{
    JPEG_NOTE("jpeg.isr: %s attaching %s isr %#x\n", __func__, dev.name, &jpeg_isr);
    attach_handler(&dev);
    jpeg_nonisr_events(dev);
}

void jpeg_enable_isr(jpeg_dev_desc_t &dev)
{
    // Posting comes before unmasking. The other way round, the interrupt could clear the same
    // registers in the middle of post_events().
    jpeg_nonisr_events(dev);
    jpeg_enable_interrupts();
}

void jpeg_disable_isr(const jpeg_dev_desc_t *dev)
{
    // Without a handler the line isn't touched. `dev` may be null: the line is masked all the
    // same, and just the note is dropped.
    if (line.has_handler && irq_disable(jpeg_interrupt) && dev)
        JPEG_NOTE("jpeg.isr: %s(%d) dev %s\n", __func__, jpeg_interrupt, dev->name);
}

void jpeg_release_irq()
{
    // The exchange clears the flag as it tests it, so a second call does nothing.
    if (std::exchange(line.has_handler, false))
        irq_detach_handler(jpeg_interrupt);
}

int jpegdrvr_push()
{
    jpeg_release_irq();
    return ++line.pushes;
}

int jpegdrvr_pop()
{
    // Before the first push there is nothing to give back, and the result is 0. Pops aren't
    // counted, so a second one simply attaches the handler again.
    if (line.pushes > 0) {
        JPEG_NOTE("jpeg.hw.enc: %s() ut using which isr? REVISIT revisit\n", __func__);
        attach_handler(nullptr);  // jpeg_attach_isr() names the next device
        jpeg_enable_interrupts();
    }
    return line.pushes;
}

const char *jpeg_events_text(std::uint32_t events)
{
    static constexpr std::pair<jpeg_event, const char *> names[] = {
        {jpeg_ev_core_error, "jpeg/isr/err "},
        {jpeg_ev_jpeg_in, "idma/jpeg "},
        {jpeg_ev_pogo_in, "idma/pogo "},
        {jpeg_ev_jpeg_in_error, "jpeg/in "},
        {jpeg_ev_jpeg_range, "jpeg/range "},
        {jpeg_ev_jpeg_length, "jpeg/length "},
        {jpeg_ev_pogo_not_owned, "pogo/isr/err "},
        {jpeg_ev_pogo_in_error, "pogo/in/err "},
        {jpeg_ev_encoded, "encoded "},
        {jpeg_ev_decoded, "decoded "},
        {jpeg_ev_jpeg_out, "odma/jpeg "},
        {jpeg_ev_pogo_out, "odma/pogo "},
        {jpeg_ev_jpeg_out_error, "jpeg/out/err "},
        {jpeg_ev_pogo_out_error, "pogo/out/err "},
        {jpeg_ev_pogo_range, "pogo/range/err "},
        {jpeg_ev_pogo_length, "pogo/length/err "},
        {jpeg_ev_non_eoi, "non-eoi "},
        {jpeg_ev_eoi, "eoi! "},
    };
    static char text[256];  // has room for all
    // `length` is where the next piece goes. Names come in the table's order: jpeg_ev_eoi |
    // jpeg_ev_decoded ends in "decoded eoi! >".
    int length = dbg_sprintf(text, "< events (%#lx) -- ", events);
    for (auto [event, name] : names) {
        if (events & event)
            length += dbg_sprintf(text + length, "%s", name);
    }
    dbg_sprintf(text + length, ">");
    return text;
}
