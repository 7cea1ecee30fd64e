// Stands in for the fill engine: the clip is always the page, and paths are not painted.
#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/path/path.h"

PDIresult clipResetToPage(PDIstate *)
{
    return PDI_OK;
}
clipRelation clipClassifyRect(PDIstate *, const PDIbox &)
{
    return CLIP_INSIDE;
}
// The box is left unwritten, so there are no bounds to read after the false.
bool clipGetBounds(NFclipState *, PDIibox *)
{
    return false;
}
// Nothing is cut from the span, and any nonzero result of PDIRxline() becomes PDI_LIMCHEK.
PDIresult clipSpanFill(PDIstate *state, int x0, int y, int x1)
{
    return PDIRxline(state, x0, y, x1) ? PDI_LIMCHEK : PDI_OK;
}
NFclipState *clipStackCopy(PDIstate *, const NFclipState *)
{
    return nullptr;
}
void clipStackFree(PDIstate *, NFclipState **) {}
void clipCacheFree(PDIstate *) {}
PDIresult fill_prolog(PDIstate *)
{
    return PDI_OK;
}
void fill_epilog(PDIstate *) {}
// Resets the path and reports success. PDIfillEvenOdd() comes here too, since the rule makes no
// difference where nothing is painted.
PDIresult PDIfillNonZero(PDIstate *state)
{
    pathReset(state);
    return PDI_OK;
}
PDIresult PDIfillEvenOdd(PDIstate *state)
{
    return PDIfillNonZero(state);
}
