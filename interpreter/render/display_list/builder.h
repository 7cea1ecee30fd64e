// builder.h: the context that records the operations of one band, or of a pattern's cell.
//
// A recording operation answers DL_ALLOCFAIL when nothing was recorded, and DL_COMPLEX_BUILDCONTEXT
// when it was recorded but the list now holds more bytes than its budget.
#pragma once

#include "interpreter/render/display_list/entries.h"

constexpr std::uint32_t DL_NO_BUDGET = 0xffffffff;

// Keeps the verdict of a walk in `result`, and says whether it goes on after a step. Before the
// first step it is called with DL_INIT.
using DLerrorHandler = bool (*)(DLresult *result, DLresult step);

// Goes on as long as all steps succeed.
bool DLDefaultErrorHandler(DLresult *result, DLresult step);

class DLbuildContext final : public DLcontext {
public:
    DLbuildContext(DLcolorFormat colorFormat, PMspace *space, std::uint32_t maxBandSize,
                   int bandTop, int bandHeight);
    ~DLbuildContext() override;

    DLresult Stop() override;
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
    DLresult DrawXLine(int y, int x1, int x2) override;
    DLresult DrawPatch(RefPtr<DLpatchSource> patch) override;
    DLresult SetStatePair(std::uint8_t first, std::uint8_t second) override;
    DLresult Reclaim(std::uint32_t actions) override;
    DLresult Erase() override;
    DLresult DLRender(DLsurface *) override { return DL_BUILDCONTEXT; }
    std::uint32_t QueryUsage(int code) override;
    DLresult SetObjectHalftone(int, int, int) override { return DL_UNSUPPORTED; }
    DLresult SetNeutralAxis(DLneutralAxis axis) override;

    // Performs the recorded operations on `target`, in their order. They stay recorded.
    DLresult DLReplay(DLcontext &target, DLerrorHandler handler = DLDefaultErrorHandler);

    // Producers draw gradients as many shapes, each of which hides most of the one before. Ask
    // these before recording a shape that replaces every pixel beneath it, when no state but the
    // fill has changed since the last entry. They answer
    //   DL_NO_OPTIMIZATION       record the shape
    //   DL_CHANGE_OPTIMIZATION   record it; the last entry was cancelled or cut down
    //   DL_PARTIAL_OPTIMIZATION  only set the colour; the last entry is the same shape and takes it
    //   DL_FULL_OPTIMIZATION     do nothing; the last entry paints the same
    DLresult DLBuildOptimizeRectangle(const DLbox &box, bool fillChanges);
    DLresult DLBuildOptimizeTrapezon(const DLtrapezon &trapezon);

    // For a glyph that has just been drawn, and that only display lists hold: it counts like the
    // list's own bytes. Answers as a recording operation does.
    DLresult countGlyph(const DLchar &glyph);

    // The band couldn't be rendered in advance: it may grow by half before it asks again.
    void postponeOverflow();

private:
    // Appends an entry whose payload holds the fields and has room for `extra` more bytes.
    template <class... Fields>
    DLentry *append(DLopcode opcode, std::size_t extra, const Fields &...fields);
    template <class... Fields>
    DLresult record(DLopcode opcode, const Fields &...fields);
    template <class T, class... Fields>
    DLresult recordObject(DLopcode opcode, RefPtr<T> object, const Fields &...fields);
    DLresult recordTrapezon(const DLtrapezon &trapezon);
    bool addBlock();
    DLresult checkBudget() const;
    std::uint32_t totalBytes() const;
    std::uint32_t sharedBytes();
    void countPatch(const DLpatchSource &source);
    void traceColor(const char *before, DLcolor color) const;

    // Calls visit(entry) until it answers false.
    template <class Visitor>
    void forEachEntry(Visitor visit)
    {
        for (DLblock *block = firstBlock; block; block = block->next)
            for (std::uint32_t at = 0; at < block->used; at += block->entryAt(at)->length)
                if (!visit(*block->entryAt(at)))
                    return;
    }

    DLresult compressPatches();
    DLresult defragment();

    DLblock *firstBlock = nullptr;
    DLblock *currentBlock = nullptr;

    // What the optimisations may still change. Null when unknown.
    DLentry *lastEntry = nullptr;
    DLentry *previousEntry = nullptr;
    DLentry *colorToReplace = nullptr;  // by the next SetFillColor()

    const int bandTop;
    const int bandBottom;  // the last row
    const int bandIndex;
    const std::uint32_t maxBandSize;
    std::uint32_t budget;  // bytes

    std::uint32_t blockBytes = 0;
    std::uint32_t glyphBytes = 0;
    struct {
        std::uint32_t count;
        std::uint32_t uncompressedBytes;
        std::uint32_t compressedBytes;
    } patches{};
    std::uint32_t savedBytes = 0;  // by compressing patches

    DLstatePair lastPair{255, 255};  // none yet
    bool stopped = false;
};

// A list's budget is the size of its rendered band times this factor, which starts as 1.
void DLSetMonsterThresholdFactor(double factor);

// `maxBandSize` is the size of the rendered band, from which the budget follows, or DL_NO_BUDGET.
// Null when memory is short.
RefPtr<DLbuildContext> BuildContextCreate(DLcolorFormat colorFormat, PMspace *space,
                                          std::uint32_t maxBandSize, int bandTop, int bandHeight);
