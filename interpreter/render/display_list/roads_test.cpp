// A page gives the same pixels however it is cut into bands, stored and starved of memory.
#include "interpreter/render/display_list/trace.h"
#include "interpreter/render/testing/random_program.h"
#include "interpreter/render/testing/render_fixture.h"
#include "interpreter/runtime/memory/trace.h"

namespace {

// 70 rows are no multiple of 32, 13 or 8, so those band heights leave a shorter last band, and 150
// pixels do not fill whole words at one bit each.
constexpr DLbox area = DLbox::ofSize(0, 0, 150, 70);
constexpr DLcolorFormat formats[] = {colorFormatK1, colorFormatK2, colorFormatK8};

// Runs a random program on a page and compares the pixels with a reference. This rests on the
// seed: the same seed, area and number of steps must give the same drawing calls on a page and on
// the model.
class Roads : public render_test {
protected:
    // The page's pixels, or nothing when it reported a lack of memory.
    std::optional<picture> print(DLcolorFormat format, const DLbox &box, int band_height,
                                 unsigned seed, int steps, std::uint32_t reclaim_actions = 0)
    {
        PMStartJobAction(space);
        RefPtr<DLcontext> page =
            DLpageContextCreate(&state, format, box.width(), box.height(), band_height);
        if (!page)
            return std::nullopt;
        random_program program(*page, box, seed);
        DLresult result = DL_SUCCESS;
        for (int step = 0; step < steps && result == DL_SUCCESS; ++step) {
            // One step at a time, so that reclaiming can come between any two of them.
            result = program.run(1);
            // Steps 0, 7, 14 and 21 pick bits 0, 7, 6 and 5, so 56 steps go through all eight. A
            // bit that is missing from `reclaim_actions` turns the call into Reclaim(0).
            if (step % 7 == 0)  // each time another one of the eight actions
                page->Reclaim(reclaim_actions & 1u << step % 8);
        }
        if (result == DL_SUCCESS)
            result = page->Stop();
        test_surface surface(format, box);
        if (result == DL_SUCCESS)
            result = render(*page, surface, band_height);
        // Only a lack of memory may excuse a missing page; any other error fails the test.
        EXPECT_THAT(result, testing::AnyOf(DL_SUCCESS, DL_ALLOCFAIL));
        return result == DL_SUCCESS ? std::optional(surface.pixels()) : std::nullopt;
    }

    // Renders the page in slices of `rows` rows, which need not match the bands that it was
    // recorded in.
    static DLresult render(DLcontext &page, test_surface &whole, int rows)
    {
        for (int top = 0; top < whole.height; top += rows) {
            DLsurface band = DLBandSurface(page.colorFormat, whole.width, top,
                                           std::min(rows, whole.height - top));
            DLsurfaceData &plane = band.surfaceData[0];
            // The slice lies directly in the words of the whole surface. Its offset is in bytes,
            // hence the division by 4 for an index of 32-bit words.
            plane.data = &whole.words[top * plane.widthBytes / 4];
            // A pattern that makes rows left unwritten show up as wrong pixels.
            std::memset(plane.data, 0x5a, plane.currentSize);
            DLresult result = page.DLRender(&band);
            // For a solid slice the result code stands for the pixels, so they are filled in here.
            if (result == DL_SOLID0 || result == DL_SOLID1)
                std::memset(plane.data, result == DL_SOLID1 ? 0xff : 0, plane.currentSize);
            else if (result != DL_SUCCESS)
                return result;
        }
        return DL_SUCCESS;
    }

    static picture expected(DLcolorFormat format, unsigned seed, int steps)
    {
        pixel_model model(format, area);
        random_program(model, area, seed).run(steps);
        return model.pixels;
    }

    // The buffers of a page stay for the next one, unless the buffer manager starts anew.
    static std::size_t bytes_in_use_between_pages()
    {
        // Without this, buffers kept for the next page would look like a leak.
        BuffMgrEpilog();
        BuffMgrProlog();
        return bitfieldBytesInUse();
    }
};

TEST_F(Roads, all_lead_to_the_pixels_of_the_model)
{
    constexpr std::uint32_t forced =
        DLTRACE_FORCE_PATCH_COMPRESSION | DLTRACE_FORCE_BAND_COMPRESSION;
    constexpr std::uint32_t all_actions = 0xff;
    // Rows that name no reclaim actions get 0. A band height of 128 exceeds the area's 70 rows,
    // which gives a single band.
    constexpr struct {
        const char *name;
        int band_height;
        std::uint32_t switches;
        std::uint32_t reclaim_actions;
    } roads[] = {
        {"as it comes", 32, 0},
        {"one band", 128, 0},
        {"odd bands", 13, 0},
        {"always overflowing", 32, DLTRACE_ALWAYS_COMPLEX},
        {"never overflowing", 8, DLTRACE_NEVER_COMPLEX},
        {"without optimisations", 8, DLTRACE_NEVER_COMPLEX | DLTRACE_NO_OPTIMIZATION},
        {"compressed at the end", 32, forced},
        {"compressed at the end, from lists", 32, forced | DLTRACE_NEVER_COMPLEX},
        {"reclaimed on the way", 32, 0, all_actions},
        {"lists reclaimed on the way", 32, DLTRACE_NEVER_COMPLEX, all_actions},
        {"patches reclaimed on the way", 32, DLTRACE_NEVER_COMPLEX,
         DLRECLAIM_COMPRESS_PATCH | DLRECLAIM_MEM_CRUNCH},
    };
    for (int seed = 0; seed < rounds(18); ++seed) {
        // With seed % 3 for the format and seed % 2 for the length, any six seeds in a row try
        // each format with both lengths.
        DLcolorFormat format = formats[seed % 3];
        int steps = seed % 2 ? 20 : 100;
        picture wanted = expected(format, seed, steps);
        for (const auto &road : roads) {
            console.clear();
            DBGsetMask(DBGDISPLAYLIST, road.switches);
            auto printed = print(format, area, road.band_height, seed, steps, road.reclaim_actions);
            ASSERT_TRUE(printed) << road.name << ", seed " << seed;
            ASSERT_TRUE(same_pixels(*printed, wanted)) << road.name << ", seed " << seed;
        }
    }
}

// With one failure the reclaimers run in the middle of whatever was being done. With lasting
// failures the page must be given up, unless it can do without.
TEST_F(Roads, any_failed_allocation_gives_the_same_page_or_an_error_and_no_leak)
{
    constexpr int steps = 30;
    for (int seed = 0; seed < rounds(3); ++seed) {
        DLcolorFormat format = formats[seed % 3];
        picture wanted = expected(format, seed, steps);
        std::size_t before = bytes_in_use_between_pages();
        for (std::uint32_t failures : {1, 1000000}) {
            bool has_failed = true;
            // Lets n requests through before the failures begin. The loop ends at the first n that
            // the program never reaches, so each of its allocations has had its turn to fail.
            for (std::uint32_t n = 0; has_failed; ++n) {
                console.clear();
                bitfieldFailRequests(n, failures);
                auto printed = print(format, area, 32, seed, steps);
                has_failed = bitfieldStopFailing();
                SCOPED_TRACE(testing::Message() << "seed " << seed << ", allocation " << n);
                // A page may be missing only when a request really failed.
                ASSERT_TRUE(printed || has_failed);
                ASSERT_TRUE(!printed || same_pixels(*printed, wanted));
                ASSERT_EQ(bytes_in_use_between_pages(), before);
            }
        }
    }
}

TEST_F(Roads, a_shrinking_pool_gives_the_same_page_until_it_gives_an_error)
{
    constexpr DLbox box = DLbox::ofSize(0, 0, 600, 256);
    constexpr int steps = 150;
    DBGsetMask(DBGMEMORY, MEMORY_TRACE_RECLAIMERS);
    int reclaimed_pages = 0;
    for (int seed = 0; seed < rounds(3); ++seed) {
        DLcolorFormat format = formats[seed % 3];
        // The reference is the page itself, printed with plenty of memory, not the model. This
        // print must succeed, as its result is used unchecked.
        picture wanted = *print(format, box, 32, seed, steps);
        std::size_t before = bytes_in_use_between_pages();
        // Room shrinks by a sixth each time, from 600 KB to 512000 bytes and on, which makes 19
        // sizes above 20 KB.
        for (std::size_t room = 600 << 10; room > 20 << 10; room = room * 5 / 6) {
            console.clear();
            // Takes all but `room` bytes of the largest free block. It is freed again before the
            // leak check, which would count it otherwise.
            void *ballast = bitfieldMalloc(bitfieldLargestFree() - room);
            auto printed = print(format, box, 32, seed, steps);
            bitfieldFree(ballast);
            ASSERT_TRUE(!printed || same_pixels(*printed, wanted))
                << "seed " << seed << ", room " << room;
            ASSERT_EQ(bytes_in_use_between_pages(), before);
            if (printed && console.find("SOME memory") != console.npos)
                ++reclaimed_pages;
        }
    }
    DBGsetMask(DBGMEMORY, 0);
    // Proves that the test had an effect: at least one page came out right after memory had been
    // reclaimed for it.
    EXPECT_GT(reclaimed_pages, 0);
}

TEST_F(Roads, a_surface_may_span_any_rows)
{
    RefPtr<DLcontext> page =
        DLpageContextCreate(&state, colorFormatK2, area.width(), area.height(), 16);
    random_program(*page, area, 5).run(100);
    // Slices of 25 rows cross the page's bands of 16: the first takes band 0 and 9 rows of band 1,
    // and the last has 20 rows.
    test_surface surface(colorFormatK2, area);
    ASSERT_EQ(render(*page, surface, 25), DL_SUCCESS);
    EXPECT_TRUE(same_pixels(surface.pixels(), expected(colorFormatK2, 5, 100)));
}

}  // namespace
