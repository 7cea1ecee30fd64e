// canvas_fixture.h: a small device that counts how often each pixel is painted, and Cairo as the
// judge of what should have been.
#pragma once

#include <cairo.h>

#include <array>
#include <random>

#include "interpreter/graphics/device/device_fixture.h"
#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/fill/pool.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/host/rounds_fixture.h"

constexpr int canvas_size = 160;

struct picture {
    std::array<std::uint8_t, canvas_size * canvas_size> counts{};

    bool operator==(const picture &) const = default;
    int at(int x, int y) const { return counts.at(y * canvas_size + x); }
    bool is_painted(int x, int y) const { return at(x, y) > 0; }
    int area() const { return counts.size() - std::ranges::count(counts, 0); }

    // The rows of a box whose ends are included, with '#' for painted pixels.
    std::string text(const PDIibox &box = {0, 0, canvas_size - 1, canvas_size - 1}) const
    {
        std::string rows;
        for (int y = box.y0; y <= box.y1; ++y, rows += '\n')
            for (int x = box.x0; x <= box.x1; ++x)
                rows += is_painted(x, y) ? '#' : '.';
        return rows;
    }

    // Whether a pixel at most `reach` away is painted, or with `painted` false, blank. Beyond the
    // canvas there may be one, so near its edge the answer is yes.
    bool has_near(int x, int y, bool painted, int reach) const
    {
        for (int v = y - reach; v <= y + reach; ++v)
            for (int u = x - reach; u <= x + reach; ++u)
                if (std::min(u, v) < 0 || std::max(u, v) >= canvas_size ||
                    is_painted(u, v) == painted)
                    return true;
        return false;
    }
};

// Where the pictures differ, `theirs` must have a pixel like ours at most `reach` away. Edges too
// fine to show in `theirs` can be marked in `edges`.
inline testing::AssertionResult differs_only_near_edges(const picture &ours, const picture &theirs,
                                                        int reach, const picture &edges = {})
{
    for (int y = 0; y < canvas_size; ++y)
        for (int x = 0; x < canvas_size; ++x)
            if (ours.is_painted(x, y) != theirs.is_painted(x, y) &&
                !theirs.has_near(x, y, ours.is_painted(x, y), reach) &&
                !edges.has_near(x, y, true, reach))
                return testing::AssertionFailure() << "at " << x << ", " << y;
    return testing::AssertionSuccess();
}

// Becomes the device of the current state, with an identity CTM.
class canvas : public DLcontext {
public:
    explicit canvas(PDIpixelPlacement placement = CenterPixel)
        : DLcontext(DLKIND_NULL, colorFormatIllegal, pPDIstate->space)
    {
        refCount = 1;
        state->CurrentDevice.type = DEV_NULL;
        PDIRdimensions(state, canvas_size, canvas_size, state->CurrentDevice.deviceColorFormat, {});
        state->CurrentDevice.context = RefShare<DLcontext>(this);
        gsReset(state);
        gsSetPixelPlacement(state, placement);
    }
    ~canvas() override { state->CurrentDevice.context = nullptr; }

    // What was painted since the last call.
    picture take() { return std::exchange(painted, {}); }

    DLresult DrawXLine(int y, int x1, int x2) override { return DrawRectangle(x1, y, x2, y); }
    DLresult DrawRectangle(int x1, int y1, int x2, int y2) override
    {
        ++calls;
        paint(x1, y1, x2, y2);
        return DL_SUCCESS;
    }
    DLresult DrawTrapezon(const DLtrapezon &shape) override
    {
        ++calls;
        shape.forEachRow([this](int y, int x1, int x2) { paint(x1, y, x2, y); });
        return DL_SUCCESS;
    }

    PDIstate *const state = pPDIstate;
    int calls = 0;

private:
    void paint(int x1, int y1, int x2, int y2)
    {
        ASSERT_TRUE(0 <= x1 && x1 <= x2 && x2 < canvas_size && 0 <= y1 && y2 < canvas_size);
        for (int y = y1; y <= y2; ++y)
            for (int x = x1; x <= x2; ++x) {
                std::uint8_t &count = painted.counts[y * canvas_size + x];
                if (count < 255)
                    ++count;
            }
    }

    picture painted;
};

// Runs a test's drawing in a job, and checks that it leaves no memory behind.
inline void on_canvas(const std::function<void(canvas &)> &drawing,
                      PDIpixelPlacement placement = CenterPixel, PDIinterpreter kind = PDI_PCLXL)
{
    draw_pages(kind, [&] {
        canvas device{placement};
        drawing(device);
    });
}

// Runs drawing(attempt) again and again, with memory that ends after 0, 1, 2 and more requests.
// attempt(operation) repeats an operation that reports the failure, and the picture must come out
// as it does with enough memory.
void expect_failures_reported(canvas &device, auto drawing)
{
    drawing([](auto operation) { EXPECT_EQ(operation(), PDI_OK); });
    std::string expected = device.take().text();
    ASSERT_NE(expected.find('#'), std::string::npos);

    // Without its spare blocks, the engine asks for each array.
    NFmemEpilogue();
    int was_cached = PDIMemCacheEnable(false);
    bool has_failed = true;
    for (int served = 0; has_failed; ++served) {
        has_failed = false;
        clipCacheFree(device.state);
        PDIMemCacheFlush();
        drawing([&](auto operation) {
            bitfieldFailRequests(served);
            PDIresult result = operation();
            if (bitfieldStopFailing())
                has_failed = true;
            if (result == PDI_LIMCHEK)
                result = operation();
            EXPECT_EQ(result, PDI_OK);
        });
        ASSERT_TRUE(device.take().text() == expected) << "after " << served << " requests";
    }
    PDIMemCacheEnable(was_cached);
    NFmemPrologue();
}

// Appends a sub-path in device space.
inline void add_lines(std::initializer_list<PDIpoint> points, bool closed = false)
{
    pathMoveTo(pPDIstate, *points.begin());
    for (PDIpoint point : std::span{points}.subspan(1))
        pathLineToDevice(pPDIstate, point);
    if (closed)
        pathClose(pPDIstate);
}

// Cairo without antialiasing, on a surface like the canvas.
class reference {
public:
    reference()
    {
        cairo_set_antialias(cr, CAIRO_ANTIALIAS_NONE);
        cairo_set_tolerance(cr, 0.01);
    }
    reference(const reference &) = delete;
    ~reference()
    {
        cairo_destroy(cr);
        cairo_surface_destroy(surface);
    }

    // Gives Cairo the current path.
    void copy_path(NFfillRule rule = NF_NON_ZERO)
    {
        cairo_set_fill_rule(cr, rule == NF_EVEN_ODD ? CAIRO_FILL_RULE_EVEN_ODD
                                                    : CAIRO_FILL_RULE_WINDING);
        for (pathSegment segment : pathGetDescriptor(pPDIstate)) {
            std::span<const PDIpoint> p = segment.points;
            if (segment.closes())
                cairo_close_path(cr);
            else if (segment.kind() == PATH_CURVETO)
                cairo_curve_to(cr, p[0].x, p[0].y, p[1].x, p[1].y, p[2].x, p[2].y);
            else
                (segment.kind() == PATH_MOVETO ? cairo_move_to : cairo_line_to)(cr, p[0].x, p[0].y);
        }
    }

    // The same with every sub-path closed, as a fill takes it.
    void copy_closed_path()
    {
        copy_path();
        cairo_path_t *open = cairo_copy_path_flat(cr);
        cairo_new_path(cr);
        for (int i = 0; i < open->num_data; i += open->data[i].header.length) {
            const cairo_path_data_t *part = &open->data[i];
            switch (part->header.type) {
            case CAIRO_PATH_MOVE_TO:
                cairo_close_path(cr);
                cairo_move_to(cr, part[1].point.x, part[1].point.y);
                break;
            case CAIRO_PATH_LINE_TO:
                cairo_line_to(cr, part[1].point.x, part[1].point.y);
                break;
            default:
                cairo_close_path(cr);
            }
        }
        cairo_close_path(cr);
        cairo_path_destroy(open);
    }

    picture painted() const
    {
        picture result;
        cairo_surface_flush(surface);
        std::copy_n(cairo_image_surface_get_data(surface), result.counts.size(),
                    result.counts.begin());
        return result;
    }

    cairo_surface_t *const surface =
        cairo_image_surface_create(CAIRO_FORMAT_A8, canvas_size, canvas_size);
    cairo_t *const cr = cairo_create(surface);
};

// Makes random paths that reach somewhat beyond the canvas.
class random_shapes {
public:
    explicit random_shapes(int seed) : engine(seed) {}

    int below(int limit) { return engine() % limit; }
    float between(float low, float high) { return low + (high - low) * below(1 << 16) / (1 << 16); }

    // On a coarse grid, edges coincide and vertices meet.
    PDIpoint point()
    {
        auto coordinate = [&] {
            return is_on_grid ? 20.0f * below(11) - 20 : between(-30, canvas_size + 30);
        };
        return {coordinate(), coordinate()};
    }

    void add_sub_path(int segments, bool with_curves)
    {
        pathMoveTo(pPDIstate, point());
        for (int i = 0; i < segments; ++i) {
            PDIpoint points[] = {point(), point(), point()};
            if (with_curves && below(3))
                pathCurveToDevice(pPDIstate, points[0], points[1], points[2]);
            else
                pathLineToDevice(pPDIstate, points[0]);
        }
    }

    void new_path(bool with_curves)
    {
        pathReset(pPDIstate);
        for (int count = 1 + below(2); count > 0; --count)
            add_sub_path(2 + below(5), with_curves);
    }

    bool is_on_grid = false;

private:
    std::mt19937 engine;
};
