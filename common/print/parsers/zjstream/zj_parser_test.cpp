/*
 * Feeds the parser ZjStream jobs assembled in memory and checks what arrives at the recorder.
 * send() delivers a whole job, while the tests of a silent host keep the pipe open after the last
 * byte. summary() gives the number of pages of each job, with "!" after a job that was aborted, so
 * "1! 1" is an aborted job with one page and then a good one.
 */
#include "common/print/parsers/zjstream/zj_parser.h"

#include "common/print/parsers/support/parser_fixture.h"

namespace {

using enum zj_item;
using chunk = zj_chunk_type;

const std::string next_job = exit_language + zj_document_bytes(zj_page());
// 200 bytes hold the whole first page and a part of the second, so a job with this data ends as
// "1!".
const std::string cut_in_second_page = zj_document_bytes(zj_page() + zj_page()).substr(0, 200);

}  // namespace

class ZjStream : public parser_test {};

TEST_F(ZjStream, joins_data_chunks_and_skips_what_it_does_not_know)
{
    std::string data;
    std::string chunks;
    // Five pieces of 64 KiB make 320 KiB of image data, with an unknown chunk after each piece
    // that must leave no trace in the page.
    for (char filler : {'a', 'b', 'c', 'd', 'e'}) {
        const std::string piece(64 * KiB, filler);
        data += piece;
        chunks += zj_chunk_bytes(chunk::jbig_data, {}, piece) +
                  zj_chunk_bytes(chunk{77}, {{zj_item{0x8200}, 1}}, "unknown");
    }
    std::string image = zj_image(128, 5, "end");
    // The pieces go in front of the chunk that holds "end", so the expected bytes are the pieces,
    // then "end", then the second image. The two images have 5 and 3 rows, which together fill the
    // 8 rows of the page.
    image.insert(image.find(zj_chunk_bytes(chunk::jbig_data, {}, "end")), chunks);
    send(zj_document_bytes(zj_page({}, image + zj_image(64, 3, "second"))));
    ASSERT_EQ(summary(), "1");
    EXPECT_TRUE(page().bytes == data + "end" + "second");
}

TEST_F(ZjStream, takes_two_pixels_of_1200_dpi_as_one_dot)
{
    // At 1200 dpi across, the page's 64 video dots become 32 of two bits each, and the offset of
    // 400 becomes 200. The vertical resolution is unchanged, so 150 stays 150.
    send(zj_document_bytes(zj_page({{resolution_x, 1200}, {offset_x, 400}, {offset_y, 150}})));
    const PAGE_DATA &data = page().data;
    EXPECT_EQ(std::tuple(data.VIDEO_BPP, data.VIDEO_X, data.left, data.top),
              std::tuple(2, 32u, 200u, 150u));
}

TEST_F(ZjStream, finds_an_unknown_paper_by_the_size_of_the_image)
{
    // With the usual margins of 96 dots, this is A6.
    send(zj_document_bytes(
        zj_page({{paper, 262}, {raster_bits, 2288}, {raster_rows, 3304}}, zj_image(2304, 3304))));
    // 2288 + 2 * 96 = 2480 and 3304 + 2 * 96 = 3496 dots, which at 600 dpi are 105 by 148 mm.
    EXPECT_EQ(page().data.media_size, media_a6);
}

TEST_F(ZjStream, passes_on_copies_and_the_pause_for_the_backs)
{
    // Copies given with a page repeat that page alone, so the job isn't collated and the second
    // page has 1 copy. The pause between the pages makes the second one a back.
    send(zj_document_bytes(zj_page({{copies, 4}}) + zj_chunk_bytes(chunk::pause) + zj_page()));
    EXPECT_FALSE(recorder.jobs[0].data.collate);
    EXPECT_EQ(std::tuple(page(0).data.copies, page(0).is_back), std::tuple(4u, false));
    EXPECT_EQ(std::tuple(page(1).data.copies, page(1).is_back), std::tuple(1u, true));

    // A quantity given for the document repeats the job as a whole, and is therefore collated.
    send(zj_document_bytes(zj_page(), {{quantity, 3}}));
    EXPECT_TRUE(recorder.jobs[0].data.collate);
    EXPECT_EQ(recorder.jobs[0].data.copies, 3u);
}

TEST_F(ZjStream, aborts_at_a_bad_page_and_prints_the_next_job)
{
    std::string wrong_mark = zj_page();
    wrong_mark[14] = 'X';  // in place of "ZZ"
    std::string wrong_item_size = zj_page();
    // Byte 18 counts in units of 256, so 12 becomes 256 + 12.
    wrong_item_size[18] = 1;  // the first item's size becomes 268
    const struct {
        const char *name;
        std::string page;
        // A stream that breaks the format is the usual case. The cases that name another reason
        // are well formed, but ask for something that the printer can't do.
        print_end_reason reason = print_end_format_error;
    } cases[] = {
        {"colour", zj_page({{planes, 4}}), print_end_unsupported},
        {"cyan", zj_page({}, zj_chunk_bytes(chunk::start_plane, {{plane, 1}})),
         print_end_unsupported},
        {"300 dpi", zj_page({{resolution_y, 300}}), print_end_unsupported},
        {"no depth", zj_page({{bits_per_dot, 0}}), print_end_unsupported},
        {"video wider than raster", zj_page({{video_dots, 65}})},
        {"image too narrow", zj_page({}, zj_image(32, 8))},
        {"image too long", zj_page({}, zj_image(64, 9))},
        {"image too short", zj_page({}, zj_image(64, 7))},
        {"empty image", zj_page({}, zj_image(64, 8, ""))},
        {"page in a page", zj_page({}, zj_page())},
        {"data without an image", zj_page({}, zj_chunk_bytes(chunk::jbig_data, {}, "x"))},
        {"wrong mark", wrong_mark},
        {"wrong item size", wrong_item_size},
    };
    for (const auto &bad : cases) {
        // The bad page stands between two good ones. The first is printed, the third must be
        // dropped with the rest of the aborted job, and the next job has to be found behind it.
        send(zj_document_bytes(zj_page() + bad.page + zj_page()) + next_job);
        EXPECT_EQ(summary(), "1! 1") << bad.name;
        EXPECT_EQ(end_reason, bad.reason) << bad.name;
    }
}

TEST_F(ZjStream, aborts_wherever_the_data_is_cut)
{
    const std::string whole = zj_document_bytes(zj_page());
    // The page counts as soon as its own chunks are complete. When only the chunk that ends the
    // document is cut, the page is kept, but the job is still aborted.
    const std::size_t page_end = whole.size() - zj_chunk_bytes(chunk::end_document).size();
    for (std::size_t size = zj_signature.size(); size < whole.size(); ++size) {
        send(whole.substr(0, size));
        EXPECT_EQ(summary(), size < page_end ? "0!" : "1!") << size;
    }
}

TEST_F(ZjStream, gives_up_on_a_silent_host_after_five_minutes)
{
    host silent{cut_in_second_page};
    silent.has_left = false;
    std::uint32_t start = tx_time_get();
    serve(silent);
    EXPECT_EQ(summary(), "1!");
    EXPECT_EQ(end_reason, print_end_interrupted);
    // The subtraction is unsigned, so it holds even if the tick counter wraps during the wait.
    EXPECT_NEAR(tx_time_get() - start, host_patience_in(host_stage::in_document).alone,
                2 * TX_TICKS_PER_SECOND);
}

TEST_F(ZjStream, notices_a_cancel_while_the_host_is_silent)
{
    host silent{cut_in_second_page};
    silent.has_left = false;
    // Only connects the pipe, so that the test keeps control while the parser waits for bytes. The
    // second that follows lets it use up the data and fall silent before the cancel.
    PipeConnect(silent.pipe, true);
    board.run_for(1s);
    sjm_cancel_current_job();
    board.run_for(1s);
    EXPECT_EQ(recorder.jobs.at(0).end, MSG_CANCELJOB);
    EXPECT_EQ(sjm_get_active_job_count(), 0u);
    // The aborted job must have given back what it took from the print limiter, the half-received
    // page included.
    EXPECT_EQ(print_mlimiter()->current, 0u);
}
