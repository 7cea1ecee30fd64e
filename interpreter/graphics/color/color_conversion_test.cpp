/*
 * Pins down the colour code by exact values: first whole conversions, then gray treatments,
 * changes of the PCL state, pixel layouts and counted objects. Each conversion gets a state of its
 * own, while the test of the PCL state works on the shared csPCLState and therefore initializes it
 * first. The test of objects sets up a memory pool and takes it down again, so it needs nothing
 * from the others.
 */
#include "interpreter/graphics/color/color_conversion.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "interpreter/graphics/color/color_object.h"
#include "interpreter/graphics/color/color_treatment.h"
#include "interpreter/graphics/memory/memory_cache.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

using bytes = std::vector<std::uint8_t>;

// The size of `expected` decides how many pixels are converted, so `source` must hold as many.
struct conversion {
    csColorSpace from;
    bytes source;
    csColorSpace to;
    bytes expected;
    csColorTreatment treatment = CS_UNCHANGED;
};

// GoogleTest finds this by the namespace of its argument, and names the two spaces when a case
// fails.
void PrintTo(const conversion &each, std::ostream *out)
{
    *out << csSpaceName(each.from) << " to " << csSpaceName(each.to);
}

class Conversions : public testing::TestWithParam<conversion> {};

TEST_P(Conversions, follow_their_rule)
{
    const conversion &each = GetParam();
    csState state;
    csInitPCLState(&state);
    // csConvertPCLOut() turns black generation on only for csPCLState, so this local state needs
    // it set by hand.
    csQueryDeviceColors(&state, 1, CS_BLACK_GENERATION);
    // The source is set directly because csSetPCLSource() changes csPCLState only.
    state.InCS = each.from;
    // With a check, the output space would have to equal the source.
    ASSERT_EQ(csSetOutputSpace(&state, each.to, 0), CS_OK);
    bytes output(each.expected.size());
    int axis = each.to == Dev_CMYK ? CS_GRAYS_IN_BLACK : RM_NoNeutralAxis;
    // Four expected bytes in Dev_CMYK make one pixel, three in Dev_MonoK make three.
    int pixels = static_cast<int>(output.size() / state.outputChannels);
    EXPECT_EQ(
        csConvertPCLOut(pixels, each.source.data(), output.data(), axis, each.treatment, &state),
        CS_OK);
    EXPECT_EQ(output, each.expected);
}

// Cases of several pixels also check the steps through both buffers: the first reads three bytes
// for each byte it writes. 100, 200, 200 gets no black, since its least ink, 100, lies below 192,
// where the black table begins.
INSTANTIATE_TEST_SUITE_P(
    All, Conversions,
    testing::Values(
        // Red is magenta and yellow: 151/256 and 28/256 of the black.
        conversion{PCL_RGB, {255, 255, 255, 0, 0, 0, 255, 0, 0}, Dev_MonoK, {0, 255, 178}},
        // The weights of sRGB add up to 255/256, so white isn't quite 0.
        conversion{PCL_sRGB, {255, 255, 255, 0, 0, 0}, Dev_MonoK, {1, 255}},
        conversion{Dev_MonoK, {1, 2, 3}, Dev_MonoK, {1, 2, 3}},
        conversion{Dev_CMY, {10, 20, 30}, Dev_RGB, {245, 235, 225}},
        conversion{Dev_MonoK, {50}, Dev_RGB, {205, 205, 205}},
        conversion{Dev_MonoK, {50}, Dev_CMYK, {0, 0, 0, 50}},
        conversion{Dev_CMY, {100, 100, 100}, Dev_CMYK, {0, 0, 0, 100}},
        conversion{Dev_CMY, {100, 200, 200}, Dev_CMYK, {100, 200, 200, 0}},
        // At 254, the least of the three, 155 are taken from each, and 251 of black added.
        conversion{PCL_RGB, {1, 0, 0}, Dev_CMYK, {99, 100, 100, 251}},
        // CS_PLAIN takes one level, and CS_VIVID has its own pure colours.
        conversion{PCL_sRGB, {10, 128, 254}, Dev_RGB, {9, 127, 253}, CS_PLAIN},
        conversion{
            PCL_sRGB, {255, 0, 0, 0, 255, 0}, Dev_RGB, {204, 21, 44, 67, 182, 62}, CS_VIVID}));

TEST(ColorTreatment, keeps_black_white_and_the_order_of_grays)
{
    // The loop needs consecutive values from CS_BRIGHTER to CS_DEEP, each with a table, as the
    // pointer is used unchecked.
    for (int treatment = CS_BRIGHTER; treatment <= CS_DEEP; ++treatment)
        for (int gray = 0, previous = 0; gray < 256; ++gray) {
            std::int32_t pixel[3] = {gray, gray, gray};
            csInterpolate(*csTreatment(treatment), pixel);
            EXPECT_EQ(pixel[0], pixel[1]);
            EXPECT_EQ(pixel[0], pixel[2]);
            EXPECT_GE(pixel[0], previous);
            // The remainder is 0 only for 0 and 255, so only black and white must stay exact;
            // grays between them may move, but not change places.
            EXPECT_TRUE(gray % 255 != 0 || pixel[0] == gray);
            previous = pixel[0];
        }
}

TEST(ColorState, accepts_only_what_pcl_can_convert)
{
    constexpr int pcl_colorimetric_rgb = 2, pcl_lab = 3;
    csInitPCLState(&csPCLState);
    EXPECT_EQ(csSetPCLSource(PCL_Lab), CS_REFUSED);
    EXPECT_EQ(csPCLState.InCS, Dev_RGB);
    EXPECT_EQ(csSetPCLSourceCode(pcl_lab), CS_UNSUPPORTED);
    // Code 2 stands for PCL_ColRGB, which is taken as PCL_sRGB.
    EXPECT_EQ(csSetPCLSourceCode(pcl_colorimetric_rgb), CS_OK);
    EXPECT_EQ(csPCLState.InCS, PCL_sRGB);
    // Setting the space directly leaves outputChannels at 1, which doesn't fit Dev_RGB.
    csPCLState.OutCS = Dev_RGB;
    // All bits include CS_SPACES_CHANGED, without which the spaces wouldn't be validated. They are
    // cleared even though the validation fails.
    csPCLState.changedItems = ~0u;
    EXPECT_EQ(csApplyPCLState(&csPCLState), CS_UNSUPPORTED) << "there is one output channel";
    EXPECT_EQ(csPCLState.changedItems, 0u);
    // The mode becomes active before the channels are compared, so it is there despite the
    // failure.
    EXPECT_TRUE(csPCLState.activeModes & CS_CALIBRATED_TO_DEVICE);
    // Equal calibrated spaces need no conversion, even with CS_FORCE_CONVERSION among the initial
    // modes.
    csPCLState.OutCS = PCL_sRGB;
    EXPECT_EQ(csNeedsConversion(&csPCLState), 0u);
}

TEST(ColorSpaces, lay_out_their_pixels)
{
    // Four channels of 8 bits make a pixel of 32 bits; inks aren't additive, so that flag is
    // absent.
    EXPECT_EQ(csPixelLayout(Dev_CMYK, 8), colorFormat(4, 8, COLORFORMAT_INTERLEAVED, 32));
    EXPECT_EQ(csPixelLayout(Dev_Gray, 8), colorFormatW8);
    EXPECT_EQ(csPixelLayout(Dev_MonoK, 1), colorFormatK1);
    EXPECT_EQ(csPixelLayout(Dev_N, 8), 0u);
    EXPECT_EQ(csPixelLayout(-1, 8), 0u);
    EXPECT_STREQ(csSpaceName(ICC_CMYK), "ICC_CMYK");
    EXPECT_STREQ(csSpaceName(CS_ICC + 1), "Invalid!!!");
}

TEST(ColorObjects, live_until_their_last_holder_leaves)
{
    alignas(64) static std::uint8_t pool[20000];
    bitfieldProlog(pool, sizeof pool);
    PDIMemProlog(&PMGlobalSpace);
    // A lambda without captures can reach only static variables, and only such a lambda converts
    // to the callback's type. The assignment below resets the value if the test is repeated.
    static std::size_t refused;
    refused = 0;
    csSetMemErrorProc([](std::size_t size) { refused = size; }, CS_PCL);
    void *object = csAlloc(&PMGlobalSpace, 100, CS_PCL, 1);
    void *second = object;
    // Now there are two holders. The first removal leaves its pointer alone, the second clears the
    // one it is given.
    CCM_RefCountAdd(&object);
    CCM_RefCountRemove(&object);
    EXPECT_EQ(object, second);
    CCM_RefCountRemove(&second);
    EXPECT_EQ(second, nullptr);
    EXPECT_EQ(bitfieldBytesInUse(), 0u);
    // This is more than the whole pool. The callback gets the size asked for, without the header.
    EXPECT_EQ(csAlloc(&PMGlobalSpace, 30000, CS_PCL, 1), nullptr);
    EXPECT_EQ(refused, 30000u);
    PDIMemEpilog(&PMGlobalSpace);
    bitfieldEpilog();
}

}  // namespace
