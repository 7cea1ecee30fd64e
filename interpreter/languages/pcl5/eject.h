// eject.h: the end of a page, and the printer reset.
#pragma once

#include <cstdint>

#include "interpreter/graphics/page/render_state.h"

enum HPejectKind {
    EJECT_PLAIN,
    EJECT_FORM_FEED,  // the control code: the line termination mode may add a carriage return
    EJECT_RETURN,     // with a carriage return
    EJECT_JOB_END,    // as EJECT_PLAIN, but traced as the end of the job
};

// Plays the overlay, ejects the page and puts the cursor on the first line. On a page that PCL XL
// began, it only does the last.
void HPFormFeed(HPejectKind kind = EJECT_PLAIN);

// The same if the page has marks. True when it had.
bool HPEjectMarkedPage(HPejectKind kind = EJECT_PLAIN);

// Before the size or the orientation changes: the same, and a page without marks is dropped.
bool HPEndPage();

enum HPresetKind {
    RESET_SETTINGS,
    RESET_FULL,  // deletes temporary fonts, macros and symbol sets too
};
void HPReset(HPresetKind kind);

// ESC E: ejects a marked page and resets in full. Macros can't do that.
void HPEscapeE();

// Tells the device and the font store all that `printer`, `options` and the font requests hold,
// after those were replaced, or after another language has drawn.
void HPApplyEnvironment();

// The part of the current colour that only the device knows. A new record holds the present one.
struct HPpaint {
    PDIcolor color = PDI1.color;
    bool isDefaultBlack = PDI1.foregroundIsDefaultBlack;
    std::int32_t paletteIndex = PDI1nr.foregroundIndex;
    std::uint8_t renderMethod = PDI1.renderMethod;
    std::uint16_t ditherID = PDI1.udditherID;

    void restore() const;
};
