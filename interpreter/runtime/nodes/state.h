// state.h: what the state manager remembers. Only its own sources include this.
#pragma once

struct STjob;
struct STnode;
struct STnodeType;

struct stateManager {
    STnodeType *nodeType;
    STnode *node;
    STjob *jobFlusher;  // one for all flushes
    // The option OMFOREVER: waits for data without end, and retries a job that can't be started
    // until it can.
    int forever;
    int handlerDepth;       // nested calls of pipelineEventHandler()
    char namePipeline[33];  // where jobs begin
};

extern stateManager stState;

// Puts the event on the stack from which nodes take what they do next: the last one comes first.
// `node` is only for the trace.
void stPush(STnode *node, int event, void *detail);
