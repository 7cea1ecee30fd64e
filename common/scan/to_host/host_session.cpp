#include "common/scan/to_host/host_session.h"

#include <algorithm>
#include <utility>

#include "common/scan/manager/scanman.h"
#include "common/scan/mechanism/adf_page_gapper.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"
#include "common/scan/to_host/push_scan.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

// How long a host may take nothing while its job is being cancelled.
constexpr std::uint32_t cancel_patience_ticks = 250;

constexpr std::uint32_t largest_feeder_reserve = 28 * 1024 * 1024;

// Returns whether the host has taken all.
bool wait_for_writes(IOReg *pipe, std::uint32_t ms)
{
    pipe->host.begin();
    const bool was_sent = pipe_wait_until_sent(pipe, ms);
    pipe->host.end();
    return was_sent;
}

bool asks_to_lock(IOReg *pipe)
{
    scan_input input;
    if (input.read(pipe) != scan_input::request)
        return false;
    byte_reader in{as_byte_span(input.text())};
    return scan_wire_read<scan_pkt_header_t>(in).message == LockScanResource;
}

}  // namespace

host_session::host_session()
    : scan_client{SCANPARSEID, resource_scan_to_host}, settings_{scanapp_default_settings()}
{
}

void host_session::set_state(scan_app_state state, int line)
{
    scanlog_print2("scanapp state from %d to %d at %d\n", state_, state, line);
    state_ = state;
    note_progress();
}

void host_session::note_progress()
{
    if (!pipe_)
        return;
    pipe_->host.hold(has_job() ? host_places::scanner : host_places::scan_connection);
    pipe_->host.enter(has_job() ? host_stage::has_scanner : host_stage::asks_scanner);
}

// --- the module's thread

void host_session::take(const MESSAGE &message)
{
    if (message.msgType == MSG_START_PARSE) {
        connect(static_cast<IOReg *>(message.param3));
        return;
    }
    if (message.msgType == MSG_SCAN_MERGE_INPUT)
        take_user_answer(static_cast<scanapp_answer>(message.param1));
    else if (message.msgType == MSG_SCAN_DATABLOB)
        send_calibration(message);
    else if (!handle(message))
        scanlog_print1("scanapp ignore unknown message 0x%x, param1 = 0x%lx\n", message.msgType,
                       static_cast<unsigned long>(message.param1));
    if (is_broken_)
        lose_host();
}

bool host_session::listens() const
{
    return pipe_ && state_ != SCAN_APP_LOCKING && state_ != SCAN_APP_HSTCANCEL &&
           state_ != SCAN_APP_FAILED;
}

void host_session::serve_host()
{
    if (!listens())
        return;
    hold_feeder_for_host();
    tell_of_abort();
    const scan_input::result came = input_.read(pipe_);
    // While it is scanning, it only has to take what comes.
    if (state_ != SCAN_APP_SCANNING || waits_for_user_)
        pipe_->host.begin();
    const bool is_silent = pipe_->host.ticks_left() == 0;
    if (waits_for_user_ && is_silent && came == scan_input::incomplete) {
        // Nobody may have seen the question: the panel shows a print job that runs meanwhile.
        take_user_answer(scanapp_finish);
    } else if (came == scan_input::broken || is_silent) {
        scanlog_print1("%s read err,Abort current PIPE,State=%d\n", __func__, state_);
        is_broken_ = true;
    } else if (came == scan_input::siq_file) {
        parse_siq_file();
    } else if (came == scan_input::request) {
        serve_request();
    }
    if (is_broken_)
        lose_host();
}

// --- the connection

void host_session::connect(IOReg *pipe)
{
    // A host that has only asked goes on afterwards.
    if (pipe_ && state_ == SCAN_APP_IDLE && !input_.is_incomplete())
        end_session();
    // One whose job was cancelled may pause, but not keep others out.
    if (untold_abort_ && !wait_for_writes(pipe_, cancel_patience_ticks * TX_MSEC_PER_TICK))
        lose_host();
    if (pipe_) {
        if (asks_to_lock(pipe))
            scanman_ask_for_job();  // only notes that the scanner is wanted
        scanapp_flush_pipe(pipe);
        if (pipe->type == e_Scan)
            send_cmd(pipe, LockScanResource, e_Busy);
        connmgr_end_parse(pipe, 0);
        return;
    }
    pipe_ = pipe;
    input_ = {};
    note_progress();
}

void host_session::end_session()
{
    constexpr std::uint32_t last_answer_ms = 500;
    wait_for_writes(pipe_, last_answer_ms);
    connmgr_end_parse(std::exchange(pipe_, nullptr), 0);
    is_released_ = is_broken_ = false;
    untold_abort_.reset();
    scanman_set_comm_error(false);
    set_state(SCAN_APP_IDLE);
    scanapp_log_event(SCANAPP_IDLE);
}

void host_session::lose_host()
{
    is_broken_ = false;
    if (!pipe_)
        return;
    pipe_->control(pipe_, e_ResetWrites, nullptr);
    if (has_job())
        abandon_job();
    else
        end_session();
}

// The session ends with the job. What the host has sent meanwhile begins its next session.
void host_session::abandon_job()
{
    scanapp_log_event(SCANAPP_COMMUNICATION_ERR);
    scanman_set_comm_error(true);
    is_released_ = true;
    set_state(SCAN_APP_FAILED);
    cancel();
}

bool host_session::comes_over_wifi() const
{
    return pipe_->control(pipe_, pipe_port_id, nullptr) == port_wifi;
}

void host_session::check_sent(int result)
{
    if (result < 0)
        is_broken_ = true;
}

void host_session::answer(std::uint32_t message, scan_pkt_status status, std::uint32_t param1)
{
    check_sent(send_cmd(pipe_, message, status, param1));
}

// A slow host holds the scanner back.
bool host_session::wait_for_host()
{
    constexpr std::uint32_t step_ms = 500;
    while (!wait_for_writes(pipe_, step_ms)) {
        if (host_has_left() || pipe_->host.ticks_left() == 0) {
            scanlog_print1("%s send data err,Abort current PIPE\n", __func__);
            is_broken_ = true;
            return false;
        }
        if (is_interrupted_ && pipe_->host.ticks() > cancel_patience_ticks)
            return false;
    }
    return true;
}

// A host that pauses hears of its job's end when it has taken what came before.
void host_session::tell_of_abort()
{
    if (!untold_abort_ || !wait_for_writes(pipe_, 0))
        return;
    answer(e_AbortJob, *untold_abort_);
    untold_abort_.reset();
}

// Leaves its requests for later.
bool host_session::host_has_left()
{
    std::uint8_t request[sizeof(scan_pkt_header_t)];
    const int length = pipe_->read(pipe_, request, sizeof request, pipe_read_at_once);
    if (length > 0)
        agPipeRewind(pipe_, request, static_cast<std::uint32_t>(length));
    return length < 0;
}

// Pages for a remote scan wait in the scan memory while the host takes the one before.
void host_session::hold_feeder_for_host()
{
    if (state_ != SCAN_APP_SCANNING || !settings_.RemoteScan)
        return;
    if (scanmem_get_free() > feeder_reserve_)
        adf_page_gapper_client_release();
    else
        adf_page_gapper_client_hold();
}

// --- the job

void host_session::granted(const job_resources &)
{
    if (!scan_is_online()) {
        scanapp_log_event(SCANAPP_SCAN_OFFLINE);
        return finish();
    }
    set_state(SCAN_APP_LOCKED);
    answer(LockScanResource);
    scanapp_log_event(SCANAPP_SCAN_START);
    scanapp_log_event(SCANAPP_SCAN_RUNNING);
}

// The scan has its buffers already, and may have left little.
void host_session::page_size(const scan_page_size &size)
{
    size_ = size;
    feeder_reserve_ = std::min(largest_feeder_reserve, scanmem_get_free() / 2);
}

void host_session::page_begins()
{
    note_progress();
    rows_sent_ = {};
    if (settings_.RemoteScan &&
        !page_.begin(size_, static_cast<std::uint32_t>(settings_.resolution)))
        return fail_job(SCANERR_OUT_OF_MEMORY);
    answer(e_StartSheet);
    answer(e_StartPage);
}

void host_session::rows(scan_rows rows)
{
    mem_owner<std::uint8_t> data{rows.data};
    if (!wait_for_host())
        return;
    if (settings_.RemoteScan) {
        if (!page_.add(rows))
            return fail_job(SCANERR_OUT_OF_MEMORY);
        check_sent(scanapp_send_heartbeat(pipe_, size_, rows.rows, page_.rows()));
        return;
    }
    rows.data = data.release();  // scanapp_send_plane_data() frees it
    std::uint32_t &sent = rows_sent_[rows.type];
    check_sent(scanapp_send_plane_data(pipe_, size_, rows, sent));
    sent += rows.rows;
}

void host_session::page_ends()
{
    if (settings_.RemoteScan) {
        if (!page_.end())
            return fail_job(SCANERR_OUT_OF_MEMORY);
        send_file();
    }
    answer(e_EndPage);
    answer(e_EndSheet);
}

void host_session::send_file()
{
    check_sent(scanapp_send_page_header(pipe_, size_, page_.rows(), page_.length()));
    for (remote_page::piece &piece : page_.pieces()) {
        if (!is_broken_ && !wait_for_host())
            is_broken_ = true;  // the host knows the file's length, and won't get all of it
        if (is_broken_)
            break;
        check_sent(scanapp_send_piece(pipe_, std::move(piece.data), piece.length));
    }
    page_.drop();
}

void host_session::send_calibration(const MESSAGE &message)
{
    if (state_ == SCAN_APP_SCANNING && wait_for_host())
        check_sent(send_data_blob(pipe_, message.param3, message.param1));
    else
        mem_free(message.param3);
}

// A failure of the printer, or settings that fit no scan. The host is told when the job has ended.
void host_session::fail_job(SCANERR why)
{
    set_state(SCAN_APP_FAILED);
    fail(why);
}

// --- the end of a pass

void host_session::pass_ended()
{
    const bool turns_sheets = choice_.duplexscan && !scans_back_sides_;
    if (!turns_sheets && !(choice_.flatbed_chosen && scanapp_is_push_multipage()))
        return end_job();
    if (turns_sheets)
        answer(e_TurnOriginals);
    waits_for_user_ = true;
    scanapp_set_duplex_scan(turns_sheets);
    scanapp_log_event(SCANAPP_WAITING_FOR_USER_INPUT);
}

void host_session::take_user_answer(scanapp_answer user_answer)
{
    // The host waits for the user as well, so it may be silent for as long again.
    if (user_answer == scanapp_not_yet)
        return note_progress();
    if (!std::exchange(waits_for_user_, false))
        return;
    if (user_answer == scanapp_finish)
        return end_job();
    if (choice_.duplexscan) {
        answer(e_TurnOriginalsDone);
        scans_back_sides_ = true;
    }
    scanapp_log_event(SCANAPP_SCAN_RUNNING);
    start_again();
}

// The host keeps the scanner until it releases it.
void host_session::end_job()
{
    answer(e_EndJob);
    set_state(SCAN_APP_DONE);
    scanapp_log_event(SCANAPP_SCAN_COMPLETE);
}

void host_session::ended(scan_end how)
{
    page_.drop();
    if (prepared_)
        scanvar_delete(prepared_);
    waits_for_user_ = scans_back_sides_ = false;
    scanapp_clear_push_multipage();

    if (state_ == SCAN_APP_LOCKING)
        answer(LockScanResource, how == scan_end::refused ? e_Busy : e_Fail);
    if (state_ == SCAN_APP_LOCKING || is_released_)
        return end_session();
    const SCANERR why = how == scan_end::failed ? failure() : SCANERR_NONE;
    if (state_ != SCAN_APP_LOCKED) {  // otherwise the host is told when it starts the job
        const scan_pkt_status status = why == SCANERR_ADF_EMPTY       ? e_Mispick
                                       : why == SCANERR_OUT_OF_MEMORY ? e_Fail
                                                                      : e_Success;
        untold_abort_ = scanapp_feeder_status(status);
        tell_of_abort();
    }
    set_state(SCAN_APP_DEVCANCEL);
    if (adf_get_error_flags() == 0)
        scanapp_log_event(SCANAPP_DEVICE_CANCEL);
}
