// state_manager.h: which job runs next, and on which pipeline.
//
// STARTUP, sent by the interpreter's start, runs the jobs: it waits for a channel with data, starts
// a job on the default pipeline (the sniffer) and goes on with the jobs that nodes request.
#pragma once

struct STjob;
struct STnode;

int STPrologue();  // 0, or -1 when memory is lacking
int STEpilogue();

constexpr int ST_NO_DATA = 1;    // none came in time
constexpr int ST_NO_MEMORY = 2;  // for the job, its pipeline or its node

// Runs the next job to its end: a requested one, or else one on `namePipeline` for the first
// channel with data. Returns 0 or one of the above.
int stDoNextJob(const char *namePipeline);

// Tells the host that the job ran out of memory, once for each job.
void stReportOutOfMemory(STnode *node, STjob *job);

// Hands the rest of the job's input to the flusher, as the next job. Returns that job.
STjob *stRequestFlusher(STjob *job);

// The node that sends the state manager's own events.
STnode *stGetNode();

// What a node that was kept after its job does next: NODE_START_JOB with a job for its pipeline, or
// NODE_DEINITIALIZE. Runs the jobs of others to find out.
void stChooseNext(STnode *node, int *event, void **detail);
