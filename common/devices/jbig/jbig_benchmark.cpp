// An A4 page of 1-bit dots through the JBIG driver and its blocks, in both directions.
#include <algorithm>

#include <benchmark/benchmark.h>

#include "common/devices/jbig/jbig.h"
#include "common/devices/jbig/picture_fixture.h"
#include "common/system/router/router.h"
#include "testing/bare_board.h"

namespace {

constexpr std::uint32_t width = 4864, height = 6816, stripe_rows = 128;
constexpr std::uint32_t page_size = jbig_row_bytes(width) * height;

std::uint8_t page[page_size], coded[page_size], decoded[page_size];
std::uint32_t coded_size;
tx_semaphore core_stopped;

// Encodes on the codec block, and decodes on the other. Returns the bytes that the output buffer,
// of a page's size, has got.
std::uint32_t transact(std::uint8_t block, const std::uint8_t *input, std::uint32_t size,
                       std::uint8_t *output)
{
    jbig_handle_t *handle;
    jbig_open(&handle, block);
    jbig_set_bih_params(handle, jbig_no_ctrl8, width, height, stripe_rows,
                        JBIG_OPTION_LRLTWO | JBIG_OPTION_TPBON);
    if (block == JBIG_CODEC_BLOCK)
        jbig_select_encode(handle);
    jbig_add_input_buffer(handle, input, size, nullptr);
    jbig_add_output_buffer(handle, output, page_size, nullptr);
    jbig_start_transaction(handle, [](void *, std::uint32_t status) {
        if (status & JBIG_STATUS_CORE)
            tx_semaphore_put(core_stopped);
    });
    tx_semaphore_get(core_stopped, TX_WAIT_FOREVER);
    std::uint32_t unused;
    jbig_finish_output(handle, &unused);
    jbig_close(handle);
    return page_size - unused;
}

void encode_a4(benchmark::State &state)
{
    for (auto _ : state)
        transact(JBIG_CODEC_BLOCK, page, page_size, coded);
}
BENCHMARK(encode_a4)->Unit(benchmark::kMillisecond);

void decode_a4(benchmark::State &state)
{
    for (auto _ : state)
        transact(JBIG_DECODER_BLOCK, coded, coded_size, decoded);
    if (!std::ranges::equal(decoded, page))
        state.SkipWithError("not decoded");
}
BENCHMARK(decode_a4)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char **argv)
{
    benchmark::Initialize(&argc, argv);
    start_bare_board();
    router_init();
    jbig_init();
    tx_semaphore_create(core_stopped, "core stopped", 0);
    std::ranges::copy(make_picture(width, height), page);
    coded_size = transact(JBIG_CODEC_BLOCK, page, page_size, coded);
    benchmark::RunSpecifiedBenchmarks();
}
