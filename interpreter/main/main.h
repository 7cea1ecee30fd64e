// main.h: the interpreter's start, its run and its end.
#pragma once

// Starts every module, runs jobs and takes the modules down again, as a program with a command
// line: "-J" waits for jobs forever. The host's operations must be installed (host/host.h). Never
// returns: the host's `stop` ends it.
[[noreturn]] void Juxmain(int argc, char *argv[]);
