// Drops what a new shape hides of the shape that a band has recorded last.
#include <algorithm>

#include "interpreter/render/display_list/builder.h"
#include "interpreter/render/display_list/trace.h"

namespace {

// Running totals for one kind of optimization. They are global, so they add up over bands and
// pages.
struct statistic {
    const char *shape;
    const char *label;
    std::uint32_t count = 0;
    std::uint64_t pixels = 0;
};

statistic recolored{"Rectangle", "DC"};
statistic identical{"Rectangle", "I"};

struct trapezon_statistics {
    statistic slants_left;
    statistic slants_right;
};

trapezon_statistics covered{{"TrapezonL", "CO"}, {"TrapezonR", "CO"}};
trapezon_statistics narrowed{{"TrapezonL", "PO"}, {"TrapezonR", "PO"}};

void count_event(statistic &events, int width, int height)
{
    if (!DLtracing(DLTRACE_OPTIMIZATION_STATISTICS))
        return;
    ++events.count;
    // A negative width would turn into a huge unsigned number, hence the lower bound of 0.
    events.pixels += std::max(width, 0) * std::uint64_t(height);
    // Two events of 4096 by 128 make 1048576 pixels: 1 Mpel in all and 1024 / 2 = 512 Kpels for
    // each event. The count was raised above, before it serves as the divisor.
    BIOSprintf("%s Optimization Statistics (%s):  %u times, %u Mpels, %u Kpels/event\n",
               events.shape, events.label, events.count, static_cast<unsigned>(events.pixels >> 20),
               static_cast<unsigned>((events.pixels >> 10) / events.count));
}

// The columns between which an edge runs. Its steps never change sign, so its ends tell.
struct extent {
    int least;
    int most;
};

extent extent_of(const DLtrapezon &shape, int DLtrapezon::*edge)
{
    int first = shape.*edge;
    // The last row, cut out as a shape of its own, starts where the edge ends.
    int last = shape.rows(shape.lastRow(), shape.lastRow()).*edge;
    return {std::min(first, last), std::max(first, last)};
}

}  // namespace

// Applies when the new rectangle fills the same part of the band as the one recorded last. With an
// unchanged fill the list stays as it is. If the old rectangle directly follows its colour, that
// colour entry is handed over in `colorToReplace`. With other fill changes the old rectangle is
// cancelled.
DLresult DLbuildContext::DLBuildOptimizeRectangle(const DLbox &box, bool fillChanges)
{
    if (!lastEntry || lastEntry->opcode != DLOP_DRAW_RECTANGLE)
        return DL_NO_OPTIMIZATION;
    auto recorded = lastEntry->get<DLrectangleEntry>();
    // The later top and the earlier bottom decide for both. In a band of rows 128 to 255,
    // rectangles over 100 to 300 and 128 to 255 both pass, though their heights differ, because
    // they look the same within the band.
    bool both_span_band = std::max<int>(recorded.y1, box.yMin) <= bandTop &&
                          std::min<int>(recorded.y2, box.yMax) >= bandBottom;
    if (recorded.x1 != box.xMin || recorded.x2 != box.xMax || !both_span_band ||
        DLtracing(DLTRACE_NO_OPTIMIZATION))
        return DL_NO_OPTIMIZATION;

    bool colorOnly = fillChanges && previousEntry && previousEntry->opcode == DLOP_SET_FILL_COLOR;
    statistic &events = colorOnly ? recolored : identical;
    DLtrace(DLTRACE_BUILDER, "Rectangle Optimization (%s) (%d,%d,%d,%d) at band %d\n", events.label,
            box.xMin, box.yMin, box.xMax, box.yMax, bandIndex);
    count_event(events, box.width(), bandBottom - bandTop + 1);
    if (colorOnly) {
        colorToReplace = previousEntry;
        return DL_PARTIAL_OPTIMIZATION;
    }
    if (!fillChanges)
        return DL_FULL_OPTIMIZATION;
    // Only the opcode changes. The entry keeps its length, so a walk through the block still finds
    // the next one.
    lastEntry->opcode = DLOP_NOP;
    return DL_CHANGE_OPTIMIZATION;
}

// Both shapes span the band and share one vertical edge. The new one hides everything from that
// edge to where its own slanted edge comes nearest.
DLresult DLbuildContext::DLBuildOptimizeTrapezon(const DLtrapezon &shape)
{
    bool slants_left = shape.leftBits != nullptr;
    bool slants_right = shape.rightBits != nullptr;
    // Exactly one side may have step bits. The equal opcode then ensures that the old shape has
    // its bits on the same side.
    if (slants_left == slants_right || !lastEntry || lastEntry->opcode != DLtrapezonOpcode(shape) ||
        shape.y != bandTop || shape.lastRow() != bandBottom)
        return DL_NO_OPTIMIZATION;
    DLtrapezon old = lastEntry->trapezon();
    // Pointers to members let one piece of code serve both mirror images. The comments below take
    // the case that slants right.
    auto vertical = slants_right ? &DLtrapezon::xLeft : &DLtrapezon::xRight;
    auto vertical_step = slants_right ? &DLtrapezon::dxLeft : &DLtrapezon::dxRight;
    auto slanted = slants_right ? &DLtrapezon::xRight : &DLtrapezon::xLeft;
    // An edge without step bits can still move by a fixed step in each row, so its step must be 0
    // for it to be vertical.
    if (old.y != shape.y || old.height != shape.height || old.*vertical != shape.*vertical ||
        old.*vertical_step != 0 || shape.*vertical_step != 0 || DLtracing(DLTRACE_NO_OPTIMIZATION))
        return DL_NO_OPTIMIZATION;

    extent ours = extent_of(shape, slanted);
    extent theirs = extent_of(old, slanted);
    // If the new right edge runs between columns 50 and 80, each of its rows reaches at least
    // column 50.
    int hidden_to = slants_right ? ours.least : ours.most;
    int hidden_width = slants_right ? hidden_to - shape.xLeft : shape.xRight - hidden_to;
    // Here the slanted edge crosses beyond the vertical one, so no column is hidden over the whole
    // height.
    if (hidden_width < 0)
        return DL_NO_OPTIMIZATION;
    // With 50 as the limit, an old right edge between 30 and 45 is hidden completely. One between
    // 60 and 90 isn't, and its shape is narrowed instead.
    bool covers = slants_right ? hidden_to >= theirs.most : hidden_to <= theirs.least;
    trapezon_statistics &both_sides = covers ? covered : narrowed;
    statistic &events = slants_right ? both_sides.slants_right : both_sides.slants_left;
    DLtrace(DLTRACE_BUILDER, "%s Optimization (%s) (%d,%d,%d,%d,%d,%d) at band %d\n", events.shape,
            events.label, shape.y, shape.xLeft, shape.xRight, shape.height, shape.dxLeft,
            shape.dxRight, bandIndex);
    count_event(events, hidden_width, shape.height);
    if (covers) {
        DLtrace(DLTRACE_BUILDER, "--> Nop'd trapezon coords: (%d,%d,%d,%d,%d,%d) at band %d\n",
                old.y, old.xLeft, old.xRight, old.height, old.dxLeft, old.dxRight, bandIndex);
        lastEntry->opcode = DLOP_NOP;
        return DL_CHANGE_OPTIMIZATION;
    }
    // The old vertical edge moves to the limit, from column 10 to 50 for instance. The size of the
    // entry doesn't change, and the step bits behind these fields stay in place.
    auto fields = lastEntry->get<DLtrapezonEntry>();
    (slants_right ? fields.xLeft : fields.xRight) = static_cast<std::int16_t>(hidden_to);
    lastEntry->put(fields);
    DLtrace(DLTRACE_BUILDER, "--> Resized trapezon X coords: (%d,%d) -> (%d,%d) at band %d\n",
            old.xLeft, old.xRight, fields.xLeft, fields.xRight, bandIndex);
    return DL_CHANGE_OPTIMIZATION;
}
