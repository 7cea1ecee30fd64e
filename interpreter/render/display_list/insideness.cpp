/*
 * Tests drawn shapes against one pixel: set the point, draw, then ask for the result. A trapezon
 * is cut down to the row of the point and handled as a rectangle, so both shapes share one
 * comparison. The answer is kept in the base's `status`, which setting another point doesn't
 * reset.
 */
#include "interpreter/render/display_list/insideness.h"

namespace {

class insideness_context : public DLcontext {
public:
    insideness_context(DLcolorFormat format, PMspace *space)
        : DLcontext(DLKIND_INSIDENESS, format, space)
    {
    }

    DLresult DrawRectangle(int x1, int y1, int x2, int y2) override
    {
        // The bounds are inclusive: a rectangle from (3, 4) to (3, 4) hits the pixel (3, 4). A
        // miss leaves `status` alone, so it can't undo an earlier hit.
        if (anyHit || (x1 <= testX && testX <= x2 && y1 <= testY && testY <= y2))
            status = DLSTATUS_ENOUGH;
        return DL_SUCCESS;
    }

    DLresult DrawTrapezon(const DLtrapezon &trapezon) override
    {
        // Empty when the shape doesn't reach that row: then it only hits with `anyHit`.
        DLtrapezon row = trapezon.rows(testY, testY);
        return DrawRectangle(row.xLeft, row.y, row.xRight, row.lastRow());
    }

    DLresult DLQueryValue(int, void *) override { return DL_INVALIDPARAM; }
    DLresult SetObjectHalftone(int, int, int) override { return DL_UNSUPPORTED; }
    DLresult SetNeutralAxis(DLneutralAxis) override { return DL_UNSUPPORTED; }

    int testX = 0;
    int testY = 0;
    bool anyHit = false;
};

}  // namespace

RefPtr<DLcontext> DLInsidenessContextCreate(DLcolorFormat colorFormat, PMspace *space)
{
    return DLConstruct<insideness_context>(
        DLAllocatorAlloc(space, sizeof(insideness_context), DLALLOC_LIST), colorFormat, space);
}

void DLInsidenessSetPoint(DLcontext *context, int x, int y, bool anyHit)
{
    if (!context)
        return;
    DBGassert(context->kind == DLKIND_INSIDENESS);
    auto *test = static_cast<insideness_context *>(context);
    test->testX = x;
    test->testY = y;
    test->anyHit = anyHit;
}

bool DLInsidenessResult(const DLcontext *context)
{
    // A null context answers false, as if nothing had been hit.
    return context && context->status == DLSTATUS_ENOUGH;
}
