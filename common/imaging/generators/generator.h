// generator.h: what all generators have in common: a mailbox, a thread, and the passing on of a
// job's messages (see common/pages/job/print_records.h). A generator adds what it does with bands.
//
// When a generator fails on a page, it drops the rest of the job and ends it with MSG_JOBABORT, so
// that the pages before still print. Messages that come without a job are dropped.
//
// Pages are passed on as they come. A generator that makes one sheet of several pages, or several
// of one, takes such pages over: nothing of them is passed on, and it frames its own sheets.
#pragma once

#include <cstdint>
#include <memory>
#include <new>

#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"
#include "common/imaging/generators/buffers.h"
#include "common/system/jobs/sys_job_mgr.h"

constexpr logger_log_id_t generator_log_id = logger_id(LOG_GENERATORS);

#define GEN_TRACE(...) LOG_LINE(generator_log_id, LOG_DEBUG, __VA_ARGS__)
#define GEN_ERROR(...) LOG_LINE(generator_log_id, LOG_ERR, __VA_ARGS__)

struct generator_identity {
    MODULE_ID module;
    resource_id resource;
    const char *log_prefix;  // in the error lines
    const char *queue_name;
    std::uint32_t queue_depth;  // messages, at most longest_queue
    const char *thread_name;
    const char *task_name;  // in the trace lines
    std::uint32_t stack_size;
    unsigned priority = 15;
};

struct page_deleter {
    void operator()(PAGE_DATA *page) const { page_data_free(page); }
};
using page_owner = std::unique_ptr<PAGE_DATA, page_deleter>;

class generator {
public:
    // Once. Registers the mailbox and the resource, and starts the thread.
    void start();

protected:
    explicit generator(const generator_identity &identity) : identity_{identity} {}
    ~generator() = default;

    // These run in the generator's thread, with the memory limiter "print" started (mlimiter.h),
    // and before the message is passed on. Except takes_over(), those with a result return false
    // when the page has failed.
    virtual void begin_page() {}
    // The band itself isn't passed on: send() does that, with this band or those made of it.
    virtual bool transform(band_owner band) = 0;
    // At the end of each plane, and once more at the end of the page.
    virtual bool end_plane() { return true; }
    // Gives up all that belongs to the page, whether it has ended, failed or was cancelled.
    virtual void release_page() {}
    // Whether to take the page over. Asked before begin_page().
    virtual bool takes_over(const PAGE_DATA &) const { return false; }
    // A page that was taken over has ended, and its record is now the generator's.
    virtual bool finish_page(page_owner) { return true; }
    // The job ends or is aborted: what is still held back goes out.
    virtual bool finish_job() { return true; }
    // Gives up all that belongs to the job, whether it has ended, failed or was cancelled.
    virtual void release_job() {}
    // For trace lines of its own, before and after any message is served.
    virtual void trace_arrival(const MESSAGE &) const {}
    virtual void trace_completion(const MESSAGE &) const {}

    const char *task_name() const { return identity_.task_name; }
    // From begin_page() until release_page(), but not after finish_page() has got the record.
    PAGE_DATA &page() const { return *cur_page; }
    // Sends the band to the job's next module. One without a resolution gets the page's. Returns
    // false for a null band.
    bool send(band_owner band);
    // Call these before and after the bands of a sheet that the generator makes itself, all of them
    // black. begin_sheet() passes the page's record on, and returns false when memory is short.
    bool begin_sheet(page_owner page);
    void end_sheet();

private:
    static constexpr std::uint32_t longest_queue = 20;

    static void run(std::uintptr_t self);
    void serve(const MESSAGE &message);
    void serve_running_job(const MESSAGE &message);
    void drop(const MESSAGE &message);
    void open_page(const MESSAGE &message);
    void take_band(const MESSAGE &message);
    void end_part(const MESSAGE &message);  // a plane's or a page's
    void fail();
    void close_page();
    void end_job();
    void forward(const MESSAGE &message);  // to the job's next module

    generator_identity identity_;
    tx_queue queue_;
    MESSAGE messages_[longest_queue] = {};
    tx_thread thread_;

    job_resources *our_resource = nullptr;
    PAGE_DATA *cur_page = nullptr;
    bool has_failed_ = false;
    bool is_copy_ = false;  // whether the last page is a copy's
    page_owner dropped_page_;
    page_owner taken_page_;             // cur_page, when it was taken over
    mem_owner<SHEET_DATA> held_sheet_;  // until it is known who frames its page
};

// Makes the one generator of its kind, and starts it. It is never destroyed: when the program ends,
// there is no kernel any more to give its memory back to.
template <typename Generator>
void start_generator()
{
    alignas(Generator) static std::byte storage[sizeof(Generator)];
    auto *made = new (storage) Generator;
    made->start();
}
