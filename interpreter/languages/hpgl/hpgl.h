// hpgl.h: HP-GL/2, the plotter language that runs inside PCL 5 and draws into its picture frame.
//
// PCL 5 calls GLparse() after ESC % # B. HP-GL/2 reads the same input (pcl5/source.h), takes its
// pens from the active palette, and keeps its own state from one entry to the next.
#pragma once

#include <cstdint>

// Why HP-GL/2 starts from its defaults at the next entry.
enum GLresetReason : std::int32_t {
    GL_NO_RESET = 0,
    GL_RESET = 1,          // PCL 5 has been reset, or HP-GL/2 has pushed back an ESC E
    GL_RESET_UEL = 3,      // it has pushed back a universal exit language
    GL_RESET_FAILURE = 5,  // memory ran out, or the job was cancelled: PCL 5 must abort the job
};

// What the two languages tell each other. Lengths are in piu (1/7200 inch). Positions are on the
// logical page, in the frame of the orientation.
struct GLPCLLink {
    std::int32_t anchorX = 0, anchorY = 0;  // the top left corner of the picture frame
    std::int32_t frameWidth = 0, frameHeight = 0;
    std::int32_t plotWidth = 0, plotHeight = 0;  // 0 stands for the frame's

    // PCL 5 sets it before each entry. After ESC % 1 A it is the position of the pen.
    std::int32_t pclCursorX = 0, pclCursorY = 0;

    // The # of ESC % # B: see GLdata::GLarg in state.h. A negative one asks for a plotter's page:
    // reverse landscape, and everything as after IN. GLparse() then leaves 1 here.
    std::int32_t enterArg = 0;

    // PCL 5 sets these, and the next entry clears them.
    GLresetReason resetRequested = GL_RESET;
    bool frameChanged = false;     // anchor, frame size or plot size
    bool offsetsChanged = false;   // the registration
    bool pageSizeChanged = false;  // P1 and P2 return to the corners of the plot

    bool pageMarked = false;  // by the last entry
};

enum GLparserStatus : int { GL_RUNNING = -4, GL_TO_PCL = -3 };

// Around each job; the link must live that long. They also start and end the graphics state
// (PDIgstateBegin(), gsInit()), unless it exists already. Returns 0, or 1 without memory and with
// everything undone. The pattern table must keep the patterns that are in use until the end.
int GLprologue(GLPCLLink *link);
void GLepilogue();

// Draws until ESC % # A, or until the input or the macro ends. ESC E, the universal exit language
// and a macro's ESC & f 1 X end it too, and stay in the input. Always returns GL_TO_PCL.
//
// Path, clip and CTM are as before afterwards. Colour, fill, transparency, raster operation, pixel
// placement, the current font, and the patterns' anchor and rotation are HP-GL/2's.
GLparserStatus GLparse();

// The same while a macro is being defined: only finds the end.
GLparserStatus GLMacDef();
void GLmacroTerminatorDefault();  // when a definition begins

// Around a macro call or an overlay, `level` below HP_SAVED_ENVIRONMENTS. They save and restore the
// link too. An overlay (HPsource.mode) starts from the defaults. Saving is false without memory.
bool GLsaveState(int level);
void GLrestoreState(int level);
void GLfreeSavedStates();
