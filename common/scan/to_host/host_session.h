// host_session.h: the computer that scans: its connection, and its scan job.
//
//     host                                          state
//     LockScanResource ----> scanner requested      SCAN_APP_LOCKING
//       <---- e_Success                             SCAN_APP_LOCKED
//     SetScanJobSettings, StartScanJob ---->        SCAN_APP_SCANNING
//       <---- e_StartJob, pages, e_EndJob           SCAN_APP_DONE
//     ReleaseScanResource ---->                     SCAN_APP_IDLE
//
// A job can end early at any stage. A host that is still there gets e_AbortJob, and releases the
// scanner as usual; the scanner is free before that.
//
// The printer reads no request while it waits for the grant or for the end of a cancelled job.
#pragma once

#include <array>
#include <atomic>
#include <optional>

#include "common/scan/client/scan_client.h"
#include "common/scan/to_host/remote_page.h"
#include "common/scan/to_host/scan_app.h"
#include "common/scan/to_host/scan_channel.h"
#include "common/scan/to_host/scan_setup.h"

struct IOReg;

enum scan_app_state : std::uint8_t {
    SCAN_APP_IDLE,
    SCAN_APP_LOCKING,
    SCAN_APP_LOCKED,
    SCAN_APP_SCANNING,   // also while the user lays down the next page
    SCAN_APP_DONE,       // the host has all pages, and still the scanner
    SCAN_APP_HSTCANCEL,  // the host has cancelled; the job is about to end
    SCAN_APP_FAILED,     // the same after a failure, or without the host
    SCAN_APP_DEVCANCEL,  // the job has ended early, and the host hasn't released the scanner yet
};

class host_session : public scan_client {
public:
    host_session();

    // --- in the module's thread

    // Serves a message of the module's mailbox.
    void take(const MESSAGE &message);
    // Between messages: serves one request, and gives up a host that has been silent too long.
    void serve_host();
    // Whether there is a host whose requests are read now.
    bool listens() const;

private:
    struct request_handler {
        std::uint32_t message;
        void (host_session::*serve)();
    };
    static const request_handler requests[];

    // --- the connection (host_session.cpp)
    void connect(IOReg *pipe);
    void end_session();
    void lose_host();
    void abandon_job();
    void check_sent(int result);  // takes what a sending function returned, and notes a failure
    void answer(std::uint32_t message, scan_pkt_status status = e_Success,
                std::uint32_t param1 = 0);
    bool wait_for_host();
    void tell_of_abort();
    bool host_has_left();
    void hold_feeder_for_host();
    bool comes_over_wifi() const;

    // --- the job (host_session.cpp)
    void granted(const job_resources &) override;
    void page_size(const scan_page_size &size) override;
    void page_begins() override;
    void rows(scan_rows rows) override;
    void page_ends() override;
    void pass_ended() override;
    void ended(scan_end how) override;
    void interrupted() override { is_interrupted_ = true; }

    // `line` is the caller's, for the log.
    void set_state(scan_app_state state, int line = __builtin_LINE());
    // The host or its user has made a step, so the time in which it may be silent begins anew.
    void note_progress();
    bool has_job() const { return state_ != SCAN_APP_IDLE && state_ != SCAN_APP_DEVCANCEL; }
    void send_file();
    void send_calibration(const MESSAGE &message);
    void end_job();
    void fail_job(SCANERR why);
    void take_user_answer(scanapp_answer user_answer);

    // --- requests (host_requests.cpp)
    void parse_siq_file();  // keeps the image-quality file that has come
    void serve_request();
    void lock();
    void release();
    void start_job();
    void cancel_job();
    void send_settings();
    void take_settings();
    void apply_settings();
    void restore_settings();
    void send_feeder_status();
    void reset_writes();
    void send_platform();
    void ignore() {}

    IOReg *pipe_ = nullptr;
    scan_input input_;
    scan_app_state state_ = SCAN_APP_IDLE;
    bool is_broken_ = false;    // a message to the host wasn't sent, or the host is silent
    bool is_released_ = false;  // the host wants nothing more of the job that is about to end
    std::atomic<bool> is_interrupted_ = false;
    std::optional<scan_pkt_status> untold_abort_;  // of an e_AbortJob that has to wait for the host

    // When the host last asked about the feeder and it was empty.
    std::optional<std::uint32_t> empty_feeder_tick_;

    scan_job_settings_t settings_;
    bool is_phone_ = false;
    scan_setup_choice choice_;
    scanvar *prepared_ = nullptr;  // until the scan starts

    scan_page_size size_{};
    std::array<std::uint32_t, SCAN_DATA_TYPE_LAST> rows_sent_{};  // of the page, by data type
    remote_page page_;
    std::uint32_t feeder_reserve_ = 0;  // with less scan memory, the feeder waits for the host
    bool waits_for_user_ = false;
    bool scans_back_sides_ = false;
};

// What is wrong with the feeder, or `otherwise`.
scan_pkt_status scanapp_feeder_status(scan_pkt_status otherwise);
