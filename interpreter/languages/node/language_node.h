// language_node.h: what the nodes of PCL 5 and PCL XL have in common: their start, their end, and
// the frame around each job.
//
//     constexpr PDLlanguage language = {...};
//     int XLStart(STnode *node) { return PDLserve(node, language); }
#pragma once

#include <cstdint>

#include "interpreter/graphics/device/state.h"

struct STjob;
struct STnode;

struct PDLlanguage {
    const char *name;          // in traces: "XL" gives "XLInitJob"
    const char *title;         // in messages
    int debugModule;           // such as DBGPCL
    std::uint32_t traceLevel;  // the bit in that module's mask for starts and ends
    PDIinterpreter kind;

    // Called after memory cache, reclaimers and PDI1init() at 600 dpi. When memory is lacking, it
    // undoes its own steps and returns false.
    bool (*initialize)();

    // Called before PDI1quit().
    void (*deinitialize)();

    // Called when driver, render model, duplex, halftones, graphics state and input are set up,
    // and the page environment is reset. Returns the event that ends the job; NODE_OUT_OF_MEMORY
    // tells the host, and has the rest of the job flushed. A page that it leaves open is dropped.
    int (*runJob)(STnode *node, STjob *job);
};

// The task of the language's node (node.h). Returns 0 when the node is told to return.
int PDLserve(STnode *node, const PDLlanguage &language);

bool PDLhasDuplexer();

// Simplex, unless there is a duplex unit and the options ask for it.
void PDLsetDefaultDuplex();
