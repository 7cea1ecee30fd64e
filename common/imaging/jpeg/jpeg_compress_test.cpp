#include "common/imaging/jpeg/jpeg_compress.h"

#include "common/devices/jpeg/jpeg_dev.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/imaging/jpeg/jpeg_header.h"
#include "common/imaging/jpeg/jpeg_strip_compress.h"

namespace {

// What the callbacks have got.
std::string pieces;
int files_done = 0;

void take_piece(const void *data, std::uint32_t length)
{
    pieces.append(static_cast<const char *>(data), length);
}

void take_last_piece(const void *data, std::uint32_t length)
{
    take_piece(data, length);
    ++files_done;
}

// Sets a strip compressor up for an image without a resolution.
int init_strips(jpeg_session_t *session, int width, int height, std::uint8_t planes = 1)
{
    constexpr int no_resolution = 0, quality = 80;
    return jpeg_strip_compress_init(session, height, jpeg_scan_strip_height, width, no_resolution,
                                    planes, quality);
}

struct compression {
    compression(const picture &source, int room, int quality = 90)
        : pixels{source.pixels}, output{room}
    {
        constexpr int packing = 1;  // which the driver only keeps
        const int mcu = source.planes == 1 ? 8 : 16;
        jpeg_set_image_format(session.get(), source.width, source.height, mcu, mcu, source.planes,
                              packing, quality);
        jpeg_set_src_buffer(session.get(), pixels.get(), pixels.size);
        jpeg_set_dst_buffer(session.get(), output.get(), output.size);
        session->notify_done = [](jpeg_session_t *) {
            ++files_done;
            return 0;
        };
        pieces.clear();
        files_done = 0;
    }
    std::string file() const { return output.text(session->bytes_generated); }

    dma_buffer pixels, output;
    jpeg_session_owner session{jpeg_create_session(nullptr, JPEG_SESS_MODE_ENCODE)};
};

}  // namespace

class JpegCompress : public jpeg_test {};

TEST_F(JpegCompress, gives_the_tables_and_data_of_cjpeg)
{
    constexpr std::size_t soi = 2, jfif = 18;  // bytes; only cjpeg writes a JFIF segment
    // The quality that is asked for, and the one that the codec has tables for.
    const std::pair<int, int> qualities[] = {{0, 80},  {80, 80}, {81, 90},
                                             {95, 95}, {96, 98}, {100, 99}};
    for (int planes : {1, 3}) {
        const picture source = picture::waves(96, 64, planes, 100);
        for (auto [asked, set] : qualities) {
            compression run{source, 65536, asked};
            ASSERT_EQ(jpeg_compress(run.session.get()), 0);
            EXPECT_EQ(run.session->error, 0u);
            EXPECT_EQ(files_done, 1);
            EXPECT_TRUE(run.file().substr(soi) ==
                        source.cjpeg("-quality " + std::to_string(set)).substr(soi + jfif))
                << planes << " planes, quality " << asked;
        }
    }
}

TEST_F(JpegCompress, pads_to_whole_mcus_and_can_run_again)
{
    const picture source = picture::waves(100, 100, 1);
    compression run{source, 9 * MiB};  // a DMA link leads over 8 MiB, so there are two
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(jpeg_compress(run.session.get()), 0);
        const picture decoded = picture::of_jpeg(run.file());
        EXPECT_EQ(decoded.width, 100);
        ASSERT_EQ(decoded.height, 104) << "13 MCUs of 8 rows";
        EXPECT_LT(decoded.distance_to(source).mean, 3);
        EXPECT_GT(decoded.at(50, 103), 240) << "white";
    }
}

TEST_F(JpegCompress, falls_back_to_software)
{
    const picture source = picture::waves(200, 100, 3);
    compression run{source, 2048};
    EXPECT_EQ(jpeg_compress(run.session.get()), -1);  // nobody takes the pieces
    EXPECT_EQ(files_done, 0);

    run.session->notify_ready = [](jpeg_session_t *, jpeg_area_t *area) {
        pieces.append(reinterpret_cast<char *>(area->buffer), area->bytes);
        return area;
    };
    ASSERT_EQ(jpeg_compress(run.session.get()), 0);
    EXPECT_NE(run.session->error, 0u);
    EXPECT_EQ(files_done, 1);
    EXPECT_TRUE(pieces == source.cjpeg("-quality 90"));
}

TEST_F(JpegCompress, reads_no_more_than_the_source_has)
{
    compression run{picture::waves(64, 64, 3), 65536};
    jpeg_set_session_int(run.session.get(), JPEG_SESS_IMG_HEIGHT, 80);
    EXPECT_EQ(jpeg_compress(run.session.get()), -1);
    EXPECT_EQ(run.session->error, jpeg_err_short_input);
}

// --- strips

namespace {

constexpr unsigned pure_noise = 256;  // the file is larger than its pixels

struct page_case {
    const char *name;
    int width, height, planes;
    int rows;  // that the caller really supplies
    bool pad = false;
    int file_height;
    unsigned noise = 8;  // of picture::waves()

    friend void PrintTo(const page_case &c, std::ostream *out) { *out << c.name; }
};

constexpr page_case page_cases[] = {
    {.name = "whole", .width = 250, .height = 300, .planes = 3, .rows = 300, .file_height = 300},
    {.name = "lower_than_an_mcu",
     .width = 20,
     .height = 5,
     .planes = 3,
     .rows = 5,
     .file_height = 5},
    {.name = "short", .width = 100, .height = 300, .planes = 3, .rows = 101, .file_height = 101},
    {.name = "short_and_padded",
     .width = 100,
     .height = 300,
     .planes = 1,
     .rows = 101,
     .pad = true,
     .file_height = 300},
    // The codec takes 296 rows of such a page at a time.
    {.name = "short_at_the_end_of_a_pass",
     .width = 100,
     .height = 300,
     .planes = 1,
     .rows = 296,
     .file_height = 296},
    {.name = "larger_than_its_pixels",
     .width = 64,
     .height = 68,
     .planes = 1,
     .rows = 68,
     .file_height = 68,
     .noise = pure_noise},
    {.name = "short_after_the_header_has_gone",
     .width = 256,
     .height = 263,
     .planes = 1,
     .rows = 260,
     .file_height = 263,
     .noise = pure_noise},
};

}  // namespace

class JpegStrips : public jpeg_test, public testing::WithParamInterface<page_case> {};

INSTANTIATE_TEST_SUITE_P(, JpegStrips, testing::ValuesIn(page_cases));

TEST_P(JpegStrips, make_a_file_of_each_page)
{
    const page_case &c = GetParam();
    const int strip = std::min(jpeg_scan_strip_height, c.height);
    const picture source = picture::waves(c.width + 3, c.rows, c.planes, c.noise);
    for (bool software : {false, true}) {
        jpeg_session_t *session = jpeg_strip_compress_open(software);
        ASSERT_EQ(jpeg_strip_compress_init(session, c.height, strip, c.width, 300, c.planes,
                                           c.noise == pure_noise ? 100 : 90),
                  1);
        jpeg_strip_compress_set_callbacks(session, take_piece, take_last_piece);
        for (int page = 0; page < 2; ++page) {
            pieces.clear();
            files_done = 0;
            for (int y = 0; y < c.rows; y += strip)
                ASSERT_NE(jpeg_strip_compress_run(
                              session, &source.pixels[y * source.width * c.planes], source.width,
                              std::min(strip, c.rows - y), y + strip >= c.rows, c.pad),
                          0);
            jpeg_strip_compress_restart(session);
            EXPECT_EQ(files_done, 1);
            EXPECT_TRUE(pieces.starts_with(jfif_header_of_300_dpi));
            const picture decoded = picture::of_jpeg(pieces);
            EXPECT_EQ(decoded.width, c.width);
            ASSERT_EQ(decoded.height, c.file_height) << software;
            EXPECT_LT(decoded.distance_to(source).mean, 6);
            if (decoded.height > c.rows) {
                EXPECT_GT(decoded.at(0, decoded.height - 1), 250);
            }
        }
        jpeg_strip_compress_close(session);
    }
}

TEST_F(JpegCompress, hands_the_file_out_while_rows_arrive)
{
    constexpr int width = 5120, height = 4096, strip = 16;  // the codec takes 96 rows at a time
    const picture source = picture::waves(width, strip, 1);
    jpeg_session_t *session = jpeg_strip_compress_open();
    ASSERT_EQ(init_strips(session, width, height), 1);
    std::uint32_t bytes = 0;
    auto count = [&](const void *, std::uint32_t length) { bytes += length; };
    jpeg_strip_compress_set_callbacks(session, count, count);
    const std::uint32_t start = tx_time_get();
    for (int y = 0; y < height; y += strip) {
        ASSERT_EQ(jpeg_strip_compress_run(session, source.pixels.data(), width, strip,
                                          y + strip == height),
                  1);
        if (y == 0) {
            EXPECT_EQ(bytes, jfif_header_of_300_dpi.size());
        }
        if (y == height / 8) {
            EXPECT_GT(bytes, jfif_header_of_300_dpi.size());
        }
    }
    EXPECT_LT((tx_time_get() - start) * TX_MSEC_PER_TICK, 200u);
    jpeg_strip_compress_close(session);
}

TEST_F(JpegCompress, does_not_wait_for_a_picture_that_has_the_codec)
{
    const picture source = picture::waves(100, 16, 1);
    jpeg_dev_desc_t *decoder = jpeg_open(JPEG_SESS_MODE_DECODE | jpeg_open_wait);
    jpeg_session_t *session = jpeg_strip_compress_open();
    ASSERT_EQ(init_strips(session, source.width, source.height), 1);
    std::uint32_t bytes = 0;
    auto count = [&](const void *, std::uint32_t length) { bytes += length; };
    jpeg_strip_compress_set_callbacks(session, count, count);
    EXPECT_EQ(jpeg_strip_compress_run(session, source.pixels.data(), source.width, 8, false), 1);
    EXPECT_EQ(bytes, jfif_header_of_300_dpi.size()) << "clients wait for the header";
    EXPECT_EQ(jpeg_strip_compress_run(session, source.pixels.data(), source.width, 8, true), 1);
    jpeg_strip_compress_close(session);
    jpeg_hw_close(decoder);
}

TEST_F(JpegCompress, closes_a_strip_compressor_at_any_time)
{
    const picture source = picture::waves(100, 16, 1);
    for (int strips : {0, 1, 19}) {
        jpeg_session_t *session = jpeg_strip_compress_open();
        constexpr int height = 310;
        EXPECT_EQ(init_strips(session, source.width, height, 2), 0) << "neither grey nor RGB";
        EXPECT_EQ(jpeg_strip_compress_run(session, source.pixels.data(), source.width,
                                          source.height, false),
                  0);
        ASSERT_EQ(init_strips(session, source.width, height), 1);
        for (int i = 0; i < strips; ++i)
            EXPECT_EQ(jpeg_strip_compress_run(session, source.pixels.data(), source.width,
                                              source.height, false),
                      1);
        jpeg_strip_compress_close(session);
    }
}
