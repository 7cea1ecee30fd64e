// Performs a band's recorded entries on another context.
#include "interpreter/host/host.h"
#include "interpreter/render/display_list/builder.h"
#include "interpreter/render/display_list/pattern.h"
#include "interpreter/render/display_list/trace.h"
#include "interpreter/render/screens/screen.h"

namespace {

// The host gets its turn at entries 64, 128 and so on, not at each one.
constexpr int entries_per_interrupt_point = 64;

DLresult replay_screens(DLentry &entry, DLcontext &target)
{
    // The entry must not hold more than DL_MAX_SCREENS references, as nothing here checks it. Only
    // the filled part of the array is passed on.
    RefPtr<DLScreen> screens[DL_MAX_SCREENS];
    for (int i = 0; i < entry.referenceCount(); ++i)
        screens[i] = RefShare(entry.object<DLScreen>(i));
    return target.SetScreen(DLscreens(screens).first(entry.referenceCount()));
}

// Calls the target only when the value differs from its own.
template <class T>
DLresult replay_change(DLentry &entry, DLcontext &target, const T &current,
                       DLresult (DLcontext::*set)(T))
{
    // `current` refers to the target's own field, so it reflects what earlier entries have set. A
    // recorded rop of 240 is skipped when the target has 240 already.
    T value = entry.get<T>();
    return value == current ? DL_SUCCESS : (target.*set)(value);
}

// Makes the target call that matches one entry. Objects go out as shared references, so the entry
// keeps its own.
DLresult replay_entry(DLentry &entry, DLcontext &target)
{
    switch (entry.opcode) {
    case DLOP_NOP:
        return DL_SUCCESS;
    case DLOP_SET_FILL_COLOR:
        return target.SetFillColor(entry.get<DLcolor>());
    case DLOP_SET_FILL_GRADIENT:
        return target.SetFillGradient(entry.get<DLgradient>());
    case DLOP_SET_FILL_PATTERN:
        return target.SetFillPattern(RefShare(entry.object<DLpatternDesc>()));
    case DLOP_SET_FILL_PATTERN_ORIGIN:
        return target.SetFillPatternOrigin(entry.get<DLoriginEntry>().x,
                                           entry.get<DLoriginEntry>().y);
    case DLOP_SET_FILL_PATTERN_COLOR:
        return target.SetFillPatternColor(entry.get<DLcolor>());
    case DLOP_SET_SCREEN:
        return replay_screens(entry, target);
    case DLOP_CLIP_PUSH:
        return target.ClipPush(RefShare(entry.object<DLclip>()));
    case DLOP_CLIP_POP:
        return target.ClipPop();
    case DLOP_SET_ROP:
        return replay_change(entry, target, target.rop, &DLcontext::SetRop);
    case DLOP_SET_TRANSPARENCY:
        return replay_change(entry, target, target.transparency, &DLcontext::SetTransparency);
    case DLOP_SET_NEUTRAL_AXIS:
        return replay_change(entry, target, target.neutralAxis, &DLcontext::SetNeutralAxis);
    case DLOP_SET_STATE_PAIR:
        return target.SetStatePair(entry.get<DLstatePair>()[0], entry.get<DLstatePair>()[1]);
    case DLOP_DRAW_CHARACTER: {
        // The reference to the character comes first in the entry, so the point is read from
        // behind it.
        auto [x, y] = entry.get<DLpointEntry>(sizeof(DLreference));
        return target.DrawCharacter(RefShare(entry.object<DLchar>()), x, y);
    }
    case DLOP_DRAW_PATCH:
        return target.DrawPatch(RefShare(entry.object<DLpatchSource>()));
    case DLOP_DRAW_RECTANGLE: {
        auto [x1, y1, x2, y2] = entry.get<DLrectangleEntry>();
        return target.DrawRectangle(x1, y1, x2, y2);
    }
    case DLOP_DRAW_TRAPEZON:
    case DLOP_DRAW_TRAPEZON_L:
    case DLOP_DRAW_TRAPEZON_R:
    case DLOP_DRAW_TRAPEZON_LR:
        // entry.trapezon() gives back the full shape for each of the four opcodes, so they share
        // one call.
        return target.DrawTrapezon(entry.trapezon());
    case DLOP_DRAW_XLINE: {
        auto [y, x1, x2] = entry.get<DLxlineEntry>();
        return target.DrawXLine(y, x1, x2);
    }
    case DLOP_ERASE:
        return target.Erase();
    }
    // Each case returns, so only an unknown opcode gets here.
    DBGstop();
}

}  // namespace

// Stores the step's result and returns whether replay should go on. DL_INIT, the call before the
// first entry, counts as success; any error ends the replay.
bool DLDefaultErrorHandler(DLresult *result, DLresult step)
{
    *result = step == DL_INIT ? DL_SUCCESS : step;
    if (*result != DL_SUCCESS)
        DLtrace(DLTRACE_ERRORS, "DLDefaultErrorHandler: error (%s) processing DL %s line %d\n",
                DLresultName(step), __FILE__, __LINE__);
    return *result == DL_SUCCESS;
}

// Performs the entries in recorded order and leaves every decision about errors to the handler. A
// handler may return true after an error to carry on, and the result is whatever it stored last.
DLresult DLbuildContext::DLReplay(DLcontext &target, DLerrorHandler handler)
{
    DLresult result = DL_SUCCESS;
    if (!handler(&result, DL_INIT))
        return result;
    // Outlives the walk, so that a replay which the handler broke off does not stop the target as
    // well.
    bool goes_on = true;
    int count = 0;
    forEachEntry([&](DLentry &entry) {
        if (++count % entries_per_interrupt_point == 0)
            host().interruptPoint();
        goes_on = handler(&result, replay_entry(entry, target));
        return goes_on;
    });
    // The target is stopped only if this context was, so after replaying an open one the caller
    // can go on drawing.
    if (goes_on && stopped)
        handler(&result, target.Stop());
    return result;
}
