/*
 * Carves one block of memory from the caller into the rows where operands are prepared, and turns
 * bits or grey levels into words of the band's depth.
 */
#include "interpreter/render/bands/band.h"

#include "interpreter/render/screens/screen.h"

namespace {

constexpr int word_rows = 6;
constexpr int grey_rows = 2;

int grey_row_bytes(DLpixelLayout layout, int width)
{
    return layout.wordsFor(width) * layout.pixelsPerWord() + DL_SCALE_SLACK;
}

}  // namespace

// The constructor hands out exactly these rows, so the row counts and its list of pointers must
// change together.
std::size_t DLband::scratchBytes(DLpixelLayout layout, int width)
{
    return word_rows * layout.wordsFor(width) * sizeof(std::uint32_t) +
           grey_rows * grey_row_bytes(layout, width);
}

DLband::DLband(DLpixelLayout layout, const DLbox &box, void *data, int widthBytes, void *scratch)
    : layout(layout), box(box), data(static_cast<std::uint32_t *>(data)), rowWords(widthBytes / 4)
{
    auto *next = static_cast<std::uint32_t *>(scratch);
    std::uint32_t **rows[word_rows] = {&sourceRow,      &patchMaskRow, &fillRow,
                                       &patternMaskRow, &writeMaskRow, &bitRow};
    // Word rows come first and byte rows last, so every word row keeps the alignment of the block.
    for (std::uint32_t **row : rows) {
        *row = next;
        next += layout.wordsFor(box.width());
    }
    sourceGreys = reinterpret_cast<std::uint8_t *>(next);
    greys = sourceGreys + grey_row_bytes(layout, box.width());
}

void DLband::placeBits(const std::uint32_t *row, int from, const DLspan &span,
                       std::uint32_t *to) const
{
    bitRowCopy(row, from, layout.depth == 1 ? to : bitRow, span.offset(), span.length());
    // At depths 2 and 8 the bits pass through bitRow, which each such call overwrites, and whole
    // words are expanded, including pixels beside the span.
    if (layout.depth == 2)
        bitRowExpand2(bitRow, to, span.words.count);
    else if (layout.depth == 8)
        bitRowExpand8(bitRow, to, span.words.count);
}

void DLband::quantize(const DLScreen *screen, const std::uint8_t *levels, int x, int y,
                      std::uint32_t *to, int count) const
{
    if (screen)
        screen->imageSpan(levels, to, x, y, count);
    else
        byteRowPack(layout, levels, to, count);
}
