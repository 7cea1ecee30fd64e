// demo_page.cpp: a page that shows what the printer can do: a picture, text in several sizes,
// curves, and a ramp of greys. Like a host's driver, it brings its own fonts.
#include <cmath>
#include <complex>
#include <numbers>
#include <string>

#include "common/base/bytes/byte_writer.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/frame.h"
#include "common/system/platform/product.h"
#include "oem/brivan/mfp_tesmar/romfiles/reports/artwork.h"
#include "oem/brivan/mfp_tesmar/romfiles/reports/page_font.h"

namespace {

using std::numbers::pi;

constexpr int left = ipage_left, right = ipage_right;
// The left edge of the curves; the text samples end a gutter before it.
constexpr int second_column = 2966;

// Where the parts of the page begin.
constexpr int series_y = 519, picture_y = 700, headline_y = 3010, samples_y = 3520, ramp_y = 5400,
              foot_y = 6200;

// The page with its fonts.
struct demo {
    // Has to stay the first member: the fonts below are initialised with it. Making a demo already
    // writes both fonts into the job, so the page must have begun by then.
    ipage_writer &writer;
    page_font sans{writer, micro_hei_path, "Demo Sans"};
    page_font serif{writer, serif_path, "Demo Serif"};
};

// Leaves the brush black, for text.
void fill_box(ipage_writer &writer, std::uint8_t gray, int x1, int y1, int x2, int y2)
{
    // Without a pen the box gets no outline and covers just its own area, so that neighbouring
    // boxes meet without overlapping. The null pen stays set afterwards.
    ipage_set_null_pen(writer);
    ipage_set_brush_gray(writer, gray);
    ipage_new_path(writer);
    ipage_rectangle_path(writer, x1, y1, x2, y2);
    ipage_paint_path(writer);
    ipage_set_brush_gray(writer, xl_black);
}

void draw_heading(demo &page, int x1, int x2, int y, std::string_view heading)
{
    page.sans.draw(10, x1, y, heading);
    // A rule 4 units thick, just below the baseline of the heading.
    fill_box(page.writer, xl_black, x1, y + 45, x2, y + 49);
}

void draw_picture(ipage_writer &writer)
{
    // The height becomes 384 * 5 = 1920 units, so the picture ends at y = 700 + 1920 = 2620, above
    // the headline. The width is stretched to the margins, whatever the pixel count.
    constexpr int width = 864, height = 384, units_per_pixel = 5;
    // Computed on the first call and kept for the demo pages that follow.
    static const std::vector<std::uint8_t> pixels = demo_picture(width, height);
    ipage_put_image(writer, left, picture_y,
                    {.color_mapping = xl_direct_pixel,
                     .color_depth = xl_8_bit,
                     .source_width = width,
                     .source_height = height,
                     .destination_width = right - left,
                     .destination_height = height * units_per_pixel},
                    pixels);
    ipage_set_rop(writer, xl_rop_copy_paint);
}

void draw_text_sizes(demo &page)
{
    constexpr struct {
        int points;
        std::string_view text;
    } samples[] = {
        {32, "Sharp type"},
        {22, "at every size, from"},
        {16, "the headline of a poster"},
        {12, "to the body of a business letter,"},
        {10, "the columns of a long annual report,"},
        {8, "the notes at the foot of a page that few will read,"},
        {6, "and the small print of a contract, which everybody ought to read."},
        {4, "At four points, a letter is thirty-three dots high, and you can still tell an e from "
            "a c."},
    };
    constexpr int text_indent = 260, leading = 72, gutter = 200;
    draw_heading(page, left, second_column - gutter, samples_y, "TEXT");
    int y = samples_y + leading;
    for (const auto &sample : samples) {
        // Moves down by the size of the line itself, then by the leading. The first sample takes
        // 266 + 72 units, which puts its baseline at 3520 + 72 + 338 = 3930. The last one lands
        // near 5080, clear of the ramps at 5400.
        y += static_cast<int>(sample.points * units_per_point) + leading;
        // The label shares the baseline of its sample.
        page.sans.draw(6, left, y, std::to_string(sample.points) + " pt");
        page.serif.draw(sample.points, left + text_indent, y, sample.text);
    }
}

using point = std::complex<double>;

// A closed curve whose distance from the centre swings `waves` times while it goes round `turns`
// times. Each piece of it is a Bezier curve with the true tangents at its ends.
struct rosette {
    // The distance from the centre stays between radius - swing and radius + swing.
    double radius, swing;
    // Whole numbers, so that the curve closes when t reaches 2 pi. They should have no common
    // factor, or the curve would close early and be drawn over itself.
    int waves, turns;

    point at(double t) const { return std::polar(radius + swing * std::cos(waves * t), turns * t); }
    point tangent(double t) const
    {
        constexpr double h = 1e-6;
        // The derivative by t, taken as a central difference, so a change to at() needs no second
        // formula here.
        return (at(t + h) - at(t - h)) / (2 * h);
    }
};

void draw_rosette(ipage_writer &writer, point centre, const rosette &curve)
{
    // Six pieces to a wave keep each one short enough to follow the swing: 97 waves make 582
    // pieces.
    const int pieces = 6 * curve.waves;
    const double step = 2 * pi / pieces;
    // A piece adds two control points and its end; its start is the end of the one before. 582
    // pieces take 582 * 3 * 4 = 6984 bytes.
    std::vector<std::uint8_t> data(3 * pieces * 2 * sizeof(std::int16_t));
    byte_writer points{data};
    for (int i = 0; i < pieces; ++i) {
        double from = i * step, to = from + step;
        // A cubic Bezier curve leaves its end points at three times the distance to the control
        // points, so these lie a third of the step along the tangents. Neighbouring pieces share a
        // tangent, which keeps the joints smooth.
        for (point control : {curve.at(from) + curve.tangent(from) * (step / 3),
                              curve.at(to) - curve.tangent(to) * (step / 3), curve.at(to)}) {
            // The points are absolute positions on the page. The cast keeps the bits of a signed
            // 16-bit number, as which they are declared below.
            points.le16(static_cast<std::uint16_t>(std::lround((centre + control).real())));
            points.le16(static_cast<std::uint16_t>(std::lround((centre + control).imag())));
        }
    }
    point start = centre + curve.at(0);
    ipage_new_path(writer);
    // The casts lose nothing: at t = 0 the point lies radius + swing to the right of a centre with
    // whole coordinates.
    ipage_set_cursor(writer, static_cast<int>(start.real()), static_cast<int>(start.imag()));
    ipage_put_path_points(writer, static_cast<std::uint16_t>(3 * pieces), xl_sint16_points,
                          xl_op::BezierPath, data);
    ipage_close_subpath(writer);
    ipage_paint_path(writer);
}

void draw_curves(demo &page)
{
    // The rings touch but don't overlap: they reach from 530 to 750, from 230 to 530 and from 40
    // to 230 units from the centre.
    constexpr rosette rings[] = {{640, 110, 97, 7}, {380, 150, 53, 6}, {135, 95, 24, 5}};
    constexpr point centre{(second_column + right) / 2, samples_y + 900};
    constexpr std::uint8_t pen_width = 3;
    draw_heading(page, second_column, right, samples_y, "CURVES");
    // Saves the graphics state. Without the matching PopGS, the null brush would still be set when
    // draw_grays writes its heading.
    ipage_put_op(page.writer, xl_op::PushGS);
    // No brush, so that the closed curves are only outlined and not filled.
    ipage_put_ubyte_op(page.writer, xl_attr::NullBrush, 0, xl_op::SetBrushSource);
    ipage_set_pen_gray(page.writer, xl_black);
    ipage_put_ubyte_op(page.writer, xl_attr::PenWidth, pen_width, xl_op::SetPenWidth);
    for (const rosette &ring : rings)
        draw_rosette(page.writer, centre, ring);
    ipage_put_op(page.writer, xl_op::PopGS);
}

// From light to black, in equal steps.
void draw_ramp(ipage_writer &writer, int steps, int top, int bottom)
{
    // Multiplies before it divides, so rounding errors don't add up: a box ends exactly where the
    // next begins, and the last ends at the right margin.
    auto edge = [steps](int step) { return left + (right - left) * step / steps; };
    for (int step = 0; step < steps; ++step) {
        // Counts from step + 1, so the first box is already a shade darker than the paper and the
        // last is 0, black.
        auto gray = static_cast<std::uint8_t>(xl_white - xl_white * (step + 1) / steps);
        fill_box(writer, gray, edge(step), top, edge(step + 1), bottom);
    }
}

void draw_grays(demo &page)
{
    constexpr int steps = 10, all_grays = 255;
    draw_heading(page, left, right, ramp_y, "GREYS");
    draw_ramp(page.writer, all_grays, ramp_y + 120, ramp_y + 290);
    draw_ramp(page.writer, steps, ramp_y + 320, ramp_y + 490);
    for (int step = 0; step < steps; ++step) {
        // The same formula as the edges in draw_ramp, so each label starts at the left edge of its
        // box. They run from 10 % to 100 %.
        page.sans.draw(6, left + (right - left) * step / steps, ramp_y + 570,
                       std::to_string(100 * (step + 1) / steps) + " %");
    }
}

}  // namespace

void write_demo_page(ipage_writer &writer, std::string_view series)
{
    ipage_put_string(writer, ipage_long_pjl_header());
    ipage_open_session(writer);
    ipage_begin_page(writer, {.size = "A4"});
    // Downloads the fonts, which is why it comes after the page has begun.
    demo page{writer};

    page.sans.draw(22, left, series_y, series);
    // Fails unless the logo has been made already; make_files makes it first.
    ipage_append_file(writer, ipage_logo_path);
    draw_picture(writer);
    page.serif.draw(30, left, headline_y, "Every dot in its place.");
    page.sans.draw(11, left, headline_y + 200,
                   "The printer drew this page by itself, with 600 dots to the inch.");
    draw_text_sizes(page);
    draw_curves(page);
    draw_grays(page);
    page.sans.draw(8, left, foot_y,
                   std::string{product.maker} + ' ' + std::string{series} + "  |  Demo page");
    ipage_end_job(writer);
}
