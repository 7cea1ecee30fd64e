// print_parser.h: the thread of a parser that turns documents into print jobs.
//
// It takes the pipe from the connection manager, waits for a job from the system job manager, has
// the document parsed, and gives both back. After a failure or a cancel the rest of the document is
// dropped, up to the next universal exit language.
//
// To add a language: write its parse function, define a print_parser with the language's signature
// and name, and start it. PJL's ENTER LANGUAGE finds it by that name.
#pragma once

#include <span>

#include "common/print/parsers/support/parser_job.h"
#include "common/system/jobs/sys_job_mgr.h"

struct print_language {
    const char *name;            // in upper case
    std::string_view signature;  // what its documents begin with
};

struct print_parser_definition {
    const char *thread_name;
    const char *queue_name;
    const char *log_prefix;
    MODULE_ID module;
    resource_id resource;
    JOB_TYPES job_type;
    DOCTYPE doc_type;
    std::span<const print_language> languages;
    // Reads one document, from its signature on. Returns whether all of it was sent.
    bool (*parse)(parser_job &job);
};

class print_parser {
public:
    // The definition must stay.
    void start(const print_parser_definition &definition);

private:
    static constexpr std::uint32_t queue_length = 10;

    [[noreturn]] void run();
    job_resources *wait_for_grant(IOReg &pipe);
    bool print_document(IOReg &pipe, job_resources &grant);
    bool was_cancelled();

    const print_parser_definition *definition_ = nullptr;
    tx_thread thread_;
    tx_queue queue_;
    std::uint32_t storage_[queue_length * message_words];
};
