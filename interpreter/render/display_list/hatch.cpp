/*
 * Turns rectangles and trapezons into the spans where horizontal hatch lines cross them. Setting a
 * spacing starts an empty table; before that, drawings succeed but record nothing. A shape is
 * split into rows, and a row with a line near it either widens a span recorded earlier on that row
 * or adds a new one. The spans can be read in place or taken away, and taking them leaves the
 * context idle until a spacing is set again. The child only follows state changes and has no part
 * in the recording.
 */
#include "interpreter/render/display_list/hatch.h"

#include <algorithm>
#include <cmath>

#include "interpreter/render/display_list/pattern.h"

namespace {

constexpr int first_capacity = 64;
constexpr int no_span = -1;

// On failure `array` keeps its old pointer, so the members still name what take_spans() has to
// free. start() passes arrays that are null, to get fresh ones.
template <class T>
bool resize(PMspace *space, T *&array, int count)
{
    void *memory = DLAllocatorRealloc(space, array, sizeof(T) * count, DLALLOC_LIST);
    if (memory)
        array = static_cast<T *>(memory);
    return memory != nullptr;
}

class hatch_context : public DLcontext {
public:
    hatch_context(DLcolorFormat format, PMspace *space, int height)
        : DLcontext(DLKIND_HATCH, format, space), rows(std::max(height, 1))
    {
    }
    // take_spans() frees the two index arrays itself and returns the spans, which are then freed
    // here.
    ~hatch_context() override { DLAllocatorFree(take_spans()); }

    DLresult SetFillColor(DLcolor color) override
    {
        return child ? child->SetFillColor(color) : DL_SUCCESS;
    }
    DLresult SetFillGradient(const DLgradient &gradient) override
    {
        return child ? child->SetFillGradient(gradient) : DL_SUCCESS;
    }
    DLresult SetFillPattern(RefPtr<DLpatternDesc> pattern) override
    {
        return child ? child->SetFillPattern(std::move(pattern)) : DL_SUCCESS;
    }
    DLresult SetFillPatternOrigin(int x, int y) override
    {
        return child ? child->SetFillPatternOrigin(x, y) : DL_SUCCESS;
    }
    DLresult SetFillPatternColor(DLcolor color) override
    {
        return child ? child->SetFillPatternColor(color) : DL_SUCCESS;
    }
    DLresult SetRop(std::uint8_t code) override
    {
        rop = code;
        // The value is noted even without a child. A child that already has it isn't called again.
        return child && child->rop != code ? child->SetRop(code) : DL_SUCCESS;
    }
    DLresult SetTransparency(DLtransparency mode) override
    {
        transparency = mode;
        return child && child->transparency != mode ? child->SetTransparency(mode) : DL_SUCCESS;
    }

    DLresult DrawRectangle(int x1, int y1, int x2, int y2) override
    {
        // Row y1 is recorded even when y2 lies above it.
        for (int y = y1; y <= std::max(y1, y2); ++y)
            if (!record(y, x1, x2))
                return DL_ALLOCFAIL;
        return DL_SUCCESS;
    }
    DLresult DrawTrapezon(const DLtrapezon &trapezon) override
    {
        bool has_room = true;
        // The callback can't return a failure, so `has_room` latches the first one and the rows
        // after it are skipped.
        trapezon.forEachRow(
            [&](int y, int x1, int x2) { has_room = has_room && record(y, x1, x2); });
        return has_room ? DL_SUCCESS : DL_ALLOCFAIL;
    }

    DLresult DrawCharacter(RefPtr<DLchar>, int, int) override { DBGstop(); }
    DLresult DrawPatch(RefPtr<DLpatchSource>) override { DBGstop(); }
    DLresult DLQueryValue(int, void *) override { return DL_INVALIDPARAM; }
    DLresult SetObjectHalftone(int, int, int) override { return DL_UNSUPPORTED; }
    DLresult SetNeutralAxis(DLneutralAxis) override { return DL_UNSUPPORTED; }

    bool start(float distance);
    DLhatchSpan *take_spans();

    DLcontext *child = nullptr;
    DLhatchSpan *spans = nullptr;
    int count = 0;

private:
    bool record(int row, int x1, int x2);
    bool grow();

    const int rows;
    float spacing = 0;
    // Elements allocated in `spans` and `earlier` alike. At 0 there is no table, and record()
    // returns before it touches the arrays.
    int capacity = 0;

    // The spans of a row are chained by their indexes, so that a new one meets only those. Rows
    // outside the area share the chains.
    int *latest_of_row = nullptr;
    int *earlier = nullptr;
};

bool hatch_context::start(float distance)
{
    DLAllocatorFree(take_spans());
    spacing = distance;
    // If either allocation fails, `capacity` is still 0, so later drawings record nothing.
    if (!resize(space, latest_of_row, rows) || !grow())
        return false;
    std::fill_n(latest_of_row, rows, no_span);
    return true;
}

DLhatchSpan *hatch_context::take_spans()
{
    DLAllocatorFree(std::exchange(latest_of_row, nullptr));
    DLAllocatorFree(std::exchange(earlier, nullptr));
    // The zero capacity keeps record() away from the chains, which are gone now.
    count = capacity = 0;
    return std::exchange(spans, nullptr);
}

bool hatch_context::grow()
{
    // Grows 64, 128, 256 and so on. `capacity` changes only when both arrays have grown; if the
    // second fails, the first is merely longer than needed.
    int wanted = std::max(2 * capacity, first_capacity);
    if (!resize(space, spans, wanted) || !resize(space, earlier, wanted))
        return false;
    capacity = wanted;
    return true;
}

// False when the span is wanted and there is no room for it.
bool hatch_context::record(int row, int x1, int x2)
{
    // Written as a negation so that a spacing that is NaN is turned away along with zero and
    // negative ones.
    if (capacity == 0 || !(spacing > 0))
        return true;
    // The row counts only when a line lies within half a row of it.
    float line_above = std::floor(static_cast<float>((row - 0.5) / spacing));
    if (line_above == std::floor(static_cast<float>((row + 0.5) / spacing)))
        return true;

    // The index must lie in 0 to rows - 1 for negative rows too: with 100 rows, row -1 shares the
    // chain of row 99.
    int &latest = latest_of_row[DLfloorMod(row, rows)];
    DLhatchSpan *earliest_touched = nullptr;
    // The chain runs from the newest span to the oldest, so the last match is the one begun first.
    // The row is compared because other rows may share the chain. Adjoining spans count as
    // touching: 20 to 25 joins 10 to 19.
    for (int i = latest; i != no_span; i = earlier[i])
        if (spans[i].row == row && spans[i].x2 >= x1 - 1 && spans[i].x1 <= x2 + 1)
            earliest_touched = &spans[i];
    if (earliest_touched) {
        // Only this one span is widened. When the new piece bridges two spans, the later one stays
        // in the table as it was.
        earliest_touched->x1 = std::min(earliest_touched->x1, x1);
        earliest_touched->x2 = std::max(earliest_touched->x2, x2);
        return true;
    }
    // grow() may move `spans` and `earlier` but not `latest_of_row`, so the reference `latest`
    // stays valid.
    if (count == capacity && !grow())
        return false;
    spans[count] = {row, x1, x2, (line_above + 1) * spacing - static_cast<float>(row)};
    // The new span becomes the head of its chain and points to the former head, or to no_span.
    earlier[count] = latest;
    latest = count++;
    return true;
}

hatch_context &as_hatch(DLcontext *context)
{
    DBGassert(context->kind == DLKIND_HATCH);
    return *static_cast<hatch_context *>(context);
}

}  // namespace

RefPtr<DLcontext> DLHatchContextCreate(DLcolorFormat colorFormat, PMspace *space, int height)
{
    return DLConstruct<hatch_context>(DLAllocatorAlloc(space, sizeof(hatch_context), DLALLOC_LIST),
                                      colorFormat, space, height);
}

void DLHatchSetChild(DLcontext *hatch, DLcontext *child)
{
    if (hatch)
        as_hatch(hatch).child = child;
}

int DLHatchSetSpacing(DLcontext *hatch, float spacing)
{
    // A null context counts as success and gives 1.
    return !hatch || as_hatch(hatch).start(spacing);
}

std::span<const DLhatchSpan> DLHatchSpans(const DLcontext *hatch)
{
    if (!hatch)
        return {};
    DBGassert(hatch->kind == DLKIND_HATCH);
    const auto *context = static_cast<const hatch_context *>(hatch);
    return {context->spans, static_cast<std::size_t>(context->count)};
}

int DLHatchSpanCount(const DLcontext *hatch)
{
    return static_cast<int>(DLHatchSpans(hatch).size());
}

DLhatchSpan *DLHatchTakeSpans(DLcontext *hatch)
{
    // This resets the count to 0, so read DLHatchSpanCount() first.
    return hatch ? as_hatch(hatch).take_spans() : nullptr;
}
