// switches.h: the switches that the interpreter's start reads itself.
//
// main.cpp calls these in the order of their numbers, the last one when the interpreter ends.
// All return 0 for success; any other result is a failure.
#pragma once

// Sets option defaults and chooses drivers and render models. Not 0 when a switch is wrong.
int startupMain2(int argc, char *argv[]);

// Reads the switches of the page languages. Returns 0.
int startup3(int argc, char *argv[]);

// Names the switches that nobody has read: 1 when there are any.
int startup4(int argc, char *argv[]);
