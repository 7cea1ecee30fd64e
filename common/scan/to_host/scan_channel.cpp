#include "common/scan/to_host/scan_channel.h"

#include <algorithm>
#include <utility>

#include "common/scan/manager/scan_messages.h"
#include "common/scan/quality/siq.h"
#include "common/scan/settings/scancap.h"
#include "common/scan/support/scanlog.h"
#include "common/system/pipes/connect_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::size_t longest_siq_file = 1024 * 1024;
constexpr std::uint32_t siq_piece = 2048;
constexpr int most_empty_reads = 10;

// The buffer is the pipe's from now on.
int write(IOReg *pipe, mem_owner<void> data, std::uint32_t length)
{
    if (!data)
        return -1;
    return pipe->write(pipe, data.release(), length) < 0 ? -1 : 0;
}

int write_text(IOReg *pipe, std::string_view text)
{
    mem_owner<void> data{mem_malloc(static_cast<std::uint32_t>(text.size()))};
    if (data)
        text.copy(static_cast<char *>(data.get()), text.size());
    return write(pipe, std::move(data), static_cast<std::uint32_t>(text.size()));
}

template <typename Record>
int write_record(IOReg *pipe, const Record &record)
{
    std::uint8_t bytes[sizeof record];
    byte_writer out{bytes};
    scan_wire_write(out, record);
    return write_text(pipe, as_text(bytes));
}

int write_header(IOReg *pipe, scan_pkt_message message, std::uint32_t datalength)
{
    return write_record(pipe, scan_pkt_header_t{.message = message, .datalength = datalength});
}

}  // namespace

// --- messages

int send_cmd(IOReg *pipe, std::uint32_t message, scan_pkt_status status, std::uint32_t param1)
{
    return write_record(pipe,
                        scan_pkt_header_t{.message = message, .param1 = param1, .status = status});
}

int scanapp_send_settings(IOReg *pipe, scan_pkt_message message,
                          const scan_job_settings_t &settings)
{
    int result = write_header(pipe, message, sizeof settings);
    return result == 0 ? write_record(pipe, settings) : result;
}

int send_platform_string(IOReg *pipe)
{
    const std::string text = scan_wire_platform_string(scancap_get());
    int result = write_header(pipe, GetPlatformString, static_cast<std::uint32_t>(text.size()));
    return result == 0 ? write_text(pipe, text) : result;
}

int send_data_blob(IOReg *pipe, void *data, std::uint32_t length)
{
    mem_owner<void> blob{data};
    int result = write_header(pipe, e_DataBlob, length);
    return result == 0 ? write(pipe, std::move(blob), length) : result;
}

int scanapp_send_plane_data(IOReg *pipe, const scan_page_size &size, const scan_rows &strip,
                            std::uint32_t row)
{
    mem_owner<void> image{strip.data};
    const scan_data_info_t info = scan_wire_describe(size, strip, row);
    const std::uint32_t length = scan_wire_image_bytes(info);
    int result = write_header(pipe, e_ScanData, length + sizeof info);
    if (result == 0)
        result = write_record(pipe, info);
    return result == 0 ? write(pipe, std::move(image), length) : result;
}

// --- remote scans

namespace {

int send_jpeg_info(IOReg *pipe, const scan_page_size &size, std::uint32_t row, std::uint32_t rows,
                   std::uint32_t file_length)
{
    const scan_data_info_t info{.data_type = SCAN_DATA_TYPE_JPEG,
                                .row = row & 0xFFFF,
                                .rows = rows & 0xFFFF,
                                .bytes_per_pixel = 1,
                                .pixels = std::min(size.pixels, size.padded_pixels),
                                .padded_pixels = size.padded_pixels};
    int result = write_header(pipe, e_ScanData, sizeof info + file_length);
    return result == 0 ? write_record(pipe, info) : result;
}

}  // namespace

int scanapp_send_heartbeat(IOReg *pipe, const scan_page_size &size, std::uint32_t strip_rows,
                           std::uint32_t rows)
{
    return send_jpeg_info(pipe, size, rows, strip_rows, 0);
}

int scanapp_send_page_header(IOReg *pipe, const scan_page_size &size, std::uint32_t rows,
                             std::uint32_t file_length)
{
    return send_jpeg_info(pipe, size, 0, rows, file_length);
}

int scanapp_send_piece(IOReg *pipe, mem_owner<void> piece, std::uint32_t length)
{
    return write(pipe, std::move(piece), length);
}

// --- input

void scanapp_flush_pipe(IOReg *pipe)
{
    constexpr int most_reads = 32;
    char dropped[32];
    for (int i = 0;
         i < most_reads && pipe->read(pipe, dropped, sizeof dropped, pipe_read_at_once) > 0; ++i) {
    }
}

int parse_siq_file(IOReg *pipe, std::string_view begun)
{
    std::string file{begun};
    for (int empty_reads = 0; !scanapp_find_siq_end(file);) {
        char piece[siq_piece];
        int length = pipe->read(pipe, piece, sizeof piece, pipe_read_at_once);
        if (length < 0)
            return -1;
        if (file.size() + static_cast<std::size_t>(length) > longest_siq_file) {
            scanlog_print1("%s the file is too long\n", __func__);
            return -1;
        }
        file.append(piece, static_cast<std::size_t>(length));
        empty_reads = length > 0 ? 0 : empty_reads + 1;
        if (empty_reads == most_empty_reads) {
            scanlog_print1("assuming end of siq file\n");
            break;
        }
        if (length == 0)
            tx_thread_sleep(TX_TICKS_PER_SECOND);
    }
    return siqdata_add_siqfile(file) == SCANERR_NONE ? 0 : -1;
}
