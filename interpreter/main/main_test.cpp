// The interpreter's command line, its start and its end.

#include "interpreter/main/main.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "interpreter/alone/fixture.h"
#include "interpreter/languages/input/exit_language.h"
#include "interpreter/render/display_list/builder.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

struct switch_case {
    const char *name;
    std::string text;
    int exit_code;
    std::string message;

    friend void PrintTo(const switch_case &self, std::ostream *out) { *out << self.text; }
};

class Switches : public testing::TestWithParam<switch_case> {};

TEST_P(Switches, are_read_or_refused)
{
    interpreter_settings settings;
    settings.switches = {GetParam().text};
    interpreter_run run = interpreter_run_jobs({}, settings);
    EXPECT_EQ(run.exit_code, GetParam().exit_code);
    EXPECT_THAT(run.console, testing::HasSubstr(GetParam().message));
}

INSTANTIATE_TEST_SUITE_P(
    , Switches,
    testing::Values(
        switch_case{"largest_monster", "-Monst20", 0, "BIOSTerminate: exiting!"},
        switch_case{"monster_too_large", "-Monst20.5", 1,
                    "fatal error: MonsterThresholdFactor 20.5 outside valid range"},
        switch_case{"monster_without_value", "-Monst", 1, "main: cannot startup2\n"},
        switch_case{"resolution", "-R600", 0, "BIOSTerminate: exiting!"},
        switch_case{"other_resolution", "-R600:300", 1,
                    "Illegal resolution 600x300 DPI in the (only) resolution build (600x600)\n"},
        switch_case{"model", "-Cg2", 0,
                    "Setting PDL output rendering model(s) to 2-bit Contone Gray Model\n"},
        switch_case{"other_model", "-Ccmyk8p", 1, "Invalid or unsupported flag: -Ccmyk8p\n"},
        switch_case{"unknown_option", "-osNOSUCH=1", 1, "Invalid option name: NOSUCH\n"},
        switch_case{"unknown", "-zebra", 1,
                    "fatal error: unrecognized command line args were found:  -zebra\n"},
        switch_case{"help", "-help", 0, "Options Manager:"}),
    [](const auto &info) { return info.param.name; });

TEST(Juxmain, begins_jobs_with_the_sniffer_after_its_defaults)
{
    interpreter_settings settings;
    settings.switches = {"-Monst2.5", "-osOMSYSTEM:OMRESENHANCE=TRUE", "-osOMDUPLEX=TRUE"};
    settings.on_start = [] {
        OMcountedString pipeline;
        OMGetCurrentString(OMPIPELINE, OMSYSTEM, pipeline, OMcountedString::capacity);
        EXPECT_EQ(pipeline.text(), "SNIFFER");
        EXPECT_EQ(OMGetCurrentBool(OMRESENHANCE, OMSYSTEM), 1);
        EXPECT_EQ(OMGetCurrentBool(OMDUPLEX, OMSYSTEM), 1) << "the host says 0";
        // "-Monst2.5" makes a budget of 2.5 times this size.
        constexpr std::uint32_t band_size = DLblock::capacity / 2;
        constexpr int band_top = 0, band_height = 1;
        auto list =
            BuildContextCreate(colorFormatK1, &PMGlobalSpace, band_size, band_top, band_height);
        EXPECT_EQ(list->Erase(), DL_SUCCESS) << "one block is within the raised budget";
    };
    EXPECT_EQ(interpreter_run_jobs({}, settings).exit_code, 0);
}

TEST(Juxmain, starts_again_after_an_end)
{
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(interpreter_run_job("no language knows this").exit_code, 0);
}

const std::string uel(UEL);

// The jobs, pipelines and nodes that lead to the language take at least the first nine requests.
TEST(Juxmain, tells_the_host_of_a_job_that_finds_no_memory_to_start)
{
    const std::string job = uel + "@PJL ENTER LANGUAGE=PCLXL\r\n) HP-PCL XL;2;0\n" + uel;
    constexpr std::uint32_t one = 1, all_further = 1000;
    for (std::uint32_t failures : {one, all_further}) {
        for (std::uint32_t served = 0; served < 9; ++served) {
            SCOPED_TRACE(testing::Message() << failures << " after " << served);
            interpreter_run run = interpreter_run_job(
                job, {.on_start = [=] { bitfieldFailRequests(served, failures); }});
            EXPECT_EQ(run.exit_code, 0) << run.console;
            EXPECT_FALSE(run.has_leaked());
            EXPECT_TRUE(run.pages.empty());
            if (failures == all_further) {
                EXPECT_THAT(run.messages, testing::StartsWith("st: OUT_OF_MEMORY from "));
            }
        }
    }
}

struct hard_job {
    const char *name;
    std::string data;

    friend void PrintTo(const hard_job &self, std::ostream *out) { *out << self.name; }
};

class HardJobs : public testing::TestWithParam<hard_job> {};

TEST_P(HardJobs, let_the_next_one_pass)
{
    interpreter_run run = interpreter_run_jobs({GetParam().data, uel + "@PJL ECHO next" + uel});
    EXPECT_EQ(run.exit_code, 0) << run.console;
    EXPECT_THAT(run.replies, testing::EndsWith("@PJL ECHO next\r\n\f"));
}

const std::string large(20000, 'x');

INSTANTIATE_TEST_SUITE_P(
    , HardJobs,
    testing::Values(
        hard_job{"pjl_line_longer_than_all_buffers", uel + "@PJL COMMENT " + large + "\r\n" + uel},
        hard_job{"pjl_line_without_an_end", uel + "@PJL COMMENT " + large},
        hard_job{"data_for_a_missing_application",
                 uel + "@PJL ENTER LANGUAGE=BRIVAN\r\n" + large + uel},
        hard_job{"pcl_text_without_line_ends", uel + "@PJL ENTER LANGUAGE=PCL\r\n" + large + uel},
        hard_job{"missing_personality",
                 uel + "@PJL DEFAULT PERSONALITY=POSTSCRIPT\r\n" + uel + "%!PS\n" + large + uel},
        hard_job{"nothing_but_escapes", std::string(20000, '\x1b')},
        hard_job{"end_within_a_universal_exit", "\x1b%-123"}),
    [](const auto &info) { return info.param.name; });

}  // namespace
