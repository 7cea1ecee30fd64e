// render_context.h: the inside of the band renderer, for the sources of this module.
//
// Everything is drawn span by span in the same way: the source, the fill and the write mask are
// laid out as rows of the band's depth, and one kernel combines them with the band. The depth shows
// only where those rows are made. Unmasked shapes and black or white text have fast paths.
#pragma once

#include "interpreter/render/bands/fill.h"

// For SetRop(), whose codes are stated on light: 1 is white.
constexpr std::uint8_t rop_all_black = 0x00, rop_all_white = 0xff;

class DLrenderContext final : public DLcontext {
public:
    // The band's scratch rows follow the record.
    DLrenderContext(DLcontextKind kind, PMspace *space, const DLsurface &surface,
                    const DLsurfaceData &plane, RefPtr<DLcontext> maskContext);

    DLresult SetFillColor(DLcolor color) override;
    DLresult SetFillGradient(const DLgradient &gradient) override;
    DLresult SetFillPattern(RefPtr<DLpatternDesc> pattern) override;
    DLresult SetFillPatternOrigin(int x, int y) override;
    DLresult SetFillPatternColor(DLcolor color) override;
    DLresult SetScreen(DLscreens screens) override;
    DLresult ClipPush(RefPtr<DLclip> clip) override;
    DLresult ClipPop() override;
    DLresult SetRop(std::uint8_t rop) override;
    DLresult SetTransparency(DLtransparency transparency) override;
    DLresult DrawCharacter(RefPtr<DLchar> glyph, int x, int y) override;
    DLresult DrawRectangle(int x1, int y1, int x2, int y2) override;
    DLresult DrawTrapezon(const DLtrapezon &trapezon) override;
    DLresult DrawPatch(RefPtr<DLpatchSource> patch) override;
    DLresult Erase() override;

    // Copies the plane into a surface of the same size, or lends it to a record without data.
    DLresult DLRender(DLsurface *destination) override;

    // Sums up the planeK planes of `surface`, or without one the band.
    std::uint32_t Checksum(const DLsurface *surface) override;

    DLresult DLQueryValue(int code, void *valuePtr) override;
    std::uint32_t QueryUsage(int code) override;

private:
    // What follows from the state. It is worked out once for all drawings between two changes.
    struct derivedState {
        DLbox clipBox;
        std::uint8_t inkRop;  // with a solid fill folded in
        bool isClipMasked;
        bool isPatternMasked;
        bool isSourceOpaque;
        bool drawsShapes;   // false when they would change nothing
        bool drawsSources;  // the same of characters and patches

        bool isMasked() const { return isClipMasked || isPatternMasked; }
    };

    DLresult stateChanged();  // returns DL_SUCCESS
    void derive();
    void ensureDerived()
    {
        if (!isDerived)
            derive();
    }

    // Which pixels of the span may change, or null for all. `coverage` may be null; else it is the
    // row of the glyph, or of the patch's mask.
    const std::uint32_t *writeMask(int y, const DLspan &span, const std::uint32_t *coverage);
    void blit(std::uint8_t inkRop, int y, const DLspan &span, const std::uint32_t *source,
              const std::uint32_t *mask);

    template <class Shape>
    void paintShape(bool isMasked, Shape shape);
    void paintBox(const DLbox &box, bool isMasked);
    void paintGlyph(const DLchar &glyph, const std::uint32_t *bits, int x, int y, const DLbox &box);
    DLresult paintPatch(const DLpatchSource &patch, const DLbox &box);

    const DLsurfaceData surfaceData;
    const DLband band;
    DLfill fill;
    const RefPtr<DLcontext> maskContext;  // draws the same into the mask plane, or null
    derivedState derived{};
    bool isDerived = false;
};
