// helpers.h: small services of the interpreter's run time.
#pragma once

#include <cstdarg>
#include <cstdint>

// Formats as printf does and gives every character to `sink`. Returns their count.
using characterSink = int (*)(int character, int argument);
int formatToSink(characterSink sink, int ignored, const char *format, std::va_list arguments);
int putCharOut(int character, int argument);  // a sink: the console

// Rotates the words so that the one at index i moves to (i + shift) mod count.
void arrayRotateWords(std::uint32_t *array, int count, int shift);

// What the last failed allocation asked for.
const char *PMlastFailure();
