// pclxl.h: PCL XL as a language of the interpreter: classes up to 3.0, low byte first.
//
// parser.cpp has the main loop. It reads attributes (attributes.h) until an operator comes, and
// calls that operator's handler from the table in operators.cpp.
#pragma once

// Creates the pipeline "PCLXL". Returns 0, or 1 without memory.
int installPCLXL();

// Readers of the switches "-exl", which makes it the default pipeline, and "-help". Both return 0.
int startupXL3(int argc, char *argv[]);
int XLhelp(int argc, char *argv[]);
