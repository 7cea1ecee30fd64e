#include "common/copy/to_host/copy_to_host.h"

#include "common/base/bytes/byte_reader.h"
#include "common/base/memory/mlimiter.h"
#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_conf.h"
#include "common/copy/to_host/status_packet.h"
#include "common/print/parsers/acl/block_fixture.h"
#include "common/print/parsers/support/documents_fixture.h"
#include "common/scan/support/scan_config.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/acl.h"
#include "testing/printer_fixture.h"

using testing::Contains;
using testing::ElementsAre;
using testing::Not;

namespace {

// A command and its three bytes of parameters, given as one number.
std::string order_copier(cth_command command, std::uint32_t parameters = 0)
{
    return acl_block(acl_copy, std::uint32_t{command} << 24 | parameters);
}

// Whether this response of the answer says that the command was carried out.
bool is_done(const std::string &answer, std::size_t response = 0)
{
    return answer[response * acl_block_size + acl_status_byte] == 1;
}

// What a program makes of the printer's answer to cth_start_job.
struct copy_received {
    explicit copy_received(const std::string &answer)
    {
        byte_reader in{as_byte_span(answer)};
        while (in.left() > 0 && !in.failed() && !testing::Test::HasFatalFailure()) {
            if (in.rest()[0] == acl_prefix >> 8)
                take_response(in);
            else
                take_packet(in);
        }
        EXPECT_FALSE(in.failed());
    }

    // The first command starts the copy. The second one asks for the settings, which follow its
    // response.
    void take_response(byte_reader &in)
    {
        in.skip(acl_block_size);
        if (is_started)
            in.skip(sizeof(CopyConf));
        is_started = true;
    }

    void take_packet(byte_reader &in)
    {
        ASSERT_EQ(in.be32(), cth_magic);
        const std::uint32_t status = in.be32();
        in.skip(2 * sizeof(std::uint32_t));  // zeros
        const std::uint32_t packet = in.be32();
        EXPECT_EQ(packet, last_packet + 1);
        last_packet = packet;
        if (status != cth_plane_data) {
            statuses.push_back(status);
            return;
        }
        byte_reader header = in.nested(cth_plane_header_size);
        width = header.be32();
        const std::uint32_t count = header.be32();
        ASSERT_EQ(header.be16(), 8) << "bits a pixel";
        const byte_span data = in.bytes(width * count);
        pixels.append(data.begin(), data.end());
        rows += count;
    }

    static inline std::uint32_t last_packet = 0;  // the printer counts on
    bool is_started = false;
    std::vector<std::uint32_t> statuses;
    std::uint32_t width = 0, rows = 0;
    std::string pixels;
};

}  // namespace

class CopyToHost : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        ASSERT_TRUE(wait_for_scanner());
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
    // The second command is answered in between.
    const copy_received copy{answer_to(order_copier(cth_start_job) + order_copier(cth_get_config))};
    EXPECT_THAT(copy.statuses, ElementsAre(cth_job_start, cth_sheet_start, cth_page_start,
                                           cth_page_end, cth_job_end));
    // A4 in 300 dpi has 2480 x 3508 dots, margins included.
    EXPECT_GT(copy.width, 2300u);
    EXPECT_GT(copy.rows, 3300u);
    // The made page is white with a black frame.
    for (std::uint32_t row : {10u, 1000u, 3000u})
        EXPECT_EQ(copy.pixels.substr(row * copy.width, 2), std::string("\0\xFF", 2))
            << "row " << row;
    EXPECT_TRUE(sheets.empty());
}

TEST_F(CopyToHost, tells_the_host_that_a_cancelled_or_refused_copy_is_over)
{
    // The second time, the host is slow to take a band.
    for (auto pause : {0ms, 500ms}) {
        host &program = send(enter_acl + order_copier(cth_start_job));
        program.takes_nothing = pause != 0ms;
        ASSERT_TRUE(wait_until([] { return sjm_get_active_job_count() != 0; }));
        board.run_for(4 * pause);
        sjm_cancel_current_job();
        board.run_for(pause);
        program.takes_nothing = false;
        ASSERT_TRUE(wait_until_idle());
        const copy_received copy{program.answer};
        EXPECT_EQ(copy.statuses.back(), cth_job_end) << pause;
        EXPECT_THAT(copy.statuses, Not(Contains(cth_page_end))) << pause;
    }
    sys_job_mgr_cancel_all();  // no job begins after that
    EXPECT_THAT(copy_received{answer_to(order_copier(cth_start_job))}.statuses,
                ElementsAre(cth_job_end));
}

TEST_F(CopyToHost, sends_no_rows_without_their_header_when_memory_is_short)
{
    // While the host gets rows, somebody else takes all memory after each packet.
    static std::vector<mem_owner<void>> taken;
    host &program = send(enter_acl + order_copier(cth_start_job));
    static const auto write = program.pipe->write;
    program.pipe->write = [](IOReg *pipe, void *buffer, std::uint32_t length) {
        static bool takes_memory = false;
        if (length == cth_status_size) {
            byte_reader packet{{static_cast<const std::uint8_t *>(buffer), length}};
            packet.skip(sizeof cth_magic);
            takes_memory = packet.be32() == cth_plane_data;
        }
        const int result = write(pipe, buffer, length);
        if (!takes_memory) {
            taken.clear();
            return result;
        }
        for (std::uint32_t size = 64 * MiB; size >= 8; size /= 2) {
            while (void *block = mem_malloc(size))
                taken.emplace_back(block);
        }
        return result;
    };
    ASSERT_TRUE(wait_until_idle());
    const copy_received copy{program.answer};
    EXPECT_GT(copy.rows, 0u);
    EXPECT_THAT(copy.statuses,
                ElementsAre(cth_job_start, cth_sheet_start, cth_page_start, cth_job_end));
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
    constexpr std::uint32_t unknown_paper = 123;
    auto scale_to = [](std::uint32_t percentage) {
        return order_copier(cth_set_resize, cth_resize_custom << 16 | percentage);
    };
    const std::string answer = answer_to(order_copier(cth_set_paper_size, unknown_paper << 16) +
                                         scale_to(0) + scale_to(150));
    ASSERT_EQ(answer.size(), 3 * acl_block_size);
    EXPECT_FALSE(is_done(answer, 0));
    EXPECT_FALSE(is_done(answer, 1));
    EXPECT_TRUE(is_done(answer, 2));
    EXPECT_EQ(copyapp_nvram_get_saved_copy_conf().resize_percentage, 150u);
}

TEST(StatusPacket, counts_itself)
{
    cth_make_status_packet(cth_job_start);
    EXPECT_THAT(cth_make_status_packet(cth_status{0x102}),
                testing::ElementsAre(0x78, 0x8A, 0xBE, 0xFD, 0, 0, 1, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                     0, 0, 2));
}
