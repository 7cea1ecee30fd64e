// jux_parser.cpp: fills the interpreter's host record with the firmware's operations. Neither side
// includes the headers of the other.
#include "oem/brivan/mfp_tesmar/interpreter/jux_parser.h"

#include "common/print/parsers/pcl/jux_host.h"
#include "common/print/parsers/pcl/page_output_queue.h"
#include "interpreter/host/host.h"
#include "interpreter/main/main.h"
#include "kits/board/cpu.h"

namespace {

PageOutputQueuePage *add_page(PageOutputQueueSet *set, const PageOutputDescription *page,
                              std::int32_t)
{
    return AddPageToPageOutputQueueSet(set, {.bits_per_pixel = page->bitsPerPixel,
                                             .lines = page->lines,
                                             .pixels_per_line = page->pixelsPerLine,
                                             .media_type = page->mediaType,
                                             .paper_size = page->paperSize,
                                             .density = page->density,
                                             .copies = page->copies});
}

const HostOperations operations = {
    .INFread = INFread,
    .answer = nullptr,  // nobody listens: the data came from the printer itself
    .INFwrite = [](const void *, std::int32_t) { return 0; },
    .JuxioWriteData = JuxioWriteData,
    .INFgetJuxheap = INFgetJuxheap,
    .INFprint = INFprint,
    .JuxioMsecTime = JuxioMsecTime,
    .JuxioSleep = JuxioSleep,
    .interruptPoint = cpu_relax,
    .INFgetOptionValue = hostPlain().INFgetOptionValue,  // reports set what they need themselves
    .InfGetCancelFlag = InfGetCancelFlag,
    .InfClearCancelFlag = InfClearCancelFlag,
    .JuxioInit = JuxioInit,
    .EndOfJob = EndOfJob,
    .CreatePageOutputQueueSet =
        [](std::int32_t, std::int32_t, std::int32_t, std::int32_t, std::int32_t, void *,
           PageOutputQueueCallback done) { return CreatePageOutputQueueSet(done); },
    .AddPageToPageOutputQueueSet = add_page,
    .CompletePageOutputQueueSet = CompletePageOutputQueueSet,
    .AddBandToPageOutputQueuePage = AddBandToPageOutputQueuePage,
    .FinishPageOutputQueuePage = FinishPageOutputQueuePage,
    .AbortPageOutputQueuePage = [](PageOutputQueueSet *) {},
    .DestroyPageOutputQueueSet = DestroyPageOutputQueueSet,
    .stop = jux_stop,
};

void run_interpreter()
{
    static char name[] = "page";
    static char wait_for_jobs[] = "-J";
    static char *arguments[] = {name, wait_for_jobs, nullptr};
    hostInstall(operations);
    Juxmain(2, arguments);
}

}  // namespace

void jux_parser_init()
{
    jux_start(run_interpreter);
}
