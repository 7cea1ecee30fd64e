/*
 * Holds the current colour, gradient or pattern and produces its rows as words of the band. The
 * setters only record the choice; prepare() then reduces it to one solid word or to a tile where
 * it can. colorRow() and maskRow() take the cheapest form that prepare() left, and otherwise
 * compute the span through the band's grey row. Pattern tiles are kept in the pattern itself, most
 * recently used first, and so outlive a single prepare().
 */
#include "interpreter/render/bands/fill.h"

#include <algorithm>

namespace {

// A pattern's tile is built only when it has fewer pixels than this part of the band.
constexpr int pattern_cache_percent = 30;

// Looks at the pixels of each row without its padding and stops at the first row that needs the
// screen. If none does, the screen's period need not enter the tile's.
bool needs_halftone(const DLsurfaceData &plane, const DLScreen &screen)
{
    const auto *row = static_cast<const std::uint8_t *>(plane.data);
    for (int y = 0; y < plane.height; ++y, row += plane.widthBytes)
        if (screen.classify({row, row + plane.width}) == DLCLASS_HALFTONE)
            return true;
    return false;
}

}  // namespace

void DLfill::setColor(std::uint8_t grey)
{
    // The planes point into the pattern's surface, so they go together with it. This must precede
    // setPatternColor(), which reads maskPlane.
    pattern = nullptr;
    colorPlane = maskPlane = nullptr;
    setPatternColor(grey);
}

void DLfill::setPatternColor(std::uint8_t grey)
{
    fillKind = kind::color;
    fillColor = grey;
    // White painted through a mask doesn't count as plain white, so paintsInk() stays true for it.
    isPlainWhite = grey == 0 && !maskPlane;
}

void DLfill::setGradient(const DLgradient &ramp)
{
    setColor(ramp.color[0]);
    // With both steps zero the ramp is a flat colour and can use the solid word or the screen's
    // tile.
    if (ramp.stepX[0] != 0 || ramp.stepY[0] != 0)
        fillKind = kind::gradient;
    gradient = ramp;
    isPlainWhite = false;
}

void DLfill::setPattern(RefPtr<DLpatternDesc> cell)
{
    pattern = std::move(cell);
    colorPlane = DLSurfaceFindPlane(&pattern->patternSurface, planeK);
    maskPlane = DLSurfaceFindPlane(&pattern->patternSurface, planeMask);
    // A pattern with only a mask paints grey 0 through it until setPatternColor() gives another
    // level.
    fillKind = colorPlane ? kind::pattern : kind::color;
    fillColor = 0;
    isPlainWhite = false;
}

void DLfill::setOrigin(int x, int y)
{
    patternOriginX = x;
    patternOriginY = y;
}

void DLfill::setScreen(RefPtr<DLScreen> screen)
{
    halftone = std::move(screen);
}

void DLfill::prepare(bool needsMask)
{
    solidWord.reset();
    colorTile = nullptr;
    if (fillKind == kind::color)
        prepareColor();
    else if (fillKind == kind::pattern)
        colorTile = patternTile(*colorPlane, screen());
    maskTile = needsMask && maskPlane ? patternTile(*maskPlane, nullptr) : nullptr;
}

void DLfill::prepareColor()
{
    if (!halftone) {
        solidWord = band.layout.solidWord(fillColor);
        return;
    }
    // One grey level may come out of the screen as all ink or all white, and then a single word
    // serves every row. If it is halftoned and no tile can be had, both results stay empty and
    // colorRow() asks the screen for each span.
    DLgreyClass ink = halftone->classify({&fillColor, 1});
    if (ink != DLCLASS_HALFTONE)
        solidWord = ink == DLCLASS_SOLID1 ? DL_ALL_ONES : 0;
    else if (halftone->tileCache && canUseTiles())
        colorTile = halftone->tileCache->getTile(*halftone, fillColor);
}

// The words of a tile are words of the page, so the band must begin with a whole one.
bool DLfill::canUseTiles() const
{
    // With 32 pixels to a word, a band that starts at column 64 passes and one at column 40
    // doesn't.
    return band.box.xMin % band.layout.pixelsPerWord() == 0;
}

std::optional<bool> DLfill::solidFill() const
{
    // An empty solidWord equals neither value, so a halftone gives no answer, and nor does a solid
    // grey whose bits differ.
    if (solidWord == 0u || solidWord == DL_ALL_ONES)
        return *solidWord != 0;
    return std::nullopt;
}

// The tile from the pattern's cache, or a new one that takes the place of the least recently used.
RefPtr<DLTile> DLfill::patternTile(const DLsurfaceData &plane, const DLScreen *screen) const
{
    if (pattern->grid.isUsed() || !canUseTiles())
        return nullptr;
    // Whatever changes the tile's pixels must be part of the key, or a stale tile would be found.
    DLpatternCache::Key key{colorFormat, plane.plane, patternOriginX, patternOriginY,
                            screen ? screen->id : 0};
    std::span<DLpatternCache> cache = pattern->cacheList;
    auto entry = std::ranges::find(cache, key, &DLpatternCache::key);
    if (entry == cache.end() || !entry->tile) {
        RefPtr<DLTile> tile = buildPatternTile(plane, screen);
        if (!tile)
            return nullptr;
        // Only a finished tile replaces the last slot, so a failure leaves the cache as it was.
        // The list needs at least one slot.
        entry = cache.end() - 1;
        *entry = {key, std::move(tile)};
    }
    // Moves the entry to the front and the ones before it back by one: using c turns a, b, c, d
    // into c, a, b, d.
    std::rotate(cache.begin(), entry, entry + 1);
    return cache.front().tile;
}

RefPtr<DLTile> DLfill::buildPatternTile(const DLsurfaceData &plane, const DLScreen *screen) const
{
    // A band of 1000 by 100 pixels gives a limit of 30000. The product is taken in 64 bits so that
    // a large band can't overflow it.
    std::int64_t limit =
        std::int64_t{band.box.width()} * band.box.height() * pattern_cache_percent / 100;
    DLperiod period = DLperiod::ofCell(plane.width, plane.height, pattern->rowShift)
                          .with({band.layout.pixelsPerWord(), 1});
    // The area is tested first, which spares a scan of the plane when the tile is already too
    // large.
    if (period.isAreaBelow(limit) && screen && needs_halftone(plane, *screen))
        period = period.with(DLperiod::ofCell(screen->width, screen->height, screen->shift));
    // The width limit also protects band.greys, where each tile row is computed and which is only
    // as wide as the band.
    if (!period.isAreaBelow(limit) || period.width > band.box.width())
        return nullptr;
    RefPtr<DLTile> tile = DLTileCreate(space, band.layout.wordOf(static_cast<int>(period.width)),
                                       static_cast<int>(period.height));
    // The tile is computed as the page's pixels from (0, 0) on, which is why tileRow() finds its
    // phase from page columns.
    for (int y = 0; tile && y < tile->height; ++y)
        computePatternRow(plane, screen, 0, y, tile->row(y), tile->rowWords);
    return tile;
}

void DLfill::computePatternRow(const DLsurfaceData &plane, const DLScreen *screen, int x, int y,
                               std::uint32_t *to, int words) const
{
    DLpatternRow({*pattern, plane, patternOriginX, patternOriginY}, x, y, band.greys,
                 words * band.layout.pixelsPerWord());
    band.quantize(screen, band.greys, x, y, to, words);
}

// A span that doesn't wrap around the tile reads it in place.
const std::uint32_t *DLfill::tileRow(DLTile &tile, int y, const DLspan &span,
                                     std::uint32_t *scratch) const
{
    // For a tile of 3 words and a span from page word 5, the phase is 2. One word is read in
    // place, while four are copied out as tile words 2, 0, 1, 2.
    int phase = tile.rowWords > 1 ? DLfloorMod(band.layout.wordOf(span.wordX), tile.rowWords) : 0;
    if (phase + span.words.count <= tile.rowWords)
        return tile.row(y) + phase;
    wordRowRepeat(tile.row(y), tile.rowWords, phase, scratch, span.words.count);
    return scratch;
}

const std::uint32_t *DLfill::colorRow(int y, const DLspan &span) const
{
    if (colorTile)
        return tileRow(*colorTile, y, span, band.fillRow);
    int words = span.words.count;
    if (solidWord) {
        std::fill_n(band.fillRow, words, *solidWord);
    } else if (fillKind == kind::color) {
        // A colour without a screen has a solidWord after prepare(), so halftone is set here.
        halftone->flatSpan(fillColor, band.fillRow, span.wordX, y, words);
    } else if (fillKind == kind::gradient) {
        DLgradientRow(gradient, span.wordX, y, band.greys, words * band.layout.pixelsPerWord());
        band.quantize(screen(), band.greys, span.wordX, y, band.fillRow, words);
    } else {
        computePatternRow(*colorPlane, screen(), span.wordX, y, band.fillRow, words);
    }
    return band.fillRow;
}

// Requires hasMask(). The mask goes without a screen, since its levels are only 0 and 255.
const std::uint32_t *DLfill::maskRow(int y, const DLspan &span) const
{
    if (maskTile)
        return tileRow(*maskTile, y, span, band.patternMaskRow);
    computePatternRow(*maskPlane, nullptr, span.wordX, y, band.patternMaskRow, span.words.count);
    return band.patternMaskRow;
}
