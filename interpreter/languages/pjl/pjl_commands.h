// pjl_commands.h: carries out one line of PJL.
#pragma once

#include <span>

struct PJLtoken;
struct STnode;

// What the node does after a line.
enum PJLnextAction { PJL_Continue, PJL_Exit, PJL_DownloadStore, PJL_DownloadDiscard };

// Runs the command in the text, which it changes; does nothing when it isn't a PJL line. Errors are
// reported to the host.
PJLnextAction PJLinterpretLine(STnode *node, char *line, int length);

// In pjl_enter.cpp.
int PJLenterCMD(STnode *node, int personality, std::span<PJLtoken> parameters);
