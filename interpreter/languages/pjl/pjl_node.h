// pjl_node.h: the line that the PJL node is handling, for the commands in it.
#pragma once

#include <cstdint>

struct IOchannel;
struct STnode;

// Longer lines are read to their end, but only this much of them counts.
constexpr int PJLmaxLine = 127;

struct PJLLineBuffer {
    int length = 0;
    char text[PJLmaxLine + 2];    // ends with an LF and a NUL
    bool messagePending = false;  // an operator has to answer before the next line is read
};

PJLLineBuffer &PJLcurrentLine(STnode *node);

// The line behind its "@PJL", with its line end.
const char *PJLrestOfLine(STnode *node);

// The channel whose PJL job the node's job belongs to.
IOchannel *PJLinputChannel(STnode *node);

// How long a job waits for input within what a PJL JOB encloses, in ms.
std::int32_t PJLjobInputTimeout();

// What every job outside of a PJL JOB starts with: the defaults, locked when a password is set, and
// the usual time-out.
void PJLstartEnvironment(STnode *node);
