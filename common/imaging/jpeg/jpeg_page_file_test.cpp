/*
 * Runs whole, short and abandoned pages through jpeg_page_file. The fixture feeds a picture in
 * strips, as a scan does; the tests then decode the file, or list the directory to see that none
 * was left behind.
 */
#include "common/imaging/jpeg/jpeg_page_file.h"

#include "common/files/ufs/files_fixture.h"
#include "common/imaging/jpeg/jpeg_fixture.h"

constexpr char path[] = "/tmp/page.jpg";
constexpr jpeg_page_file::format grey_page = {
    .width = 208, .height = 100, .planes = 1, .dpi = 300, .quality = 90};

class JpegPageFile : public files_test {
protected:
    void SetUp() override
    {
        files_test::SetUp();
        jpegdrvr_init();
    }

    bool add(const picture &source)
    {
        // 100 rows make six strips of 16 and one of 4, which starts at y = 96 and is the last as
        // 96 + 16 >= 100. The result of the last call is enough, because add_rows() keeps failing
        // after a failure.
        constexpr int strip_rows = 16;
        bool is_well = true;
        for (int y = 0; y < source.height; y += strip_rows)
            is_well = page.add_rows(source.pixels.data() + y * source.width * source.planes,
                                    source.width, std::min(strip_rows, source.height - y),
                                    y + strip_rows >= source.height);
        return is_well;
    }

    jpeg_page_file page;
};

TEST_F(JpegPageFile, has_the_resolution_and_the_picture_without_its_padding)
{
    for (int planes : {1, 3}) {
        const picture source = picture::waves(208, 100, planes);
        jpeg_page_file::format format = grey_page;
        // The rows stay 208 pixels long, so 7 at the end of each have to be cut off.
        format.width = 201;
        format.planes = planes;
        ASSERT_TRUE(page.begin(path, format));
        ASSERT_TRUE(add(source));
        ASSERT_TRUE(page.end());
        const std::string file = read(path);
        EXPECT_TRUE(file.starts_with(jfif_header_of_300_dpi));
        const picture scanned = picture::of_jpeg(file);
        EXPECT_EQ(scanned.width, 201);
        EXPECT_EQ(scanned.height, 100);
        EXPECT_LT(scanned.distance_to(source).mean, 4);
    }
}

TEST_F(JpegPageFile, pads_a_short_page)
{
    jpeg_page_file::format format = grey_page;
    format.height = 400;
    ASSERT_TRUE(page.begin(path, format));
    // The last strip comes after 100 of 400 rows, so 300 white ones are added.
    ASSERT_TRUE(add(picture::waves(208, 100, 1)));
    ASSERT_TRUE(page.end());
    EXPECT_EQ(picture::of_jpeg(read(path)).height, 400);
}

TEST_F(JpegPageFile, leaves_nothing_of_a_page_that_is_not_whole)
{
    ASSERT_TRUE(page.begin(path, grey_page));
    EXPECT_FALSE(page.end()) << "no rows";
    EXPECT_EQ(list("/tmp"), "");

    ASSERT_TRUE(page.begin(path, grey_page));
    page.drop();
    EXPECT_EQ(list("/tmp"), "");

    write("/tmp/filler", std::string(64 * MiB, ' '));  // fills the volume
    EXPECT_FALSE(page.begin(path, grey_page));
    page.drop();
    // Frees 2048 bytes, with which begin() succeeds but the whole file doesn't fit.
    ASSERT_EQ(ufs_truncate(nullptr, "/tmp/filler", 64 * MiB - 2048), 0);
    ASSERT_TRUE(page.begin(path, grey_page));
    // If adding rows fails already, end() isn't called, and the drop() below deletes the file.
    EXPECT_FALSE(add(picture::waves(208, 100, 1)) && page.end());
    page.drop();
    EXPECT_EQ(list("/tmp"), "filler ");
}
