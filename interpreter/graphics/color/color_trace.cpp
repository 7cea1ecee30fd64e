/*
 * Prints the pixels of a conversion as hexadecimal bytes, first the source and then the output,
 * each cut into pixels by the channel count of its own colour space. From two pixels on a summary
 * follows: one number for a side whose pixels are all equal, and the averages and extremes of both
 * sides unless both are uniform. The buffers are only read, through views that don't own them.
 */
#include "interpreter/graphics/color/color_trace.h"

#include <algorithm>
#include <functional>

#include "interpreter/graphics/color/color_space.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

struct pixel_run {
    const std::uint8_t *bytes;
    int count;
    int channels;

    std::uint8_t at(int pixel, int channel) const { return bytes[pixel * channels + channel]; }

    // Compares the bytes with themselves one pixel further on: when each pixel equals the one
    // before it, all equal the first. Needs at least one pixel, or the range would end before it
    // begins.
    bool is_uniform() const
    {
        return std::equal(bytes + channels, bytes + count * channels, bytes);
    }
};

void print_pixels(const pixel_run &run)
{
    for (int i = 0; i < run.count; ++i)
        for (int channel = 0; channel < run.channels; ++channel) {
            bool ends_pixel = channel + 1 == run.channels;
            // Two RGB pixels come out as "FF 00 00|00 FF 00".
            const char *after = !ends_pixel ? " " : i + 1 < run.count ? "|" : "";
            BIOSprintf("%02X%s", run.at(i, channel), after);
        }
}

// One value for each channel: all pixels combined, and divided by `divisor`.
void print_channels(const char *label, const pixel_run &run, auto combine, int divisor = 1)
{
    BIOSprintf("%s", label);
    for (int channel = 0; channel < run.channels; ++channel) {
        // 64 bits, because a sum over many pixels can exceed an int. The division truncates: 10
        // and 13 average to 11, printed as 0B.
        std::int64_t value = run.at(0, channel);
        for (int i = 1; i < run.count; ++i)
            value = combine(value, run.at(i, channel));
        BIOSprintf("%02X%s", int(value / divisor), channel + 1 < run.channels ? " " : "]");
    }
}

}  // namespace

void csTraceConversion(int pixelCount, const std::uint8_t *source, std::int32_t sourceSpace,
                       const std::uint8_t *output, std::int32_t outputSpace)
{
    if (!DBGenabled(DBGCOLOR))
        return;
    const pixel_run in = {source, pixelCount, csSpaceChannels(sourceSpace)};
    const pixel_run out = {output, pixelCount, csSpaceChannels(outputSpace)};
    BIOSprintf("Convert %06d pixels from %s ", pixelCount, csSpaceName(sourceSpace));
    BIOSprintf(" to: %s TF not applied.\nIn[", csSpaceName(outputSpace));
    print_pixels(in);
    BIOSprintf("] \nOut[");
    print_pixels(out);
    BIOSprintf("]\n");
    // Also keeps a count of 0 away from is_uniform() and from the division in print_channels().
    if (pixelCount < 2)
        return;
    if (in.is_uniform())
        BIOSprintf("Input Pixels All = %d ", source[0]);
    if (out.is_uniform())
        BIOSprintf(" Output Pixels All = %d", output[0]);
    if (!in.is_uniform() || !out.is_uniform()) {
        auto lower = [](int a, int b) { return std::min(a, b); };
        auto higher = [](int a, int b) { return std::max(a, b); };
        print_channels("Average In[", in, std::plus{}, pixelCount);
        print_channels(" Average Out[", out, std::plus{}, pixelCount);
        print_channels(" Minimum In[", in, lower);
        print_channels(" Maximum In[", in, higher);
        print_channels(" Minimum Out[", out, lower);
        print_channels(" Maximum Out[", out, higher);
    }
    BIOSprintf("\n");
}
