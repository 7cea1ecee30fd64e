// switches.h: the switches that the interpreter's start reads itself.
#pragma once

// Sets option defaults and chooses drivers and render models. Not 0 when a switch is wrong.
int readSettings(int argc, char *argv[]);

// The switches of the page languages.
int readLanguageSwitches(int argc, char *argv[]);

// Names the switches that nobody has read: 1 when there are any.
int reportUnknownSwitches(int argc, char *argv[]);
