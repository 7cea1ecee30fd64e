// shared_state.h: keeps the page environment of a node while other nodes run.
//
// The environment is global (page_state.h). Each PCL node has a record to save it in; a node that
// starts while another lives begins with the environment that the first one found.
#pragma once

struct STnode;

bool nodeAttachSharedState(STnode *node);  // false without memory
void nodeDetachSharedState(STnode *node);

// Before the node yields, and after it has resumed.
void nodeSaveSharedState(STnode *node);
void nodeRestoreSharedState(STnode *node);

// Names the node and job that PDI1waitForMemory() speaks for, and allows one more wait. The job is
// null between jobs.
struct STjob;
void PDI1setCurrentJob(STnode *node, STjob *job);
STjob *PDI1getCurrentJob();
STnode *PDI1getCurrentNode();

// Has the state manager print the pages that wait, once in a job. The caller then tries again, or
// does without.
void PDI1waitForMemory(const char *file = __builtin_FILE(), int line = __builtin_LINE());
void PDI1noMemoryHandler();  // for PDIMemSetNoMemHandler()
