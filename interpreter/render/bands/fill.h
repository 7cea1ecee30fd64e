// fill.h: a renderer's fill, which gives the pattern operand and the pattern's mask for any span.
//
// Every fill is a grey level for each pixel (0 is white), which the screen turns into ink. Where
// the result repeats soon enough it is made once, as a tile. Without a tile the same pixels are
// computed row by row, so a lack of memory changes only the speed.
#pragma once

#include <optional>

#include "interpreter/render/bands/band.h"
#include "interpreter/render/bands/grey_rows.h"
#include "interpreter/render/screens/screen.h"

class DLfill {
public:
    DLfill(const DLband &band, DLcolorFormat colorFormat, PMspace *space)
        : band(band), colorFormat(colorFormat), space(space)
    {
    }

    // After any of these, prepare() must be called before the fill is read.
    void setColor(std::uint8_t grey);
    void setPatternColor(std::uint8_t grey);  // painted through the mask of the pattern
    void setGradient(const DLgradient &gradient);
    void setPattern(RefPtr<DLpatternDesc> pattern);  // it has a surface
    void setOrigin(int x, int y);
    void setScreen(RefPtr<DLScreen> screen);

    // `needsMask` says whether maskRow() will be called.
    void prepare(bool needsMask);

    const DLScreen *screen() const { return halftone.get(); }
    bool paintsInk() const { return !isPlainWhite; }
    bool hasMask() const { return maskPlane != nullptr; }

    // Set when all bits of the fill are equal: to their value.
    std::optional<bool> solidFill() const;

    // Whether each row of the fill is one word over and over, and that word.
    bool hasOneWordRows() const { return solidWord || (colorTile && colorTile->rowWords == 1); }
    std::uint32_t wordOfRow(int y) const { return solidWord ? *solidWord : *colorTile->row(y); }

    // The rows last until the next call of the same function.
    const std::uint32_t *colorRow(int y, const DLspan &span) const;
    const std::uint32_t *maskRow(int y, const DLspan &span) const;

private:
    enum class kind { color, gradient, pattern };

    void prepareColor();
    bool canUseTiles() const;
    RefPtr<DLTile> patternTile(const DLsurfaceData &plane, const DLScreen *screen) const;
    RefPtr<DLTile> buildPatternTile(const DLsurfaceData &plane, const DLScreen *screen) const;
    void computePatternRow(const DLsurfaceData &plane, const DLScreen *screen, int x, int y,
                           std::uint32_t *to, int words) const;
    const std::uint32_t *tileRow(DLTile &tile, int y, const DLspan &span,
                                 std::uint32_t *scratch) const;

    const DLband &band;
    const DLcolorFormat colorFormat;
    PMspace *const space;

    kind fillKind = kind::color;
    std::uint8_t fillColor = 0;
    bool isPlainWhite = true;
    DLgradient gradient{};
    RefPtr<DLpatternDesc> pattern;  // a colour may be painted through its mask
    const DLsurfaceData *colorPlane = nullptr;
    const DLsurfaceData *maskPlane = nullptr;
    int patternOriginX = 0;
    int patternOriginY = 0;
    RefPtr<DLScreen> halftone;

    // What prepare() has made of it.
    std::optional<std::uint32_t> solidWord;
    RefPtr<DLTile> colorTile;
    RefPtr<DLTile> maskTile;
};
