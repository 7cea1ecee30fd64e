// parser_thread.h: the thread and the mailbox of a parser. It registers the parser's languages with
// the connection manager, takes each pipe from it, and gives the pipe back when it is parsed.
#pragma once

#include <functional>
#include <span>
#include <string_view>

#include "common/system/jobs/sys_job_mgr.h"

struct parser_language {
    const char *name;            // in upper case, as in PJL's ENTER LANGUAGE
    std::string_view signature;  // what its data begins with; empty: it is only chosen by name
    // Whether data with the signature is really a document. Null: yes, if the signature has at
    // least 7 bytes.
    bool (*is_document)(std::string_view data) = nullptr;
    // For languages of commands: whether all of the next one has come. See connmgr_parser_reg_t.
    bool (*has_command)(std::string_view data) = nullptr;
};

struct parser_identity {
    const char *thread_name;
    const char *queue_name;
    MODULE_ID module;
    std::span<const parser_language> languages;
    std::uint32_t stack_size = 16384;
};

class parser_thread {
public:
    // Returns the result for connmgr_end_parse(), which only logs it.
    using pipe_handler = std::function<int(IOReg &pipe)>;

    // The identity's texts must stay.
    void start(const parser_identity &identity, pipe_handler serve);

    // --- for the handler of a parser that needs a system job

    // Asks for the job and waits for it. Null when it is refused, or withdrawn because the port of
    // the request's pipe has cancelled. Returning the grant answers a cancel too.
    job_resources *wait_for_grant(const sjm_start_record_t &request);
    // While the job runs. True once for the system job manager's cancel.
    bool was_cancelled();

private:
    static constexpr std::uint32_t queue_length = 10;

    [[noreturn]] void run();

    pipe_handler serve_;
    tx_thread thread_;
    tx_queue queue_;
    std::uint32_t storage_[queue_length * message_words];
};
