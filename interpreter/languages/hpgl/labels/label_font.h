// label_font.h: the font that labels are drawn in, its measures, and its characters.
//
// Labels are laid out in label space: plotter units, with x along the baseline (DI, DR) and y
// towards the top of the characters. A negative character size mirrors the space, so that all
// measures in it are positive.
#pragma once

#include <optional>

#include "interpreter/languages/hpgl/state.h"

// Other kinds are the IDs of PCL fonts.
constexpr int GL_STICK_FONT = -1, GL_PROP_STICK_FONT = -2;

// The size of a capital of a PCL font, in ems. SI and SR give the size of capitals.
constexpr PDIpoint GL_PCL_CAPITAL{0.5f, 0.7f};

struct GLfontState {
    int fontKind = GL_STICK_FONT;
    bool bitmapFontSelected = false;  // characters are upright or sideways, and never mirrored
    bool imageChars = false;          // they come from the font store's cache

    PDImatrix toDevice;     // from label space; for distances
    PDImatrix glyphMatrix;  // from a cell of size 1 to device space, with the slant
    PDIpoint cell{};        // of a stick font, the size of a capital; else the em

    float capHeight = 0;
    float verticalAdvance = 0;  // in text that runs up or down
    float originOffset = 0;     // of LO 11 to 19
    float lineFeed = 0;         // without ES

    bool isPCL() const { return fontKind >= 0; }
};

extern GLfontState GLfont;

inline const GLfontDef &GLselectedFontDef()
{
    return GL2data.label.fonts[GL2data.label.selectedFont];
}

// Chooses the font for the selected definition, and works out GLfont. A PCL font becomes current.
void GLsetupLabelFont();

// The steps of that: the size that SI or SR asks for in plotter units, and the choice.
std::optional<PDIpoint> GLrequestedSize();
int GLchooseFont(bool bitmapFontSelected);

bool GLisPrintable(int code);

// Along the baseline, from the origin of a character.
struct GLcharExtent {
    float width;        // to the next character
    float left, right;  // of its ink
};

// Both fail for a code that the font store refuses.
std::optional<GLcharExtent> GLcharMetrics(int code);
bool GLdrawChar(int code, PDIpoint device);  // with CF's fill and edge; the path stays

// From the middle of a character to its origin, in device space.
std::optional<PDIpoint> GLsymbolOffset(int code);
