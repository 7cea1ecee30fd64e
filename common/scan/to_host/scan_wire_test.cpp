#include "common/scan/to_host/scan_wire.h"

#include <gtest/gtest.h>

#include "common/scan/manager/scan_messages.h"
#include "common/scan/settings/scancap.h"

TEST(ScanWire, converts_records_to_their_bytes_and_back)
{
    constexpr std::size_t header_size = 32, settings_size = 100;
    std::uint8_t bytes[header_size + settings_size];
    byte_writer out{bytes};
    scan_wire_write(out, scan_pkt_header_t{.message = e_StartJob, .datalength = settings_size});
    scan_wire_write(out,
                    scan_job_settings_t{.resolution = -2,
                                        .flags = scan_wire_feeder_by_hand << scan_wire_source_bit |
                                                 scan_wire_sends_calibration});
    ASSERT_EQ(out.left(), 0u);
    EXPECT_EQ(as_text(byte_span{bytes}.first(8)),
              std::string_view("\x41\x53\x50\x01\0\0\0\x09", 8));  // the cookie, and e_StartJob
    EXPECT_EQ(as_text(byte_span{bytes}.subspan(20, 4)), std::string_view("\0\0\0\x64", 4))
        << "the length";
    EXPECT_EQ(as_text(byte_span{bytes}.subspan(header_size + 12, 4)), "\xFF\xFF\xFF\xFE")
        << "the resolution";
    EXPECT_EQ(as_text(byte_span{bytes}.subspan(header_size + 76, 4)),
              std::string_view("\0\0\x03\x58", 4))
        << "the window's right side, 856";

    byte_reader in{bytes};
    EXPECT_EQ(scan_wire_read<scan_pkt_header_t>(in).datalength, settings_size);
    auto settings = scan_wire_read<scan_job_settings_t>(in);
    EXPECT_EQ(settings.resolution, -2);
    EXPECT_EQ(settings.document_source(), scan_wire_feeder_by_hand);
    EXPECT_TRUE(settings.sends_calibration());
    EXPECT_EQ(settings.scan_type, scan_wire_color);
    EXPECT_FALSE(in.failed());
    scan_wire_read<scan_pkt_header_t>(in);
    EXPECT_TRUE(in.failed()) << "a record that isn't whole";
}

TEST(ScanWire, describes_strips)
{
    struct {
        scan_page_size size;
        std::uint32_t rows;
        std::int32_t bytes_per_pixel;
        std::uint32_t pixels, image_bytes;
    } cases[] = {
        // Rows have 2560 pixels with the padding. The fourth number is their depth in bits.
        {{2560, 2550, 3300, 1}, 100, -1, 2550, 100 * 2560 / 8},
        {{2560, 2550, 3300, 24}, 10, 3, 2550, 10 * 2560 * 3},
        {{2560, 2600, 3300, 8}, 10, 1, 2560, 10 * 2560},
    };
    for (const auto &each : cases) {
        scan_rows strip{.data = nullptr, .rows = each.rows, .type = SCAN_DATA_TYPE_MONO};
        scan_data_info_t info = scan_wire_describe(each.size, strip, 7);
        EXPECT_EQ(info.row, 7u);
        EXPECT_EQ(info.bytes_per_pixel, each.bytes_per_pixel);
        EXPECT_EQ(info.pixels, each.pixels);
        EXPECT_EQ(scan_wire_image_bytes(info), each.image_bytes);
    }
}

TEST(ScanWire, finds_the_end_of_an_image_quality_file)
{
    const std::string file = "#!siq\nname=x\n#END-OF-FILE-FOR-USB";
    EXPECT_TRUE(scan_wire_is_siq_file(file));
    EXPECT_FALSE(scan_wire_is_siq_file("#!si"));
    for (const char *end : {"", "\n", "\r\n"})
        EXPECT_TRUE(scanapp_find_siq_end(file + end));
    EXPECT_FALSE(scanapp_find_siq_end(file + "\r\n\n"));
    EXPECT_FALSE(scanapp_find_siq_end("#!siq\n"));
    EXPECT_FALSE(scanapp_find_siq_end(""));
}

TEST(ScanWire, names_the_scanners_parts)
{
    EXPECT_EQ(scan_wire_platform_string({.has_adf = false, .has_flatbed = true}),
              "endian: LSB\r\nadf: 0\r\nflatbed: 1\r\n");
}
