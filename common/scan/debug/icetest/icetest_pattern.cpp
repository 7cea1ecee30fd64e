// icetest_pattern.cpp: test pixels, and the test that sends them through PIC.
#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/debug/icetest/icetest.h"
#include "common/scan/sensor/cisx.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

// With 12 rows of 1024 pixels, 49152 bytes go in and 24576 come out. Both the line of 4096 bytes
// and the whole length are within the limits that icetest_idma_run_desc() asserts.
constexpr std::uint32_t test_pixels = 1024;
constexpr std::uint32_t test_rows = 12;
// The bytes of a line: a pixel goes in as 32 bits, and comes out as 16.
constexpr std::uint32_t in_line = test_pixels * 4, out_line = test_pixels * 2;

// Both buffers of a test, and their descriptors.
struct test_buffers {
    std::uint8_t *in = ice_dma_alloc_system(in_line * test_rows);
    std::uint8_t *out = ice_dma_alloc_system(out_line * test_rows);
    ddma_descriptor *in_desc = nullptr;
    ddma_descriptor *out_desc = nullptr;

    // A constructor can't return an error, so any of the four may be left null here; are_there()
    // must be asked before they are used.
    test_buffers()
    {
        ddma_descriptor_alloc_single(in_desc);
        ddma_descriptor_alloc_single(out_desc);
    }
    // A copy would free the same memory a second time.
    test_buffers(const test_buffers &) = delete;
    test_buffers &operator=(const test_buffers &) = delete;
    ~test_buffers()
    {
        mem_free(in);
        mem_free(out);
        ddma_descriptor_free_single(in_desc);
        ddma_descriptor_free_single(out_desc);
    }
    bool are_there() const { return in && out && in_desc && out_desc; }
};

void describe(ddma_descriptor *desc, const std::uint8_t *data, std::uint32_t length)
{
    // The descriptor is handed to the block, raises an interrupt when it is done, and stops the
    // engine there, as nothing follows it.
    desc->config_flags = DDMA_DESCRIPTOR_CONFIG_OWNER_BLOCK | DDMA_DESCRIPTOR_CONFIG_INT |
                         DDMA_DESCRIPTOR_CONFIG_STOP;
    // The output's descriptor uses the source fields as well, though its buffer is the one written
    // to.
    desc->src_addr = desc->fw_src_addr = bus_address(data);
    desc->length = length;
}

// The input's values are places in the line, so sample i must be i % ppr: with 1024 pixels in a
// row, sample 1025 is 1. The details are printed first, because the assertion shows only the
// index.
void verify(std::span<const std::uint16_t> samples, std::uint32_t ppr)
{
    scanlog_print2("%s %p buflen=%d ppr=%d\n", __func__, samples.data(),
                   static_cast<std::uint32_t>(samples.size_bytes()), ppr);
    for (std::uint32_t i = 0; i < samples.size(); ++i) {
        std::uint32_t pixel = i % ppr;
        if (samples[i] != pixel)
            scanlog_print1("%s failed! at offset=%d wanted=%d found=%d\n", __func__, i, pixel,
                           samples[i]);
        DBG_ASSERT_TEXT_VALUE("*ptr16==pixel", samples[i] == pixel, i);
    }
}

void prepare_blocks()
{
    icetest_interrupts_disable();
    pic_interrupt_disable();
    // Clears config, so the path and the input type are set after it. It also turns the block's
    // interrupts on, which icetest_enable_path(false) below takes back.
    icetest_setup();
    pic_setup_for_scan();
    // Repeated because pic_setup_for_scan() has run since the first call, and wait_for_output()
    // has to find the finish bit still pending.
    pic_interrupt_disable();
    icetest_enable_path(false);
    // Matches out_line, which counts two bytes for each pixel.
    pic_wdma_set_bpp(16);
    icetest_set_input_type(icetest_usual_input);
    cisx_set_bypass(true);
}

// The PIC interrupt is off, so the channel tells only when it is asked.
void wait_for_output()
{
    // 100 polls of 100 microseconds are 10 ms. That is for the tail only, since the input has been
    // read completely by now.
    constexpr int most_polls = 100;
    std::uint32_t regs = pic_wdma_channel_regs(0);
    for (int pic_delay_count = 0; !(bus_read32(regs + ddma_int_pend) & DDMA_INT_FIN);
         ++pic_delay_count) {
        DBG_ASSERT_TEXT("pic_delay_count<100", pic_delay_count < most_polls);
        cpu_spin_delay_usec(100);
    }
    DBG_ASSERT(!ddma_engine_is_busy(regs));
}

void restore_blocks()
{
    pic_interrupt_disable();
    icetest_interrupts_disable();
    icetest_enable_path(false);
    icetest_idma_disable();
    icetest_reset();
    // Here the PIC interrupt isn't masked afterwards, so PIC stays as this call leaves it.
    pic_setup_for_scan();
}

}  // namespace

void icetest_test_buffer_init(scan_cmode cmode, std::span<std::uint32_t> buf,
                              std::uint32_t pixels_per_row, std::uint32_t num_rows)
{
    scanlog_print2("%s cmode=%d buf=%p ppr=%d nr=%d\n", __func__, cmode, buf.data(), pixels_per_row,
                   num_rows);
    DBG_ASSERT_VALUE(num_rows > 0 && num_rows < 4000, num_rows);
    DBG_ASSERT(pixels_per_row > 0);
    DBG_ASSERT_TEXT("buflen_bytes==bytes_per_row * num_rows",
                    buf.size() == std::size_t{pixels_per_row} * num_rows);
    DBG_ASSERT_VALUE(cmode == SCAN_CMODE_MONO || num_rows % 3 == 0, num_rows);
    std::uint32_t *word = buf.data();
    for (std::uint32_t row = 0; row < num_rows; ++row) {
        // Row 4 in colour is 4 % 3 = 1, green, and its first word is 1 << 18 | 1 << 16 = 0x50000.
        // The last word of a mono line of 1024 pixels is 0xE03FF.
        std::uint32_t color = cmode == SCAN_CMODE_MONO ? ICETEST_MONO : row % 3;
        for (std::uint32_t pixel = 0; pixel < pixels_per_row; ++pixel)
            *word++ = icetest_pixel(color, pixel, pixels_per_row - 1, pixel);
    }
    // The DMA reads memory and not the CPU's cache, so the pixels must be written back before it
    // starts.
    cpu_dcache_clean_range(buf.data(), static_cast<std::uint32_t>(buf.size_bytes()));
}

SCANERR icetest_simple()
{
    scanlog_print2("%s\n", __func__);
    test_buffers test;
    // No block has been touched yet, so there is nothing to restore.
    if (!test.are_there())
        return SCANERR_OUT_OF_MEMORY;
    prepare_blocks();
    icetest_test_buffer_init(SCAN_CMODE_MONO,
                             {reinterpret_cast<std::uint32_t *>(test.in), test_pixels * test_rows},
                             test_pixels, test_rows);
    scanlog_print2("%s icetest_buf=%p numbytes=%d\n", __func__, test.in, in_line * test_rows);
    scanlog_print2("%s pic_buf.ptr=%p numbytes=%d\n", __func__, test.out, out_line * test_rows);
    describe(test.in_desc, test.in, in_line * test_rows);
    describe(test.out_desc, test.out, out_line * test_rows);

    // Turns on the interrupts that icetest_idma_run_desc() depends on. The output channel is
    // started before the input, so that the pixels have somewhere to go once they flow.
    icetest_enable_path(true);
    icetest_idma_enable();
    pic_wdma_channel_enable(0);
    pic_wdma_channel_start_at(0, test.out_desc, out_line);
    icetest_idma_run_desc(test.in_desc, in_line);
    wait_for_output();

    icetest_dump();
    // Drops stale cache lines, or verify() could read old contents in place of what the DMA wrote.
    ice_dma_invalidate(test.out, out_line * test_rows);
    verify({reinterpret_cast<const std::uint16_t *>(test.out), test_pixels * test_rows},
           test_pixels);
    scanlog_print1("%s done!\n", __func__);
    // Must come before the return, where the destructor of `test` frees the buffers that the
    // engines have used.
    restore_blocks();
    return SCANERR_NONE;
}

SCANERR icetest_test()
{
    scanlog_print1("%s\n", __func__);
    // The result is dropped: a lack of memory skips the test, while a wrong pixel halts inside it.
    icetest_simple();
    return SCANERR_NONE;
}
