// The generators' common behaviour, and those for JBIG and the MIP.
#include <random>

#include "common/base/memory/heap.h"
#include "common/devices/jbig/jbig.h"
#include "common/imaging/generators/generator_fixture.h"
#include "common/system/jobs/job_classes.h"
#include "testing/big_endian.h"
#include "testing/command.h"
#include "testing/host_tool.h"

using testing::ElementsAre;

namespace {

picture random_dots(std::uint32_t width, std::uint32_t rows, std::uint32_t depth = 1)
{
    std::minstd_rand random{width};
    return make_picture(PLANAR_K, width, rows, depth, [&](auto, auto) { return random() >> 8; });
}

std::string as_pbm(const picture &image)
{
    return "P4\n" + std::to_string(image.width) + ' ' + std::to_string(image.rows) + '\n' +
           image.bytes;
}

std::string jbig_header(const compression_info_t &info)
{
    const auto &jbig = info.comp_details.jbig;
    std::string header{0, 0, 1, 0};  // one layer of one plane
    for (std::uint32_t word : {jbig.XD, jbig.Yd, jbig.L0, jbig.options})
        header += big_endian(word);
    return header;
}

}  // namespace

class Generators : public generator_test {
protected:
    // Sends the image as JBIG code, in pieces of `cut` bytes. The code uses the two-line template,
    // which the compress generator doesn't.
    void send_coded_page(const picture &image, std::size_t cut, std::size_t bytes_lost = 0)
    {
        constexpr std::uint32_t stripe_rows = 128;
        std::string code = run_host_tool("pbmtojbg -q -o 0 -s " + std::to_string(stripe_rows) +
                                             " -p " + std::to_string(JBIG_OPTION_LRLTWO),
                                         as_pbm(image))
                               .substr(jbig_header_size);
        code.resize(code.size() - bytes_lost);
        compression_info_t info{.comp_type = COMPTYPE_JBIG};
        info.comp_details.jbig = {
            .XD = image.width, .Yd = image.rows, .L0 = stripe_rows, .options = JBIG_OPTION_LRLTWO};
        begin_page(image);
        for (std::size_t at = 0; at < code.size(); at += cut)
            send_band(image, image.rows, code.substr(at, cut), at + cut >= code.size(), info);
        end_page();
    }
};

TEST_F(Generators, drop_messages_that_come_without_a_job)
{
    picture image = random_dots(64, 4);
    pass(GEN_COMPRESS_ID, image, 4);
    tell(MSG_JOBPAGESTART, page_data_create(print_mlimiter()));
    send_strips(image, 4);
    tell(MSG_JOBEND);

    begin_job(GEN_COMPRESS_ID);
    send_strips(image, 4);  // outside a page
    tell(MSG_CONTPRINT);
    end_job();
    EXPECT_THAT(got.messages, ElementsAre(MSG_JOBSTART, MSG_CONTPRINT, MSG_JOBEND));
}

TEST_F(Generators, compress_what_jbgtopbm_reads)
{
    for (const picture &image : {random_dots(8, 1), random_dots(16, 3), random_dots(1000, 300)}) {
        std::string code = pass(GEN_COMPRESS_ID, image, image.rows).bytes;
        ASSERT_EQ(got.bands.size(), 1u);
        EXPECT_TRUE(run_host_tool("jbgtopbm", jbig_header(got.bands[0].compression_info) + code)
                        .ends_with(image.bytes));
    }
}

// Pages may wait for hours, and meanwhile others want the memory beside them in large pieces.
TEST_F(Generators, leave_no_holes_between_the_bands_that_wait)
{
    std::minstd_rand random{1};
    auto byte = [&] { return random() >> 8; };
    // A picture's dots: coded, they take two thirds of their room.
    const picture image = make_picture(
        PLANAR_K, 4864, 1024, 1, [&](auto, auto) { return byte() & byte() & (byte() | byte()); });
    auto bytes_in_holes = [] {
        heap_mallinfo heap = mspace_mallinfo(print_mlimiter()->ms);
        return heap.fordblks - heap.keepcost;
    };
    const std::uint32_t before = bytes_in_holes();
    begin_job(GEN_COMPRESS_ID);
    for (int i = 0; i < 10; ++i) {
        begin_page(image);
        send_strips(image, 64);
        end_page();
    }
    board.run_for(10s);
    EXPECT_LT(bytes_in_holes(), before + 64 * KiB);
    end_job();
    EXPECT_EQ(got.bands.size(), 10 * image.rows / 64);
}

TEST_F(Generators, abort_a_job_whose_band_cannot_be_compressed)
{
    constexpr std::uint32_t too_wide = 80000;  // the JBIG block takes up to 65536 dots a row
    pass(GEN_COMPRESS_ID, random_dots(too_wide, 2), 2);
    EXPECT_THAT(got.messages,
                ElementsAre(MSG_JOBSTART, MSG_JOBPAGESTART, MSG_JOBPLANESTART, MSG_JOBABORT));
}

TEST_F(Generators, decompress_into_bands_of_256_rows)
{
    picture image = random_dots(200, 600);
    for (std::size_t cut : {100, 7000, 100000}) {
        begin_job(GEN_DECOMPRESS_ID);
        send_coded_page(image, cut);
        end_job();
        EXPECT_TRUE(got.planes[COLOR_BLACK].bytes == image.bytes) << cut;
        ASSERT_EQ(got.bands.size(), 3u);
        EXPECT_EQ(got.bands[2].geometry.rows, image.rows - 2 * 256);
        EXPECT_TRUE(got.bands[2].LastData);
    }
}

TEST_F(Generators, abort_a_job_at_a_page_that_is_cut_short)
{
    picture image = random_dots(200, 100);
    begin_job(GEN_DECOMPRESS_ID);
    send_coded_page(image, 1000);
    send_coded_page(image, 1000, 500);
    send_coded_page(image, 1000);
    end_job();
    EXPECT_EQ(std::ranges::count(got.messages, MSG_JOBPAGEEND), 1);
    EXPECT_EQ(got.messages.back(), MSG_JOBABORT);

    begin_job(GEN_DECOMPRESS_ID);
    send_coded_page(image, 1000);
    end_job();
    EXPECT_EQ(got.messages.back(), MSG_JOBEND);
}

TEST_F(Generators, pass_dots_through_the_mip_two_rows_late)
{
    picture image = random_dots(100, 30, 2);
    EXPECT_TRUE(pass(GEN_MIP_ID, image, 10).bytes == image.bytes);
    ASSERT_EQ(got.bands.size(), 3u);
    EXPECT_THAT((std::array{got.bands[0].geometry.rows, got.bands[1].geometry.rows,
                            got.bands[2].geometry.rows}),
                ElementsAre(8, 10, 12));
    EXPECT_TRUE(pass(GEN_MIP_ID, image, 1).bytes == image.bytes);
    // After a plane's only strip, two more rows come out.
    EXPECT_TRUE(pass(GEN_MIP_ID, image, 30).bytes ==
                image.bytes + std::string(2 * image.row_bytes(), 0));
}

TEST_F(Generators, let_others_start_a_page_after_the_mip_has_lost_its_job)
{
    picture image = random_dots(100, 30, 2);
    for (AGMSG ending : {MSG_JOBABORT, MSG_CANCELJOB}) {
        begin_job(GEN_MIP_ID);
        begin_page(image);
        send_strips(image, 10, 10);
        end_job(ending);
        picture dots = pass(GEN_PIPP_PIPR_ID, image, 10,
                            [](PAGE_DATA &page) { page.DocType = e_ZJS_DOCUMENT; });
        EXPECT_TRUE(dots.bytes == image.bytes);
    }
}

TEST_F(Generators, switch_error_diffusion_for_hosts_on_and_off)
{
    const job_class_t &print_class = *sjm_find_job_class(ejob_PrintIO);
    const int usual_resources = print_class.resource_count;
    // On, hosts' pages pass PIPP and PIPR before they are compressed and printed. A second "on"
    // changes nothing.
    run_command("image_pipe ued_print 1");
    run_command("image_pipe ued_print 1");
    expect_memory_as_now();  // the shell keeps its context
    EXPECT_THAT(run_command("image_pipe ued_print on"), testing::HasSubstr("Must specify a value"));
    EXPECT_EQ(print_class.resources[1], resource_compress);
    EXPECT_EQ(pass(GEN_PIPP_PIPR_ID, {GREY_TONER, 8, 1, 8, "12345678"}, 1).depth, 1u);
    run_command("image_pipe ued_print 0");
    EXPECT_EQ(print_class.resource_count, usual_resources);
}
