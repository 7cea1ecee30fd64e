// Jobs of Ghostscript's raster devices, printed on the whole printer.
#include "common/base/memory/mlimiter.h"
#include "common/pages/job/print_job_api.h"
#include "common/print/parsers/raster/raster_headers.h"
#include "common/print/parsers/support/documents_fixture.h"
#include "common/print/parsers/support/sample_page_fixture.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/host_fixture.h"
#include "testing/printer_fixture.h"

namespace {

// One Ghostscript device with its settings, the signature its output must begin with, and how the
// job is wrapped on its way to the printer.
struct driver_case {
    const char *name;
    const char *device;
    const char *signature;
    int color_space;
    int bits;
    int dpi;
    job_wrapping wrapping = {};
    bool is_landscape = false;

    // GoogleTest finds this by its name and shows the case's name instead of its bytes.
    friend void PrintTo(const driver_case &c, std::ostream *out) { *out << c.name; }
};

constexpr machine::paper_size a6{2480, 3496};

constexpr int black = cups_black, grey = cups_sgray, rgb = cups_srgb;

constexpr driver_case driver_cases[] = {
    {"urf_grey", "appleraster", "UNIRAST", grey, 8, 600, {.gzipped = true}},
    {"urf_rgb", "appleraster", "UNIRAST", rgb, 8, 600, {.in_pjl = true}},
    {"urf_landscape", "appleraster", "UNIRAST", rgb, 8, 300, {}, true},
    {"pwg_1_bit", "pwgraster", "RaS2", black, 1, 600, {.in_pjl = true, .gzipped = true}},
    {"pwg_black", "pwgraster", "RaS2", black, 8, 300},
    {"cups_2", "cups -dcupsRasterVersion=2", "2SaR", grey, 8, 600},
    {"cups_3", "cups", "3SaR", grey, 8, 300, {.in_pjl = true}},
};

std::string ghostscript(const std::string &device, int dpi, const std::string &postscript)
{
    // The script goes in through standard input, the last "-", and the raster comes back on
    // standard output, so -q has to keep messages out of it. `device` is pasted in as it is and
    // may bring further options along.
    return run_host_tool("gs -q -dBATCH -dNOPAUSE -sOutputFile=- -r" + std::to_string(dpi) +
                             " -sDEVICE=" + device + " - 2>/dev/null",
                         postscript);
}

std::string driver_output(const driver_case &c, const std::string &postscript)
{
    const std::string job =
        ghostscript(std::string{c.device} + " -dcupsColorSpace=" + std::to_string(c.color_space) +
                        " -dcupsBitsPerColor=" + std::to_string(c.bits),
                    c.dpi, postscript);
    // Makes sure that the device really wrote the format this case is about, since the signature
    // also picks the PJL language below.
    EXPECT_TRUE(job.starts_with(c.signature));
    return wrapped(job, job.starts_with("UNIRAST") ? "URF" : "PWG", c.wrapping);
}

}  // namespace

class RasterDriver : public printer_test, public testing::WithParamInterface<driver_case> {};

INSTANTIATE_TEST_SUITE_P(, RasterDriver, testing::ValuesIn(driver_cases));

TEST_P(RasterDriver, prints_every_square_in_its_tone)
{
    const driver_case &c = GetParam();
    // At 600 dpi these are 2475 by 3500 dots, a few off the 2480 by 3496 of the sheet, which must
    // still come out as A6.
    constexpr int a6_width = 297, a6_length = 420;  // in points
    std::string page =
        c.is_landscape ? sample_page(a6_length, a6_width) : sample_page(a6_width, a6_length);
    // Ghostscript's devices don't agree on the grey of a colour.
    if (c.color_space != rgb)
        page.insert(page.find('\n'), "\n/setrgbcolor { add add 3 div setgray } def");
    send(driver_output(c, page));
    ASSERT_TRUE(wait_until_idle());
    ASSERT_EQ(sheets.size(), 1u);
    EXPECT_EQ(sheets[0].size(), a6);

    // The reference is drawn from the same script at the job's own resolution, with as many tones
    // as the job has.
    const char *device = c.color_space == rgb ? "ppmraw" : c.bits == 1 ? "pbmraw" : "pgmraw";
    const pnm_image source{ghostscript(device, c.dpi, page)};
    const unsigned dots = machine::dots_per_inch / c.dpi;
    // At 300 dpi a source pixel covers 2 by 2 dots. A landscape page is printed turned clockwise,
    // so the sheet's top left dot is the source's bottom left pixel.
    auto expected = [&](unsigned x, unsigned y) {
        return c.is_landscape ? source.tone(y / dots, source.height - 1 - x / dots)
                              : source.tone(x / dots, y / dots);
    };
    EXPECT_LT(worst_tone_error(sheets[0], expected), 0.04);
}

class RasterJob : public printer_test {};

TEST_F(RasterJob, leaves_nothing_behind_when_it_ends_within_a_page)
{
    const std::string white_rows = "\xFF\x80";  // 256 of them
    // The header announces 3496 rows, but only 768 follow.
    const std::string cut_page =
        urf_header(a6.width, a6.length) + white_rows + white_rows + white_rows;
    const std::string job = urf_start() + urf_small_page() + cut_page;
    // Read before the first job, so that memory still held by either of the unfinished pages shows
    // at the end.
    const std::uint32_t in_use = print_mlimiter()->current;

    send(job);
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 1u);

    host silent{urf_start() + cut_page};
    // This host stays connected without sending more, so the parser is left waiting within the
    // page, where the end of the data can't help it out.
    silent.has_left = false;
    PipeConnect(silent.pipe, true);
    // Gives the job time to start and get into its page before it is cancelled.
    board.run_for(2s);
    sjm_cancel_current_job();
    ASSERT_TRUE(wait_until([&] { return silent.closed > 0; }));
    ASSERT_TRUE(wait_until_idle());
    // Still the small page of the first job: neither cut page was printed.
    EXPECT_EQ(sheets.size(), 1u);
    EXPECT_EQ(print_mlimiter()->current, in_use);
}
