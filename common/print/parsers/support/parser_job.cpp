/*
 * Carries one document from its pipe to a print job. The constructor creates the job, but it
 * starts only with the first page or, failing that, in finish(). Buffers handed to the parser wait
 * for the memory reserve first, and that wait ends early on a cancel, which may come from the
 * manager or the port. finish() has to be called once, after parsing: it ends, aborts or frees the
 * job and clears job_, which the destructor does not do.
 */
#include "common/print/parsers/support/parser_job.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/print/manager/print_memory.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

constexpr std::size_t input_buffer_size = 64 * KiB;

}  // namespace

buffer_owner print_buffer(std::size_t size)
{
    buffer_owner buffer{print_work_buffer(static_cast<std::uint32_t>(size))};
    DBG_ASSERT(buffer);  // the limiter's strategy waits for memory
    return buffer;
}

// Members are built in the order the class declares them. input_buffer_ has to stay ahead of
// input_, which keeps a span into it and, when destroyed, still rewinds unread bytes from it.
parser_job::parser_job(IOReg &pipe, DOCTYPE type, MODULE_ID destination,
                       std::function<bool()> was_cancelled)
    : pipe_{pipe}, destination_{destination}, was_cancelled_{std::move(was_cancelled)},
      ticket_{pipe.job_info ? pipe.job_info->ticket : print_ticket{}},
      input_buffer_{print_buffer(input_buffer_size)},
      input_{pipe, bytes_of(input_buffer_), [this] { return is_cancelled(); }},
      job_{print_job_create(print_mlimiter(), &pipe)}
{
    DBG_ASSERT(job_);
    print_job_set_doc_type(job_, type);
    input_.enter(host_stage::in_document);
    pipe.report.had_document = true;
}

bool parser_job::next_job_follows()
{
    // No signature is longer than the exit language.
    std::string_view next = as_text(input_.peek(universal_exit_language.size()));
    return next == universal_exit_language || connmgr_knows_signature(&pipe_, next);
}

// The ticket brings its own collation, PJL only a number: with 3 copies in PJL and 2 collated ones
// in the document, the result is 3 collated.
document_copies parser_job::effective(document_copies copies) const
{
    if (ticket_.copies > 1)
        return {ticket_.copies, ticket_.collate};
    if (pipe_.pjl.copies > 1)
        return {pipe_.pjl.copies, copies.collate};
    return copies;
}

void parser_job::start(document_copies copies)
{
    // Later pages come here too, but their copies then count only for the page itself, as
    // new_page() sets them.
    if (is_started_)
        return;
    is_started_ = true;
    print_job_set_copies(job_, copies.count);
    print_job_set_collate(job_, copies.collate);
    print_job_start(job_, destination_);
}

page_owner parser_job::new_page(document_copies copies)
{
    copies = effective(copies);
    pipe_.report.had_page = true;
    start(copies);
    page_owner page{print_page_create(job_)};
    DBG_ASSERT(page);
    print_page_set_copies(page.get(), copies.count);
    PAGE_DATA &data = print_page_data(page.get());
    data.density = pipe_.pjl.density;
    data.toner_save = pipe_.pjl.economode;
    data.media_type = ticket_.media_type;
    return page;
}

void parser_job::pause_for_backs()
{
    if (is_started_)
        print_job_pause_for_backs(job_);
}

buffer_owner parser_job::page_buffer(std::size_t size)
{
    return buffer_owner{wait_for_reserve() ? print_page_buffer(static_cast<std::uint32_t>(size))
                                           : nullptr};
}

buffer_owner parser_job::work_buffer(std::size_t size)
{
    return wait_for_reserve() ? print_buffer(size) : nullptr;
}

bool parser_job::wait_for_reserve()
{
    // The cancel is asked for again before each pause, so a job that waits for memory can still be
    // stopped.
    while (!is_cancelled()) {
        if (!print_memory_pause())
            return true;
    }
    return false;
}

bool parser_job::is_cancelled()
{
    // The answer is kept because asking may use it up: parser_thread::was_cancelled() takes the
    // message off the queue and is true just once.
    cancelled_by_manager_ = cancelled_by_manager_ || was_cancelled_();
    return cancelled_by_manager_ || (pipe_.job_info && pipe_.job_info->cancel_requested);
}

bool parser_job::fail(print_end_reason reason, const char *text)
{
    if (!failure_) {
        end_reason_ = reason;
        failure_ = text;
    }
    return false;
}

// For a failure that no parser has explained.
void parser_job::explain_end()
{
    // fail() ignores all but the first reason, so this can't replace one that the parser has
    // given.
    if (input_.end() == input_end::timed_out)
        fail(print_end_interrupted, "the host has stopped sending");
    else
        fail(print_end_format_error, "the data ends too early");
}

void parser_job::finish(bool is_complete, const char *log_prefix)
{
    // The modules of the job wait for its messages, also when it has no page.
    start({});
    // A cancel comes before completeness: a document parsed to its end is still not printed as
    // complete if it was cancelled meanwhile.
    if (is_cancelled()) {
        dbg_printf("%s: job cancelled\n", log_prefix);
        // The job manager knows of a port's cancel, and reports the abort as that.
        if (cancelled_by_manager_)
            print_job_free(job_);
        else
            print_job_abort(job_);
    } else if (is_complete) {
        print_job_end(job_);
    } else {
        // This also makes sure that failure_ is not null when it is printed.
        explain_end();
        dbg_printf("%s: job aborted: %s\n", log_prefix, failure_);
        print_job_info_set_end_reason(pipe_.job_info, end_reason_);
        print_job_abort(job_);
    }
    job_ = nullptr;
}
