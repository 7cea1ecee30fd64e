/*
 * Serves the scanner's commands that come from a host through a pipe. Each handler takes its
 * parameters from the command's block and answers with a response block, whose status byte tells
 * whether the command was done. Only the shading table sends more than that: its data follow the
 * response through the same pipe. Failures are told to the host alone, and the handlers return 0
 * for them as well.
 */
#include "common/scan/manager/scan_acl.h"

#include <algorithm>

#include "common/base/bytes/byte_writer.h"
#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/scan/calibration/cal_run.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_errors.h"
#include "common/scan/support/scanlog.h"
#include "common/system/pipes/acl.h"
#include "common/system/pipes/connect_mgr.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t ping = 0x70696E67;  // "ping"

// What the three words mean depends on the command: the service command has its service,
// resolution and colour mode here, and calibration has its type in p2.
struct parameters {
    std::uint32_t p1, p2, p3;
};

// The block must have acl_block_size bytes. The command's code is only logged, since the handler
// was already chosen by it.
parameters scan_acl_cast_request(const char *who, const std::uint8_t *block)
{
    byte_reader fields{{block, acl_block_size}};
    fields.skip(sizeof acl_prefix);
    std::uint16_t code = fields.be16();
    // Each read moves on by four bytes, so the order here is the order in the block. The most
    // significant byte comes first: 00 00 01 2C is 300.
    std::uint32_t p1 = fields.be32(), p2 = fields.be32(), p3 = fields.be32();
    scanlog_print2("%s cmd=%#02x p1=%u p2=%u p3=%u\n", who, code, p1, p2, p3);
    return {p1, p2, p3};
}

// Sends a response. The word in its results is an error when the command wasn't done.
void respond(IOReg *pipe, std::uint16_t code, bool is_done, std::uint32_t word = 0)
{
    // The block goes to the pipe, which frees it after writing, so each response needs a new one.
    std::uint8_t *block = acl_build_response(code);
    block[acl_status_byte] = is_done;
    byte_writer results{std::span{block, acl_block_size}.subspan(acl_results_offset)};
    // The word stands behind two zero bytes in the results.
    results.be16(0);
    results.be32(word);
    pipe->write(pipe, block, acl_block_size);
}

int fail(IOReg *pipe, std::uint16_t code, SCANERR scerr)
{
    respond(pipe, code, false, static_cast<std::uint32_t>(scerr));
    return 0;
}

int scan_acl_ping(IOReg *pipe)
{
    scanlog_print2("%s the machine goes \"ping!\"\n", __func__);
    respond(pipe, acl_scan_service, true, ping);
    return 0;
}

// Copies the table at a moment when the scan task can't free it. Returns false when it has gone.
bool copy_shading_table(std::uint32_t dpi, scan_cmode cmode, std::span<std::uint8_t> to)
{
    irq_guard guard;
    cal_shading_table table;
    // Looks the table up again, as it may have been freed or replaced since the buffer was
    // allocated. A table of another size wouldn't match the buffer or the lines that describe it.
    if (!cal_get_shading_table(dpi, cmode, table) || table.data.size() != to.size())
        return false;
    std::ranges::copy(table.data, to.begin());
    return true;
}

// The shading table of the calibration, behind lines that describe it. The pipe frees what it
// writes.
int scan_acl_get_pdlut(IOReg *pipe, std::uint32_t dpi, std::uint32_t cmode)
{
    // This first look serves for the description and the size of the buffer. The pixels are copied
    // by a second look in copy_shading_table(), so that interrupts are off only for the copying
    // and not for the formatting and allocation.
    cal_shading_table table;
    if (!cal_get_shading_table(dpi, static_cast<scan_cmode>(cmode), table)) {
        scanlog_print1("%s no entry for dpi=%d cmod=%d\n", __func__, dpi, cmode);
        return fail(pipe, acl_scan_service, SCANERR_NO_ENTRY);
    }
    char metadata[256];
    int length =
        dbg_snprintf(metadata, sizeof metadata,
                     "caldump/1.0\r\n"
                     "cmode: %s\r\n"
                     "dpi: %d\r\n"
                     "endian: LSB\r\n"
                     "quad: %s\r\n"
                     "lut_entry_size: %d\r\n"
                     "num_pixels: %d\r\n"
                     "\r\n",
                     cmode == SCAN_CMODE_MONO ? "mono" : "color", dpi,
                     table.use_quad ? "enabled" : "disabled", table.bytes_per_pixel, table.pixels);
    // For 120 characters of text and a table of 10000 bytes this is 10120. The table follows
    // directly behind the empty line that ends the text.
    auto total = static_cast<std::uint32_t>(static_cast<std::size_t>(length) + table.data.size());
    auto copy = static_cast<std::uint8_t *>(mem_malloc_for_dma(mem_system, total));
    if (!copy) {
        scanlog_print1("%s out of memory for pdlut\n", __func__);
        return fail(pipe, acl_scan_service, SCANERR_OUT_OF_MEMORY);
    }
    std::copy_n(metadata, length, copy);
    // Only the size is taken from the first look, since its data may be gone by now.
    if (!copy_shading_table(dpi, static_cast<scan_cmode>(cmode),
                            {copy + length, table.data.size()})) {
        // The pipe never got this buffer, so it has to be freed here.
        mem_free(copy);
        return fail(pipe, acl_scan_service, SCANERR_NO_ENTRY);
    }
    // Goes first, because its word tells the host how many bytes follow.
    respond(pipe, acl_scan_service, true, total);
    pipe->write(pipe, copy, total);
    return 0;
}

int serve(IOReg *pipe, const std::uint8_t *block, std::uintptr_t)
{
    const auto [service, dpi, cmode] = scan_acl_cast_request("scan_acl_service", block);
    if (service == scan_service_ping)
        return scan_acl_ping(pipe);
    if (service == scan_service_get_shading_table)
        return scan_acl_get_pdlut(pipe, dpi, cmode);
    return fail(pipe, acl_scan_service, SCANERR_INVALID_PARAM);
}

// This product calibrates by itself before its scans, and not for a host.
int scan_acl_cal_scanner(IOReg *pipe, const std::uint8_t *block, std::uintptr_t)
{
    // The kinds of calibration that a host may ask for.
    static constexpr std::uint32_t types[] = {1, 2, 3, 4, 9, 10, 11, 12};
    const std::uint32_t type = scan_acl_cast_request("scan_acl_cal_scanner", block).p2;
    // Tells a known type from a wrong one, though neither runs: type 4 gets
    // SCANERR_NOT_IMPLEMENTED, and type 5 SCANERR_INVALID_PARAM.
    bool is_type = std::ranges::find(types, type) != std::end(types);
    return fail(pipe, acl_cal_scanner, is_type ? SCANERR_NOT_IMPLEMENTED : SCANERR_INVALID_PARAM);
}

// There are no statistics, since no calibration runs for a host.
int scan_acl_get_cal_stats(IOReg *pipe, const std::uint8_t *, std::uintptr_t)
{
    scanlog_print2("%s\n", __func__);
    return fail(pipe, acl_get_cal_stats, SCANERR_BUSY);
}

}  // namespace

void scan_acl_register()
{
    // The two commands that only read are registered as acl_harmless, and calibration isn't.
    acl_register_cmd(acl_scan_service, serve, 0, acl_harmless);
    acl_register_cmd(acl_cal_scanner, scan_acl_cal_scanner, 0);
    acl_register_cmd(acl_get_cal_stats, scan_acl_get_cal_stats, 0, acl_harmless);
}
