// switches.h: the switches on the interpreter's command line, and its usage.
//
// A switch that a module has read is emptied (its first character becomes 0), so that the start-up
// can name those that nobody knows. argv[0] is the program's name and never looked at.
#pragma once

// Print the usage: of the program, and of the switches for debugging.
void mnUsage(const char *program);
void dbgUsage();

// Empties every switch that begins with `prefix`. Nobody uses the result: what strncmp() said of
// the last switch that wasn't empty, or 0.
int optRemovePrefix(int argc, char *argv[], const char *prefix);

// 1 with the text behind `prefix` in the last switch that begins with it, else 0. The switches
// stay: call optRemovePrefix() afterwards.
int optFindPrefix(int argc, char *argv[], const char **text, const char *prefix);

// Whether some switch equals `text`, which stays for others to read.
bool optIsGiven(int argc, char *argv[], const char *text);

// 1 when some switch equals `text`; all of them are emptied.
int optFindExact(int argc, char *argv[], const char *text);
