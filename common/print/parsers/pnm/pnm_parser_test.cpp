#include "common/print/parsers/pnm/pnm_parser.h"

#include "common/base/debug/logger.h"
#include "common/devices/jpeg/jpeg_dumps.h"
#include "common/files/whole_files/files.h"
#include "common/imaging/jpeg/jpeg_compress.h"
#include "common/imaging/jpeg/jpeg_decompress.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/print/parsers/pnm/pnm_aids.h"
#include "common/print/parsers/support/documents_fixture.h"
#include "common/system/pipes/host_fixture.h"
#include "common/system/platform/platform.h"
#include "ports/filesystem/fs_init.h"
#include "testing/printer_test.h"

class PnmParser : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        file_system_wait_until_ready();
        ASSERT_EQ(file_system_init_ram_storage("Region1"), 0);
        jpeg_pnm_parser_init();
    }

    static std::string job(std::string pnm)
    {
        return exit_language + "@PJL ENTER LANGUAGE=PNM\n" + pnm.insert(3, "# comment\n") +
               exit_language;
    }

    static std::string read(const std::string &path)
    {
        char *bytes = nullptr;
        std::uint64_t size = 0;
        readfile_into_ram(path.c_str(), &bytes, &size);
        const mem_owner<char> owner{bytes};
        return bytes ? std::string{bytes, size} : "";
    }

    static picture saved(int number)
    {
        const std::string file = read("/Region1/enc." + std::to_string(number) + ".jpg");
        return file.empty() ? picture{} : picture::of_jpeg(file);
    }
};

TEST_F(PnmParser, makes_a_file_of_each_strip)
{
    constexpr int colors = 3, little_noise = 1;
    const picture source = picture::waves(1000, 340, colors, little_noise);
    send(job(source.pnm()));
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(saved(1).height, 336);  // a strip has whole rows of 16 pixels, and at most 1 MiB
    EXPECT_LT(saved(1).distance_to(source).mean, 2);
    EXPECT_EQ(saved(2).height, 4);  // the rest, in software: too few rows for the codec
    EXPECT_EQ(saved(3).height, 0);
}

TEST_F(PnmParser, passes_over_what_it_cannot_use)
{
    const picture source = picture::waves(16, 8, 1);
    send(job("P5\n0 4\n255\n") + job("P6\n999999 999999\n255\n") + job(std::string(200, 'x')) +
         job(source.pnm()));
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(saved(1).width, 16);
}

TEST_F(PnmParser, restores_the_io_timeout)
{
    plat_set_io_timeout(77);
    send(job(picture::waves(16, 8, 1).pnm()) + job("P5\n0 4\n255\n"));
    ASSERT_TRUE(wait_until_idle());
    std::uint16_t seconds;
    plat_get_io_timeout(&seconds);
    EXPECT_EQ(seconds, 77);
}

// With every log line on, since nothing else runs their formats.
TEST_F(PnmParser, aids_take_a_square_through_encoder_and_decoder)
{
    logger_set_module_level(LOG_JPEG, LOG_ALL | LOG_DEBUG);
    constexpr int side = 32, mcu = 8, grey = 1, packing = 0, quality = 99;
    int size = 0;
    const mem_owner<std::uint8_t> square{generate_square_img(side, &size)};
    ASSERT_EQ(size, side * side);
    const dma_buffer file{4096}, rows{size};
    jpeg_session_owner encoder{jpeg_create_session(nullptr, JPEG_SESS_MODE_ENCODE)};
    jpeg_set_image_format(encoder.get(), side, side, mcu, mcu, grey, packing, quality);
    jpeg_set_src_buffer(encoder.get(), square.get(), size);
    jpeg_set_dst_buffer(encoder.get(), file.get(), file.size);
    ASSERT_EQ(jpeg_compress(encoder.get()), 0);
    EXPECT_EQ(jpeg_get_session_status(encoder.get(), nullptr), 0);
    jpeg_detach_session(encoder.get());

    jpeg_session_owner model{jpeg_create_session(nullptr, JPEG_SESS_MODE_DECODE)};
    model->notify_done = decoder_done_cb;
    jpeg_session_owner decoder{jpeg_clone_session(model.get())};
    ASSERT_EQ(jpeg_read_header(decoder.get(), {file.get(), std::size_t(file.size)}), 0);
    jpeg_show_info(&decoder->info);
    jpeg_set_session_strip(decoder.get(), jpeg_create_strip(side, grey, side, file.get(), file.size,
                                                            rows.get(), size));
    ASSERT_EQ(jpeg_decompress(decoder.get()), size);

    const std::string pixels =
        run_host_tool("pamtopnm | tail -c " + std::to_string(size), read("/Region1/dec.2nd.pnm"));
    const picture decoded{side, side, grey, pixels};
    const picture source{side, side, grey, std::string{as_text({square.get(), std::size_t(size)})}};
    EXPECT_LE(decoded.distance_to(source).largest, 2);
}
