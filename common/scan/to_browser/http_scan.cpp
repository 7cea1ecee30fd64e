#include "common/scan/to_browser/http_scan.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/network/http/http_reply.h"
#include "common/scan/client/jpeg_quality.h"
#include "common/scan/client/scan_client.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/to_browser/http_scan_exif.h"
#include "common/scan/to_browser/http_scan_query.h"
#include "common/system/platform/platform.h"
#include "common/system/router/message_queue.h"
#include "kits/board/cpu.h"
#include "ports/libjpeg/libjpeg_port.h"

#define HTTP_SCAN_LOG(...) LOG_LINE(logger_id(LOG_SCAN), LOG_INFO, __VA_ARGS__)

namespace {

constexpr char path[] = "/dev/scan";
constexpr std::uint32_t queue_depth = 100;
constexpr std::uint32_t piece_size = 32768;

constexpr std::size_t longest_form = 1024;

// From the web server's threads to this module's: param1 has the http_resource_event_t, param2 the
// request, and param3 the scanvar that it asks for.
constexpr std::uint32_t msg_http_event = 195;

constexpr http_request_t no_browser = 0;  // the console's scans, whose picture nobody gets

// One browser's scan at a time. Runs in the module's thread, but for waiting_browser() and
// interrupted().
class http_scan : public scan_client {
public:
    http_scan() : scan_client{HTTPSCANAPPID, resource_http_scan} {}

    void begin(http_request_t request, scanvar *wanted);
    void take_event(const MESSAGE &message);

    // The browser that waits for the scanner, or no_browser.
    http_request_t waiting_browser() const { return job_id() ? no_browser : request_.load(); }

private:
    void granted(const job_resources &) override { start(std::exchange(wanted_, nullptr)); }
    void page_size(const scan_page_size &size) override { size_ = size; }
    void page_begins() override;
    void rows(scan_rows rows) override;
    void page_ends() override;
    void ended(scan_end how) override;
    void interrupted() override;

    bool start_picture();
    bool fill_picture();
    std::span<std::uint8_t> send(std::span<std::uint8_t> coded, bool is_last);
    std::span<std::uint8_t> new_piece();

    scanvar *wanted_ = nullptr;  // until the scanner is ours
    std::atomic<http_request_t> request_ = no_browser;
    std::atomic<bool> has_answered_ = false;  // at least in part
    std::atomic<bool> is_interrupted_ = false;
    bool is_complete_ = false;

    scan_page_size size_{};
    mem_owner<std::uint8_t> piece_;
    libjpeg_writer writer_{
        [this](std::span<std::uint8_t> coded, bool is_last) { return send(coded, is_last); }};
};

struct {
    message_queue<queue_depth> mailbox;
    tx_thread thread;
    http_scan *scan;                   // made by the thread
    std::atomic<bool> is_busy{false};  // from a request that was let in to the end of its scan
} app;

// --- the request

void http_scan::take_event(const MESSAGE &message)
{
    const http_request_t request = message.param2;
    if (message.param1 == http_event_request)
        begin(request, static_cast<scanvar *>(message.param3));
    else if (request == request_)
        cancel();  // the browser has gone
}

void http_scan::begin(http_request_t request, scanvar *wanted)
{
    HTTP_SCAN_LOG("HTTP_SCAN: Got StartCopy message\n");
    wanted_ = wanted;
    request_ = request;
    has_answered_ = is_interrupted_ = is_complete_ = false;
    if (!this->request(ejob_HttpScan))
        ended(scan_end::refused);
}

// The module's thread may be waiting for the browser to take data. The reset ends that.
void http_scan::interrupted()
{
    is_interrupted_ = true;
    if (has_answered_)
        http_resource_reset(request_);
}

void http_scan::ended(scan_end how)
{
    if (how == scan_end::completed)
        HTTP_SCAN_LOG("HTTP_SCAN: Scan to http job completed.\n");
    else
        HTTP_SCAN_LOG("HTTP_SCAN: Scan via http/EWS cancelled \n");
    if (wanted_)
        scanvar_delete(wanted_);
    piece_.reset();
    const http_request_t request = request_.exchange(no_browser);
    app.is_busy = false;
    if (is_complete_ || request == no_browser)
        return;
    if (has_answered_)
        http_resource_reset(request);
    else
        http_reply_status(request, http_service_unavailable, "The printer can't scan now.");
}

// --- the picture

void http_scan::page_begins()
{
    if (!start_picture())
        cancel();
}

bool http_scan::start_picture()
{
    has_answered_ = true;
    if (request_ != no_browser) {
        http_resource_set_status(request_, http_ok);
        http_resource_set_content_type(request_, http_jpeg);
        if (http_resource_send_header(request_) != 0)
            return false;
    }
    const char *manufacturer = "", *model = "";
    plat_get_manufacturer(&manufacturer);
    plat_get_sku(&model);
    const std::string exif = http_scan_make_exif(manufacturer, model);
    const int dpi = static_cast<int>(settings()->dpi);
    return writer_.start({.width = static_cast<int>(size_.pixels),
                          .height = static_cast<int>(size_.rows),
                          .planes = static_cast<int>(size_.bits_per_pixel / 8),
                          .quality = scan_jpeg_quality,
                          .x_density = dpi,
                          .y_density = dpi},
                         new_piece()) &&
           writer_.write_marker(JPEG_APP0 + 1, as_byte_span(exif));
}

void http_scan::rows(scan_rows rows)
{
    mem_owner<std::uint8_t> data{rows.data};
    const auto height = static_cast<int>(size_.rows);
    for (std::uint32_t y = 0; y < rows.rows && writer_.rows_written() < height; ++y) {
        cpu_relax();
        if (!writer_.write_row(data.get() + y * size_.bytes_per_row()))
            return cancel();
    }
}

void http_scan::page_ends()
{
    HTTP_SCAN_LOG("Http Scan received pageend\n");
    if (!fill_picture() || !writer_.finish())
        cancel();
}

// The header has promised a height.
bool http_scan::fill_picture()
{
    const auto height = static_cast<int>(size_.rows);
    if (writer_.rows_written() == height)
        return true;
    HTTP_SCAN_LOG("HTTP_SCAN: received too little data, filling the picture with white\n");
    const std::string white(size_.bytes_per_row(), '\xFF');
    while (writer_.rows_written() < height) {
        cpu_relax();
        if (!writer_.write_row(as_byte_span(white).data()))
            return false;
    }
    return true;
}

// Returns the buffer for the next coded data, or none to stop the compressor.
std::span<std::uint8_t> http_scan::send(std::span<std::uint8_t> coded, bool is_last)
{
    const http_request_t request = request_;
    if (request == no_browser)
        return coded;
    if (is_interrupted_ || http_resource_send_data(request, piece_.get(),
                                                   static_cast<std::uint32_t>(coded.size())) != 0)
        return {};
    static_cast<void>(piece_.release());  // the web server's from now on
    if (!is_last)
        return new_piece();
    is_complete_ = true;
    http_resource_send_done(request);
    return {};
}

std::span<std::uint8_t> http_scan::new_piece()
{
    piece_.reset(static_cast<std::uint8_t *>(mem_malloc(piece_size)));
    return {piece_.get(), piece_ ? piece_size : 0};
}

// --- the module

void post(http_resource_event_t event, http_request_t request, scanvar *wanted = nullptr)
{
    MESSAGE message{
        .msgType = msg_http_event, .param1 = event, .param2 = request, .param3 = wanted};
    router_send_msg(HTTPSCANAPPID, &message);
}

// Whoever leaves while another job has the scanner gives the place to the next browser. Returns
// whether the caller has it now.
bool take_place_of_leaver()
{
    const http_request_t waiting = app.scan->waiting_browser();
    if (!http_resource_may_have_left(waiting))
        return false;
    post(http_event_aborted, waiting);
    for (std::uint32_t ticks = 0; ticks < TX_TICKS_PER_SECOND; ++ticks) {
        if (!app.is_busy.exchange(true))
            return true;
        tx_thread_sleep(1);
    }
    return false;
}

// A second browser is refused here, since the module's thread may be waiting for the first one.
http_status_t ask_for_scan(http_request_t request, const http_pairs &arguments)
{
    if (app.is_busy.exchange(true) && !take_place_of_leaver())
        return http_service_unavailable;
    scanvar *wanted = nullptr;
    http_status_t status = http_scan_read_query(arguments, wanted);
    if (status == http_ok)
        post(http_event_request, request, wanted);
    else
        app.is_busy = false;
    return status;
}

// Only with POST: any web page can have its reader's browser send a GET, and nothing tells whose
// page it was.
void http_scan_request_cb(http_request_t request, http_resource_event_t event, void *)
{
    if (event == http_event_aborted) {
        post(http_event_aborted, request);
        return;
    }
    request_head head = http_request_head(request);
    if (head.method != http_post)
        return http_reply_status(request, http_method_not_allowed, {}, {{"Allow", "POST"}});
    std::optional<std::string> form = http_read_all(request, longest_form);
    if (!form)
        return;
    http_pairs arguments = std::move(head.arguments);
    std::ranges::move(http_decode_form(*form).value_or(http_pairs{}),
                      std::back_inserter(arguments));
    if (http_status_t status = ask_for_scan(request, arguments); status != http_ok)
        http_reply_status(request, status,
                          status == http_service_unavailable ? "Another browser is scanning." : "");
}

int http_scan_cmd_start(int, char **)
{
    return ask_for_scan(no_browser, {}) == http_ok ? CMD_OK : CMD_ERROR;
}

void http_scan_task(std::uintptr_t)
{
    SysWaitForInit();
    app.scan = new http_scan;
    const int status =
        http_resource_register(path, http_all_ports, nullptr, http_scan_request_cb, nullptr);
    DBG_ASSERT_TEXT("status == OK", status == 0);
    for (;;) {
        MESSAGE message = app.mailbox.receive();
        if (message.msgType == msg_http_event)
            app.scan->take_event(message);
        else
            app.scan->handle(message);
    }
}

}  // namespace

void http_scan_init()
{
    app.mailbox.create("httpscanapp");
    router_register_queue(HTTPSCANAPPID, &app.mailbox.queue);
    rm_register_resource(resource_http_scan, HTTPSCANAPPID);
    cmd_register("httpscan", nullptr, nullptr, nullptr, nullptr);
    cmd_register("httpscan start", "start a http scan", nullptr, nullptr, http_scan_cmd_start);
    threads_start(app.thread, "httpscantask App", http_scan_task,
                  {.stack_size = 4096, .priority = 16});
}
