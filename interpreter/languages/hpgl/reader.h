// reader.h: HP-GL/2's characters and numbers, out of PCL 5's input.
//
// The reader also finds the escape sequences that end HP-GL/2. From then on, and when the input has
// ended, GLstatus is GL_TO_PCL and every read gives GL_END.
#pragma once

#include <array>
#include <string_view>

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/languages/hpgl/hpgl.h"

// The error numbers of the language. A command ends at its first error.
enum [[nodiscard]] GLresult : int { GL_OK, GL_UNRECOGNIZED, GL_WRONG_COUNT, GL_OUT_OF_RANGE };

constexpr int GL_END = -1;
constexpr int GL_ESC = 27;

extern GLparserStatus GLstatus;

void GLresetInputState();  // at each entry
int GLexitArg();           // of the ESC % # A that ended it, else 0

// Skips CR, LF and tabs. An escape sequence that doesn't end HP-GL/2 loses its ESC, and ESC % # B
// is a space.
int GLgetc();
void GLungetc(int c);  // for the next GLgetc(); one character

// For literal text: gives every byte, but not what was pushed back. ESC % # A is text here. With
// `binary`, only the universal exit language ends the text.
int GLgetRaw(bool binary = false);

// Skips a text in double quotes, if one follows.
void GLskipQuoted();

// Skips the numbers and semicolons before the next mnemonic.
void GLskipToCommand();

// Skips separators. True when a number follows.
bool GLmoreParams();

// Numbers go from minus this to one less than this; others are out of range.
constexpr int GL_NUMBER_LIMIT = 1 << 30;

// An integer is rounded by its first decimal.
GLresult GLgetInt(int &value);
GLresult GLgetReal(double &value);

struct GLparams {
    int count = 0;
    std::array<float, 7> values{};

    float real(int index, float absent = 0) const { return index < count ? values[index] : absent; }
    int integer(int index, int absent = 0) const { return real(index, absent); }
    PDIpoint point(int index) const { return {real(index), real(index + 1)}; }
};

// Reads a number for each letter of the signature: "x" is a coordinate, "r" a real and "i" an
// integer that are both limited to 16 bits. The parameters may end where the signature has a comma.
GLresult GLreadParams(std::string_view signature, GLparams &params);
