// device_fixture.h: runs a test's drawing as a job of the whole interpreter, and returns its pages.
//
//     auto pages = draw_pages(PDI_PCLXL, [] { ...; PDIformfeed(); });
//     EXPECT_TRUE(pages.at(0).inked(10, 20));
//
// The drawing finds a state as a language would leave it at the start of a Letter page at 600 dpi,
// except that device space is the page bitmap in PCL XL. Afterwards all memory must be back.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "interpreter/alone/fixture.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/memory/memory_cache.h"
#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/output/queue/page_queue.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/options/option_manager.h"

// A page of the run, with questions that a test may ask of its pixels. Rows follow one another
// without padding, and the depth must divide 8.
struct drawn_page : interpreter_page {
    int width() const { return description.pixelsPerLine; }
    int height() const { return description.lines; }

    // How black a pixel is, 0 to 1.
    double ink(int x, int y) const
    {
        int depth = description.bitsPerPixel, full = (1 << depth) - 1;
        // The pixel's first bit, with the high bit of a byte leftmost. At 2 bits a pixel, (5, 0)
        // starts at bit 10: byte 1, shifted right by 8 - 2 - 2 = 4 and masked with 3. An x beyond
        // the width would land in the next row.
        std::size_t bit = (std::size_t(y) * width() + x) * depth;
        return double(pixels.at(bit / 8) >> (8 - depth - bit % 8) & full) / full;
    }

    bool inked(int x, int y) const { return ink(x, y) > 0; }

    // The mean ink of a box whose right and bottom are exclusive.
    double tone(const PDIibox &box) const
    {
        double sum = 0;
        for (int y = box.y0; y < box.y1; ++y)
            for (int x = box.x0; x < box.x1; ++x)
                sum += ink(x, y);
        // The area is an integer divisor, so the box must not be empty.
        return sum / ((box.x1 - box.x0) * (box.y1 - box.y0));
    }

    // The smallest box around all ink, with both ends included.
    std::optional<PDIibox> marks() const
    {
        std::optional<PDIibox> box;
        int per_byte = 8 / description.bitsPerPixel;
        // Goes by bytes, so that blank ones cost a single test. At one bit a pixel, byte 3 stands
        // for pixels 24 to 31. A page without ink gives no box.
        for (std::size_t i = 0; i < pixels.size(); ++i) {
            if (pixels[i] == 0)
                continue;
            for (std::size_t at = i * per_byte; at < (i + 1) * per_byte; ++at) {
                int x = at % width(), y = at / width();
                if (!inked(x, y))
                    continue;
                if (!box)
                    box = {x, y, x, y};
                box->extend({x, y});
            }
        }
        return box;
    }
};

// GoogleTest finds this through the namespace of its argument, so it must stay beside PDIboxOf in
// the global one.
template <class T>
void PrintTo(const PDIboxOf<T> &box, std::ostream *out)
{
    *out << "(" << box.x0 << ", " << box.y0 << ") to (" << box.x1 << ", " << box.y1 << ")";
}

template <class T>
void PrintTo(const PDIpointOf<T> &point, std::ostream *out)
{
    *out << "(" << point.x << ", " << point.y << ")";
}

namespace testing_device {

// The interpreter calls answer() with parameters of its own, so the test's arguments wait here.
// draw_pages() sets them before each run, and `drawing` refers to its local variables: it may be
// called only until draw_pages() returns.
inline PDIinterpreter kind;
inline int render_model;
inline std::function<void()> drawing;

inline void start(STnode *node, STjob *job)
{
    OMSetCurrentEnum(RENDERMODEL, OMSYSTEM, render_model);
    PMSetCurrentPDL(&PMGlobalSpace, PDL_PCL, nullptr);
    PDIMemProlog(&PMGlobalSpace);
    ASSERT_TRUE(PDIinitForNode(&PMGlobalSpace, node));
    pPDIstate = PDIstateOfNode(node);
    PDIRsetinterpreter(pPDIstate, kind);
    DLReclaimInstall(&pPDIstate->renderState);
    ASSERT_TRUE(PDI1init(OMpaper::LETTER, {600, 600}));
    PDI1resetColorState();
    PDI1reset();

    QMstartjob(job);
    PDI1setCurrentJob(node, job);
    ASSERT_EQ(PDIgstateBegin(pPDIstate), PDI_OK);
    ASSERT_TRUE(gsInit(pPDIstate));
    gsSetPaperSource(pPDIstate, OMpaperSource::TRAY1);
    // Comes before the page context is set up, so that a PCL XL test names the same pixels when it
    // draws and when it looks at the page.
    if (kind == PDI_PCLXL)
        PDI1page.origin = {};
    PDI1setupPageContext();
}

// Takes down what start() has set up. The state belongs to the node, so whatever uses pPDIstate
// comes before PDItermForNode().
inline void end(STnode *node, STjob *job)
{
    gsRelease(pPDIstate);
    PDIgstateTerminate(pPDIstate);
    QMendjob(job);
    PDI1quit();
    DLReclaimRemove(&pPDIstate->renderState);
    PDItermForNode(node);
    PDIMemEpilog(&PMGlobalSpace);
    BuffMgrCleanup();
}

// Without the band buffers, which are kept for the next page.
inline std::size_t bytes_in_use()
{
    BuffMgrEpilog();
    BuffMgrProlog();
    return bitfieldBytesInUse();
}

inline int answer(STnode *node, int event, void *detail)
{
    if (event != NODE_START_JOB)
        return nodeUsualAnswer(node, event);
    const std::uint8_t *data;
    inputConsume(node, inputBlocking(node, &data, 1000));
    inputConsume(node, NODE_CONSUME_RESET);

    // Counted before start() and after end(), so that memory kept by the set-up, the drawing or
    // the clean-up makes the test fail.
    std::size_t in_use = bytes_in_use();
    start(node, static_cast<STjob *>(detail));
    drawing();
    end(node, static_cast<STjob *>(detail));
    EXPECT_EQ(bytes_in_use(), in_use);
    return NODE_EOJ_NORMAL;
}

// The whole job: the drawing comes from the test.
constexpr std::string_view job = "\x01"
                                 "DRAW";

inline int sniff(const char *data, int count, const char **end)
{
    *end = data;
    // The length counts too, so input that merely begins with the marker is refused. `end` stays
    // at the start, and answer() consumes the marker.
    return std::string_view(data, count) == job ? SNIFF_SUCCESS : SNIFF_FAILURE;
}

inline void install()
{
    STnodeTask task = [](STnode *node) { return nodeServe(node, answer); };
    STnodeType *types[] = {nodeTypeCreate("DRAW", task, nullptr, sniff), nullptr};
    pipelineTypeCreate("DRAW", types);
}

}  // namespace testing_device

inline std::vector<drawn_page> draw_pages(PDIinterpreter kind, std::function<void()> drawing,
                                          int renderModel = OMrenderModel::G1,
                                          interpreter_settings settings = {})
{
    // Tells a run that never reached the drawing from one that made no pages.
    bool has_run = false;
    testing_device::kind = kind;
    testing_device::render_model = renderModel;
    testing_device::drawing = [&] {
        has_run = true;
        drawing();
    };
    // Replaces an on_start that the caller has put into the settings.
    settings.on_start = testing_device::install;
    interpreter_run run = interpreter_run_job(testing_device::job, settings);
    EXPECT_TRUE(has_run && run.exit_code == 0) << run.console;

    std::vector<drawn_page> pages;
    for (interpreter_page &page : run.pages)
        pages.push_back({std::move(page)});
    return pages;
}

// For a drawing that makes one page.
inline drawn_page draw_page(PDIinterpreter kind, const std::function<void()> &drawing,
                            int renderModel = OMrenderModel::G1)
{
    // Ejects the page itself, so the drawing must not do it: of several pages only the first is
    // returned. With none, at(0) throws.
    auto draw_and_eject = [&] {
        drawing();
        EXPECT_TRUE(PDIformfeed());
    };
    return std::move(draw_pages(kind, draw_and_eject, renderModel).at(0));
}
