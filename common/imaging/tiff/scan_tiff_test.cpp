/*
 * Converts generated JPEG files with Net_Scan_Jpg_to_Tif() and has Pillow decode the result, to
 * compare it with the original picture. The failing cases check that the JPEG file stays and no
 * TIFF file appears.
 */
#include "common/imaging/tiff/scan_tiff.h"

#include "common/files/ufs/files_fixture.h"
#include "common/imaging/jpeg/jpeg_fixture.h"

namespace {

// The TIFF file goes in through standard input and comes back as a PNM picture. The script itself
// insists on 300 dpi in both directions.
picture shown_by_pillow(const std::string &tiff)
{
    return picture::of_pnm(run_host_tool(
        "/usr/bin/python3 -c 'import io, sys; from PIL import Image; "
        "page = Image.open(io.BytesIO(sys.stdin.buffer.read())); "
        "assert page.info[\"dpi\"] == (300, 300); page.save(sys.stdout.buffer, \"ppm\")'",
        tiff));
}

}  // namespace

class ScanTiff : public files_test {};

TEST_F(ScanTiff, shows_the_picture_of_the_jpeg_file)
{
    // Grey and colour pages differ in the header: in the bits of the samples and the place of the
    // program's name.
    for (int planes : {1, 3}) {
        const picture page = picture::waves(200, 100, planes);
        const std::string jpeg = page.page_file(300);
        write("/tmp/1.jpg", jpeg);
        ASSERT_EQ(Net_Scan_Jpg_to_Tif("/tmp/1.jpg", "/tmp/1.tiff"), 0);
        EXPECT_EQ(list("/tmp"), "1.tiff ");
        const std::string tiff = read("/tmp/1.tiff");
        constexpr std::size_t jpeg_offset = 320;
        EXPECT_TRUE(tiff.substr(jpeg_offset) == jpeg);
        const picture shown = shown_by_pillow(tiff);
        EXPECT_EQ(shown.planes, planes);
        EXPECT_EQ(shown.width, 200);
        EXPECT_EQ(shown.height, 100);
        // JPEG loses some detail, so the pictures can only be close.
        EXPECT_LT(shown.distance_to(page).mean, 6);
    }
}

TEST_F(ScanTiff, is_not_there_when_it_would_not_be_whole)
{
    write("/tmp/1.jpg", "text");
    EXPECT_EQ(Net_Scan_Jpg_to_Tif("/tmp/1.jpg", "/tmp/1.tiff"), -1);
    EXPECT_EQ(list("/tmp"), "1.jpg ");

    const std::string jpeg = picture::waves(200, 100, 3).page_file(300);
    write("/tmp/1.jpg", jpeg);
    // Leaves 4 KiB of the volume's 64 MiB.
    write("/tmp/filler", std::string(64 * MiB - jpeg.size() - 4096, ' '));
    // The TIFF file needs room for a second copy of the JPEG data, and the filler has left too
    // little.
    EXPECT_EQ(Net_Scan_Jpg_to_Tif("/tmp/1.jpg", "/tmp/1.tiff"), -1);
    EXPECT_EQ(list("/tmp"), "1.jpg filler ");
}
