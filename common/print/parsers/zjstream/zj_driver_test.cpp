// Jobs of Debian's driver, printed on the whole printer.
#include "common/pages/status/print_status.h"
#include "common/print/parsers/support/sample_page_fixture.h"
#include "testing/gzip.h"
#include "testing/printer_fixture.h"

namespace {

const std::string a6_page = sample_page(297, 420);

// The driver's options:
//     -z   the kind of printer              -P    without start_plane chunks
//     -p   the paper: 70 is A6, 11 is A5    -L0   without offsets, so the usual margins hold
//     -r   pixels per inch                  -d4   manual duplex
std::string driver_output(const std::string &options, const std::string &postscript)
{
    return run_host_tool("foo2zjs-wrapper -p70 " + options, postscript);
}

// The first page as the driver's own decoder sees it.
pnm_image decoded(const std::string &job)
{
    return pnm_image{run_host_tool(
        R"(d=$(mktemp -d) && zjsdecode -d "$d/p" >/dev/null && cat "$d"/p-01-*; rm -r "$d")", job)};
}

struct driver_case {
    const char *name;
    const char *options;
    unsigned left, top;  // where the driver puts the image, in the engine's dots
    bool is_gzipped = false;

    friend void PrintTo(const driver_case &c, std::ostream *out) { *out << c.name; }
};

constexpr driver_case driver_cases[] = {
    {"z2", "-z2 -P -L0", 96, 96},
    {"z2_gzipped", "-z2 -P -L0", 96, 96, true},
    {"z2_one_bit", "-z2 -P -L0 -r600x600", 96, 96},
    {"z1", "-z1 -P -L0", 96, 96},
    {"z0", "-z0 -p11", 100, 100},
};

}  // namespace

class ZjDriver : public printer_test, public testing::WithParamInterface<driver_case> {};

INSTANTIATE_TEST_SUITE_P(, ZjDriver, testing::ValuesIn(driver_cases));

TEST_P(ZjDriver, prints_dot_for_dot)
{
    const driver_case &c = GetParam();
    std::string job = driver_output(c.options, a6_page);
    send(c.is_gzipped ? gzip(job) : job);
    ASSERT_TRUE(wait_until_idle());
    ASSERT_EQ(sheets.size(), 1u);

    const machine::sheet &printed = sheets[0];
    const pnm_image reference = decoded(job);
    const bool has_1200_dpi = reference.width > printed.size().width;
    const unsigned black = (1u << printed.bits_per_dot()) - 1;
    const unsigned pixels_per_dot = has_1200_dpi ? 2 : 1;
    auto expected = [&](unsigned x, unsigned y) -> unsigned {
        if (x < c.left || y < c.top)
            return 0;
        const unsigned column = (x - c.left) * pixels_per_dot, row = y - c.top;
        if (column >= reference.width || row >= reference.height)
            return 0;
        // Two pixels of 1200 dpi are one dot of two bits, whose higher one is the left pixel.
        if (has_1200_dpi)
            return std::lround(2 * reference.tone(column, row) + reference.tone(column + 1, row));
        return std::lround(black * reference.tone(column, row));
    };
    std::size_t wrong = 0;
    for (unsigned y = 0; y < printed.size().length; ++y) {
        for (unsigned x = 0; x < printed.size().width; ++x) {
            if (printed.dot(x, y) != expected(x, y))
                ++wrong;
        }
    }
    EXPECT_EQ(wrong, 0u);
    EXPECT_GT(printed.toner(), 0u);
}

class ZjDriverJob : public printer_test {};

TEST_F(ZjDriverJob, waits_for_the_stack_to_be_turned)
{
    send(driver_output("-z1 -P -L0 -d4", a6_page + a6_page));
    ASSERT_TRUE(wait_for_status(status_manual_duplex));
    EXPECT_EQ(sheets.size(), 1u);
    order("load a6 1");
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 2u);
}
