// copy_job.h: one copy: takes the scanner's messages, and sends a print job to the module that
// comes next in the job's class (common/system/jobs).
//
// When a sheet takes several images, or two sides, the job waits for the user between two scans.
// All that is declared here runs in the copier's thread, except interrupted().
#pragma once

#include <atomic>
#include <functional>
#include <optional>

#include "common/copy/application/copy_bands.h"
#include "common/copy/application/copy_setup.h"
#include "common/copy/application/copyapp.h"
#include "common/pages/job/print_job_api.h"
#include "common/scan/client/scan_client.h"
#include "common/system/pipes/connect_mgr.h"

class copy_job final : public scan_client {
public:
    // `tell` informs the observers, with the number of the sheet as the value. `on_begin` is called
    // when a copy begins, and returns its settings; `on_end` is called when it has ended.
    copy_job(void (*tell)(copyapp_event event, std::uint32_t value),
             copy_choice (*on_begin)(bool to_host), void (*on_end)());

    // copy_answer_next or copy_answer_finish. Ignored while the copy doesn't wait for the user.
    void user_has_answered(copy_answer answer);
    // To be called now and then while memory is low: tells the observers when there is enough.
    void check_memory();

    bool is_memory_low() const { return memory_is_low_; }

private:
    void granted(const job_resources &grant) override;
    void page_size(const scan_page_size &size) override;
    void page_begins() override;
    void rows(scan_rows rows) override;
    void page_ends() override;
    void pass_ended() override;
    void ended(scan_end how) override;
    void interrupted() override { is_interrupted_ = true; }

    void start_printing();
    void fill_page(PAGE_DATA &page) const;
    void send_band(std::uint8_t *band, std::uint32_t rows, bool is_last);
    void warm_engine_up();
    bool wants_more() const;
    void count_scans();
    void end_copy();
    void report_low_memory();
    void give_up();
    bool wait_for_memory();

    void (*const tell_)(copyapp_event event, std::uint32_t value);
    copy_choice (*const on_begin_)(bool to_host);
    void (*const on_end_)();

    IOReg pipe_;  // only its job_info is used, by the print job
    MODULE_ID destination_ = no_module;
    bool to_host_ = false;
    copy_plan plan_;
    scan_page_size size_{};
    print_job_t *print_job_ = nullptr;
    print_page_t *print_page_ = nullptr;
    std::optional<copy_bands> bands_;

    bool waits_for_user_ = false;
    bool memory_is_low_ = false;
    std::uint32_t vain_wait_ticks_ = 0;  // for memory, while no sheet waits to be printed
    std::atomic<bool> is_interrupted_ = false;
    bool engine_is_told_ = false;    // to warm up
    bool scans_backs_ = false;       // of documents that the user has turned over
    std::uint32_t images_done_ = 0;  // on the current sheet
    std::uint32_t sheet_ = 0;        // as observers count them
    std::uint32_t originals_ = 0;    // scanned, but not in the copier's counters yet
};
