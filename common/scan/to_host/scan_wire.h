// scan_wire.h: the records that the printer and a scanning program on a computer exchange.
//
// All are words of 32 bits, big-endian, which scan_wire_read() and scan_wire_write() convert. Every
// message begins with a header, in both directions; `datalength` bytes follow it:
//
//     to the printer      SetScanJobSettings: the job's settings. Other requests: nothing.
//     to the host         GetScanJobSettings, e_StartJob: the job's settings
//                         e_ScanData: scan_data_info_t, then the image
//                         e_DataBlob, GetPlatformString: bytes and a text, sent as they are
//                         others: nothing
//
// In place of a request, the host may send an image-quality file.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <string>
#include <string_view>

#include "common/base/bytes/byte_writer.h"
#include "common/scan/buffers/scan_data_type.h"

struct scan_page_size;
struct scan_rows;
struct scancap;

constexpr std::uint32_t scan_pkt_cookie = 0x41535001;
constexpr std::string_view scan_wire_request_start = "ASP\x01";  // the cookie's bytes

enum scan_pkt_message : std::uint32_t {
    // requests, which the printer answers with the same number
    LockScanResource = 0,  // with e_Busy, it answers whatever a second host asks
    ReleaseScanResource = 1,
    StartScanJob = 2,
    CancelScanJob = 3,  // isn't answered
    GetScanJobSettings = 6,
    SetScanJobSettings = 7,
    SetDefaultScanJobSettings = 8,
    GetADFStatus = 15,
    e_ResetXmitBuffers = 21,  // isn't answered
    GetPlatformString = 26,

    // from the printer
    e_AbortJob = 4,  // status: the feeder's error, e_Fail when memory was short, or e_Success
    e_ScanData = 5,
    e_StartJob = 9,
    e_StartSheet = 10,
    e_StartPage = 11,
    e_EndJob = 12,
    e_EndSheet = 13,
    e_EndPage = 14,
    e_DataBlob = 25,
    e_TurnOriginals = 27,
    e_TurnOriginalsDone = 28,
};

enum scan_pkt_status : std::uint32_t {
    e_Success = 0,
    e_Fail = 1,
    e_Busy = 2,
    e_Unsupported = 3,
    e_BadValue = 4,
    e_Mispick = 6,
    e_Jam = 7,
    e_CoverOpen = 8,
};

struct scan_pkt_header_t {
    std::uint32_t cookie = scan_pkt_cookie;
    std::uint32_t message = 0;
    std::uint32_t param1 = 0;  // in the answer to GetADFStatus: 1 when there is paper
    std::uint32_t param2 = 0;
    std::uint32_t status = e_Success;
    std::uint32_t datalength = 0;
    std::uint32_t reserved[2] = {};
};

// In hundredths of an inch.
struct scan_window {
    std::int32_t top, left, bottom, right;
};

enum scan_wire_source : int {
    scan_wire_flatbed = 1,
    scan_wire_feeder = 2,
    scan_wire_feeder_by_hand = 3,  // the user turns the sheets for their back sides
};
// A job's flags: these bits, and the source from scan_wire_source_bit on.
enum scan_wire_flag : int { scan_wire_sends_calibration = 1, scan_wire_skips_calibration = 2 };
constexpr unsigned scan_wire_source_bit = 8;

enum scan_wire_type : int {
    scan_wire_mono = 0,
    scan_wire_color = 1,
    scan_wire_unknown_type = 2,  // refused, but doesn't end the job as higher values do
};

// The values are those of a host that sets none.
struct scan_job_settings_t {
    std::int32_t gamma = 24;  // in tenths
    std::int32_t brightness = 100, contrast = 100;
    std::int32_t resolution = 600;
    std::int32_t x_numerator = 1, x_denominator = 1, y_numerator = 1, y_denominator = 1;
    std::int32_t sharp = 100;
    std::int32_t reserved1 = 0;
    std::int32_t bits_per_pixel = 8;  // 8 or 16
    std::int32_t reserved2[2] = {};
    std::int32_t RemoteScan = 0;  // not 0: each page travels as one JPEG file
    std::int32_t flags = 0;
    std::int32_t data_type = SCAN_DATA_TYPE_RGB;
    scan_window window = {0, 0, 1180, 856};
    scan_window scannable_area = {0, 0, 1472, 864};  // the host's values don't count
    std::int32_t scan_type = scan_wire_color;        // a scan_wire_type

    bool sends_calibration() const { return flags & scan_wire_sends_calibration; }
    bool skips_calibration() const { return flags & scan_wire_skips_calibration; }
    // A scan_wire_source, or whatever else the host has sent.
    int document_source() const { return flags >> scan_wire_source_bit & 0xFF; }
};

// Data types beside those of scan_data_type. All are below SCAN_DATA_TYPE_LAST.
constexpr std::uint32_t SCAN_DATA_TYPE_JPEG = 15, SCAN_DATA_TYPE_LAST = 17;

struct scan_data_info_t {
    std::uint32_t data_type;
    std::uint32_t row;  // of the page, where the strip begins
    std::uint32_t rows;
    std::int32_t bytes_per_pixel;  // or the negative number of bits, below 8
    std::uint32_t pixels;
    std::uint32_t padded_pixels;
};

static_assert(sizeof(scan_pkt_header_t) == 32 && sizeof(scan_job_settings_t) == 100 &&
              sizeof(scan_data_info_t) == 24);

template <typename Record>
Record scan_wire_read(byte_reader &in)
{
    std::array<std::uint32_t, sizeof(Record) / sizeof(std::uint32_t)> words;
    for (std::uint32_t &word : words)
        word = in.be32();
    return std::bit_cast<Record>(words);
}

template <typename Record>
void scan_wire_write(byte_writer &out, const Record &record)
{
    using all_words = std::array<std::uint32_t, sizeof(Record) / sizeof(std::uint32_t)>;
    for (std::uint32_t word : std::bit_cast<all_words>(record))
        out.be32(word);
}

// Describes a strip whose image is sent as it is. `row` counts the rows of its data type.
scan_data_info_t scan_wire_describe(const scan_page_size &size, const scan_rows &strip,
                                    std::uint32_t row);
// The length of the image that follows the description.
std::uint32_t scan_wire_image_bytes(const scan_data_info_t &info);

// The answer to GetPlatformString.
std::string scan_wire_platform_string(const scancap &scanner);

// --- image-quality files

constexpr std::string_view scan_wire_siq_start = "#!siq";

// Whether the first bytes begin a file rather than a request.
bool scan_wire_is_siq_file(std::string_view received);
// Whether what has come of such a file ends with its last line.
bool scanapp_find_siq_end(std::string_view received);
