// An A4 page of noise through the PIPP/PIPR generator. The benchmark is the job's source, its
// destination and its system job manager.
#include <algorithm>
#include <random>
#include <vector>

#include <benchmark/benchmark.h>

#include "common/base/shell/cmd.h"
#include "common/base/startup/stages.h"
#include "common/devices/pipp/pipp.h"
#include "common/devices/pipr/pipr.h"
#include "common/imaging/generators/generators.h"
#include "common/pages/job/print_job_api.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "testing/bare_board.h"

namespace {

constexpr std::uint32_t width = 4768, strip_rows = 256, strips = 27;  // at 600 dpi

// Has room for all messages of a page.
tx_queue mailbox;
MESSAGE mailbox_storage[4 * strips];

void send_page(print_job_t *job, PLANE_TYPE type, std::uint32_t depth,
               const std::vector<char> &strip)
{
    print_page_t *page = print_page_create(job);
    print_page_set_video_x(page, width);
    print_page_set_raster_y(page, strips * strip_rows);
    print_page_start(page);
    for (std::uint32_t i = 1; i <= strips; ++i) {
        BigBuffer *buffer = big_buffer_malloc(print_mlimiter(), strip.size());
        std::ranges::copy(strip, static_cast<char *>(buffer->data));
        print_plane_send_data(
            page, COLOR_BLACK, {width * depth, strip_rows, depth},
            {buffer, static_cast<std::uint32_t>(strip.size()), type, i == strips});
    }
    print_page_end(page);
    print_page_free(page);
}

// The generator uses the page's record until it returns its grant.
void discard_output()
{
    std::vector<MESSAGE> output;
    do
        tx_queue_receive(mailbox, &output.emplace_back(), TX_WAIT_FOREVER);
    while (output.back().msgType != MSG_FREERECIPE);
    std::ranges::for_each(output, job_message_discard);
}

void a4(benchmark::State &state, PLANE_TYPE type, DOCTYPE document)
{
    const std::uint32_t depth = type == PACKED_RGB ? 24 : 8;
    std::vector<char> strip(width * strip_rows * depth / 8);
    std::ranges::generate(strip, [random = std::minstd_rand{}]() mutable { return random() >> 8; });
    sjm_recipe_t recipe{ejob_PrintIO};
    job_resources grant{.source = no_module, .destination = JOBMGRID, .JobResources = &recipe};
    for (auto _ : state) {
        MESSAGE granted{.msgType = MSG_RESOURCES, .param3 = &grant};
        router_send_msg(GEN_PIPP_PIPR_ID, &granted);
        print_job_t *job = print_job_create(print_mlimiter(), nullptr);
        print_job_set_doc_type(job, document);
        print_job_start(job, GEN_PIPP_PIPR_ID);
        send_page(job, type, depth, strip);
        print_job_end(job);
        discard_output();
    }
}
BENCHMARK_CAPTURE(a4, grey_by_threshold, GREY_LUMINANCE, e_DOCUMENT)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(a4, grey_by_diffusion, GREY_LUMINANCE, e_COPYPAGE)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(a4, rgb_by_threshold, PACKED_RGB, e_DOCUMENT)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(a4, rgb_by_diffusion, PACKED_RGB, e_COPYPAGE)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char **argv)
{
    benchmark::Initialize(&argc, argv);
    start_bare_board();
    cmd_init();
    sys_init_create_flags();
    router_init();
    tx_queue_create(mailbox, "benchmark", message_words, mailbox_storage, sizeof mailbox_storage);
    for (MODULE_ID module : {JOBMGRID, SJMID})
        router_register_queue(module, &mailbox);
    pipp_init();
    pipr_init();
    gen_mip_init();
    gen_pipp_pipr_init();
    SysInitDone(0);
    mlimiter_start(print_mlimiter());
    benchmark::RunSpecifiedBenchmarks();
}
