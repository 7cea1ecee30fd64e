#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "interpreter/alone/fixture.h"
#include "interpreter/od/od.h"
#include "interpreter/om/options.h"
#include "interpreter/pm/block_allocator.h"
#include "interpreter/qman/page_queue.h"
#include "interpreter/st/job.h"
#include "interpreter/st/node.h"
#include "interpreter/st/node_io.h"
#include "interpreter/st/pipeline.h"

namespace {

#define UEL "\x1b%-12345X"

// A language of one command: "PAGE" prints a page of four bands, each filled with its number.
constexpr int bands = 4;
constexpr int band_lines = 16;
constexpr int width = 64;

const ODpageCallbacks page_callbacks = {
    .done = [](ODpageDone *done) { done->page->busy = 0; },
    .abort = nullptr,
    .postEvent = nullptr,
    .release = nullptr,
    .forget = nullptr,
};

void render(physQueue *queue, QMpage *, int, int)
{
    queue->driver->startpage(queue, &page_callbacks,
                             [](ODbandDone *, int result) { return result; });
    queue->driver->startbanding(queue);
    for (int band = 0; band < bands; ++band) {
        std::vector<std::uint8_t> data(width / 8 * band_lines, band);
        queue->driver->queueband(queue, data.data(), band_lines, width, 1, 0);
    }
    queue->driver->finishbanding(queue);
}

void print_page(STjob *job)
{
    PDIpageInfo info{};
    info.tray = OMpaperSource::TRAY1;
    info.paperSize = OMpaper::A4;
    info.paperType = OMpaperType::PLAIN;
    info.density = OMdensity::LEVEL2;
    info.tray1Lock = info.tray2Lock = OMtrayLock::UNLOCKED;
    info.simplex = 1;
    info.pageWidth = width;
    info.pageHeight = bands * band_lines - 8;
    QMnewpage(render, nullptr, jobGetDriver(job), job, 1, &info);
}

int sniff_page(const char *data, int count, const char **end)
{
    *end = data;
    if (count < 4)
        return SNIFF_UNKNOWN;
    return std::string_view(data, 4) == "PAGE" ? SNIFF_SUCCESS : SNIFF_FAILURE;
}

int run_page_language(STnode *node)
{
    for (;;) {
        int event;
        void *detail;
        STRespond(node, &event, &detail);
        switch (event) {
        case NODE_INITIALIZE:
            nodeSendControl(node, NODE_INITIALIZED, nullptr);
            break;
        case NODE_START_JOB: {
            const std::uint8_t *data;
            inputBlocking(node, &data, 1000);
            inputConsume(node, 4);
            print_page(static_cast<STjob *>(detail));
            nodeSendControl(node, NODE_EOJ_NORMAL, detail);
            break;
        }
        case NODE_DEINITIALIZE:
            nodeSendControl(node, NODE_DEINITIALIZED, nullptr);
            break;
        case NODE_RETURN:
            return 0;
        }
    }
}

interpreter_settings with_page_language()
{
    interpreter_settings settings;
    settings.on_start = [] {
        STnodeType *types[] = {
            nodeTypeCreate("PAGE", run_page_language, nullptr, sniff_page, 0, 0, 0, 0), nullptr};
        pipelineTypeCreate("PAGE", types);
    };
    return settings;
}

TEST(InterpreterAlone, hands_pages_to_its_host_band_by_band)
{
    interpreter_run run = interpreter_run_jobs({"PAGE", "PAGE", "PAGE"}, with_page_language());
    EXPECT_EQ(run.exit_code, 0) << run.console;
    ASSERT_EQ(run.pages.size(), 3u) << run.console;
    for (const interpreter_page &page : run.pages) {
        EXPECT_EQ(page.description.paperSize, 2);
        EXPECT_EQ(page.description.pixelsPerLine, width);
        std::vector<std::uint8_t> expected;
        for (int line = 0; line < bands * band_lines - 8; ++line)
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
    settings.switches = {"-OX"};
    EXPECT_NE(interpreter_run_job("", settings).exit_code, 0);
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
    const std::string_view pieces[] = {UEL,        "@PJL ",     "@PJL ENTER LANGUAGE=",
                                       "PCL",      "PAGE",      "BRIVAN",
                                       "\r\n",     "\x1b",      "E",
                                       "@PJL JOB", "@PJL SET ", "=",
                                       "\"",       "COPIES=3",  "@PJL INFO ",
                                       "VARIABLES"};
    for (int round = 0; round < 200; ++round) {
        std::string job;
        for (unsigned count = random() % 30; count; --count) {
            if (random() % 4 == 0)
                job.append(random() % 5000, static_cast<char>(random()));
            else
                job += pieces[random() % std::size(pieces)];
        }
        interpreter_run run = interpreter_run_jobs({job, UEL, "PAGE"}, with_page_language());
        ASSERT_EQ(run.exit_code, 0) << testing::PrintToString(job) << run.console;
        ASSERT_GE(run.pages.size(), 1u) << testing::PrintToString(job);
    }
}

}  // namespace
