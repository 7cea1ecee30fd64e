// A4 pages at 600 dpi and 1 bit, from the page's context to finished bands in the host's byte
// order.
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstring>
#include <random>
#include <vector>

#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/output/compression/compressor.h"
#include "interpreter/render/blit/rows.h"
#include "interpreter/render/display_list/page.h"
#include "interpreter/render/screens/screen.h"

namespace {

constexpr int page_width = 4960;
constexpr int page_height = 7014;
constexpr int page_dpi = 600;
constexpr int band_height = 128;

DLrenderState state{.space = &PMGlobalSpace, .interpreterKind = DL_INTERPRETER_PCLXL};

RefPtr<DLScreen> start_up()
{
    PMProlog();
    PMSetCurrentPDL(state.space, PDL_PCL, &state);
    BuffMgrProlog();
    cmprprolog();
    DLReclaimInstall(&state);
    std::uint8_t cell[256];
    for (int i = 0; i < 256; ++i)
        cell[i] = static_cast<std::uint8_t>(i * 157);  // each threshold once, well mixed
    return DLScreenScaledCreate(state.space, 16, 16, 0, cell);
}

const RefPtr<DLScreen> &screen()
{
    static const auto *const made = new RefPtr<DLScreen>(start_up());
    return *made;
}

template <class Draw>
void print_pages(benchmark::State &run, Draw draw)
{
    const RefPtr<DLScreen> &halftone = screen();  // its first call starts the interpreter's memory
    std::vector<std::uint32_t> words(page_width / 32 * band_height);
    for (auto _ : run) {
        RefPtr<DLcontext> page =
            DLpageContextCreate(&state, colorFormatK1, page_width, page_height, band_height);
        page->SetFillColor({0});
        page->Erase();
        page->SetFillColor({255});
        page->SetScreen({&halftone, 1});
        draw(*page);
        for (int top = 0; top < page_height; top += band_height) {
            DLsurface band = DLBandSurface(colorFormatK1, page_width, top,
                                           std::min(band_height, page_height - top));
            band.surfaceData[0].data = words.data();
            if (page->DLRender(&band) == DL_SOLID0)
                std::ranges::fill(words, 0);
            wordRowToBytes(words.data(), words.size());
            benchmark::ClobberMemory();
        }
    }
}

// 62 lines of 80 glyphs of 12 points.
void text(benchmark::State &run)
{
    RefPtr<DLchar> glyph = DLCharCreate(screen()->memSpace, 50, 60);
    std::memset(glyph->bits, 0x3c, glyph->height * glyph->widthBytes);
    print_pages(run, [&](DLcontext &page) {
        page.SetFillColor({static_cast<std::uint8_t>(run.range(0))});
        for (int line = 0; line < 62; ++line)
            for (int column = 0; column < 80; ++column)
                page.DrawCharacter(glyph, 50 + 59 * column, 200 + 105 * line);
    });
}
BENCHMARK(text)->ArgName("grey")->Arg(255)->Arg(128)->Unit(benchmark::kMillisecond);

// 1,000 grey discs of up to two inches, as trapezons of 16 rows.
void discs(benchmark::State &run)
{
    print_pages(run, [](DLcontext &page) {
        const std::uint8_t every_other_row[] = {0x55, 0x55, 0x55};
        std::minstd_rand random(1);
        for (int i = 0; i < 1000; ++i) {
            int x = random() % page_width, y = random() % page_height,
                radius = 100 + random() % 500;
            page.SetFillColor({static_cast<std::uint8_t>(random())});
            for (int row = -radius; row < radius; row += 16) {
                int half = static_cast<int>(std::sqrt(radius * radius - row * row));
                page.DrawTrapezon({.y = y + row,
                                   .xLeft = x - half,
                                   .xRight = x + half,
                                   .height = 16,
                                   .dxLeft = -1,
                                   .dxRight = 0,
                                   .leftBits = every_other_row,
                                   .rightBits = every_other_row});
            }
        }
    });
}
BENCHMARK(discs)->Unit(benchmark::kMillisecond);

// A grey picture over the whole page, in patches of one band.
void photograph(benchmark::State &run)
{
    int dpi = static_cast<int>(run.range(0));
    bool is_sideways = run.range(1);
    int width = page_width * dpi / page_dpi;
    int rows = band_height * dpi / page_dpi;
    constexpr std::uint16_t first_row_at_left = 1;  // an orientation, see DLPATCH_ORIENTATION
    std::vector<std::uint8_t> greys(width * rows);
    std::ranges::generate(greys, std::minstd_rand(1));
    print_pages(run, [&](DLcontext &page) {
        for (int top = 0; top < page_height; top += band_height) {
            RefPtr<DLpatchSource> patch = DLPatchCreate(state.space);
            patch->flags = is_sideways ? first_row_at_left : 0;
            patch->surface = DLBandSurface(colorFormatK8, page_width, top, band_height);
            DLsurfaceData &plane = patch->surface.surfaceData[0];
            plane = is_sideways ? DLSurfaceDataMake(planeK, rows, width, rows)
                                : DLSurfaceDataMake(planeK, width, rows, width);
            DLAllocatePlane(&DLflatAllocator, &plane);
            std::memcpy(plane.data, greys.data(), greys.size());
            page.DrawPatch(std::move(patch));
        }
    });
}
BENCHMARK(photograph)
    ->ArgNames({"dpi", "sideways"})
    ->ArgsProduct({{150, 200, 300, 600}, {0, 1}})
    ->Unit(benchmark::kMillisecond);

}  // namespace
