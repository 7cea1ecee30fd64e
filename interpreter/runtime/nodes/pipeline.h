// pipeline.h: the nodes that run a job together; in this interpreter one node each.
//
// A language installs a pipeline type of its own name. The state manager makes the pipeline when a
// job names it and deletes it when its node has returned, unless the node sleeps.
//
// Functions that return an int return 0 where nothing else is said.
#pragma once

#include <cstdint>

struct STjob;
struct STnode;
struct STnodeType;

constexpr int PIPELINE_MAXNODES = 8;

enum STpipelineStatus : std::uint8_t {
    PIPELINE_CREATING = 1,
    PIPELINE_CREATED,
    PIPELINE_INITIALIZING,
    PIPELINE_INITIALIZED,
    PIPELINE_DEINITIALIZING,
    PIPELINE_RUNNING,
    PIPELINE_OUT_OF_MEMORY,
    PIPELINE_DELETING,
    PIPELINE_DELETED
};

struct STpipelineType {
    STpipelineType *next;
    const char *name;  // not copied
    STnodeType *nodeTypes[PIPELINE_MAXNODES];
};

struct STpipeline {
    STpipeline *next;
    const char *name;
    STnode *nodes[PIPELINE_MAXNODES];
    STpipelineType *type;
    std::uint8_t status;  // STpipelineStatus
};

int pipelineTypePrologue();
// `nodeTypes` ends with null and names one type. Null when memory is lacking.
STpipelineType *pipelineTypeCreate(const char *name, STnodeType *const *nodeTypes);
STpipelineType *pipelineTypeFindByName(const char *name);
int pipelineTypeValidate(const STpipelineType *pipelineType);  // 0 unless null
int pipelineTypeEpilogue();

// Installs the pipeline of a new language and makes it the default one. 0, or 1 when memory is
// lacking, also for a null `nodeType`, which is what nodeTypeCreate() returned then.
int pipelineInstall(STnodeType *nodeType);

int pipelinePrologue();
// Null when memory is lacking. A type has at most one pipeline: to create another one stops the
// interpreter.
STpipeline *pipelineCreate(STpipelineType *pipelineType);
STpipeline *pipelineCreateByTypeName(const char *name);  // null for an unknown name, too
STpipeline *pipelineFindByType(const STpipelineType *pipelineType);
int pipelineValidate(const STpipeline *pipeline);  // 0 unless null
STnode *pipelineFirstNode(const STpipeline *pipeline);
const char *pipelineStatusName(const STpipeline *pipeline);
int pipelineCreateNodes(STpipeline *pipeline);  // 0, or 1 when memory is lacking
void pipelineDeleteNodes(STpipeline *pipeline, int force);

// Sets the pipeline's status after an event that one of its nodes has sent.
void pipelineEvent(STpipeline *pipeline, STnode *node, int event, void *detail);

// Ends the job on all nodes and lets them go, unless one of them still works. `reason` is the event
// that ended the job.
int pipelineEndJob(STpipeline *pipeline, STjob *job, int reason);
void pipelineClearNodesJob(STpipeline *pipeline, STjob *job);

// nodeDeinitialize() for all nodes.
int pipelineDeinitialize(STpipeline *pipeline, int keepPermanent, int force);

// 1, or 0 when a node keeps it. With `force` sleeping nodes are woken to give everything back.
int pipelineDelete(STpipeline *pipeline, int force);
void pipelinePurgeSleeping();  // wakes and deletes those that sleep, to have their memory
int pipelineEpilogue();
