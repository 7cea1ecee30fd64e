// A page of curved fills and round-joined strokes, from the device interface to finished bands.
//
// With PRINTER_SHAPES_PS=FILE the same pages are also written as PostScript, to time a peer with.
#include <benchmark/benchmark.h>

#include <fstream>
#include <random>

#include "interpreter/graphics/device/device_fixture.h"
#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/graphics/stroke/stroke.h"

namespace {

constexpr int pages_in_job = 10, shapes_of_each_kind = 1000;
constexpr float line_width = 12;
constexpr int width = 4800, height = 6400;  // of the part of a page that is drawn on, in pixels

// A start, then two curves or six lines.
using shape = std::array<PDIpoint, 7>;

std::vector<shape> make_shapes(int size)
{
    std::mt19937 random{1};
    auto below = [&](int limit) { return random() % (limit * 16) / 16.0f; };  // in steps of 1/16
    std::vector<shape> shapes(2 * shapes_of_each_kind);
    for (shape &points : shapes) {
        PDIpoint corner{below(width - size), below(height - size)};
        for (PDIpoint &point : points)
            point = corner + PDIpoint{below(size), below(size)};
    }
    return shapes;
}

void draw(const std::vector<shape> &shapes)
{
    PDIstate *state = pPDIstate;
    state->line.width = line_width;
    state->line.join = PDI_JOIN_ROUND;
    for (std::size_t i = 0; i < shapes.size(); i += 2) {
        const shape &filled = shapes[i], &stroked = shapes[i + 1];
        pathMoveTo(state, filled[0]);
        pathCurveToDevice(state, filled[1], filled[2], filled[3]);
        pathCurveToDevice(state, filled[4], filled[5], filled[6]);
        PDIfillNonZero(state);
        pathMoveTo(state, stroked[0]);
        for (PDIpoint point : std::span{stroked}.subspan(1))
            pathLineToDevice(state, point);
        pathStroke(state);
    }
    PDIformfeed();
}

// 0.12 points are a pixel.
void write_postscript(const std::vector<shape> &shapes, std::ofstream out)
{
    out << "%!\n/page { .12 .12 scale 1 setlinejoin 1 setflat " << line_width << " setlinewidth\n";
    auto write = [&](std::span<const PDIpoint> points, const char *operators) {
        for (PDIpoint point : points)
            out << point.x << ' ' << point.y << ' ';
        out << operators << '\n';
    };
    for (std::size_t i = 0; i < shapes.size(); i += 2) {
        std::span filled{shapes[i]}, stroked{shapes[i + 1]};
        write(filled.first(1), "moveto");
        write(filled.subspan(1, 3), "curveto");
        write(filled.subspan(4, 3), "curveto fill");
        write(stroked.first(1), "moveto");
        for (std::size_t n = 1; n < stroked.size(); ++n)
            write(stroked.subspan(n, 1), "lineto");
        out << "stroke\n";
    }
    out << "showpage } bind def " << pages_in_job << " { page } repeat\n";
}

// The argument is the size of a shape in pixels.
void curves_and_strokes(benchmark::State &timing)
{
    std::vector<shape> shapes = make_shapes(timing.range());
    if (const char *file = std::getenv("PRINTER_SHAPES_PS"))
        write_postscript(shapes, std::ofstream{file});
    auto job = [&] {
        for (int page = 0; page < pages_in_job; ++page)
            draw(shapes);
    };
    while (timing.KeepRunningBatch(pages_in_job))
        draw_pages(PDI_PCLXL, job, OMrenderModel::G1, {.on_page = [](const interpreter_page &) {}});
}

BENCHMARK(curves_and_strokes)
    ->Arg(300)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();

}  // namespace
