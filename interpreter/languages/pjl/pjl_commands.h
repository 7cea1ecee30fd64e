// pjl_commands.h: carries out one line of PJL.
#pragma once

#include <span>

struct PJLtoken;
struct STnode;

// What the node does after a line.
enum PJLnextAction {
    PJL_Continue,         // reads the next line
    PJL_Exit,             // ends its job, since the rest is for another language
    PJL_DownloadStore,    // stores the data behind the line as a file
    PJL_DownloadDiscard,  // throws that data away
};

// Runs the command in the text, which it changes; does nothing when it isn't a PJL line. Errors are
// reported to the host.
PJLnextAction PJLinterpretLine(STnode *node, char *line, int length);

// The handler of ENTER, in pjl_enter.cpp. Makes no use of the personality, and returns 0 after an
// error too.
int PJLenterCMD(STnode *node, int personality, std::span<PJLtoken> parameters);
