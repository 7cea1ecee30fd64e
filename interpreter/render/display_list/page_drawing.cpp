// A page's graphics state, and how drawings reach the bands that they touch.
#include <algorithm>
#include <bit>

#include "interpreter/render/blit/rop.h"
#include "interpreter/render/display_list/page_context.h"

namespace {

// A longer list is thrown away when an erase hides all of it.
constexpr std::uint32_t max_erased_list_bytes = 2047;

constexpr std::uint8_t rop_darken = 0xa0;  // D and P, in light

// A band over its budget is dealt with once, after the drawing.
bool failed(DLresult result)
{
    return result != DL_SUCCESS && result != DL_COMPLEX_BUILDCONTEXT;
}

// The operation as it acts on shapes, whose source is black.
std::uint8_t shape_rop(std::uint8_t rop)
{
    return ropWithSource(rop, false);
}

bool is_neutral(DLcolorFormat format, DLcolor color)
{
    bool is_grey = color[0] == color[1] && color[1] == color[2];
    if (COLORFORMAT_COMPONENTS(format) == 4)
        return is_grey && (color[0] == color[3] || color[0] == 0);
    return COLORFORMAT_COMPONENTS(format) != 3 || is_grey;
}

bool are_equal(const RefPtr<DLScreen> &a, const RefPtr<DLScreen> &b)
{
    return a == b || (a && b && a->compare(*b) == 0);
}

bool is_within(const DLclip *inner, const DLclip *outer)
{
    while (inner && inner != outer)
        inner = inner->prev.get();
    return inner == outer;
}

// Pushes the clips between the context's own and `clip`, outermost first.
DLresult DLPushClipChain(DLcontext &context, const RefPtr<DLclip> &clip)
{
    if (clip == context.clip)
        return DL_SUCCESS;
    DLresult result = DLPushClipChain(context, clip->prev);
    return failed(result) ? result : context.ClipPush(clip);
}

DLresult update_clip(DLcontext &context, const RefPtr<DLclip> &clip)
{
    while (!is_within(clip.get(), context.clip.get()))
        if (DLresult result = context.ClipPop(); failed(result))
            return result;
    return DLPushClipChain(context, clip);
}

}  // namespace

void DLpageContext::setFill(fill_type type, RefPtr<DLpatternDesc> cell)
{
    objectFillType = type;
    pattern = std::move(cell);
    nullPattern = false;
    ++fillSerial;
}

DLresult DLpageContext::SetFillColor(DLcolor color)
{
    setFill(fill_type::color, nullptr);
    fillColor = color;
    return DL_SUCCESS;
}

DLresult DLpageContext::SetFillPatternColor(DLcolor color)
{
    setFill(pattern ? fill_type::pattern_color : fill_type::color, pattern);
    fillColor = color;
    return DL_SUCCESS;
}

DLresult DLpageContext::SetFillGradient(const DLgradient &ramp)
{
    setFill(fill_type::gradient, nullptr);
    gradient = ramp;
    return DL_SUCCESS;
}

DLresult DLpageContext::SetFillPattern(RefPtr<DLpatternDesc> cell)
{
    if (cell && cell->hasSurface())
        cell->context = nullptr;  // it has drawn the surface
    else if (cell && !cell->context)
        cell = nullptr;
    setFill(fill_type::pattern, std::move(cell));
    nullPattern = !pattern;
    return DL_SUCCESS;
}

DLresult DLpageContext::SetFillPatternOrigin(int x, int y)
{
    patternOriginX = x;
    patternOriginY = y;
    return DL_SUCCESS;
}

DLresult DLpageContext::SetScreen(DLscreens wanted)
{
    DBGassert(wanted.size() <= DL_MAX_SCREENS);
    if (std::ranges::equal(wanted, DLscreens(screens, screenCount), are_equal))
        return DL_SUCCESS;
    if (COLORFORMAT_SCREENED(colorFormat))
        for (const RefPtr<DLScreen> &screen : wanted)
            if (!screen || !screen->getTileCache(COLORFORMAT_BPC(colorFormat),
                                                 !IS_COLORFORMAT_ADDITIVE(colorFormat)))
                return DL_ALLOCFAIL;
    auto unused = std::ranges::copy(wanted, screens).out;
    std::fill(unused, std::end(screens), nullptr);
    screenCount = wanted.size();
    ++screenSerial;
    return DL_SUCCESS;
}

DLresult DLpageContext::ClipPush(RefPtr<DLclip> pushed)
{
    if (visible(pushed->box).empty())
        return DL_NO_CLIP;
    return DLcontext::ClipPush(std::move(pushed));
}

DLresult DLpageContext::ClipPop()
{
    DBGassert(clip);
    return DLcontext::ClipPop();
}

DLresult DLpageContext::updateAllButFill(DLpageBand &band)
{
    DBGassert(band.lockFile);
    DLbuildContext &list = *band.context;
    if (band.known.screenSerial != screenSerial) {
        if (failed(list.SetScreen({screens, screenCount})))
            return DL_ALLOCFAIL;
        band.known.screenSerial = screenSerial;
    }
    if (list.clip != clip && failed(update_clip(list, clip)))
        return DL_ALLOCFAIL;
    if (list.rop != rop && failed(list.SetRop(rop)))
        return DL_ALLOCFAIL;
    if (list.transparency != transparency && failed(list.SetTransparency(transparency)))
        return DL_ALLOCFAIL;
    if (list.neutralAxis != neutralAxis && failed(list.SetNeutralAxis(neutralAxis)))
        return DL_ALLOCFAIL;
    if (pattern && (band.known.patternOriginX != patternOriginX ||
                    band.known.patternOriginY != patternOriginY)) {
        if (failed(list.SetFillPatternOrigin(patternOriginX, patternOriginY)))
            return DL_ALLOCFAIL;
        band.known.patternOriginX = patternOriginX;
        band.known.patternOriginY = patternOriginY;
    }
    return DL_SUCCESS;
}

DLresult DLpageContext::updateFill(DLpageBand &band)
{
    if (band.known.fillSerial == fillSerial)
        return DL_SUCCESS;
    DLbuildContext &list = *band.context;
    DLresult result;
    if (objectFillType == fill_type::color)
        result = list.SetFillColor(fillColor);
    else if (objectFillType == fill_type::gradient)
        result = list.SetFillGradient(gradient);
    else
        result = list.SetFillPattern(pattern);
    if (objectFillType == fill_type::pattern_color && !failed(result))
        result = list.SetFillPatternColor(fillColor);
    if (failed(result))
        return result;
    band.known.fillSerial = fillSerial;
    return DL_SUCCESS;
}

DLresult DLpageContext::UpdateBandState(DLpageBand &band)
{
    DLresult result = updateAllButFill(band);
    return result == DL_SUCCESS ? updateFill(band) : result;
}

// Whether the fill has only greys.
bool DLpageContext::hasNeutralFill() const
{
    if (objectFillType == fill_type::pattern)
        return pattern->isNeutral;
    return objectFillType != fill_type::gradient && is_neutral(colorFormat, fillColor);
}

// Notes what a drawing with this operation may leave in the band. Only two operations leave nothing
// but the fill colour and what was there before.
void DLpageContext::DLPageBandColorSummary(DLpageBand &band, std::uint8_t effectiveRop) const
{
    DLcolorSummary &summary = band.summary;
    if (objectFillType == fill_type::color &&
        (effectiveRop == ROP_PATTERN || effectiveRop == rop_darken)) {
        summary.colorAnd &= std::bit_cast<std::uint32_t>(fillColor);
        summary.colorOr |= std::bit_cast<std::uint32_t>(fillColor);
    } else {
        summary.forget();
    }
    summary.neutralOnly &= hasNeutralFill();
}

// Whether a shape hides what lies beneath it. A white fill with a transparent pattern doesn't.
bool DLpageContext::replacesPixels() const
{
    bool is_pattern_transparent = transparency == SourceTransparentPatternTransparent ||
                                  transparency == SourceOpaquePatternTransparent;
    return objectFillType == fill_type::color && shape_rop(rop) == ROP_PATTERN &&
           !(is_pattern_transparent && fillColor[0] == 0);
}

DLbox DLpageContext::visible(const DLbox &box) const
{
    return clip ? box & pageBox & clip->box : box & pageBox;
}

// `box` lies within the page.
std::span<DLpageBand> DLpageContext::bandsOf(const DLbox &box) const
{
    if (box.empty())
        return {};
    int first = box.yMin / bandHeight;
    return pageBands.subspan(first, box.yMax / bandHeight - first + 1);
}

// Calls draw(band) for each band, until one fails.
template <class Draw>
DLresult DLpageContext::drawInBands(std::span<DLpageBand> range, Draw draw)
{
    if (nullPattern)
        return DL_SUCCESS;
    for (DLpageBand &band : range) {
        DLbandLock lock(band);
        DLresult result = draw(band);
        if (result == DL_COMPLEX_BUILDCONTEXT)
            result = handleOverflow(band);
        if (result != DL_SUCCESS)
            return result;
    }
    return DL_SUCCESS;
}

DLresult DLpageContext::DrawXLine(int y, int x1, int x2)
{
    return drawInBands(bandsOf(visible({x1, y, x2, y})), [&](DLpageBand &band) {
        DLPageBandColorSummary(band, shape_rop(rop));
        DLresult result = UpdateBandState(band);
        return failed(result) ? result : band.context->DrawXLine(y, x1, x2);
    });
}

DLresult DLpageContext::DrawRectangle(int x1, int y1, int x2, int y2)
{
    DLbox box = visible({x1, y1, x2, y2});
    return drawInBands(bandsOf(box), [&](DLpageBand &band) {
        DLPageBandColorSummary(band, shape_rop(rop));
        if (DLresult result = updateAllButFill(band))
            return result;
        bool fill_changes = band.known.fillSerial != fillSerial;
        DLresult optimization = DL_NO_OPTIMIZATION;
        if (replacesPixels())
            optimization = band.context->DLBuildOptimizeRectangle(box, fill_changes);
        DLresult result = updateFill(band);
        if (failed(result) || optimization == DL_FULL_OPTIMIZATION ||
            optimization == DL_PARTIAL_OPTIMIZATION)
            return result;
        return band.context->DrawRectangle(box.xMin, box.yMin, box.xMax, box.yMax);
    });
}

DLresult DLpageContext::DrawTrapezon(const DLtrapezon &trapezon)
{
    DLbox box = visible({pageBox.xMin, trapezon.y, pageBox.xMax, trapezon.lastRow()});
    DLtrapezon rest = trapezon;
    return drawInBands(bandsOf(box), [&](DLpageBand &band) {
        rest = rest.rows(std::max<int>(box.yMin, band.surface.top), box.yMax);
        DLtrapezon slice = rest.rows(rest.y, band.surface.top + bandHeight - 1);
        DLPageBandColorSummary(band, shape_rop(rop));
        if (DLresult result = updateAllButFill(band))
            return result;
        // Unlike a rectangle, the slice is drawn whatever became of the last entry.
        if (replacesPixels())
            band.context->DLBuildOptimizeTrapezon(slice);
        DLresult result = updateFill(band);
        return failed(result) ? result : band.context->DrawTrapezon(slice);
    });
}

DLresult DLpageContext::DrawCharacter(RefPtr<DLchar> glyph, int x, int y)
{
    if (std::min(x, y) < INT16_MIN || std::max(x, y) > INT16_MAX)
        return DL_SUCCESS;
    DLbox box = visible(DLbox::ofSize(x, y, glyph->width, glyph->height));
    bool is_source_opaque = transparency & DL_OPAQUE_SOURCE;
    bool is_cached = glyph->refCount > 1;  // somebody keeps it beside the display lists
    return drawInBands(bandsOf(box), [&](DLpageBand &band) {
        DLPageBandColorSummary(band, is_source_opaque ? rop : shape_rop(rop));
        DLresult result = UpdateBandState(band);
        if (!failed(result))
            result = band.context->DrawCharacter(glyph, x, y);
        return is_cached || failed(result) ? result : band.context->countGlyph(*glyph);
    });
}

DLresult DLpageContext::DrawPatch(RefPtr<DLpatchSource> patch)
{
    const DLsurface &surface = patch->surface;
    if (surface.numSurfaceData == 0)
        return DL_SUCCESS;
    DLbox box = visible(DLbox::ofSize(surface.left, surface.top, surface.width, surface.height));
    return drawInBands(bandsOf(box), [&](DLpageBand &band) {
        bool is_bitonal = patch->flags & DLPATCH_BITONAL;
        band.summary.forget();
        band.summary.neutralOnly &= is_bitonal && hasNeutralFill();
        DLresult result = UpdateBandState(band);
        return failed(result) ? result : band.context->DrawPatch(patch);
    });
}

DLresult DLpageContext::Erase()
{
    bool hides_all = !clip && shape_rop(rop) == ROP_PATTERN;
    return drawInBands(pageBands, [&](DLpageBand &band) {
        if (hides_all && band.context->QueryUsage(DLUSAGE_ALL_BYTES) > max_erased_list_bytes)
            if (RefPtr<DLbuildContext> fresh = newBandContext(band))
                startList(band, std::move(fresh));
        band.summary.forget();
        DLresult result = UpdateBandState(band);
        if (!failed(result))
            result = band.context->Erase();
        // Then nothing shows but the fill, which is noted next.
        if (!failed(result) && hides_all)
            band.summary = {.colorAnd = 0xffffffff, .colorOr = 0};
        DLPageBandColorSummary(band, shape_rop(rop));
        return result;
    });
}

DLresult DLpageContext::SetStatePair(std::uint8_t first, std::uint8_t second)
{
    for (DLpageBand &band : pageBands) {
        DLbandLock lock(band);
        if (DLresult result = band.context->SetStatePair(first, second); failed(result))
            return result;
    }
    return DL_SUCCESS;
}
