// text.h: characters and control codes.
#pragma once

#include <cstdint>

// Control codes that change to the secondary font and back.
constexpr int SHIFT_OUT = 14, SHIFT_IN = 15;

// Takes a byte outside escape sequences. When it begins a character of several bytes, the others
// are read here.
void HPprintTextByte(std::uint8_t byte);

// Executes a control code, or prints any other code that the font and the symbol set allow.
void HPDoControlChar(int code);

// Prints the code at the cursor, even a control code. One that a one-byte font lacks advances like
// a blank if `raw`, else not at all.
void HPPlaceChar(int code, bool raw);

// ESC Y: prints all bytes up to ESC Z.
void HPDisplayFunctions();

// Prints all bytes of the source as hexadecimal numbers. Returns the event that ended the source,
// or NODE_EOJ_ABORTED when the job is cancelled.
int HPHexDump();

void HPRefreshCharWidth();  // a backspace goes back by the HMI, until a character is printed
void HPApplyUnderline();    // tells the device how `options` underline
