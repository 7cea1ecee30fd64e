// page_context.h: the inside of a page, for the sources of this module.
//
// A page is cut into bands. Each band is a stored bitmap, if it was rendered in advance, and a list
// of what was drawn since. The page keeps the graphics state, and records a change in a band only
// when something is drawn into it. So setting state needs no memory, and a band's new list gets the
// whole state with its first drawing.
#pragma once

#include "interpreter/render/display_list/builder.h"
#include "interpreter/render/display_list/page.h"
#include "interpreter/render/display_list/pattern.h"
#include "interpreter/render/screens/screen.h"

// What is known about a band's pixels without rendering them. In the first two, byte i stands for
// component i.
struct DLcolorSummary {
    // Any colour may show now. `neutralOnly` stays.
    void forget()
    {
        colorAnd = 0;
        colorOr = 0xffffffff;
    }

    std::uint32_t colorAnd = 0;          // the bits that are set in all colours that may show
    std::uint32_t colorOr = 0xffffffff;  // those that are set in any of them
    bool neutralOnly = true;             // only greys may show
};

struct DLpageBand {
    ~DLpageBand() { DLSurfaceFreeData(&surface); }

    RefPtr<DLbuildContext> context;
    DLsurface surface{};  // its planes have no data until the band is rendered in advance
    DLcolorSummary summary;

    // What the context was told last. Serial numbers are the page's, and start at 1.
    struct {
        std::uint64_t fillSerial;
        std::uint64_t screenSerial;
        int patternOriginX;
        int patternOriginY;
    } known{};

    // Where the band was locked, or null. Reclaiming leaves locked bands alone.
    const char *lockFile = nullptr;
    int lockLine = 0;

    // For reclaimWalk(): the next band in its order, and the priority, 0 when there's nothing to
    // gain.
    DLpageBand *reclaimLink = nullptr;
    std::uint32_t reclaimPriority = 0;
};

// Held by whoever works on a band's context or bitmap: any allocation may start a reclaim cycle.
class DLbandLock {
public:
    explicit DLbandLock(DLpageBand &band, const char *file = __builtin_FILE(),
                        int line = __builtin_LINE());
    DLbandLock(const DLbandLock &) = delete;
    ~DLbandLock() { band.lockFile = nullptr; }

private:
    DLpageBand &band;
};

// A band's pixels while it is being rendered. The planes are freed unless a band adopts them.
struct DLscratchSurface : DLsurface {
    explicit DLscratchSurface(const DLsurface &model) : DLsurface(model) {}
    DLscratchSurface(const DLscratchSurface &) = delete;
    ~DLscratchSurface() { DLSurfaceFreeData(this); }
};

class DLpageContext final : public DLcontext {
public:
    // The bands follow the record.
    DLpageContext(DLcolorFormat colorFormat, PMspace *space, int width, int height, int bandHeight);
    ~DLpageContext() override;

    // Gets what the page needs, and makes it the one that `state` reclaims from. False when memory
    // is short.
    bool open(DLrenderState *state, bool noReserve, bool registerRequirements);
    void leaveRenderState();  // `state` reclaims from this page no more

    DLresult Stop() override;
    DLresult SetFillColor(DLcolor color) override;
    DLresult SetFillGradient(const DLgradient &gradient) override;
    DLresult SetFillPattern(RefPtr<DLpatternDesc> pattern) override;
    DLresult SetFillPatternOrigin(int x, int y) override;
    DLresult SetFillPatternColor(DLcolor color) override;
    DLresult SetScreen(DLscreens screens) override;
    DLresult ClipPush(RefPtr<DLclip> clip) override;
    DLresult ClipPop() override;
    DLresult DrawCharacter(RefPtr<DLchar> glyph, int x, int y) override;
    DLresult DrawRectangle(int x1, int y1, int x2, int y2) override;
    DLresult DrawTrapezon(const DLtrapezon &trapezon) override;
    DLresult DrawXLine(int y, int x1, int x2) override;
    DLresult DrawPatch(RefPtr<DLpatchSource> patch) override;
    DLresult SetStatePair(std::uint8_t first, std::uint8_t second) override;
    DLresult Reclaim(std::uint32_t actions) override;
    DLresult Erase() override;

    // `surface` is as wide as the page, and may span any rows. DL_SOLID0 and DL_SOLID1 leave its
    // planes as they are: the caller fills them.
    DLresult DLRender(DLsurface *surface) override;

    // Stops the page and renders it; the surface isn't used. All bits are set when that fails.
    std::uint32_t Checksum(const DLsurface *) override;

    DLresult DLQueryValue(int code, void *valuePtr) override;
    std::uint32_t QueryUsage(int code) override;
    DLresult SetObjectHalftone(int, int, int) override { return DL_UNSUPPORTED; }

private:
    // pattern_color: a plain colour that shows only through the pattern's mask.
    enum class fill_type { color, gradient, pattern, pattern_color };

    // page.cpp
    RefPtr<DLbuildContext> newBandContext(const DLpageBand &band) const;
    static void startList(DLpageBand &band, RefPtr<DLbuildContext> context);
    // DL_SOLID0 or DL_SOLID1 when all these bands are known to be that, else DL_SUCCESS.
    DLresult solidTest(std::uint8_t plane, std::span<const DLpageBand> range) const;
    DLresult compressAsTraced();       // for tests: as trace levels demand it
    DLresult drawStripes(int length);  // for tests: dashes of that length in each band
    void takeReserve(int flags);       // DLALLOC_...
    std::uint32_t leastReserve() const;
    bool shrinkReserve();  // to its least size; false when it has that already

    // page_drawing.cpp
    std::span<DLpageBand> bandsOf(const DLbox &box) const;
    DLbox visible(const DLbox &box) const;
    template <class Draw>
    DLresult drawInBands(std::span<DLpageBand> range, Draw draw);
    void setFill(fill_type type, RefPtr<DLpatternDesc> pattern);
    bool replacesPixels() const;
    bool hasNeutralFill() const;
    void DLPageBandColorSummary(DLpageBand &band, std::uint8_t effectiveRop) const;
    DLresult updateAllButFill(DLpageBand &band);
    DLresult updateFill(DLpageBand &band);
    DLresult UpdateBandState(DLpageBand &band);

    // page_bands.cpp. The band's checksum is added to `sum`, unless that is null.
    DLresult renderBand(DLpageBand &band, const DLsurface &surface, std::uint32_t *sum = nullptr);
    DLresult renderToScratch(DLpageBand &band, DLallocator *allocator, DLscratchSurface &scratch,
                             std::uint32_t *sum = nullptr);
    DLresult renderRows(DLpageBand &band, const DLsurface &surface);
    DLresult adoptScratch(DLpageBand &band, DLscratchSurface &scratch);
    DLresult handleOverflow(DLpageBand &band);
    DLresult DLPageRenderAndCompressBand(DLpageBand &band, std::uint32_t heldBytes, bool lossy);
    DLresult DLPageCompressBand(DLpageBand &band);

    // page_reclaim.cpp
    template <class Priority, class Action>
    DLresult reclaimWalk(Priority priority, Action action);
    DLresult reclaimBy(std::uint32_t actions);
    std::uint32_t DLPageBandGetReclaimPriorityRenderAndCompress(DLpageBand &band) const;

    const int width;
    const int height;
    const int bandHeight;
    const std::span<DLpageBand> pageBands;
    const std::uint32_t bandBytes;  // of one plane of a band of the full height
    DLbox pageBox;                  // its width is rounded up to whole words, as the bands' is

    DLrenderState *renderState = nullptr;  // null when it doesn't reclaim from this page
    void *reserve = nullptr;
    std::uint32_t reserveSize = 0;
    bool requirementsRegistered = false;
    bool reclaiming = false;

    fill_type objectFillType = fill_type::color;
    DLcolor fillColor{};
    DLgradient gradient{};
    RefPtr<DLpatternDesc> pattern;
    bool nullPattern = false;  // the pattern is empty, so nothing is drawn
    int patternOriginX = 0;
    int patternOriginY = 0;
    RefPtr<DLScreen> screens[DL_MAX_SCREENS];
    std::size_t screenCount = 0;
    std::uint64_t fillSerial = 1;  // goes up with each change
    std::uint64_t screenSerial = 1;
};
