// Halftoning of spans. One loop serves all kinds of screen: a rule turns a grey level and its
// thresholds into a byte whose top bits are the pixel, and the bytes are then packed into words.
// The rules have no branches that would keep the compiler from doing many pixels at once.
#include <algorithm>
#include <cstring>

#include "interpreter/render/blit/rows.h"
#include "interpreter/render/screens/screen.h"

namespace {

constexpr int chunk_pixels = 1024;
constexpr std::uint8_t full_ink = 255;
constexpr int two_bit_shift = 6;

struct scaled_rule {
    static constexpr int stride = 1;

    std::uint8_t operator()(std::uint8_t grey, const std::uint8_t *threshold) const
    {
        // The top bit of the mean is the carry of grey + threshold. Processors have an instruction
        // for the mean that rounds up.
        std::uint8_t one_less = *threshold - 1;
        return (grey + one_less + 1) >> 1;
    }
};

struct multi_level_rule {
    static constexpr int stride = 3;

    std::uint8_t operator()(std::uint8_t grey, const std::uint8_t *threshold) const
    {
        int upper = threshold[1] < grey;
        int lower = threshold[2 * upper] < grey;
        return grey == full_ink ? full_ink : (2 * upper + lower) << two_bit_shift;
    }
};

struct difference_rule {
    static constexpr int stride = 1;
    const std::uint8_t *table;

    std::uint8_t operator()(std::uint8_t grey, const std::uint8_t *threshold) const
    {
        std::uint8_t pixel = table[grey + *threshold] << two_bit_shift;
        return grey == 0 || grey == full_ink ? grey : pixel;
    }
};

template <class Rule>
void halftone(const DLScreen &screen, Rule rule, const std::uint8_t *greys, std::uint32_t *to,
              int x, int y, int words)
{
    const DLpixelLayout layout(screen.depth());
    const std::uint8_t *row =
        screen.wideRows + DLfloorMod(y, screen.height) * screen.wideWidth * Rule::stride;
    int column = DLfloorMod(x + DLfloorDiv(y, screen.height) * screen.shift, screen.width);
    std::uint8_t pixels[chunk_pixels];
    for (int left = words * layout.pixelsPerWord(); left > 0; left -= chunk_pixels) {
        int count = std::min(left, chunk_pixels);
        for (int done = 0; done < count;) {
            int run = std::min(count - done, screen.wideWidth - column);
            const std::uint8_t *thresholds = row + column * Rule::stride;
            for (int i = 0; i < run; ++i)
                pixels[done + i] = rule(greys[i], thresholds + i * Rule::stride);
            greys += run;
            done += run;
            column = column + run < screen.wideWidth ? column + run : 0;
        }
        byteRowPack(layout, pixels, to, layout.wordOf(count));
        to += layout.wordOf(count);
    }
}

}  // namespace

void DLScreen::imageSpan(const std::uint8_t *greys, std::uint32_t *to, int x, int y,
                         int words) const
{
    switch (kind) {
    case screenScaled:
        return halftone(*this, scaled_rule{}, greys, to, x, y, words);
    case screenMultiLevel:
        return halftone(*this, multi_level_rule{}, greys, to, x, y, words);
    case screenDiffLUT:
        return halftone(*this, difference_rule{diffTable}, greys, to, x, y, words);
    }
}

void DLScreen::flatSpan(std::uint8_t grey, std::uint32_t *to, int x, int y, int words) const
{
    const DLpixelLayout layout(depth());
    const int chunk_words = layout.wordOf(chunk_pixels);
    std::uint8_t greys[chunk_pixels];
    std::memset(greys, grey, std::min(words, chunk_words) * layout.pixelsPerWord());
    for (int done = 0; done < words; done += chunk_words)
        imageSpan(greys, to + done, x + done * layout.pixelsPerWord(), y,
                  std::min(words - done, chunk_words));
}
