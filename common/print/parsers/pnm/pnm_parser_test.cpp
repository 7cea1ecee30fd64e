/*
 * Sends PNM jobs through the whole printer and looks at what they leave behind. A job is an image
 * wrapped in PJL, and several of them can go out as one stream. Once the printer is idle, two of
 * the tests read the numbered JPEG files back from the RAM region, and the third reads the I/O
 * timeout.
 */
#include "common/print/parsers/pnm/pnm_parser.h"

#include "common/files/whole_files/files.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/print/parsers/support/documents_fixture.h"
#include "common/system/pipes/host_fixture.h"
#include "common/system/platform/platform.h"
#include "ports/filesystem/fs_init.h"
#include "testing/printer_fixture.h"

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
        // Position 3 is just behind the "P5\n" or "P6\n", so each image also has a header comment
        // to be skipped.
        return exit_language + "@PJL ENTER LANGUAGE=PNM\n" + pnm.insert(3, "# comment\n") +
               exit_language;
    }

    static std::string read(const std::string &path)
    {
        char *bytes = nullptr;
        std::uint64_t size = 0;
        readfile_into_ram(path.c_str(), &bytes, &size);
        const mem_owner<char> owner{bytes};
        // The string copies the bytes before `owner` frees them. If nothing was read, the pointer
        // is still null and the result is empty.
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
    // A row takes 3000 bytes, so 1 MiB holds 349 rows, and 336 is the last multiple of 16 below
    // that.
    EXPECT_EQ(saved(1).height, 336);  // a strip has whole rows of 16 pixels, and at most 1 MiB
    EXPECT_LT(saved(1).distance_to(source).mean, 2);
    EXPECT_EQ(saved(2).height, 4);  // the rest, in software: too few rows for the codec
    EXPECT_EQ(saved(3).height, 0);
}

TEST_F(PnmParser, passes_over_what_it_cannot_use)
{
    const picture source = picture::waves(16, 8, 1);
    // No width, far too many pixels, and no PNM at all: none of these may take a file number, so
    // the good image behind them is still number 1.
    send(job("P5\n0 4\n255\n") + job("P6\n999999 999999\n255\n") + job(std::string(200, 'x')) +
         job(source.pnm()));
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(saved(1).width, 16);
}

TEST_F(PnmParser, restores_the_io_timeout)
{
    plat_set_io_timeout(77);
    // One job that prints and one that is refused, so both ways out of the parser have to put the
    // timeout back.
    send(job(picture::waves(16, 8, 1).pnm()) + job("P5\n0 4\n255\n"));
    ASSERT_TRUE(wait_until_idle());
    std::uint16_t seconds;
    plat_get_io_timeout(&seconds);
    EXPECT_EQ(seconds, 77);
}
