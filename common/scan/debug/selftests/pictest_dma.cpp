// pictest_dma.cpp: the write DMA follows descriptors that the test makes itself, and interrupts for
// the last one alone. With 16 bits a pixel, the test compares the data too.
#include <algorithm>
#include <array>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/interrupt/irq.h"
#include "common/scan/buffers/ddma_engine.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/debug/selftests/pictest.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

// The most that one descriptor covers. A run of 32 rows with 1024 pixels takes 8 descriptors at 8
// bits a pixel, and 16 at 16 bits.
constexpr std::uint32_t bytes_per_transfer = 4096;
// Its two bytes differ from each other and from the filler below, so swapped bytes and places that
// were never written both show up in the comparison.
constexpr std::uint32_t test_pixel = 0x1234;
constexpr std::uint8_t unwritten = 0xEE;

// Counted by the interrupt handler. dma_test() clears it before it enables the interrupt, and
// reads it only after disabling the interrupt again.
std::array<std::uint32_t, PIC_WDMA_NUM_CHANNELS> finished;  // interrupts for finished descriptors

// The test's own descriptors and buffer.
struct test_channel {
    ddma_channel dch{};
    std::uint8_t *buffer = nullptr;

    test_channel() = default;
    // A copy would close the same channel and free the same buffer a second time.
    test_channel(const test_channel &) = delete;
    test_channel &operator=(const test_channel &) = delete;
    // Also cleans up after a setup that stopped halfway: the channel is closed only if it was
    // opened. It is closed before the buffer goes, because its descriptors point there.
    ~test_channel()
    {
        if (dch.is_open)
            ddma_channel_close(dch);
        mem_free(buffer);
    }
};

// Stands in for PIC's usual handler while picdma_descrip_test() runs. It looks at all channels,
// since they share one interrupt.
void tst_pic_interrupt(std::uint32_t)
{
    for (std::uint8_t channel = 0; channel < PIC_WDMA_NUM_CHANNELS; ++channel) {
        std::uint32_t regs = pic_wdma_channel_regs(channel);
        std::uint32_t ipend = bus_read32(regs + ddma_int_pend);
        if (ipend & DDMA_INT_FIN)
            ++finished[channel];
        // Acknowledges just the bits that were read and counted, so that one which comes up in
        // between stays pending.
        bus_write32(regs + ddma_int_ack, ipend);
        DBG_ASSERT_VALUE(!(ipend & DDMA_INT_NOT_OWNED), ipend);
    }
}

SCANERR setup_descriptors_for_transfer(ddma_channel &dch, const std::uint8_t *buf,
                                       std::uint32_t buflen_bytes)
{
    // Rounds up, so a remainder gets a descriptor of its own: 5000 bytes would give two, of 4096
    // and 904 bytes.
    std::uint32_t num_descriptors = (buflen_bytes + bytes_per_transfer - 1) / bytes_per_transfer;
    scanlog_print2("%s buf=%p buflen=%d bytes_per_transfer=%d\n", __func__, buf, buflen_bytes,
                   bytes_per_transfer);
    scanlog_print2("%s alloc num_desc=%d bytes=%d\n", __func__, num_descriptors,
                   num_descriptors * static_cast<std::uint32_t>(sizeof(ddma_descriptor)));
    if (ddma_channel_alloc_descriptors(dch, static_cast<std::int32_t>(num_descriptors)) !=
        SCANERR_NONE)
        return SCANERR_OUT_OF_MEMORY;
    for (std::uint32_t i = 0; i < num_descriptors; ++i) {
        ddma_descriptor &desc = dch.desc_list.list[i];
        std::uint32_t offset = i * bytes_per_transfer;
        // The source field holds the buffer's address even though this DMA writes to the buffer.
        // The engine needs the address as the bus sees it.
        desc.src_addr = desc.fw_src_addr = bus_address(buf + offset);
        desc.length = std::min(buflen_bytes - offset, bytes_per_transfer);
        // Hands the descriptor over to the engine.
        desc.config_flags = DDMA_DESCRIPTOR_CONFIG_OWNER_BLOCK;
        // With the interrupt flag on the last descriptor alone, a channel interrupts once in a
        // run, and dma_test() checks for exactly that. The stop flag keeps the engine from looking
        // for a further descriptor.
        if (i == num_descriptors - 1)
            desc.config_flags |= DDMA_DESCRIPTOR_CONFIG_INT | DDMA_DESCRIPTOR_CONFIG_STOP;
        // The engine reads descriptors from memory, so this one has to leave the cache, and only
        // after its last field is set.
        ddma_descriptor_flush(&desc);
    }
    return SCANERR_NONE;
}

// On failure the channel stays as far as it got, and its destructor releases the rest.
SCANERR setup_channel(test_channel &channel, std::uint8_t number, std::uint32_t length)
{
    channel.buffer = ice_dma_alloc_system(length);
    if (!channel.buffer) {
        scanlog_print1("dma_test out of memory at buffer %d\n", number);
        return SCANERR_OUT_OF_MEMORY;
    }
    scanlog_print2("dma_test buf[%d]=%p handle=0x%x\n", number, channel.buffer,
                   bus_address(channel.buffer));
    std::fill_n(channel.buffer, length, unwritten);
    // Brings the filler to memory before the DMA starts. Otherwise a cache line written back later
    // could cover pixels that the DMA has stored.
    cpu_dcache_clean_range(channel.buffer, length);
    ddma_channel_open(channel.dch, "picwdma", number);
    return setup_descriptors_for_transfer(channel.dch, channel.buffer, length);
}

// The colours take turns pixel by pixel.
void send_row(const pictest_run &run)
{
    for (std::uint32_t pixel = 0; pixel < run.pixels_per_row; ++pixel) {
        for (std::uint8_t channel : run.channels)
            pictest_send_pixel(run, channel, pixel, test_pixel);
    }
}

void validate_16bit(const std::uint8_t *buf, std::uint32_t buflen, std::uint16_t value)
{
    const auto *words = reinterpret_cast<const std::uint16_t *>(buf);
    // The length comes in bytes, while the comparison and the logged offset count words of 16
    // bits.
    const std::uint16_t *end = words + buflen / 2;
    const std::uint16_t *wrong = std::find_if(words, end, [&](auto word) { return word != value; });
    if (wrong != end)
        scanlog_print1("%s invalid value %d found at %p offset %d\n", __func__, *wrong, wrong,
                       static_cast<int>(wrong - words));
    DBG_ASSERT(wrong == end);
}

// Runs one transfer: it gives the channels their descriptors, sends the pixels from the processor,
// and then checks interrupts and data. The caller resets PIC afterwards, whatever the result.
SCANERR dma_test(scan_cmode cmode, std::uint32_t pixels_per_row, std::uint32_t bits_per_pixel,
                 std::uint32_t total_rows)
{
    // Only these two fields and the channels are needed, because the test builds its own buffers
    // instead of calling pictest_setup_dma().
    pictest_run run{.pixels_per_row = pixels_per_row,
                    .bytes_per_row = bits_per_pixel / 8 * pixels_per_row};
    scanlog_print2("%s cmode=%d ppr=%d bpr=%d total_rows=%d\n", __func__, cmode, pixels_per_row,
                   run.bytes_per_row, total_rows);
    pictest_set_colors(cmode, run);
    pictest_pic_test_input();
    pic_wdma_set_routing();
    // Has to follow pictest_pic_test_input(), which sets 16 bits.
    pic_wdma_set_bpp(bits_per_pixel);

    std::uint32_t length = run.bytes_per_row * total_rows;
    // Indexed by channel number. Entries that mono leaves unused stay closed and without a buffer,
    // and on an early return the destructors clean up the others.
    test_channel channels[PIC_WDMA_NUM_CHANNELS];
    for (std::uint8_t number : run.channels) {
        SCANERR scerr = setup_channel(channels[number], number, length);
        if (scerr != SCANERR_NONE) {
            scanlog_print1("%s setup_descriptors failed scerr=%d\n", __func__, scerr);
            return scerr;
        }
        pic_wdma_channel_enable(number);
        pic_wdma_channel_start_at(number, channels[number].dch.head_desc, run.bytes_per_row);
    }
    finished = {};
    scanlog_print2("%s enabling PIC interupt\n", __func__);
    pic_interrupt_enable();
    scanlog_print2("%s write to ant\n", __func__);
    for (std::uint32_t row = 0; row < total_rows; ++row)
        send_row(run);
    pic_interrupt_disable();

    for (std::uint8_t number : run.channels) {
        // A count of 0 means that the end of the list was never reported, and more than 1 that the
        // flag took effect too often.
        DBG_ASSERT_TEXT_VALUE("test_pic_istats.dma[i]==1", finished[number] == 1, finished[number]);
        pic_wdma_channel_disable(number);
        // Drops what the cache holds of the buffer, so that the comparison sees what the DMA wrote
        // to memory.
        ice_dma_invalidate(channels[number].buffer, length);
        if (bits_per_pixel == 16)
            validate_16bit(channels[number].buffer, length, test_pixel);
    }
    scanlog_print1("%s success!\n", __func__);
    return SCANERR_NONE;
}

SCANERR run_dma_tests()
{
    constexpr std::uint32_t pixels_per_row = 1024, rows = 32;
    constexpr struct {
        scan_cmode cmode;
        std::uint32_t bits_per_pixel;
    } runs[] = {
        {SCAN_CMODE_COLOR, 8}, {SCAN_CMODE_COLOR, 16}, {SCAN_CMODE_MONO, 8}, {SCAN_CMODE_MONO, 16}};
    for (auto [cmode, bits_per_pixel] : runs) {
        SCANERR scerr = dma_test(cmode, pixels_per_row, bits_per_pixel, rows);
        // Comes before the check of the result, so that PIC is reset after a failed run as well.
        pictest_pic_reset();
        if (scerr != SCANERR_NONE) {
            scanlog_print1("%s %d dma_test failed scerr=%d\n", __func__, bits_per_pixel, scerr);
            return scerr;
        }
    }
    return SCANERR_NONE;
}

}  // namespace

SCANERR picdma_descrip_test()
{
    scanlog_print2("%s steal the PIC interrupt\n", __func__);
    // The usual handler has to leave before the test's handler can count the interrupts. Both are
    // attached to the same source.
    pic_interrupt_detach();
    irq_attach_handler(pic_interrupt_source, pic_interrupt_slot, tst_pic_interrupt, 0);
    irq_enable(pic_interrupt_source);
    pic_wdma_reset();

    SCANERR scerr = run_dma_tests();

    scanlog_print2("%s restore PIC interrupt\n", __func__);
    // Takes the test's handler away and brings the usual one back. This is reached after a failed
    // run too, because run_dma_tests() returns its errors.
    pic_interrupt_detach();
    pic_interrupt_attach();
    pic_wdma_reset();
    if (scerr != SCANERR_NONE)
        scanlog_print1("%s FAILED with scerr=%d\n", __func__, scerr);
    else
        scanlog_print1("%s all tests completed successfully\n", __func__);
    return scerr;
}
