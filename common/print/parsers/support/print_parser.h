// print_parser.h: a parser that turns documents into print jobs.
//
// For each document it waits for a job from the system job manager, and has the document parsed.
// After a failure or a cancel the rest of it is dropped, up to the next universal exit language.
//
// To add a language: write its parse function, define a print_parser with the language's signature
// and name, and start it.
#pragma once

#include "common/print/parsers/support/parser_job.h"
#include "common/print/parsers/support/parser_thread.h"

struct print_parser_definition {
    parser_identity identity;
    const char *log_prefix;
    resource_id resource;  // the parser's own, which start() registers
    JOB_TYPES job_type;
    DOCTYPE doc_type;
    // Reads one document, from its signature on. Returns whether all of it was sent.
    bool (*parse)(parser_job &job);
};

class print_parser {
public:
    // The definition must stay.
    void start(const print_parser_definition &definition);

private:
    // Return false when the rest of the job is to be dropped.
    bool run_job(IOReg &pipe);
    bool print_document(IOReg &pipe, job_resources &grant);

    const print_parser_definition *definition_ = nullptr;
    parser_thread thread_;
};
