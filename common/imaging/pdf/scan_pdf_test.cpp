/*
 * Runs PDF_ToFile() on JPEG files made by the fixtures, then checks the document's text, has
 * outside PDF tools read it, and lists what is left in /tmp. The failing cases cover a missing
 * page and a full volume.
 */
#include "common/imaging/pdf/scan_pdf.h"

#include "common/files/ufs/files_fixture.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/imaging/pdf/pdf_fixture.h"

using testing::HasSubstr;

class ScanPdf : public files_test {};

TEST_F(ScanPdf, has_each_file_unchanged_on_a_page_of_its_true_size)
{
    const std::string grey = picture::waves(2480, 3508, 1).page_file(300),
                      color = picture::waves(640, 480, 3).page_file(75);
    write("/tmp/1.jpg", grey);
    write("/tmp/2.jpg", color);
    ASSERT_EQ(PDF_ToFile({{"/tmp/1.jpg", "/tmp/2.jpg"}}, "/tmp/d.pdf"), 0);
    EXPECT_EQ(list("/tmp"), "d.pdf ");

    const std::string document = read("/tmp/d.pdf");
    EXPECT_TRUE(document.starts_with("%PDF-1.3\r\n%\xFF---\xFF\r\n\r\n2 0 obj\r\n"));
    // The first page is an A4 sheet of 595.2 by 841.92 points.
    EXPECT_THAT(document, HasSubstr("/MediaBox[0 0 595 841]"));
    EXPECT_THAT(document, HasSubstr("\r\n 595.20 0 0 841.92 0 0 cm \r\n"));
    // Five objects for a page, with the page second among them, give 3 and 8.
    EXPECT_THAT(document, HasSubstr("/Kids [3 0 R 8 0 R] /Count 2"));
    EXPECT_THAT(document, HasSubstr("/Root 12 0 R /Size 13"));
    EXPECT_THAT(run_pdf_tool(document, "qpdf --check in.pdf 2>&1"),
                HasSubstr("No syntax or stream encoding errors"));
    // With -j, pdfimages takes out JPEG data as it is stored, so the joined files must equal the
    // input byte for byte.
    EXPECT_TRUE(run_pdf_tool(document, "pdfimages -j in.pdf x && cat x-*.jpg") == grey + color);
}

TEST_F(ScanPdf, is_not_there_when_a_page_is_missing_or_the_volume_is_full)
{
    const std::string page = picture::waves(640, 480, 3).page_file(75);
    write("/tmp/1.jpg", page);
    EXPECT_EQ(PDF_ToFile({{"/tmp/1.jpg", "/tmp/2.jpg"}}, "/tmp/d.pdf"), -1);
    // The first page was already in the document when the second turned out missing, so its file
    // is gone, too.
    EXPECT_EQ(list("/tmp"), "");

    write("/tmp/1.jpg", page);
    // Leaves 4 KiB of the volume's 64 MiB.
    write("/tmp/filler", std::string(64 * MiB - page.size() - 4096, ' '));
    EXPECT_EQ(PDF_ToFile({{"/tmp/1.jpg"}}, "/tmp/d.pdf"), -1);
    // Here copying the page itself failed, so its file is still there.
    EXPECT_EQ(list("/tmp"), "1.jpg filler ");
}
