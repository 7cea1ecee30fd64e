#include "common/devices/jpeg/debug/jpeg_selftest.h"

#include <algorithm>

#include "common/devices/delay/delay_msec.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/jpeg/debug/jpeg_cmd.h"
#include "common/devices/jpeg/jpeg_dev.h"
#include "common/devices/jpeg/jpeg_dma.h"
#include "common/devices/jpeg/jpeg_dumps.h"
#include "common/devices/jpeg/jpeg_regs.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/files/syscalls/gloss.h"
#include "common/files/whole_files/files.h"

namespace {

// Written by make_jpeg_vectors.cpp: side, planes and quality; source_image, jpeg_image and
// decoded_image.
#include "jpeg_vectors.inc"

constexpr int row_bytes = side * planes;
constexpr int mcu_rows = 16;
constexpr int band_bytes = mcu_rows * row_bytes, bands = side / mcu_rows;
// The encoder's output buffers are so short that the file needs all of them.
constexpr int coded_link_bytes = 1207, coded_links = 3;
static_assert((sizeof jpeg_image - 1) / coded_link_bytes + 1 == coded_links);

constexpr std::uint32_t work_alignment = 256;
constexpr std::uint32_t reset_msec = 100, poll_msec = 10, timeout_msec = 3000;
constexpr std::uint32_t core_interrupts = jpeg_irq_errors | jpeg_irq_encoded | jpeg_irq_decoded |
                                          jpeg_irq_eoi | jpeg_irq_non_eoi | jpeg_irq_unknown;
constexpr std::uint32_t udma_errors =
    jpeg_udma_int_write_error | jpeg_udma_int_read_error | jpeg_udma_int_out_of_range;

constexpr std::uint32_t pogo_icor = jpeg_pogo_idma_base + udma_core_offset;
constexpr std::uint32_t pogo_ocor = jpeg_pogo_odma_base + udma_core_offset;
constexpr std::uint32_t jpeg_ocor = jpeg_odma_base + udma_core_offset;

constexpr struct {
    std::uint32_t base;
    const char *name, *pending_name;
} engines[] = {
    {jpeg_idma_base, "jpeg/idma", "g_pPJPEG_IDMA_UDMA_Regs->UIPR"},
    {jpeg_pogo_odma_base, "pogo/odma", "g_pPOGO_ODMA_UDMA_Regs->UIPR"},
    {jpeg_pogo_idma_base, "pogo/idma", "g_pPOGO_IDMA_UDMA_Regs->UIPR"},
    {jpeg_odma_base, "jpeg/odma", "g_pPJPEG_ODMA_UDMA_Regs->UIPR"},
};

using chain_owner = mem_owner<jpeg_link_t>;

struct {
    int interrupts, errors;
} counts;

void log_if_set(const char *name, std::uint32_t address)
{
    if (std::uint32_t value = bus_read32(address))
        JPEG_INFO("jpeg.ut:  %-14s (%#x) = %#x\n", name, address, value);
}

void log_pending_registers()
{
    log_if_set("g_pJPEG_Regs->IRQ_PEND", JPEG_IRQ_PEND);
    for (const auto &engine : engines)
        log_if_set(engine.pending_name, engine.base + UDMA_UIPR);
}

void log_image_registers()
{
    log_if_set("g_pJPEG_Regs->IMAGE", JPEG_IMAGE);
    log_if_set("g_pJPEG_Regs->DIM", JPEG_DIM);
}

void print_engine_error(const char *name, std::uint32_t pending)
{
    constexpr const char *causes[] = {" own?",         " req-done",    " clear-complete",
                                      " write(bresp)", " read(rresp)", " out-of-range"};
    dbg_printf("%s pending %#x <udma x%x%s", name, pending, pending,
               pending & ~udma_int_all ? " reserved1" : "");
    for (int bit = std::size(causes) - 1; bit >= 0; --bit)
        dbg_printf("%s", pending >> bit & 1 ? causes[bit] : "");
    dbg_printf(">\n");
}

void isrJPEG(std::uint32_t)
{
    const std::uint32_t pending = bus_read32(JPEG_IRQ_PEND);
    dbg_printf("%s(%d) core %#x io %#x\n", __func__, ++counts.interrupts, pending,
               bus_read32(JPEG_TOP_IRQ_PEND));
    if (pending & jpeg_irq_errors) {
        dbg_printf(
            "%s() Error JPEG Core int occurred: g_pJPEG_Regs->IRQ_PEND = 0x%08x (%d total)\r\n",
            __func__, pending, ++counts.errors);
        log_pending_registers();
    }
    for (const auto &engine : engines) {
        if (std::uint32_t causes = bus_read32(engine.base + UDMA_UIPR); causes & udma_errors) {
            print_engine_error(engine.name, causes);
            log_pending_registers();
        }
        bus_write32(engine.base + UDMA_UICR, jpeg_all_bits);
    }
    bus_write32(pogo_ocor + OCOR_OICR, jpeg_all_bits);
    bus_write32(pogo_icor + ICOR_IICR, jpeg_all_bits);
    bus_write32(JPEG_IRQ_ACK, jpeg_all_bits);
}

// The picture is so small that the codec has finished one pause after its first interrupt.
bool JPEGWaitForInterupt()
{
    for (std::uint32_t waited = 0; counts.interrupts == 0; waited += poll_msec) {
        if (waited >= timeout_msec) {
            dbg_printf("\nJPEG TEST: FAILED (TIMEOUT)\r\n");
            return false;
        }
        delay_msec_blocking(poll_msec);
    }
    delay_msec_blocking(poll_msec);
    dbg_printf("%s() done (%d interrupt%s)\n", __func__, counts.interrupts,
               jpeg_plural(counts.interrupts));
    return true;
}

bool JPEGCompareMemory(const char *name, const std::uint8_t *expected, const std::uint8_t *actual,
                       int length)
{
    constexpr int shown = 2;  // at each end, and one more at the start
    dbg_printf("%s: Comparing %d-byte buffers. The first %d bytes are:\r\n", name, length, shown);
    int mismatches = 0;
    for (int i = 0; i < length; ++i) {
        if (expected[i] != actual[i] && mismatches++ == 0)
            jpeg_print("JPEG_TEST%s: bytes (offset %d) do not match:Buf1:0x%08x = %02x Buf2:0x%08x "
                       "= %02x\r\n",
                       name, i, expected + i, expected[i], actual + i, actual[i]);
        if (i == length - shown)
            dbg_printf("last %d bytes are:\r\n", shown);
        if (i <= shown || i >= length - shown)
            jpeg_print("%s: 0x%08x = %02x,\t 0x%08x = %02x\r\n", name, expected + i, expected[i],
                       actual + i, actual[i]);
    }
    if (mismatches == 0)
        dbg_printf("%s() %s: %d good (no errs!)\n", __func__, name, length);
    else
        dbg_printf("%s() %s: %d/%d mismatch\n", __func__, name, mismatches, length);
    return mismatches == 0;
}

void reset_codec()
{
    for (std::uint32_t control : {JPEG_TOP_CR, JPEG_CR}) {
        bus_write_bits(control, jpeg_cr_reset, jpeg_cr_reset);
        delay_msec_blocking(reset_msec);
        bus_write_bits(control, jpeg_cr_reset, 0);
    }
}

// `control` is the value for JPEG_CR.
void begin_test(const char *name, std::uint32_t control)
{
    JPEG_INFO("jpeg.ut: Beginning %s()\n", name);
    bus_write32(JPEG_IRQ_EN, core_interrupts);
    reset_codec();
    bus_write32(JPEG_CR, control);
    counts = {};
}

// Returns false when there is no chain.
bool start_engine(std::uint32_t udma, const chain_owner &chain)
{
    jpeg_show_links(chain.get());
    if (!chain)
        return false;
    bus_write32(udma + UDMA_UCR, jpeg_udma_on);
    bus_write32(udma + UDMA_UIER, udma_int_all);
    bus_write32(udma + UDMA_UDR, bus_address(chain.get()));
    return true;
}

bool testDecodeJPEG(std::uint8_t *work)
{
    begin_test(__func__, jpeg_cr_header);
    bus_write32(pogo_ocor + OCOR_OLWR, row_bytes);
    bus_write32(pogo_ocor + OCOR_OIER, jpeg_all_bits);
    bus_write32(JPEG_ECS_OFFSET, 0);
    bus_write32(JPEG_CSC_CCR, jpeg_csc_to_rgb);
    jpeg_write_words(JPEG_CSC_MATRIX, jpeg_ycc_to_rgb);
    bus_write32(jpeg_depogo_base + POGO_CFG, jpeg_depogo_mode | jpeg_pogo_rgb);

    dbg_printf("%d output descriptors and 1 input descriptor\r\n", bands);
    const chain_owner input{jpeg_make_udma_chain(jpeg_image, sizeof jpeg_image, sizeof jpeg_image)};
    const chain_owner output{jpeg_make_pogo_chain(work, sizeof decoded_image, band_bytes)};
    dbg_printf("\r\nPrint Setting Before Decode Start\r\n");
    dbg_printf("JPEG TEST: UDMA regs\r\n");
    jpeg_show_pogo_links(output.get(), __func__);
    if (!start_engine(jpeg_pogo_odma_base, output) || !start_engine(jpeg_idma_base, input) ||
        !JPEGWaitForInterupt()) {
        dbg_printf("JPEG: eJPEG_DECODE_INT_NOT_FIRED waiting for int time out");
        return false;
    }
    if (counts.errors != 0) {
        dbg_printf("JPEG: eJPEG_DECODE_INT_NOT_FIRED (int error count = %d)", counts.errors);
        return false;
    }
    dbg_printf("JPEG TEST: DMA finished. Compare the data\r\n");
    dbg_printf("JPEG TEST: Dump the registers\r\n");
    for (int i = 0; i < bands; ++i) {
        if (!JPEGCompareMemory("dec", decoded_image + i * band_bytes, work + i * band_bytes,
                               band_bytes))
            return false;
        jpeg_print("%s() buf %d/%d @ %#x\n", __func__, i, bands,
                   decoded_image + (i + 1) * band_bytes);
    }
    dbg_printf("%s() done (pass 0)\n", __func__);
    return true;
}

void set_encoder_registers()
{
    jpeg_req_t request{.quality = quality};
    jpeg_info_t info{.req = &request, .planes = planes};
    info.components[0] = {.h_m1 = 1, .v_m1 = 1};
    bus_write32(JPEG_CSC_CCR, jpeg_csc_to_ycc);
    jpeg_write_words(JPEG_CSC_MATRIX, jpeg_rgb_to_ycc);
    jpeg_load_frame(info, side, side);
    bus_write32(JPEG_PAD, 0);
    bus_write32(JPEG_PAD_VAL, 0);
    jpeg_setup_huffman_hw(info);
    show_jpeg_tables();
    bus_write32(JPEG_IRQ_EN, jpeg_all_bits);
    bus_write32(jpeg_pogo_base + POGO_CFG, jpeg_pogo_rgb);
    bus_write32(pogo_icor + ICOR_ILWR, row_bytes);
    bus_write32(pogo_icor + ICOR_IRHR, mcu_rows);
    bus_write32(pogo_icor + ICOR_IIER, 0);
}

bool compare_coded_link(const char *test, int index, const std::uint8_t *work)
{
    const int start = index * coded_link_bytes;
    char path[40];
    dbg_snprintf(path, sizeof path, "%s/ut.jpeg.odma.%ld.jpg", jpeg_image_folder, index);
    gloss_unlink(path);
    file_write_all(path, work + start, coded_link_bytes);
    if (index + 1 < coded_links) {
        jpeg_print("%s() comparing odma desc #%d x%x (%d bytes)\n", test, index + 1, work + start,
                   coded_link_bytes);
        return JPEGCompareMemory("enc", jpeg_image + start, work + start, coded_link_bytes);
    }
    jpeg_print("%s() comparing odma desc #%d x%x (LAST)\n", test, index + 1, work + start);
    return JPEGCompareMemory("enc eoi", jpeg_image + start, work + start,
                             sizeof jpeg_image - start) &&
           bus_read32(jpeg_ocor + OCOR_OTR0) == sizeof jpeg_image;
}

bool testEncodeJPEG(std::uint8_t *work)
{
    begin_test(__func__, jpeg_cr_header | jpeg_cr_encode);
    set_encoder_registers();
    dbg_printf("%s() %d output descriptors and %d input descriptors\r\n", __func__, coded_links,
               bands);
    const chain_owner input{jpeg_make_pogo_chain(source_image, sizeof source_image, band_bytes)};
    const chain_owner output{
        jpeg_make_udma_chain(work, coded_links * coded_link_bytes, coded_link_bytes)};
    dbg_printf("\r\nPrint Setting Before Encode Start\r\n");
    log_image_registers();
    if (!start_engine(jpeg_odma_base, output) || !start_engine(jpeg_pogo_idma_base, input) ||
        !JPEGWaitForInterupt()) {
        dbg_printf("JPEG %s() waiting for int time out", __func__);
        return false;
    }
    if (counts.errors != 0) {
        dbg_printf("JPEG %s() int error count = %d", __func__, counts.errors);
        return false;
    }
    dbg_printf("JPEG %s: DMA finished. Compare the data\r\n", __func__);
    dbg_printf("JPEG %s: Dump the registers\r\n", __func__);
    // The log has another name for OTR0.
    log_if_set("g_pJPEG_ODMA_CORE_Regs->OBLR", jpeg_ocor + OCOR_OTR0);
    log_if_set("g_pPJPEG_ODMA_UDMA_Regs->USR", jpeg_odma_base + UDMA_USR);
    for (int i = 0; i < coded_links; ++i) {
        if (!compare_coded_link(__func__, i, work)) {
            jpeg_print("JPEG TEST: memory match failed (%s) at 0x%08x\r\n",
                       i + 1 < coded_links ? "enc" : "enc eoi", work);
            return false;
        }
    }
    log_image_registers();
    return true;
}

}  // namespace

bool JPEGTest(std::string_view selection, void *work_memory)
{
    const std::uint32_t ram_base = (bus_address(work_memory) / work_alignment + 1) * work_alignment;
    dbg_printf("JPEG testing RAMBase: 0x%08x\r\n", ram_base);
    auto *work = bus_pointer<std::uint8_t>(ram_base);
    std::fill_n(work, sizeof decoded_image, 0);

    irq_attach_handler(jpeg_interrupt, jpeg_interrupt_slot, isrJPEG, 0);
    irq_enable(jpeg_interrupt);
    bool has_passed = true;
    if (selection != "enc")
        has_passed = testDecodeJPEG(work);
    if (has_passed && selection != "dec")
        has_passed = testEncodeJPEG(work);
    if (has_passed)
        dbg_printf("%s() before\n", __func__);
    irq_detach_handler(jpeg_interrupt);
    reset_codec();
    if (has_passed)
        dbg_printf("%s() after\n", __func__);
    return has_passed;
}
