// option_text.h: option values as people and PJL write them.
//
// Integers may also be given as 0x1F or 017, booleans are "TRUE" and "FALSE", enumerated values go
// by name, strings are their characters. Every text written here ends with a NUL that `length`
// doesn't count and `buflen` does. A buffer that is too small is fatal.
//
// An option is addressed by its id and its entity, which are both in options.h.
#pragma once

// The current, the default and the factory value as text.
void OMValueToText(int option, int entity, char *buffer, int buflen, int *length);
void OMDefaultToText(int option, int entity, char *buffer, int buflen, int *length);
void OMFactoryToText(int option, int entity, char *buffer, int buflen, int *length);

// 0 when the text is a value that the option can take, else -1.
int OMCheckText(int option, int entity, const char *text, int length);

// Set the default or the current value from a text that OMCheckText accepts. Return 0.
int OMSetDefaultFromText(int option, int entity, const char *text, int length);
int OMSetCurrentFromText(int option, int entity, const char *text, int length);

// Enumerated options: the value of a name or -1, the name of a value or null, the number of values
// or -1. Names are those of the current language.
int OMValueOfName(int option, int entity, const char *name);
const char *OMNameOfValue(int option, int entity, int value);
int OMEnumCount(int option, int entity);

int OMEntityOptionCount(int entity);

// The lowest value of an option as text, and the next one up or down from the text in the buffer.
// At the end the text stays, or with `wrap` goes on at the other end. Booleans and strings have no
// order: their lowest value is the current one, and a step leaves the text, except that for a
// boolean all but "TRUE" becomes "FALSE".
void OMLastValueText(int option, int entity, char *buffer, int buflen, int *length);
void OMStepUpText(int wrap, int option, int entity, char *buffer, int buflen, int *length);
void OMStepDownText(int wrap, int option, int entity, char *buffer, int buflen, int *length);

// The language of option and value names: 0 to 4, where 0 has all names and stands in for missing
// ones. Returns 1 for any other.
int OMSetLanguage(int language);
int OMGetLanguage();

// Prints what the "-os" switches can do.
void OMUsage();
