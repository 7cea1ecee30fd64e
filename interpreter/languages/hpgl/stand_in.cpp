// Stands in for HP-GL/2: it draws nothing.
#include "interpreter/graphics/device/state.h"
#include "interpreter/languages/hpgl/hpgl.h"

static bool owns_graphics;

// Sets up the graphics state only if the path has no slots yet. The result is nonzero when either
// step fails.
int GLprologue(GLPCLLink *)
{
    owns_graphics = !pPDIstate->path.slots;
    return owns_graphics && (PDIgstateBegin(pPDIstate) != PDI_OK || !gsInit(pPDIstate));
}
void GLepilogue()
{
    if (!owns_graphics)
        return;
    // Undoes the two steps of GLprologue() in reverse order.
    gsRelease(pPDIstate);
    PDIgstateTerminate(pPDIstate);
}
GLparserStatus GLparse()
{
    return GL_TO_PCL;
}
GLparserStatus GLMacDef()
{
    return GL_TO_PCL;
}
void GLmacroTerminatorDefault() {}
bool GLsaveState(int)
{
    return true;
}
void GLrestoreState(int) {}
void GLfreeSavedStates() {}
