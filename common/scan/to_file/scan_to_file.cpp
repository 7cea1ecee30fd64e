/*
 * Scans pages into JPEG files and has them sent by mail or FTP, one job at a time. The caller's
 * thread checks the request, claims the busy flag, tests the server and asks for the job. From
 * then on a scan client works in a thread of its own: it writes the pages, may ask for another
 * one, delivers them, and deletes the files when the job ends. Answers from the user reach it
 * through its mailbox, but a cancellation comes directly from the caller's thread. The module must
 * be set up once before the first request.
 */
#include "common/scan/to_file/scan_to_file.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

#include "common/base/debug/dbg.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/files/syscalls/gloss.h"
#include "common/imaging/jpeg/jpeg_page_file.h"
#include "common/scan/client/jpeg_quality.h"
#include "common/scan/client/scan_client.h"
#include "common/scan/manager/scantofile_obs.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/to_file/scan_file_log.h"
#include "common/scan/to_file/scan_file_sender.h"
#include "common/scan/to_file/scan_file_settings.h"
#include "common/scan/to_file/scan_to_file_cmd.h"
#include "common/settings/nvram/stored_record.h"
#include "common/system/router/message_queue.h"
#include "kits/board/entropy.h"

namespace {

constexpr std::uint32_t queue_depth = 20;
constexpr std::uint32_t question_delay_ticks = 50;  // until the panel has shown the scan's end

// Numbers the files, so that no name comes twice. Printers that send to the same folder begin at
// different numbers, and a reset of the settings doesn't begin anew.
struct scan_nvramcfg_info {
    // 0 means that no starting number has been drawn yet.
    std::uint32_t scan_count = 0;
};

struct scan_file_job {
    scan_to_file_request request;
    scan_file_delivery delivery;
    // Without a slash at its end, since the file names begin with one.
    std::string directory;
};

// Runs in the thread "ScanToFile", except begin(), cancel() and interrupted().
class scan_to_file_client : public scan_client {
public:
    scan_to_file_client() : scan_client{SCANTOMEMCARDAPPID, resource_scan_to_file} {}

    // Returns whether the job was asked for.
    bool begin(scan_file_job job);

    void take_answer(bool wants_next_page);

private:
    void granted(const job_resources &) override;
    void page_size(const scan_page_size &size) override;
    void page_begins() override;
    void rows(scan_rows rows) override;
    void page_ends() override;
    void pass_ended() override;
    void ended(scan_end how) override;
    // Does no more than set a flag, as it runs in another thread. While deliver() waits for the
    // network, the sender watches this flag.
    void interrupted() override { is_interrupted_ = true; }

    std::string current_page_path() const;
    void deliver();
    void fail(scantofile_status why);  // tells the user, and ends the job

    scan_file_job job_;
    std::atomic<bool> is_interrupted_ = false;
    // True from the question for another page until the first answer, so that stray answers have
    // no effect.
    bool waits_for_answer_ = false;
    scan_page_size size_{};
    jpeg_page_file page_;
    // Their number also gives the next page its number.
    std::vector<std::string> pages_;  // the paths of the complete ones
};

struct {
    message_queue<queue_depth> mailbox;
    tx_thread thread;
    // Null until then, which scan_to_file_merge_input() has to check.
    scan_to_file_client *client;      // made by the thread
    std::atomic<bool> is_busy{true};  // until it is made, and while a job runs
    stored_record<scan_nvramcfg_info> counter;
} app;

int load_counter(nvram_init_type_t init_type, std::uint32_t, void *location, std::uint32_t,
                 std::uintptr_t)
{
    constexpr std::uint32_t numbers_per_printer = 100'000;
    if (init_type == NVRAM_OK)
        return app.counter.take(location);
    // Unless there is a stored record to take, the present count is written back, so a reset goes
    // on with the same numbers.
    scan_nvramcfg_info counter = *app.counter;
    // Rounds down to a multiple of 100,000: the random word 123,456,789 gives 123,400,000.
    if (counter.scan_count == 0)
        counter.scan_count = board_random_word() / numbers_per_printer * numbers_per_printer;
    return app.counter.put(counter, location);
}

// --- a job

bool scan_to_file_client::begin(scan_file_job job)
{
    // Runs in the caller's thread. Everything must be in place before request(), because the job's
    // thread may start to use it right after.
    job_ = std::move(job);
    is_interrupted_ = waits_for_answer_ = false;
    // Counts before it is known whether the job can be had. A refused job leaves a gap in the
    // numbers, but none is used twice.
    app.counter.change([](scan_nvramcfg_info &counter) { ++counter.scan_count; });
    return request(ejob_ScanToFile);
}

void scan_to_file_client::granted(const job_resources &)
{
    wait_for_self_test();
    start(scan_file_new_scanvar(job_.request));
}

void scan_to_file_client::ended(scan_end how)
{
    // Gets rid of a page that was begun but not completed. It isn't in the list below.
    page_.drop();
    for (const std::string &path : pages_) {
        SCAN_FILE_LOG("scan2file: remove file --- %s\n", path.c_str());
        // A page that was sent as a JPEG file may be gone already.
        gloss_unlink(path.c_str());
    }
    pages_.clear();
    job_ = {};
    // Comes after the job's data are cleared. Once the flag is down, another thread may call
    // begin() and fill them again.
    app.is_busy = false;
    // After a failure nothing is reported here, so the reason that fail() has set stays on
    // display.
    if (how == scan_end::completed)
        scantofile_obs_set_status(SCANTOFILE_JOB_COMPLETE);
    else if (how == scan_end::refused)
        dbg_printf("scan2file: NAK recipe - not expected??\n");
}

// The status is set before the job is ended. A lack of memory is passed on as the scan's own
// error, while the other reasons cancel the job.
void scan_to_file_client::fail(scantofile_status why)
{
    scantofile_obs_set_status(why);
    if (why == SCANTOFILE_MEMORY_LOW)
        scan_client::fail(SCANERR_OUT_OF_MEMORY);
    else
        cancel();
}

// --- the pages

std::string scan_to_file_client::current_page_path() const
{
    char name[40];
    // Job 123400007 names its second page "/image_t0123400007_n2.jpg". Even with the largest
    // numbers the name takes 35 bytes with its final zero.
    dbg_snprintf(name, sizeof name, "/image_t%010u_n%u.jpg", app.counter->scan_count,
                 static_cast<unsigned>(pages_.size() + 1));
    return job_.directory + name;
}

void scan_to_file_client::page_size(const scan_page_size &size)
{
    SCAN_FILE_LOG("%s scan size pprp=%d rows=%d bpp=%d\n", __func__,
                  static_cast<int>(size.padded_pixels), static_cast<int>(size.rows),
                  static_cast<int>(size.bits_per_pixel));
    size_ = size;
}

void scan_to_file_client::page_begins()
{
    // What the page may need. With less it isn't begun, since it could break off.
    const std::int32_t wanted = (job_.request.dpi == 600 ? 50 : 40) * MiB;
    const std::int32_t available = mlimiter_available(mlimiter_by_name("syslimiter"));
    SCAN_FILE_LOG("san2jpg---MSG_SCAN_PAGESTART, mem_avail = %d  Mbyte\n",
                  available / static_cast<int>(MiB));
    // The page is refused before its file is opened, and the whole job ends with it.
    if (available < wanted)
        return fail(SCANTOFILE_MEMORY_LOW);
    const std::string path = current_page_path();
    // 24 bits per pixel make three planes, and 8 bits make one. The width leaves out the padding,
    // which rows() passes as the length of a row.
    if (!page_.begin(path, {.width = static_cast<int>(size_.pixels),
                            .height = static_cast<int>(size_.rows),
                            .planes = static_cast<int>(size_.bits_per_pixel / 8),
                            .dpi = static_cast<int>(job_.request.dpi),
                            .quality = scan_jpeg_quality})) {
        dbg_printf("scan2file: Unable to open %s\n", path.c_str());
        fail(SCANTOFILE_FILE_ABORTED);
    }
}

void scan_to_file_client::rows(scan_rows rows)
{
    // Takes over the memory of the rows, so that it is released on the way out, also after a
    // failure.
    mem_owner<std::uint8_t> data{rows.data};
    if (!page_.add_rows(data.get(), static_cast<int>(size_.padded_pixels),
                        static_cast<int>(rows.rows), rows.last))
        fail(SCANTOFILE_MEMORY_LOW);  // the volume is full
}

void scan_to_file_client::page_ends()
{
    if (!page_.end())
        return fail(SCANTOFILE_MEMORY_LOW);
    // The path depends on how many pages are in the list. It is the one that page_begins() opened
    // as long as the list hasn't grown in between, so it must be worked out before the page is
    // added.
    pages_.push_back(current_page_path());
}

// --- after the scan

void scan_to_file_client::pass_ended()
{
    // The question is for pages laid on the glass one by one. The source is read from the
    // settings, since the request doesn't say which one was chosen.
    if (!job_.request.mergescan || settings()->doc_src != SCAN_DOC_FLATBED)
        return deliver();
    tx_thread_sleep(question_delay_ticks);
    // The job stays open without finish() or cancel(), and keeps its pages and the busy flag until
    // the answer comes.
    waits_for_answer_ = true;
    scantofile_obs_set_status(SCANTOFILE_USER_INPUT);
}

void scan_to_file_client::take_answer(bool wants_next_page)
{
    // Clears the mark with the first answer, so a second press of the button can't deliver or scan
    // twice. After an interruption the answer is dropped as well.
    if (!std::exchange(waits_for_answer_, false) || is_interrupted_)
        return;
    if (!wants_next_page)
        return deliver();
    SCAN_FILE_LOG("net scan ,mergescan ,scan next page!!!!!\n");
    // The pages so far stay in the list, so the next one gets the next number.
    start_again();
}

void scan_to_file_client::deliver()
{
    scantofile_obs_set_status(SCANTOFILE_SENDING);
    // Blocks this thread until everything is sent, and messages wait in the mailbox meanwhile.
    // That is why a cancellation has to come through the flag.
    const scantofile_status result = EmailorFtpSend(job_.delivery, pages_, is_interrupted_);
    // Looked at before the result, since a sending that was broken off returns an error that the
    // user needn't be told.
    if (is_interrupted_)
        return;  // the job's end is on its way
    if (result != SCANTOFILE_SEND_COMPLETE)
        return fail(result);
    // ended() replaces this with SCANTOFILE_JOB_COMPLETE when the job has completed.
    scantofile_obs_set_status(result);
    finish();
}

// --- the module

void scan_to_file_task(std::uintptr_t)
{
    SysWaitForInit();
    // The client must exist before the busy flag goes down, because a request that gets past the
    // flag uses it without a check.
    app.client = new scan_to_file_client;
    app.is_busy = false;
    scantofile_obs_set_status(SCANTOFILE_IDLE);
    for (;;) {
        MESSAGE message = app.mailbox.receive();
        // Answers to the question are handled here, and all other messages belong to the scan
        // client. An answer other than e_SCAN_NEXT means that the pages are to be sent.
        if (message.msgType == MSG_SCAN_MERGE_INPUT)
            app.client->take_answer(message.param1 == e_SCAN_NEXT);
        else
            app.client->handle(message);
    }
}

// --- the request

constexpr char anonymous_password[] = "scan@";

void set_destination(scan_file_delivery &delivery, const Ftp_tAddress_Book_Contact_Content &server)
{
    // As a string_view, so that == below compares the text and not the pointers.
    const std::string_view login = server.ftpname;
    // atoi() gives 0 for a port that doesn't begin with a number.
    delivery.server = {.server = server.ftpserver1,
                       .port = static_cast<std::uint16_t>(std::atoi(server.ftpportnumber)),
                       .login = server.ftpname,
                       .password = login == "anonymous" ? anonymous_password : server.ftppassword};
    SCAN_FILE_LOG("scan to FTP: name:%s, server:%s, login:%s\n", server.showname, server.ftpserver1,
                  server.ftpname);
}

void set_destination(scan_file_delivery &delivery, const tAddress_Book_Contact_Content &contact)
{
    delivery.recipients = {contact.email};
    SCAN_FILE_LOG("scan_to_file_email_or_ftp: name:%s,email:%s,inuse:%d\n", contact.name,
                  contact.email, contact.inuse);
}

void set_destination(scan_file_delivery &delivery, const tAddress_Book_Contact_Group_Content &group)
{
    // One mail goes to all members together. A group without members leaves the list empty, and
    // has_destination() then turns the request down.
    for (std::uint8_t member : addrbook_group_member_list(group))
        delivery.recipients.push_back(addrbook_contact_get_field(member, addrbook_email));
    SCAN_FILE_LOG("scan_to_file_email_or_ftp: name:%s, inuse:%d\n", group.groupname, group.inuse);
}

bool has_destination(const scan_file_delivery &delivery)
{
    return !delivery.recipients.empty() || !delivery.server.server.empty();
}

void log_request(const scan_to_file_request &request)
{
    SCAN_FILE_LOG("dpi:        %d\ncolorMode:  %d\ndocsize:    %d\nFileFormat: %d\nmergescan:%d\n"
                  "MaxMailSize:%d\n",
                  static_cast<int>(request.dpi), static_cast<int>(request.colorMode),
                  static_cast<int>(request.docsize), static_cast<int>(request.FileFormat),
                  request.mergescan, request.MaxMailSize);
}

// Takes exactly these values. Others are refused, not rounded to the nearest.
bool is_scan_resolution(std::uint32_t dpi)
{
    constexpr std::uint32_t resolutions[] = {75, 150, 300, 600};
    return std::ranges::find(resolutions, dpi) != std::end(resolutions);
}

}  // namespace

int scan_to_file_start_job(const char *directory, const scan_to_file_request &request,
                           const scan_destination &destination,
                           const std::atomic<bool> *is_cancelled)
{
    // A MaxMailSize of 10,000 becomes 10,000,000 bytes.
    constexpr std::uint32_t bytes_per_kilobyte = 1000;
    log_request(request);
    if (!is_scan_resolution(request.dpi)) {
        dbg_printf("scan2file: Error, unsupported dpi: %d\n", static_cast<int>(request.dpi));
        return -1;
    }
    scan_file_job job{.request = request,
                      .delivery = {.type = request.FileFormat,
                                   .max_mail_size = request.MaxMailSize * bytes_per_kilobyte},
                      .directory = directory};
    // The type of the record selects the set_destination() to call. A further type of destination
    // needs an overload of its own, or this doesn't compile.
    std::visit([&](const auto &record) { set_destination(job.delivery, record); }, destination);
    if (!has_destination(job.delivery))
        return -1;
    // Tests and claims in one step, so of two requests at the same moment one is turned away. The
    // flag is held during the connection test too.
    if (app.is_busy.exchange(true)) {
        dbg_printf("scan2file: Error, job currently active.\n");
        return -1;
    }
    // The server is tried first, as begin() takes the job's data away and the scan would be in
    // vain without a server.
    if (scan_file_can_send(job.delivery, is_cancelled) && app.client->begin(std::move(job)))
        return 0;
    // The job didn't start, so the flag is released here. After a successful start ended() does
    // that.
    app.is_busy = false;
    return -1;
}

int scan_to_file_email_or_ftp(const scan_to_file_request &request,
                              const scan_destination &destination,
                              const std::atomic<bool> *is_cancelled)
{
    return scan_to_file_start_job("/tmp", request, destination, is_cancelled);
}

void scan_to_file_merge_input(scan_merge_input input)
{
    SCAN_FILE_LOG("net scan to file merge_input:%s", input == e_SCAN_NEXT     ? "e_SCAN_NEXT"
                                                     : input == e_SCAN_FINISH ? "e_SCAN_FINISH"
                                                                              : "e_SCAN_CANCEL");
    // Goes straight to the client instead of the mailbox, which isn't read while the job's thread
    // is busy sending.
    if (input == e_SCAN_CANCEL) {
        if (app.client)
            app.client->cancel();
        return;
    }
    // Sent as a message, so that take_answer() runs in the job's thread and not in the caller's.
    MESSAGE answer{.msgType = MSG_SCAN_MERGE_INPUT, .param1 = input};
    router_send_msg(SCANTOMEMCARDAPPID, &answer);
}

void scan_to_file_init()
{
    // The mailbox has to exist before the router learns of it and before the thread reads from it.
    // The thread comes last, when all that it uses is in place.
    app.mailbox.create("scan_to_file_app");
    router_register_queue(SCANTOMEMCARDAPPID, &app.mailbox.queue);
    rm_register_resource(resource_scan_to_file, SCANTOMEMCARDAPPID);
    app.counter.open("SPCT", 1, load_counter);
    scan_to_file_cmd_register();
    threads_start(app.thread, "ScanToFile", scan_to_file_task, {.stack_size = 30720});
}
