/*
 * Manages the single codec core, which two static descriptors present as an encoder and a decoder,
 * and lets only one of them be open at a time. jpeg_open() takes `codec_lock` and creates the
 * device's own lock and event flags, and jpeg_hw_close() gives them all back. A session holds a
 * device between jpeg_attach_dev() and jpeg_detach_dev(), which also closes it. jpeg_hw_init() has
 * to run before the first open, as it creates `codec_lock`. The rest stops and resets the
 * hardware, and loads the frame and table registers.
 */
#include "common/devices/jpeg/jpeg_dev.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/jpeg/jpeg_decoder.h"
#include "common/devices/jpeg/jpeg_encoder.h"
#include "common/devices/jpeg/jpeg_isr.h"
#include "common/devices/jpeg/jpeg_regs.h"
#include "common/devices/jpeg/session/jpeg_log.h"

namespace {

constexpr std::uint32_t mode_waits = 1u << 3;
constexpr std::uint32_t all_mode_bits = 0xF;
constexpr std::uint32_t reset_usec = 3;

// Pixels go in through the pogo engine and the file comes out through the jpeg one. The interrupt
// cores of both engines lie at a fixed offset from their bases.
jpeg_dev_desc_t encoder{
    .reg = {._idma = jpeg_pogo_idma_base,
            ._odma = jpeg_odma_base,
            ._icor = jpeg_pogo_idma_base + udma_core_offset,
            ._ocor = jpeg_odma_base + udma_core_offset,
            ._pogo = jpeg_pogo_base},
    .capability = JPEG_SESS_MODE_ENCODE,
    .name = "encoder",
    .events_name = "jpeg_encoder_events",
    .in_cb = POGO_DMA_IN_cb,
    .out_cb = JPEG_DMA_OUT_cb,
};

// The mirror image of the encoder: the file goes in through the jpeg engine, and pixels come out
// through the pogo one.
jpeg_dev_desc_t decoder{
    .reg = {._idma = jpeg_idma_base,
            ._odma = jpeg_pogo_odma_base,
            ._icor = jpeg_idma_base + udma_core_offset,
            ._ocor = jpeg_pogo_odma_base + udma_core_offset,
            ._pogo = jpeg_depogo_base},
    .capability = JPEG_SESS_MODE_DECODE,
    .name = "decoder",
    .events_name = "jpeg_decoder_events",
    .in_cb = JPEG_DMA_IN_cb,
    .out_cb = POGO_DMA_OUT_cb,
};

tx_mutex codec_lock;  // held while a device is open
bool is_started = false;

// There is one core. Returns 1, or 0 on a failure.
int jpeg_dev_init(int number_of_cores)
{
    DBG_ASSERT(number_of_cores == 1);
    // The last argument asks for priority inheritance, so a low-priority thread that holds the
    // codec is raised while a more urgent one waits for it.
    if (tx_mutex_create(codec_lock, "jpeg_dev", true) == TX_SUCCESS)
        return 1;
    JPEG_ERROR("jpeg.dev: %s() failed to initialize\n", __func__);
    return 0;
}

// A symbol's place in the encoder's AC tables. They begin with EOB and ZRL, and go on with sizes 1
// to 10 of each run.
std::uint32_t ac_place(std::uint32_t symbol)
{
    constexpr std::uint32_t end_of_block = 0, zero_run = 0xF0, sizes_of_a_run = 10;
    if (symbol == end_of_block)
        return 0;
    if (symbol == zero_run)
        return 1;
    const std::uint32_t run = symbol / 16, size = symbol % 16;
    // Symbol 0x23 is run 2 and size 3, so its place is 1 + 20 + 3 = 24. The first after EOB and
    // ZRL is 0x01 at place 2, and the last is 0xFA at 161. A size outside 1 to 10 would land on
    // another symbol's place.
    return 1 + run * sizes_of_a_run + size;
}

// The encoder's table: for each symbol its code, with the length minus 1 in the upper half. In the
// DC tables a symbol is its own place.
std::array<std::uint32_t, jpeg_symbol_count> length_codes(const jpeg_huffman_t &huffman)
{
    // The tables lie in the order DC 0, AC 0, DC 1, AC 1. With 12 DC and 162 AC symbols they start
    // at 0, 12, 174 and 186.
    constexpr std::uint32_t table_starts[] = {0, jpeg_dc_symbols, jpeg_dc_symbols + jpeg_ac_symbols,
                                              2 * jpeg_dc_symbols + jpeg_ac_symbols};
    std::array<std::uint32_t, jpeg_symbol_count> words{};
    for (std::uint32_t entry = 0; entry < huffman.first_codes.size(); ++entry) {
        // The entries run through the code lengths of one table after the other. With 16 lengths a
        // table, entry 18 is table 1, the first AC table, and its codes of 3 bits.
        const std::uint32_t table = entry / jpeg_code_lengths,
                            length_m1 = entry % jpeg_code_lengths;
        const bool is_ac = table % 2 != 0;
        const std::uint32_t used_lengths =
            (is_ac ? huffman.ac_code_en : huffman.dc_code_en)[table / 2];
        // A length without codes must be skipped. The loop below includes the last code, so a
        // range of 0 to 0 would still write one word.
        if ((used_lengths >> length_m1 & 1) == 0)
            continue;
        std::uint32_t position = huffman.positions[entry];
        // Codes of one length are consecutive, and their symbols are stored in the same order, so
        // both step together.
        for (auto code = huffman.first_codes[entry]; code <= huffman.last_codes[entry]; ++code) {
            const std::uint32_t symbol = huffman.symbols[position++];
            const std::uint32_t place = is_ac ? ac_place(symbol) : symbol;
            // The 3-bit code 100 becomes 2 << 16 | 4, which is 0x20004.
            words[table_starts[table] + place] = length_m1 << 16 | code;
        }
    }
    return words;
}

}  // namespace

int jpeg_hw_init()
{
    // The flag is set and its old value tested in one expression, so later calls don't create the
    // lock again.
    if (!std::exchange(is_started, true))
        jpeg_dev_init(1);
    JPEG_NOTE("jpeg.dev: %s() ..\n", __func__);
    return 0;
}

jpeg_dev_desc_t *jpeg_open(std::uint32_t mode)
{
    // A mode with both directions gets the encoder.
    jpeg_dev_desc_t *dev = mode & JPEG_SESS_MODE_ENCODE ? &encoder : jpeg_get_dev_desc(mode);
    // Bits above the lowest four are refused, and so is a mode that names no direction.
    if (mode & ~all_mode_bits || !dev) {
        JPEG_ERROR("jpeg.dev: %s(%#x) invalid mode\n", __func__, mode);
        return nullptr;
    }
    if (!(mode & mode_waits)) {
        JPEG_ERROR("jpeg.dev: %s(%#x) %s busy\n", __func__, mode, dev->name);
        return nullptr;
    }
    JPEG_NOTE("jpeg.dev: %s(%#x) waiting..\n", __func__, mode);
    tx_mutex_get(codec_lock, TX_WAIT_FOREVER);
    JPEG_NOTE("jpeg.dev: %s(%#x) available..\n", __func__, mode);
    // The lock is recursive, so a thread gets here although it has a device open. It can't have
    // two.
    if (encoder.driver_open || decoder.driver_open) {
        JPEG_ERROR("jpeg.dev: %s(%#x) failed to acquire %s\n", __func__, mode, dev->name);
        // This undoes only the lock taken above. The thread still holds the codec through the
        // device that it has open.
        tx_mutex_put(codec_lock);
        return nullptr;
    }
    dbg_snprintf(dev->lock_name, sizeof dev->lock_name, "<%s@%lx>", dev->name, bus_address(dev));
    tx_mutex_create(dev->lock, dev->lock_name, true);
    tx_mutex_get(dev->lock, TX_WAIT_FOREVER);
    tx_event_flags_create(dev->events, dev->events_name);
    dev->driver_open = true;
    return dev;
}

// Must run on the thread that opened the device, since a ThreadX mutex can only be put by its
// owner. Closing a device that isn't open does nothing, so a second close doesn't put a lock that
// is no longer held.
int jpeg_hw_close(jpeg_dev_desc_t *dev)
{
    if (!dev)
        return -1;
    if (!dev->driver_open) {
        JPEG_NOTE("jpeg.dev: %s( %s ) x%x NOT busy, ignored ..\n", __func__, dev->name, dev);
        return 0;
    }
    JPEG_NOTE("jpeg.dev: %s(%#x) busy -> relinquish %s\n", __func__, dev, dev->name);
    // The interrupt goes first, so that its handler can't set event flags that are about to be
    // deleted.
    jpeg_release_irq();
    jpeg_stop_hw(*dev);
    tx_event_flags_delete(dev->events);
    tx_mutex_put(dev->lock);
    tx_mutex_delete(dev->lock);
    // The flag has to be cleared before `codec_lock` is put, or the next thread could get the
    // lock, still see an open device and be refused.
    dev->driver_open = false;
    tx_mutex_put(codec_lock);
    JPEG_NOTE("jpeg.dev: %s(%#x) %s available!\n", __func__, dev, dev->name);
    return 0;
}

// Only logs, and leaves the device open. jpeg_hw_close() is what frees it.
int jpeg_dev_close(jpeg_dev_desc_t *dev)
{
    JPEG_NOTE("jpeg.dev: %s(%#x) %s\n", __func__, dev, jpeg_dev_name(dev));
    JPEG_NOTE("jpeg.dev: %s(%#x) %s ignored\n", __func__, dev, jpeg_dev_name(dev));
    return 0;
}

jpeg_dev_desc_t *jpeg_get_dev_desc(std::uint32_t which)
{
    // Exactly one direction must be named: with both or none, neither capability matches and the
    // result is null.
    const std::uint32_t direction = which & (JPEG_SESS_MODE_ENCODE | JPEG_SESS_MODE_DECODE);
    jpeg_dev_desc_t *dev = direction == encoder.capability   ? &encoder
                           : direction == decoder.capability ? &decoder
                                                             : nullptr;
    JPEG_NOTE("jpeg.dev: %s(%d) dev %s\n", __func__, which, dev ? dev->lock_name : "<no hw>");
    return dev;
}

jpeg_dev_desc_t *jpeg_get_decoder_desc()
{
    return &decoder;
}

const char *jpeg_dev_name(const jpeg_dev_desc_t *dev)
{
    return dev ? dev->name : "<idle>";
}

// Returns the device that the session had before, without closing it. Null means that it had none,
// or that the call was refused.
jpeg_dev_desc_t *jpeg_attach_dev(jpeg_session_t *session, jpeg_dev_desc_t *dev)
{
    if (!session) {
        JPEG_ERROR("jpeg.dev: %s(0x0) NO session\n", __func__);
    } else if (!dev) {
        JPEG_ERROR("jpeg.dev: %s(%#x) NO dev\n", __func__, session);
    } else if (dev != &encoder && dev != &decoder) {
        JPEG_ERROR("jpeg.dev: %s(%#x) invalid dev %#x\n", __func__, session, dev);
        jpeg_add_session_err(session, jpeg_err_general);
    } else {
        return std::exchange(session->dev, dev);
    }
    return nullptr;
}

int jpeg_detach_dev(jpeg_session_t *session)
{
    if (!session) {
        JPEG_ERROR("jpeg.dev: %s() NO session\n", __func__);
        return 0;
    }
    JPEG_NOTE("%s() dev:%#x\n", __func__, session->dev);
    // The session loses its pointer before the device is closed. Without a device this passes
    // null, which jpeg_hw_close() turns away.
    jpeg_hw_close(std::exchange(session->dev, nullptr));
    return 0;
}

int jpeg_hw_idle(jpeg_session_t *session)
{
    if (session) {
        JPEG_NOTE("jpeg.dev: %s(%#x) detach dev %#x\n", __func__, session, session->dev);
        jpeg_detach_dev(session);
    }
    return -1;
}

int jpeg_get_dev_status(jpeg_session_t *session, int *status)
{
    if (!session)
        return -1;
    if (const jpeg_dev_desc_t *dev = session->dev; dev && dev->err != 0)
        JPEG_NOTE("jpeg.dev: %s(%#x) err %d (status %d) %s(capability %#x lock %#x)\n", __func__,
                  session, dev->err, dev->status, dev->lock_name, dev->capability, &dev->lock);
    else if (dev)
        JPEG_NOTE("jpeg.dev: %s(%#x) status %d %s(capability %#x lock %#x)\n", __func__, session,
                  dev->status, dev->lock_name, dev->capability, &dev->lock);
    if (status)
        *status = -1;
    return 0;
}

bool jpeg_record_failures(jpeg_session_t &session, std::span<const jpeg_failure> failures,
                          std::uint32_t events)
{
    bool found = false;
    // The search doesn't stop at the first match, as one set of events can stand for several
    // errors. Each text must be a format that suits the events as its one argument.
    for (const jpeg_failure &each : failures) {
        if (events & each.events) {
            JPEG_ERROR(each.log, events);
            jpeg_add_session_err(&session, each.errors);
            found = true;
        }
    }
    return found;
}

// --- resets

void jpeg_reset_hw(jpeg_dev_desc_t *dev)
{
    if (!dev)
        return;
    JPEG_NOTE("jpeg.dev: %s(%#x) @ %#x\n", __func__, dev, jpeg_core_base);
    // The reset bit has to be held for a few microseconds before it is released.
    jpeg_set_cr(jpeg_cr_reset, true);
    cpu_spin_delay_usec(reset_usec);
    jpeg_set_cr(jpeg_cr_reset, false);
}

void jpeg_select_auto_header(jpeg_dev_desc_t &dev)
{
    jpeg_reset_hw(&dev);
    if (&dev == &encoder)
        JPEG_NOTE("jpeg.hw.enc: %s() encoded header reset\n", __func__);
    else
        JPEG_NOTE("jpeg.hw.dec: %s() decoded header reset\n", __func__);
    // The header bit is set only after the reset, so that the core begins with a new header.
    jpeg_set_cr(jpeg_cr_header, true);
}

void jpeg_reset_hw_dma(std::uint32_t udma)
{
    // An idle engine is left alone. Only one caught within a transfer needs its enable pulsed to
    // drop it.
    if (!udma_is_busy(udma))
        return;
    const std::uint32_t before = bus_read32(udma + UDMA_USR);
    udma_pulse_enable(udma + UDMA_UCR);
    JPEG_NOTE("jpeg.hw.dma: %s(%#x) status %#x -> %#x\n", __func__, udma, before,
              bus_read32(udma + UDMA_USR));
}

// Brings the codec to rest from any state, both before a run and after it. The interrupts are
// disabled first, so that stopping raises no new ones. Then the engines and the core are reset,
// and what was pending is acknowledged. The event flags come last, or an event from the old run
// could be taken for one of the next.
void jpeg_stop_hw(jpeg_dev_desc_t &dev)
{
    for (std::uint32_t enables :
         {std::uint32_t{JPEG_IRQ_EN}, dev.reg._idma + UDMA_UIER, dev.reg._icor + ICOR_IIER,
          dev.reg._odma + UDMA_UIER, dev.reg._ocor + OCOR_OIER})
        bus_write32(enables, 0);
    for (std::uint32_t udma : {dev.reg._idma, dev.reg._odma}) {
        jpeg_reset_hw_dma(udma);
        bus_write32(udma + UDMA_UICR, jpeg_all_bits);
    }
    jpeg_reset_hw(&dev);
    bus_write32(JPEG_CR, 0);
    bus_write32(JPEG_IRQ_ACK, jpeg_all_bits);
    bus_write32(dev.reg._icor + ICOR_IICR, jpeg_all_bits);
    // The two directions clear their output core through different registers.
    bus_write32(dev.reg._ocor + (&dev == &encoder ? OCOR_JPEG_CLEAR : OCOR_OICR), jpeg_all_bits);
    tx_event_flags_set(dev.events, 0, TX_AND);  // clears them all
}

void jpeg_hw_reset_hard()
{
    jpeg_reset_hw(nullptr);
}

void jpeg_hw_reset_soft()
{
    jpeg_reset_hw(nullptr);
}

// --- what both directions tell the core

std::uint32_t jpeg_dev_output_count(const jpeg_dev_desc_t &dev)
{
    return bus_read32(dev.reg._ocor + OCOR_OTR0);
}

void jpeg_load_frame(const jpeg_info_t &info, int width, int height)
{
    constexpr int planes_shift = 28;
    // The field is two bits wide and holds the number of planes minus 1, so colour is 2 << 28.
    bus_write_bits(JPEG_IMAGE, 3u << planes_shift, info.num_planes_m1() << planes_shift);
    // Height and width share a word, so each must fit in 16 bits: 640 by 480 is 0x01E00280.
    bus_write32(JPEG_DIM, static_cast<std::uint32_t>(height) << 16 | width);
    std::uint32_t sampling = 0;
    // Each plane has a byte, with the vertical factor in the upper four bits and the horizontal in
    // the lower, both minus 1. A first plane sampled 2 by 2 and two others 1 by 1 give 0x000011.
    for (int i = 0; i < jpeg_most_planes; ++i)
        sampling |= (info.components[i].v_m1 << 4 | info.components[i].h_m1) << 8 * i;
    bus_write32(JPEG_SUB, sampling);
}

void jpeg_load_tables(const jpeg_info_t &info)
{
    const jpeg_huffman_t &huffman = info.huffman;
    std::uint32_t quantisation_map = 0;
    // Two bits a plane: tables 0, 1 and 1 give 0x14.
    for (int i = 0; i < jpeg_most_planes; ++i)
        quantisation_map |= info.components[i].dequant_q_map << 2 * i;
    bus_write32(JPEG_HUFF, info.huff_ac_table_sel << 4 | info.huff_dc_table_sel);
    // The lengths in use of the second table go into the upper half, and those of the first into
    // the lower.
    bus_write32(JPEG_HUFF_CODE_EN_DC, huffman.dc_code_en[1] << 16 | huffman.dc_code_en[0]);
    bus_write32(JPEG_HUFF_CODE_EN_AC, huffman.ac_code_en[1] << 16 | huffman.ac_code_en[0]);
    bus_write32(JPEG_RESTART, info.restart_enable << 31 | info.restart_interval_m1);
    bus_write32(JPEG_QUANT, quantisation_map);
    bus_write32(JPEG_ECS_OFFSET, info.ecs_offset);

    // The table memory is written between setting this bit and clearing it.
    jpeg_set_cr(jpeg_cr_tables, true);
    jpeg_write_words(JPEG_HUFF_FCODE, huffman.first_codes);
    jpeg_write_words(JPEG_HUFF_LCODE, huffman.last_codes);
    jpeg_write_words(JPEG_HUFF_PTR, huffman.positions);
    jpeg_write_words(JPEG_HUFF_SYM, huffman.symbols);
    for (std::uint32_t i = 0; i < info.quantisation.size(); ++i) {
        const int place = i % jpeg_block_size;
        // `i - place` is the start of the table that the entry belongs to, and calc_zz() reorders
        // within that table only. Entry 70 is place 6 of the second table, and takes the value at
        // 64 + calc_zz(6).
        bus_write32(JPEG_Q_TABLE + 4 * i, info.quantisation[i - place + calc_zz(place)]);
    }
    jpeg_set_cr(jpeg_cr_tables, false);
}

// Needs `info.req`, which gives the quality. The tables are chosen first and then scaled to it,
// and only then loaded, as the registers get copies. The length codes are derived from the same
// Huffman tables, so that the encoder's codes match the ones loaded with them.
int jpeg_setup_huffman_hw(jpeg_info_t &info)
{
    jpeg_use_standard_tables(info);
    jpeg_update_info_quality(&info, info.req->quality);
    jpeg_load_tables(info);
    // jpeg_load_tables() has cleared this bit again, so it is set once more for the encoder's own
    // table.
    jpeg_set_cr(jpeg_cr_tables, true);
    jpeg_write_words(JPEG_LEN_CODE, length_codes(info.huffman));
    jpeg_set_cr(jpeg_cr_tables, false);
    return 1;
}
