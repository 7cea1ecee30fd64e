#include "common/copy/to_host/copy_to_host.h"

#include "common/base/bytes/byte_reader.h"
#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_conf.h"
#include "common/copy/to_host/link_header.h"
#include "common/print/parsers/acl/block_fixture.h"
#include "common/print/parsers/support/documents_fixture.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/support/scan_config.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/acl.h"
#include "testing/printer_test.h"

namespace {

// A command and its three bytes of parameters, given as one number.
std::string order_copier(cth_command command, std::uint32_t parameters = 0)
{
    return acl_block(acl_copy, std::uint32_t{command} << 24 | parameters);
}

// Whether the response says that the command was carried out.
bool is_done(const std::string &answer, std::size_t response = 0)
{
    constexpr std::size_t status_offset = 5;
    return answer[response * acl_block_size + status_offset] == 1;
}

}  // namespace

class CopyToHost : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        ASSERT_TRUE(wait_until([] { return scanman_get_state() == SMSTATE_IDLE; }));
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    }

    std::string answer_to(const std::string &blocks)
    {
        host &program = send(enter_acl + blocks + exit_language);
        EXPECT_TRUE(wait_until_idle());
        return program.answer;
    }
};

TEST_F(CopyToHost, sends_whole_pages_without_padding_and_prints_nothing)
{
    const std::string answer =
        answer_to(order_copier(cth_start_job) + order_copier(cth_get_config));
    byte_reader in{as_byte_span(answer)};
    in.skip(acl_block_size);

    std::string pixels;
    std::uint32_t width = 0, rows = 0, packets = 0;
    std::vector<std::uint32_t> statuses;
    while (statuses.empty() || statuses.back() != cth_job_end) {
        // The second command is answered in between.
        if (in.left() >= acl_block_size && in.rest()[0] == 0) {
            in.skip(acl_block_size + sizeof(CopyConf));
            continue;
        }
        ASSERT_EQ(in.be32(), cth_magic);
        std::uint32_t status = in.be32();
        in.skip(2 * sizeof(std::uint32_t));  // zeros
        ASSERT_EQ(in.be32(), ++packets);
        if (status != cth_plane_data) {
            statuses.push_back(status);
            continue;
        }
        width = in.be32();
        std::uint32_t count = in.be32();
        ASSERT_EQ(in.be16(), 8) << "bits a pixel";
        in.skip(cth_plane_header_size - 10);  // what follows those ten bytes
        byte_span data = in.bytes(width * count);
        pixels.append(data.begin(), data.end());
        rows += count;
        ASSERT_FALSE(in.failed());
    }
    EXPECT_EQ(in.left(), 0u);
    EXPECT_THAT(statuses, testing::ElementsAre(cth_job_start, cth_sheet_start, cth_page_start,
                                               cth_page_end, cth_job_end));
    // A4 in 300 dpi has 2480 x 3508 dots, margins included.
    EXPECT_GT(width, 2300u);
    EXPECT_GT(rows, 3300u);
    // The made page is white with a black frame.
    for (std::uint32_t row : {10u, 1000u, 3000u})
        EXPECT_EQ(pixels.substr(row * width, 2), std::string("\0\xFF", 2)) << "row " << row;
    EXPECT_TRUE(sheets.empty());
}

TEST_F(CopyToHost, gives_up_a_host_that_takes_nothing)
{
    auto is_over = [] { return sjm_get_active_job_count() == 0; };
    for (bool is_cancelled : {false, true}) {
        host &program = send(enter_acl + order_copier(cth_start_job));
        program.takes_nothing = true;
        ASSERT_TRUE(wait_until([=] { return !is_over(); }));
        board.run_for(5s);
        if (is_cancelled)
            sjm_cancel_current_job();
        EXPECT_TRUE(wait_until(is_over, is_cancelled ? 2s : 30s));
    }
}

TEST_F(CopyToHost, is_refused_while_another_copy_waits_for_the_printer)
{
    order("unload");
    send(zj_document_bytes(zj_page()));
    ASSERT_TRUE(wait_for_status(status_paper_out));
    copyapp_set_copy_kind(copy_kind_id_card);
    ASSERT_TRUE(copyapp_start_job());
    host &program = send(enter_acl + order_copier(cth_start_job) + exit_language);
    board.run_for(10s);
    EXPECT_EQ(copyapp_get_copy_kind(), copy_kind_id_card);
    ASSERT_EQ(program.answer.size(), acl_block_size);
    EXPECT_FALSE(is_done(program.answer));
}

TEST_F(CopyToHost, says_which_settings_it_refuses)
{
    constexpr std::uint32_t unknown_paper = 123 << 16;
    constexpr std::uint32_t custom_scale = 7 << 16;  // the percentage follows
    const std::string answer = answer_to(order_copier(cth_set_paper_size, unknown_paper) +
                                         order_copier(cth_set_resize, custom_scale | 0) +
                                         order_copier(cth_set_resize, custom_scale | 150));
    ASSERT_EQ(answer.size(), 3 * acl_block_size);
    EXPECT_FALSE(is_done(answer, 0));
    EXPECT_FALSE(is_done(answer, 1));
    EXPECT_TRUE(is_done(answer, 2));
    EXPECT_EQ(copyapp_nvram_get_saved_copy_conf().resize_percentage, 150u);
}

TEST(LinkHeader, counts_itself)
{
    cth_make_header(cth_job_start);
    EXPECT_THAT(cth_make_header(cth_status{0x102}),
                testing::ElementsAre(0x78, 0x8A, 0xBE, 0xFD, 0, 0, 1, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                     0, 0, 2));
}
