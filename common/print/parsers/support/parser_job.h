// parser_job.h: one document on its way from a pipe to the print path, as its parser sees it: the
// data, the host's wishes, memory, and the pages to be sent.
//
// Functions of parsers return false when the document can't go on. Whoever finds the reason records
// it with fail(); the end of the data and a cancel need no such call.
#pragma once

#include <memory>

#include "common/base/memory/memory.h"
#include "common/pages/job/print_job_api.h"
#include "common/pages/job/print_job_info.h"
#include "common/print/parsers/support/parser_input.h"

struct print_page_deleter {
    void operator()(print_page_t *page) const { print_page_free(page); }
};
using page_owner = std::unique_ptr<print_page_t, print_page_deleter>;

inline std::span<std::uint8_t> bytes_of(const buffer_owner &buffer)
{
    return {static_cast<std::uint8_t *>(buffer->data), static_cast<std::size_t>(buffer->datalen)};
}

// Working memory from the "print" limiter. Waits while that is full, so it never returns null.
buffer_owner print_buffer(std::size_t size);

// What a document says about its own copies. A number above 1 in the ticket, or else in PJL, takes
// precedence.
struct document_copies {
    std::uint32_t count = 1;
    bool collate = false;
};

class parser_job {
public:
    // `was_cancelled` asks the parser's mailbox for the system job manager's cancel.
    parser_job(IOReg &pipe, DOCTYPE type, MODULE_ID destination,
               std::function<bool()> was_cancelled);

    parser_input &input() { return input_; }
    // All defaults where the port has none.
    const print_ticket &ticket() const { return ticket_; }
    // Whether the data that comes next is the start of another job.
    bool next_job_follows();

    // A page with the host's copies, density, toner saving and media type. The first page's copies
    // decide whether the job is collated.
    page_owner new_page(document_copies copies = {});
    // The pages that follow are the backs of manual duplex. Does nothing before the first page.
    void pause_for_backs();

    // Both first wait until the memory reserve is there. Null after a cancel. Page buffers go to
    // the engine as they are; work buffers hold what the page is made of.
    buffer_owner page_buffer(std::size_t size);
    buffer_owner work_buffer(std::size_t size);
    // Only waits, for memory that comes from elsewhere. Returns false after a cancel.
    bool wait_for_reserve();

    // For long work that neither reads nor takes page buffers.
    bool is_cancelled();
    // Keeps the first reason, whose text must stay. Returns false.
    bool fail(print_end_reason reason, const char *text);

    // Ends the print job: as cancelled if it was, and else as complete or aborted. Only a complete
    // one leaves no line in the log.
    void finish(bool is_complete, const char *log_prefix);

private:
    document_copies effective(document_copies copies) const;
    void start(document_copies copies);
    void explain_end();

    IOReg &pipe_;
    MODULE_ID destination_;
    std::function<bool()> was_cancelled_;
    print_ticket ticket_;
    buffer_owner input_buffer_;
    parser_input input_;
    print_job_t *job_;
    bool is_started_ = false;
    bool cancelled_by_manager_ = false;
    print_end_reason end_reason_ = print_end_format_error;
    const char *failure_ = nullptr;
};
