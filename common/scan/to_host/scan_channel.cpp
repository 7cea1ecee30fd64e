#include "common/scan/to_host/scan_channel.h"

#include <algorithm>
#include <utility>

#include "common/scan/manager/scan_messages.h"
#include "common/scan/settings/scancap.h"
#include "common/scan/support/scanlog.h"
#include "common/system/pipes/connect_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::size_t longest_siq_file = 1024 * 1024;
constexpr std::uint32_t siq_piece = 2048;
constexpr std::uint32_t siq_patience_ticks = 10 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t header_patience_ticks = TX_TICKS_PER_SECOND / 2;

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

// Hosts get only the low 16 bits of `row` and `rows`.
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
    for (int i = 0; i < most_reads; ++i) {
        if (pipe->read(pipe, dropped, sizeof dropped, pipe_read_at_once) <= 0)
            return;
    }
}

namespace {

std::size_t size_of_request(std::string_view begun)
{
    byte_reader in{as_byte_span(begun)};
    const auto header = scan_wire_read<scan_pkt_header_t>(in);
    const bool has_record =
        !in.failed() && header.cookie == scan_pkt_cookie && header.message == SetScanJobSettings;
    return sizeof header + (has_record ? sizeof(scan_job_settings_t) : 0);
}

}  // namespace

scan_input::result scan_input::read(IOReg *pipe)
{
    if (std::exchange(is_whole_, false))
        text_.clear();
    char piece[siq_piece];
    const std::size_t wanted =
        scan_wire_is_siq_file(text_) ? sizeof piece : size_of_request(text_) - text_.size();
    const int length =
        pipe->read(pipe, piece, static_cast<std::uint32_t>(wanted), pipe_read_at_once);
    if (length < 0)
        return broken;
    if (length > 0) {
        text_.append(piece, static_cast<std::size_t>(length));
        text_.erase(0, text_.find_first_not_of("\r\n"));  // the line end behind a file
        last_piece_ = tx_time_get();
    }
    const result found = text_.empty() ? incomplete : judge();
    is_whole_ = found != incomplete;
    return found;
}

scan_input::result scan_input::judge()
{
    const std::uint32_t silence = tx_time_get() - last_piece_;
    if (scan_wire_is_siq_file(text_)) {
        if (text_.size() > longest_siq_file) {
            scanlog_print1("scan_input the file is too long\n");
            return broken;
        }
        if (scanapp_find_siq_end(text_))
            return siq_file;
        if (silence < siq_patience_ticks)
            return incomplete;
        scanlog_print1("assuming end of siq file\n");
        return siq_file;
    }
    if (text_.size() == size_of_request(text_))
        return request;
    if (text_.size() >= sizeof(scan_pkt_header_t))
        return silence < host_io_timeout_ticks() ? incomplete : broken;
    // What is shorter than a header is no request.
    if (silence >= header_patience_ticks)
        text_.clear();
    return incomplete;
}
