// shared_state.h: keeps the page environment of a node while other nodes run.
//
// The environment is global (page_state.h). Each PCL node has a record to save it in; a node that
// starts while another lives begins with the environment that the first one found.
#pragma once

struct STjob;
struct STnode;

bool nodeAttachSharedState(STnode *node);  // false without memory
void nodeDetachSharedState(STnode *node);

// Before the node yields, and after it has resumed.
void nodeSaveSharedState(STnode *node);
void nodeRestoreSharedState(STnode *node);

// Sets the node and the job that PDI1waitForMemory() reports, and allows one more wait. The job is
// null between jobs.
void PDI1setCurrentJob(STnode *node, STjob *job);
STjob *PDI1getCurrentJob();
STnode *PDI1getCurrentNode();

// Has the state manager tell the host that memory is lacking, at most once in a job. Nothing is
// freed by that.
void PDI1waitForMemory(const char *file = __builtin_FILE(), int line = __builtin_LINE());
void PDI1noMemoryHandler();  // for PDIMemSetNoMemHandler()
