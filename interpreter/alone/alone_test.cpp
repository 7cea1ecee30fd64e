#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <png.h>
#include <random>
#include <unistd.h>

#include "common/print/parsers/pcl/jux_codes.h"
#include "interpreter/alone/fixture.h"
#include "interpreter/alone/page_language.h"
#include "interpreter/alone/sheet.h"
#include "interpreter/output/drivers/od.h"
#include "interpreter/output/queue/page_queue.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/options/options.h"

namespace {

using namespace page_language;

interpreter_settings with_page_language()
{
    interpreter_settings settings;
    settings.on_start = install_page_language;
    return settings;
}

TEST(InterpreterAlone, hands_pages_to_its_host_band_by_band)
{
    interpreter_run run = interpreter_run_jobs({"PAGE", "PAGE", "PAGE"}, with_page_language());
    EXPECT_EQ(run.exit_code, 0) << run.console;
    ASSERT_EQ(run.pages.size(), 3u) << run.console;
    for (const interpreter_page &page : run.pages) {
        EXPECT_EQ(page.description.paperSize, jux_a4);
        EXPECT_EQ(page.description.pixelsPerLine, width);
        std::vector<std::uint8_t> expected;
        for (int line = 0; line < page_lines; ++line)
            expected.insert(expected.end(), width / 8, line / band_lines);
        EXPECT_EQ(page.pixels, expected);
    }
}

TEST(InterpreterAlone, ends_without_a_job)
{
    EXPECT_EQ(interpreter_run_jobs({}).exit_code, 0);
    EXPECT_EQ(interpreter_run_job("").exit_code, 0);
}

TEST(InterpreterAlone, says_when_it_could_not_start)
{
    interpreter_settings settings;
    settings.switches = {"-OX"};  // an output driver that there isn't
    EXPECT_NE(interpreter_run_job("", settings).exit_code, 0);
}

TEST(InterpreterAlone, takes_a_pool_of_the_given_size)
{
    interpreter_settings settings;
    settings.pool_size = 300 << 10;
    std::size_t size = 0;
    settings.on_start = [&] { size = bitfieldPoolSize(); };
    EXPECT_EQ(interpreter_run_job("", settings).exit_code, 0);
    EXPECT_NEAR(size, settings.pool_size, 4096);
}

TEST(InterpreterAlone, lays_a_page_onto_the_whole_paper)
{
    interpreter_page page{.pixels = {0b10000110, 0, 0, 0xff}};
    page.description = {.bitsPerPixel = 1,
                        .lines = 1,
                        .pixelsPerLine = 32,
                        .paperWidth = 10,
                        .leftMargin = 3,
                        .topMargin = 1};
    std::string file = testing::TempDir() + "sheet-" + std::to_string(getpid()) + ".png";
    ASSERT_TRUE(write_sheet(file, page));

    png_image image{.version = PNG_IMAGE_VERSION};
    ASSERT_TRUE(png_image_begin_read_from_file(&image, file.c_str()));
    std::string pixels(PNG_IMAGE_SIZE(image), 0);
    png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr);
    std::filesystem::remove(file);
    std::ranges::transform(pixels, pixels.begin(), [](char grey) { return grey ? '.' : '#'; });
    EXPECT_EQ(pixels, ".........."
                      "...#....##"
                      "..........");
}

// What a job sets is over with the job.
TEST(InterpreterAlone, starts_each_job_with_the_same_settings)
{
    const std::string settings = EXIT_LANGUAGE "@PJL INFO VARIABLES\r\n" EXIT_LANGUAGE;
    const std::string job =
        EXIT_LANGUAGE "@PJL SET BINDING=SHORTEDGE\r\n@PJL SET PAPERTYPE=ENVELOPE\r\n"
                      "@PJL SET DENSITY=LEVEL4\r\n@PJL SET JOBOWNER=\"me\"\r\n"
                      "@PJL SET TONERMODULUS=\"x\"\r\n@PJL SET OUTPUTMODE=FORCE\r\n"
                      "@PJL SET SIZEREQUESTED=OFF\r\n@PJL SET COPIES=3\r\n"
                      "@PJL SET ORIENTATIONREQUESTED=LANDSCAPE\r\n"
                      "@PJL SET CUSTOMWIDTH=1\r\n@PJL SET CUSTOMHEIGHT=1\r\n"
                      "@PJL SET CUSTOMMARGIN=1\r\n" EXIT_LANGUAGE;
    const std::string before = interpreter_run_job(settings).replies;
    EXPECT_NE(before, "");
    EXPECT_EQ(interpreter_run_jobs({job, settings}).replies, before);
}

int jobs_ended;

TEST(InterpreterAlone, tells_its_host_when_a_page_language_has_ended_its_job)
{
    interpreter_settings settings;
    settings.on_start = [] {
        HostOperations operations = host();
        operations.EndOfJob = [] { return ++jobs_ended; };
        hostInstall(operations);
    };
    interpreter_run_jobs({"\033Ea" EXIT_LANGUAGE, EXIT_LANGUAGE "@PJL ECHO no page\n" EXIT_LANGUAGE,
                          "\033Eb" EXIT_LANGUAGE},
                         settings);
    EXPECT_EQ(jobs_ended, 2);
}

// Jobs leave the pool as it was, and the next job prints.
TEST(InterpreterAlone, forgets_its_jobs)
{
    interpreter_settings settings = with_page_language();
    std::vector<std::size_t> in_use;
    settings.on_page = [&](const interpreter_page &) { in_use.push_back(bitfieldBytesInUse()); };
    interpreter_run run =
        interpreter_run_jobs(std::vector<std::string_view>(10000, "PAGE"), settings);
    EXPECT_EQ(run.exit_code, 0);
    ASSERT_EQ(in_use.size(), 10000u);
    EXPECT_EQ(in_use.front(), in_use.back());
}

// Print data can be anything. Its job ends, and the next one prints.
TEST(InterpreterAlone, survives_any_print_data)
{
    std::mt19937 random(7);
    const std::string_view pieces[] = {EXIT_LANGUAGE, "@PJL ",     "@PJL ENTER LANGUAGE=",
                                       "PCL",         "PAGE",      "BRIVAN",
                                       "\r\n",        "\x1b",      "E",
                                       "@PJL JOB",    "@PJL SET ", "=",
                                       "\"",          "COPIES=3",  "@PJL INFO ",
                                       "VARIABLES"};
    for (int round = 0; round < 200; ++round) {
        std::string job;
        for (unsigned count = random() % 30; count; --count) {
            char byte = random();
            if (random() % 4 != 0) {
                job += pieces[random() % std::size(pieces)];
                continue;
            }
            // Long runs of line or form feeds would only print thousands of blank pages.
            int limit = byte == '\n' || byte == '\f' ? 3 : 5000;
            job.append(random() % limit, byte);
        }
        interpreter_run run =
            interpreter_run_jobs({job, EXIT_LANGUAGE, "PAGE"}, with_page_language());
        ASSERT_EQ(run.exit_code, 0) << testing::PrintToString(job) << run.console;
        ASSERT_GE(run.pages.size(), 1u) << testing::PrintToString(job);
    }
}

}  // namespace
