/*
 * Drives the jpg2pdf shell command and the functions behind it with small pictures, and has the
 * host's PDF tools read the documents that result. SetUp() writes the input files; the tests wrap
 * them, unwrap them or damage the document in between. Images must come back byte for byte,
 * because JPEG data is embedded unchanged. Some checks pin exact offsets and sizes, so a change to
 * the writer's texts must be matched here.
 */
#include "common/imaging/pdf/jpg2pdf.h"

#include "common/base/shell/cmd.h"
#include "common/files/syscalls/gloss.h"
#include "common/files/ufs/files_fixture.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/imaging/pdf/pdf_fixture.h"
#include "testing/command.h"

using testing::AllOf;
using testing::HasSubstr;

namespace {

// The images, one after the other.
std::string checked_images(const std::string &document)
{
    // A document that qpdf rejects yields no images, so the caller's comparison fails. pdfimages
    // -j saves JPEG data as it is, in numbered files that the pattern joins in order.
    return run_pdf_tool(document,
                        "qpdf --check in.pdf >/dev/null && pdfimages -j in.pdf x && cat x-*.jpg");
}

}  // namespace

class Jpg2Pdf : public files_test {
protected:
    void SetUp() override
    {
        files_test::SetUp();
        cmd_init();
        jpg2pdf_cmd_init();
        gloss_mkdir("/tmp/in", 0777);
        gloss_mkdir("/tmp/out", 0777);
        write("/tmp/in/a.JPG", grey);
        // This file has a JPEG's ending but not its content, and the next one the reverse. The
        // content must decide.
        write("/tmp/in/notes.jpe", "text");
        write("/tmp/b (1).png", color);
    }

    const std::string grey = picture::waves(640, 480, 1).cjpeg();
    const std::string color = picture::waves(100, 75, 3).cjpeg("-progressive");
};

TEST_F(Jpg2Pdf, wraps_and_unwraps_files)
{
    // Messages follow the order of the arguments, and neither a missing path nor a file that is no
    // JPEG may stop the images after it.
    EXPECT_THAT(
        run_command("jpg2pdf wrap /tmp/d.pdf {/tmp/in,/tmp/none,/tmp/in/notes.jpe,/tmp/b (1).png}"),
        HasSubstr("Added image to PDF: a.JPG\n"
                  "input source file or directory (/tmp/none) does not exist\n"
                  "failed to wrap image to PDF (/tmp/in/notes.jpe)(PDF_INVALID_FILE_ERROR )"));
    EXPECT_TRUE(checked_images(read("/tmp/d.pdf")) == grey + color);
    EXPECT_THAT(run_command("jpg2pdf stats /tmp/d.pdf"),
                HasSubstr("(2) [ b (1).png ] size (bytes) = " + std::to_string(color.size())));

    run_command("jpg2pdf unwrap /tmp/d.pdf /tmp/out");
    EXPECT_TRUE(read("/tmp/out/a.JPG") == grey);
    // The parentheses went through the octal escapes of print_name() and back through copy_name().
    EXPECT_TRUE(read("/tmp/out/b (1).png.jpg") == color);
    // With an image number, counted from 1, the last path is the file to write and not a folder.
    run_command("jpg2pdf unwrap /tmp/d.pdf /tmp/second 2");
    EXPECT_TRUE(read("/tmp/second") == color);
    EXPECT_THAT(run_command("jpg2pdf unwrap /tmp/d.pdf /tmp/third 3"),
                HasSubstr("only has (2) images"));
    EXPECT_THAT(run_command("jpg2pdf unwrap /tmp/d.pdf /tmp/out 2x"), HasSubstr("Usage"));
    EXPECT_THAT(run_command("jpg2pdf wrap /tmp/e.pdf /tmp/none"), HasSubstr("Deleting pdf file"));
    EXPECT_THAT(list("/tmp"), Not(HasSubstr("e.pdf")));
}

TEST_F(Jpg2Pdf, sends_a_document_while_it_grows)
{
    std::string document;
    auto take = [&document](byte_span bytes) {
        document += as_text(bytes);
        return true;
    };
    mem_owner<pdf_buf_id_t> pdf{jpg2pdf_wrap_init_buf(take)};
    EXPECT_TRUE(document.starts_with("%PDF-1.7"));
    jpg2pdf_wrap_append_buf(grey.data(), grey.size(), pdf.get());
    ASSERT_EQ(jpg2pdf_wrap_add_image_buf(640, 480, pdf_grey, 0, pdf.get()), 0);
    // The texts before the first image are always the same, so its objects keep their offsets.
    EXPECT_EQ(document.find("4 0 obj"), 154u);
    EXPECT_EQ(document.find("6 0 obj"), 420u);
    // 480 * 612 / 640 = 459 points high, and 396 - 229 = 167 from the bottom.
    EXPECT_THAT(document, HasSubstr("612 0 0 459 0 167 cm"));
    EXPECT_TRUE(document.ends_with("endobj\r\n"));

    const std::uint32_t free_before = mem_get_free_size();
    // One byte more than half of the blocks hold, so three appends exceed the room. What comes
    // after the overflow must be ignored too.
    const std::string too_long(jpg2pdf_block_size * (jpg2pdf_most_blocks / 2) + 1, 'x');
    for (int i = 0; i < 3; ++i)
        jpg2pdf_wrap_append_buf(too_long.data(), too_long.size(), pdf.get());
    // A refused image writes nothing into the document, so the next page can still follow.
    EXPECT_EQ(jpg2pdf_wrap_add_image_buf(1, 1, pdf_ycbcr, 0, pdf.get()),
              PDF_IMG_PAGE_CREATION_ERROR);
    EXPECT_EQ(mem_get_free_size(), free_before);

    // A noisy page of 600 dpi has some 20 MB.
    const std::string noisy = color + std::string(20'000'000, '\0');
    jpg2pdf_wrap_append_buf(noisy.data(), 1000, pdf.get());
    jpg2pdf_wrap_append_buf(noisy.data() + 1000, noisy.size() - 1000, pdf.get());
    // 100 pixels at 300 dpi are 100 * 72 / 300 = 24 points, and 75 pixels are 18.
    ASSERT_EQ(jpg2pdf_wrap_add_image_buf(100, 75, pdf_ycbcr, 300, pdf.get()), 0);
    ASSERT_EQ(jpg2pdf_wrap_close_buf(pdf.get()), 0);
    EXPECT_TRUE(checked_images(document) == grey + noisy);
    EXPECT_THAT(run_pdf_tool(document, "pdfinfo -l 2 in.pdf"),
                AllOf(HasSubstr("Page    1 size:  612 x 792 pts"),
                      HasSubstr("Page    2 size:  24 x 18 pts")));

    // Must come first, since the new document's start arrives while jpg2pdf_wrap_init_buf() runs.
    document.clear();
    pdf.reset(jpg2pdf_wrap_init_buf(take));
    jpg2pdf_wrap_close_buf(pdf.get());
    // 154 bytes up to the catalog's end, 59 for the empty pages tree, 100 for the table and 75 for
    // the trailer.
    EXPECT_EQ(document.size(), 388u) << "a document without pages is always the same";
}

TEST_F(Jpg2Pdf, fits_images_to_the_page)
{
    // An image's width and height, then its placement: width, height, x, y.
    const struct {
        std::uint32_t image_width, image_height;
        pdf_placement expected;
    } cases[] = {{2550, 3300, {612, 792, 0, 0}},
                 {2480, 3508, {560, 792, 26, 0}},
                 {300, 400, {300, 400, 156, 196}},
                 {3508, 2480, {612, 432, 0, 180}}};
    for (const auto &[image_width, image_height, expected] : cases) {
        const pdf_placement place = jpg2pdf_fit_image(image_width, image_height);
        EXPECT_EQ(std::tie(place.width, place.height, place.x, place.y),
                  std::tie(expected.width, expected.height, expected.x, expected.y));
    }
}

TEST_F(Jpg2Pdf, shows_cmyk_in_its_colours)
{
    write("/tmp/red.jpg",
          run_host_tool("gs -q -dBATCH -dNOPAUSE -sDEVICE=jpegcmyk -g16x16 -sOutputFile=- -",
                        "0 1 1 0 setcmykcolor clippath fill showpage"));
    run_command("jpg2pdf wrap /tmp/d.pdf /tmp/red.jpg");
    // At 72 dpi a pixel is a point. The 16 x 16 image is centred, from 306 - 8 = 298 and 396 - 8 =
    // 388, so this cut lies wholly inside it.
    const picture middle = picture::of_jpeg(
        run_pdf_tool(read("/tmp/d.pdf"), "pdftoppm -r 72 -x 302 -y 392 -W 8 -H 8 in.pdf | cjpeg"));
    EXPECT_GT(middle.at(4, 4, 0), 200);
    EXPECT_LT(middle.at(4, 4, 1), 60);
}

TEST_F(Jpg2Pdf, reports_a_full_volume)
{
    int error = 0;
    pdf_id_t *pdf = jpg2pdf_wrap_init("/tmp/d.pdf", &error);
    // The limit only ends the loop if the volume never fills; `error` is then still 0 and the
    // check below fails.
    for (int page = 0; page < 10000 && error == 0; ++page)
        error = jpg2pdf_wrap_add_image_file("/tmp/in/a.JPG", pdf);
    EXPECT_EQ(error, PDF_IMG_PAGE_CREATION_ERROR);
    EXPECT_EQ(jpg2pdf_wrap_close(pdf), PDF_FILE_CREATION_ERROR);
}

TEST_F(Jpg2Pdf, trusts_no_document)
{
    write("/tmp/1234567.jpg", color);
    run_command("jpg2pdf wrap /tmp/d.pdf /tmp/1234567.jpg");
    const std::string good = read("/tmp/d.pdf");
    // Writes `to` over the document's bytes from the last `from` on, so that nothing else moves.
    auto overwrite = [&](const std::string &from, const std::string &to) {
        // Replaces as many bytes as `to` has, so a longer `to` also covers the digits behind
        // `from`. The last /Length is the image's, not the drawing's.
        write("/tmp/d.pdf", std::string{good}.replace(good.rfind(from), to.size(), to));
    };
    // One page makes 4 + 3 = 7 objects, and two would need 10. 4000000007 still fits 32 bits, so
    // only the comparison with the file's size refuses it.
    const std::tuple<const char *, const char *, int> cases[] = {
        {"JPG2PDF", "JPG2PDX", PDF_INVALID_FILE_ERROR},
        {"/Count 1", "/Count 2", PDF_MEDIA_FORMAT_ERROR},
        {"0 0000000007", "0 4000000007", PDF_MEDIA_FORMAT_ERROR},  // the number of objects
        {"/Length ", "/Length 999999", PDF_MEDIA_FORMAT_ERROR},
        {"startxref\r\n", "startxref\r\n9", PDF_MEDIA_FORMAT_ERROR},
    };
    for (auto [from, to, expected] : cases) {
        overwrite(from, to);
        int error = 0;
        EXPECT_EQ(jpg2pdf_unwrap_init("/tmp/d.pdf", &error), nullptr) << to;
        EXPECT_EQ(error, expected) << to;
    }
    // Both names have 11 characters. \057 decodes to a slash, which makes ../x.jpg, and the
    // command must keep only the part after the last slash.
    overwrite("1234567.jpg", "..\\057x.jpg");
    EXPECT_THAT(run_command("jpg2pdf unwrap /tmp/d.pdf /tmp/out"),
                HasSubstr("saved as /tmp/out/x.jpg"));
}
