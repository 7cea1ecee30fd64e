// The generators in the whole printer, between the raster parser and the engine.
#include "common/base/memory/mlimiter.h"
#include "common/pages/job/print_job_api.h"
#include "common/pages/job/print_job_info.h"
#include "common/services/channels/document_fixture.h"
#include "common/system/pipes/host_fixture.h"
#include "common/system/power/pwr_mgr.h"
#include "testing/command.h"
#include "testing/printer_fixture.h"

class Printing : public printer_test {
protected:
    // Prints a document of one page, whose bar lies at 300 dpi in rows 100 to 119. Sheets have
    // twice the resolution.
    void expect_bar(unsigned bits_per_dot)
    {
        sheets.clear();
        send(urf_document());
        ASSERT_TRUE(wait_until_idle());
        ASSERT_EQ(sheets.size(), 1u);
        ASSERT_EQ(sheets[0].bits_per_dot(), bits_per_dot);
        const unsigned black = (1u << bits_per_dot) - 1;
        for (auto [y, dot] : {std::pair{195u, 0u}, {204u, black}, {235u, black}, {245u, 0u}})
            EXPECT_EQ(sheets[0].dot(1000, y), dot) << y;
    }
};

TEST_F(Printing, goes_on_after_sleep)
{
    expect_bar(2);
    ASSERT_TRUE(wait_until([] { return pwr_mgr_get_state() == pwr_mgr_low_e; }, 1h));
    expect_bar(2);
}

TEST_F(Printing, with_error_diffusion_passes_the_compress_generator)
{
    run_command("image_pipe ued_print 1");
    expect_bar(1);
}

TEST_F(Printing, keeps_the_pages_of_several_sets_in_little_memory)
{
    expect_bar(2);
    const machine::sheet once = sheets[0];
    const std::uint32_t in_use = print_mlimiter()->current;
    order("unload");
    host sender{urf_document(2)};
    print_job_info_create(sender.pipe)->ticket.copies = 2;
    PipeConnect(sender.pipe, true);
    ASSERT_TRUE(wait_for_status(status_paper_out));
    board.run_for(1s);
    EXPECT_LT(print_mlimiter()->current, in_use + 512 * KiB) << "a page has 2 MiB of dots";

    sheets.clear();
    order("load auto");
    ASSERT_TRUE(wait_until_idle());
    ASSERT_EQ(sheets.size(), 4u);
    for (const machine::sheet &sheet : sheets)
        EXPECT_TRUE(sheet == once);
}
