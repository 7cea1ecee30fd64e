// label_font.h: the font that labels are drawn in, its measures, and its characters.
//
// Labels are laid out in label space: plotter units, with x along the baseline (DI, DR) and y
// towards the top of the characters. A negative character size mirrors the space, so that all
// measures in it are positive.
#pragma once

#include <optional>

#include "interpreter/languages/hpgl/state.h"

// Kinds of fonts: HP-GL/2's own two. Other kinds are the IDs of PCL fonts.
constexpr int GL_STICK_FONT = -1, GL_PROP_STICK_FONT = -2;

// The size of a capital of a PCL font, in ems. SI and SR give the size of capitals.
constexpr PDIpoint GL_PCL_CAPITAL{0.5f, 0.7f};

struct GLfontState {
    int fontKind = GL_STICK_FONT;
    // A bitmap font is allowed or in use: characters are upright or sideways, and never mirrored.
    bool bitmapFontSelected = false;
    bool imageChars = false;  // characters come from the font store's cache

    PDImatrix toDevice;     // from label space; for distances
    PDImatrix glyphMatrix;  // from a cell of size 1 to device space, with the slant
    PDIpoint cell{};        // of a stick font, the size of a capital; else the em

    float capHeight = 0;
    float verticalAdvance = 0;  // in text that runs up or down
    float originOffset = 0;     // between the pen and the text, under LO 11 to 19
    float lineFeed = 0;         // the length of a line feed, without ES

    bool isPCL() const { return fontKind >= 0; }
};

extern GLfontState GLfont;

inline const GLfontDef &GLselectedFontDef()
{
    return GL2data.label.fonts[GL2data.label.selectedFont];
}

// Chooses the font for the selected definition, and works out GLfont. A PCL font becomes current.
void GLsetupLabelFont();

// The size of capitals that SI or SR asks for, in plotter units; a negative one mirrors them. None
// without SI and SR.
std::optional<PDIpoint> GLrequestedSize();

// A step of GLsetupLabelFont(). Returns the kind of the font that suits the selected definition
// best. A PCL font becomes current.
int GLchooseFont(bool bitmapFontSelected);

// Whether the code prints. Others are control codes, which are obeyed or skipped.
bool GLisPrintable(int code);

// Along the baseline, from the origin of a character.
struct GLcharExtent {
    float width;        // to the next character
    float left, right;  // of its ink
};

// These fail for a code that the font store refuses.
std::optional<GLcharExtent> GLcharMetrics(int code);
// Puts the character's origin at a point in device space. Fill and edge are those of CF. The
// plotted path stays as it is.
bool GLdrawChar(int code, PDIpoint device);
// From the middle of a character to its origin, in device space.
std::optional<PDIpoint> GLsymbolOffset(int code);
