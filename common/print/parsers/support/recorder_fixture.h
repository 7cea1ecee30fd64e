// recorder_fixture.h: the parsers on their own, for tests and fuzzers. In the place of the job
// manager stands a thread that records the jobs as the parsers send them.
#pragma once

#include <string>
#include <vector>

#include "common/base/debug/assert.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/devices/jpeg/session/jpeg_session.h"
#include "common/pages/job/print_job_api.h"
#include "common/print/parsers/pjl/pjl_parser.h"
#include "common/print/parsers/raster/raster_parser.h"
#include "common/print/parsers/zjstream/zj_parser.h"
#include "common/system/jobs/job_classes.h"
#include "common/system/pipes/host_fixture.h"
#include "common/system/power/pwr_mgr.h"

// Filled band by band between MSG_JOBPAGESTART and MSG_JOBPAGEEND. The rows are counted even when
// the bytes aren't kept.
struct recorded_page {
    PAGE_DATA data;
    PLANED last_band;
    std::string bytes;  // of all bands
    std::uint32_t rows = 0;
    bool is_back = false;  // of manual duplex
};

// Begun by MSG_JOBSTART; the end stays 0 until one of the three closing messages comes.
struct recorded_job {
    JOB_DATA data;
    std::vector<recorded_page> pages;  // the whole ones
    std::uint32_t end = 0;             // MSG_JOBEND, MSG_JOBABORT or MSG_CANCELJOB
};

class job_recorder {
public:
    // Starts the services that the parsers need. To be called in a kernel thread, once.
    void start()
    {
        pwr_mgr_init_objects();
        sys_init_create_flags();
        router_init();
        resource_mgr_init();
        sys_job_mgr_init();
        connect_mgr_init();
        jpegdrvr_init();
        pjl_parser_init();
        zj_parser_init();
        urf_parser_init();
        mlimiter_start(print_mlimiter());

        // The size of a message is given in words and that of the storage in bytes, so the queue
        // holds four messages. It must exist before it is registered and before the thread
        // receives from it.
        tx_queue_create(queue_, "recorder", message_words, storage_, sizeof storage_);
        router_register_queue(JOBMGRID, &queue_);
        rm_register_resource(e_Printer, JOBMGRID);
        *sjm_find_job_class(ejob_PrintIO) = {.job_type = ejob_PrintIO,
                                             .resource_count = 1,
                                             .resources = {e_Printer},
                                             .kept = no_resource};
        // The function captures nothing, so the recorder travels as the thread's argument. It must
        // therefore outlive the thread, which never returns.
        threads_start(thread_, "recorder",
                      [](std::uintptr_t self) { reinterpret_cast<job_recorder *>(self)->run(); },
                      {.stack_size = 16 * KiB,
                       .time_slice = 0,
                       .argument = reinterpret_cast<std::uintptr_t>(this)});
        SysInitDone(0);
    }

    // Returns when the connection and its jobs are over.
    static void serve(host &sender)
    {
        PipeConnect(sender.pipe, true);
        // The sender may be closed while its last job is still being recorded, so the active jobs
        // are waited for as well.
        while (sender.closed == 0 || sjm_get_active_job_count() > 0)
            tx_thread_sleep(1);
    }

    // Written by the recorder's thread; read it after serve() has returned.
    std::vector<recorded_job> jobs;
    bool keeps_bytes = true;  // in recorded_page::bytes

private:
    [[noreturn]] void run()
    {
        for (;;) {
            MESSAGE message;
            tx_queue_receive(queue_, &message, TX_WAIT_FOREVER);
            // Copies what it needs out of the message, and so must run before the message is
            // discarded.
            record(message);
            job_message_discard(message);
        }
    }

    void record(const MESSAGE &message)
    {
        switch (message.msgType) {
        case MSG_RESOURCES:
            // Kept until the job ends, when it is handed back. A pause in an earlier job must not
            // mark the pages of this one as backs.
            grant_ = static_cast<job_resources *>(message.param3);
            backs_follow_ = false;
            break;
        case MSG_JOBSTART:
            // Later messages go to jobs.back(), so this one has to precede every page and end of
            // its job.
            jobs.push_back({*static_cast<JOB_DATA *>(message.param3)});
            break;
        case MSG_JOBPAGESTART:
            // Replaces the whole page, which also clears the rows and bytes of one that was cut
            // short.
            page_ = {.data = *static_cast<PAGE_DATA *>(message.param3), .is_back = backs_follow_};
            break;
        case MSG_JOBPLANEDATA:
            add_band(static_cast<plane_node *>(message.param3)->plane);
            break;
        case MSG_JOBPAGEEND:
            // The bands must add up to the announced height, and the last of them must be marked.
            // For 1000 rows in bands of 600 and 400, only the second carries the mark.
            DBG_ASSERT(page_.rows == page_.data.RASTER_Y && page_.last_band.LastData);
            // Pages are added only here, so a page that an abort interrupts never shows up in the
            // job.
            jobs.back().pages.push_back(std::move(page_));
            break;
        case MSG_CONTPRINT:
            backs_follow_ = true;
            break;
        case MSG_JOBEND:
        case MSG_JOBABORT:
        case MSG_CANCELJOB:
            // Set before the grant goes back, so that whoever waits for the return finds the job
            // complete.
            jobs.back().end = message.msgType;
            sjm_return_grant(grant_);
            break;
        }
    }

    void add_band(const PLANED &band)
    {
        page_.last_band = band;
        page_.rows += band.geometry.rows;
        if (keeps_bytes)
            page_.bytes.append(static_cast<const char *>(band.big_buffer->data), band.DataLength);
    }

    tx_thread thread_;
    tx_queue queue_;
    std::uint32_t storage_[4 * message_words];
    job_resources *grant_ = nullptr;
    recorded_page page_;
    bool backs_follow_ = false;
};
