// render_fixture.h: memory, options and compressors for tests that draw, and a check for leaks.
#pragma once

#include <memory>

#include "interpreter/host/rounds_fixture.h"
#include "interpreter/host/testing.h"
#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/output/compression/compressor.h"
#include "interpreter/render/display_list/page.h"
#include "interpreter/render/testing/pixel_model.h"
#include "interpreter/runtime/options/option_manager.h"

// Brings the modules that drawing needs up over one static 4 MiB pool before a test and takes them
// down in reverse order after it. The allocator comes first and goes last, so the other modules
// start and end while the pool is in use. `state` is handed to DLReclaimInstall() for the length
// of the test and is withdrawn before the modules close. Tests draw into a test_surface, read it
// back with pixels() and compare the result through same_pixels().
class render_test : public hosted_test {
protected:
    render_test()
    {
        bitfieldProlog(memory.get(), pool_size);
        PMGlobalSpace = {};
        PMSetCurrentPDL(space, PDL_PCL, this);
        BuffMgrProlog();
        OMPrologue(1);
        OMDefaulttoCurrent(OMGROUP_ALL);
        cmprprolog();
        DLReclaimInstall(&state);
    }

    ~render_test() override
    {
        DBGsetMask(DBGDISPLAYLIST, 0);  // which some tests set
        DLReclaimRemove(&state);
        cmprepilog();
        OMEpilogue();
        BuffMgrEpilog();
        // Checked after the other modules have closed, so what they release on closing no longer
        // counts. A failed expectation doesn't return, so the allocator is still closed for the
        // next test.
        EXPECT_EQ(bitfieldBytesInUse(), 0u) << "memory is left allocated";
        bitfieldEpilog();
    }

    static constexpr std::size_t pool_size = 4 << 20;
    PMspace *const space = &PMGlobalSpace;
    // Initialised from `space`, which must therefore stay declared before it.
    DLrenderState state{.space = space, .interpreterKind = DL_INTERPRETER_PCLXL};

private:
    static inline const auto memory = std::make_unique<std::byte[]>(pool_size);
};

// A surface whose planes lie outside the interpreter's memory.
struct test_surface : DLsurface {
    test_surface(DLcolorFormat format, const DLbox &box)
        : DLsurface(DLBandSurface(format, box.width(), box.yMin, box.height())), box(box),
          words(surfaceData[0].currentSize / 4)
    {
        left = static_cast<std::int16_t>(box.xMin);
        surfaceData[0].data = words.data();
    }

    picture pixels() const
    {
        return picture_of(box, words.data(), surfaceData[0].widthBytes,
                          COLORFORMAT_BPC(colorFormat));
    }

    DLbox box;
    std::vector<std::uint32_t> words;
};

// Both pictures must have the same number of levels. The boxes aren't compared; actual.box only
// serves to name the first differing pixel.
inline testing::AssertionResult same_pixels(const picture &actual, const picture &expected)
{
    if (actual.levels == expected.levels)
        return testing::AssertionSuccess();
    auto [is, should_be] = std::ranges::mismatch(actual.levels, expected.levels);
    // The levels lie row by row: in a box 8 wide, index 19 is column 3 of row 2, both counted from
    // xMin and yMin.
    int index = static_cast<int>(is - actual.levels.begin());
    return testing::AssertionFailure() << "pixel (" << actual.box.xMin + index % actual.box.width()
                                       << ", " << actual.box.yMin + index / actual.box.width()
                                       << ") is " << +*is << ", not " << +*should_be;
}
