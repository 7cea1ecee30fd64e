// Drawing of glyphs.
#include "interpreter/render/bands/render_context.h"
#include "interpreter/render/surface/plane_storage.h"

namespace {

// Black or white text in a 1-bit band, when nothing is cut off at its left: the glyph's words go
// straight into the band. It is walked by columns of words, so that the inner loop has nothing to
// decide.
template <std::uint8_t rop>
void stamp(const std::uint32_t *bits, int glyph_words, const DLspan &span, int rows,
           std::uint32_t *to, std::ptrdiff_t band_words)
{
    constexpr DLpixelLayout layout(1);
    const int shift = span.offset();
    const int columns = layout.wordsFor(span.length());
    for (int column = 0; column < columns; ++column) {
        std::uint32_t valid =
            column + 1 < columns ? DL_ALL_ONES : layout.rightMask(span.length() - 1);
        // Where nothing spills over into a next word, the empty rest goes to the same word.
        int next = column + 1 < span.words.count ? 1 : 0;
        const std::uint32_t *source = bits + column;
        std::uint32_t *word = to + column;
        for (int row = 0; row < rows; ++row, source += glyph_words, word += band_words) {
            std::uint64_t pair = std::uint64_t{*source & valid} << (32 - shift);
            word[0] = ropOp<rop>(word[0], static_cast<std::uint32_t>(pair >> 32), 0);
            word[next] = ropOp<rop>(word[next], static_cast<std::uint32_t>(pair), 0);
        }
    }
}

}  // namespace

// `box` is the part that is visible.
void DLrenderContext::paintGlyph(const DLchar &glyph, const std::uint32_t *bits, int x, int y,
                                 const DLbox &box)
{
    const DLspan span = band.span(box.xMin, box.xMax);
    const int glyph_words = glyph.widthBytes / 4;
    const std::uint32_t *row = bits + (box.yMin - y) * glyph_words;

    // A transparent source is an operation that leaves the band as it is where the glyph is white.
    std::uint8_t inkRop = derived.inkRop;
    if (!derived.isSourceOpaque)
        inkRop = bitSelect(ROP_SOURCE, inkRop, ROP_DESTINATION);

    if (band.layout.depth == 1 && box.xMin == x && !derived.isMasked() &&
        (inkRop == ROP_SET_SOURCE || inkRop == ROP_CLEAR_SOURCE)) {
        auto kernel = inkRop == ROP_SET_SOURCE ? stamp<ROP_SET_SOURCE> : stamp<ROP_CLEAR_SOURCE>;
        kernel(row, glyph_words, span, box.height(), band.words(box.yMin, span), band.rowWords);
        return;
    }

    // The white around an opaque glyph is painted even where the pattern's mask is clear.
    const std::uint32_t *coverage =
        derived.isSourceOpaque && derived.isPatternMasked ? band.sourceRow : nullptr;
    for (int at = box.yMin; at <= box.yMax; ++at, row += glyph_words) {
        band.placeBits(row, box.xMin - x, span, band.sourceRow);
        blit(inkRop, at, span, band.sourceRow, writeMask(at, span, coverage));
    }
}

DLresult DLrenderContext::DrawCharacter(RefPtr<DLchar> glyph, int x, int y)
{
    ensureDerived();
    DLbox box = derived.clipBox & DLbox::ofSize(x, y, glyph->width, glyph->height);
    if (!derived.drawsSources || box.empty())
        return DL_SUCCESS;
    if (derived.isSourceOpaque && !derived.isPatternMasked && !ropUsesSource(derived.inkRop))
        return DrawRectangle(box.xMin, box.yMin, box.xMax, box.yMax);

    if (maskContext)
        if (DLresult result = maskContext->DrawCharacter(glyph, x, y))
            return result;
    if (!glyph->produceBits) {
        paintGlyph(*glyph, glyph->bits, x, y, box);
        return DL_SUCCESS;
    }
    DLscratchBuffer buffer;
    std::uint32_t size = std::uint32_t{glyph->height} * glyph->widthBytes;
    auto *bits = static_cast<std::uint32_t *>(buffer.take(BMClassTemp, size));
    if (!bits)
        return DL_ALLOCFAIL;
    if (!glyph->produceBits(glyph.get(), bits, size))
        return DL_DECOMPRESSFAIL;
    paintGlyph(*glyph, bits, x, y, box);
    return DL_SUCCESS;
}
