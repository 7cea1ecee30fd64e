// page_language.h: a language for tests of the output path, which needs no renderer. The job "PAGE"
// prints a page of four bands, each filled with its number.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "interpreter/languages/input/exit_language.h"
#include "interpreter/output/drivers/od.h"
#include "interpreter/output/queue/page_queue.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/options/option_manager.h"

namespace page_language {

constexpr std::string_view job_text = "PAGE";
constexpr int bands = 4;
constexpr int band_lines = 16;
constexpr int page_lines = bands * band_lines - 8;  // the last band reaches beyond the page
constexpr int width = 64;                           // pixels, of one bit

// The job as a host sends it. `settings` are PJL lines.
inline std::string pjl_job(const std::string &settings = "")
{
    const std::string exit_language{UEL};
    return exit_language + settings + "@PJL ENTER LANGUAGE=PAGE\r\n" + std::string{job_text} +
           exit_language;
}

inline const ODpageCallbacks page_callbacks = {
    .done = [](ODpageDone *done) { done->page->busy = 0; },
    .abort = nullptr,
    .postEvent = nullptr,
    .release = nullptr,
    .forget = nullptr,
};

inline void render(physQueue *queue, QMpage *, int, int)
{
    queue->driver->startpage(queue, &page_callbacks,
                             [](ODbandDone *, int result) { return result; });
    queue->driver->startbanding(queue);
    for (int band = 0; band < bands; ++band) {
        std::vector<std::uint8_t> data(width / 8 * band_lines, band);
        queue->driver->queueband(queue, data.data(), band_lines, width, 1, ENG_K_PLANE);
    }
    queue->driver->finishbanding(queue);
}

inline void print_page(STjob *job)
{
    PDIpageInfo info{};
    info.tray = OMpaperSource::TRAY1;
    info.paperSize = OMpaper::A4;
    info.paperType = OMpaperType::PLAIN;
    info.density = OMGetCurrentEnum(DENSITY, OMPRINTER);
    info.tray1Lock = info.tray2Lock = OMtrayLock::UNLOCKED;
    info.simplex = 1;
    info.pageWidth = width;
    info.pageHeight = page_lines;
    QMnewpage(render, nullptr, jobGetDriver(job), job, 1, &info);
}

inline int sniff_page(const char *data, int count, const char **end)
{
    *end = data;
    if (count < int(job_text.size()))
        return SNIFF_UNKNOWN;
    return std::string_view(data, count).starts_with(job_text) ? SNIFF_SUCCESS : SNIFF_FAILURE;
}

inline int print_job(STnode *node, STjob *job)
{
    const std::uint8_t *data;
    inputBlocking(node, &data, 1000);
    inputConsume(node, job_text.size());
    inputConsume(node, NODE_CONSUME_RESET);  // the rest is another job's
    print_page(job);
    return NODE_EOJ_NORMAL;
}

inline int run(STnode *node)
{
    return nodeServe(node, [](STnode *node, int event, void *detail) {
        return event == NODE_START_JOB ? print_job(node, static_cast<STjob *>(detail))
                                       : nodeUsualAnswer(node, event);
    });
}

}  // namespace page_language

// Call it once all modules have started, and before the first job.
inline void install_page_language()
{
    STnodeType *types[] = {
        nodeTypeCreate("PAGE", page_language::run, nullptr, page_language::sniff_page), nullptr};
    pipelineTypeCreate("PAGE", types);
}
