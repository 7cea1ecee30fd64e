// Spans with their masks, and the shapes that are made of them.
#include <algorithm>
#include <cstring>

#include "interpreter/render/bands/render_context.h"

namespace {

// With a black source and one pattern word, an operation only says what becomes of the
// destination's clear bits and of its set bits. So one loop does all operations, without a call.
class word_painter {
public:
    // Takes the bits 4P + 2S + D of the code where S is 1.
    explicit word_painter(std::uint8_t rop)
        : clear_to{spread(rop >> 2), spread(rop >> 6)}, set_to{spread(rop >> 3), spread(rop >> 7)}
    {
    }

    void paint(std::uint32_t *to, const DLwordRun &run, std::uint32_t pattern) const
    {
        std::uint32_t if_clear = bitSelect(pattern, clear_to[1], clear_to[0]);
        std::uint32_t if_set = bitSelect(pattern, set_to[1], set_to[0]);
        auto paint_part = [=](std::uint32_t &word, std::uint32_t mask) {
            word = bitSelect(mask, bitSelect(word, if_set, if_clear), word);
        };
        int last = run.count - 1;
        if (last == 0)
            return paint_part(to[0], run.leftMask & run.rightMask);
        paint_part(to[0], run.leftMask);
        paint_part(to[last], run.rightMask);
        if (if_set == if_clear)
            std::fill(to + 1, to + last, if_set);
        else
            for (int i = 1; i < last; ++i)
                to[i] = bitSelect(to[i], if_set, if_clear);
    }

private:
    static std::uint32_t spread(int bit) { return bit & 1 ? DL_ALL_ONES : 0; }

    std::uint32_t clear_to[2];  // by the pattern's bit
    std::uint32_t set_to[2];
};

}  // namespace

const std::uint32_t *DLrenderContext::writeMask(int y, const DLspan &span,
                                                const std::uint32_t *coverage)
{
    if (!derived.isMasked())
        return coverage;
    int words = span.words.count;
    std::uint32_t *mask = band.writeMaskRow;
    if (derived.isClipMasked)
        band.placeBits(clip->maskRow(y), span.x1 - clip->maskLeft(), span, mask);
    else if (coverage || !fill.hasMask())
        std::fill_n(mask, words, DL_ALL_ONES);
    else
        return fill.maskRow(y, span);

    // The mask is the destination of an operation, the coverage its source and the pattern's mask
    // its pattern. The white pixels of an opaque source are painted whatever the pattern says.
    constexpr std::uint8_t d = ROP_DESTINATION, s = ROP_SOURCE, p = ROP_PATTERN;
    std::uint8_t narrowing = d & s;
    if (derived.isPatternMasked)
        narrowing = derived.isSourceOpaque ? d & (p | ~s) : d & p & s;
    if (!coverage)
        narrowing = ropWithSource(narrowing, true);
    if (!fill.hasMask())
        narrowing = ropWithPattern(narrowing, false);
    const std::uint32_t *pattern = ropUsesPattern(narrowing) ? fill.maskRow(y, span) : nullptr;
    ROPtable[narrowing].ropBlit(mask, coverage, pattern, nullptr, words);
    return mask;
}

void DLrenderContext::blit(std::uint8_t inkRop, int y, const DLspan &span,
                           const std::uint32_t *source, const std::uint32_t *mask)
{
    const std::uint32_t *pattern = ropUsesPattern(inkRop) ? fill.colorRow(y, span) : nullptr;
    DLXBlt32(inkRop, span.words, band.words(y, span), source, pattern, mask);
}

// Calls shape(paint), which calls paint(y, span) for each of its rows.
template <class Shape>
void DLrenderContext::paintShape(bool isMasked, Shape shape)
{
    std::uint8_t inkRop = ropWithSource(derived.inkRop, true);
    bool uses_pattern = ropUsesPattern(inkRop);
    if (inkRop == ROP_DESTINATION)
        return;
    if (isMasked || (uses_pattern && !fill.hasOneWordRows())) {
        shape([&](int y, const DLspan &span) {
            blit(inkRop, y, span, nullptr, isMasked ? writeMask(y, span, nullptr) : nullptr);
        });
        return;
    }
    word_painter painter(inkRop);
    shape([&](int y, const DLspan &span) {
        painter.paint(band.words(y, span), span.words, uses_pattern ? fill.wordOfRow(y) : 0);
    });
}

void DLrenderContext::paintBox(const DLbox &box, bool isMasked)
{
    if (box.empty())
        return;
    paintShape(isMasked, [&](auto paint) {
        const DLspan span = band.span(box.xMin, box.xMax);
        for (int y = box.yMin; y <= box.yMax; ++y)
            paint(y, span);
    });
}

DLresult DLrenderContext::DrawRectangle(int x1, int y1, int x2, int y2)
{
    ensureDerived();
    if (!derived.drawsShapes)
        return DL_SUCCESS;
    paintBox(derived.clipBox & DLbox{x1, y1, x2, y2}, derived.isMasked());
    return maskContext ? maskContext->DrawRectangle(x1, y1, x2, y2) : DL_SUCCESS;
}

DLresult DLrenderContext::DrawTrapezon(const DLtrapezon &trapezon)
{
    ensureDerived();
    if (!derived.drawsShapes)
        return DL_SUCCESS;
    const DLbox box = derived.clipBox;
    paintShape(derived.isMasked(), [&](auto paint) {
        trapezon.rows(box.yMin, box.yMax).forEachRow([&](int y, int left, int right) {
            left = std::max(left, box.xMin);
            right = std::min(right, box.xMax);
            if (left <= right)
                paint(y, band.span(left, right));
        });
    });
    return maskContext ? maskContext->DrawTrapezon(trapezon) : DL_SUCCESS;
}

// A solid white or black fill replaces the whole band, whatever the operation and the clip. Any
// other is painted over the clip's rectangle, without masks. What is erased counts as not covered.
DLresult DLrenderContext::Erase()
{
    ensureDerived();
    if (derived.inkRop == ROP_DESTINATION)
        return DL_SUCCESS;
    if (std::optional<bool> solid = fill.solidFill()) {
        std::memset(band.data, *solid ? 0xff : 0, band.box.height() * surfaceData.widthBytes);
        return maskContext ? maskContext->Erase() : DL_SUCCESS;
    }
    const DLbox &box = derived.clipBox;
    paintBox(box, false);
    if (maskContext) {
        std::uint8_t marking = maskContext->rop;
        maskContext->SetRop(rop_all_white);
        maskContext->SetTransparency(SourceOpaquePatternOpaque);
        maskContext->DrawRectangle(box.xMin, box.yMin, box.xMax, box.yMax);
        maskContext->SetTransparency(SourceTransparentPatternTransparent);
        maskContext->SetRop(marking);
    }
    return DL_SUCCESS;
}
