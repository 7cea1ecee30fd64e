/*
 * Passes the interpreter's pages on to a print job. The receiver's functions run in the
 * interpreter's thread and post messages; relay_thread() takes these in order and does the work.
 * The first page of a report requests the parser's resource and opens the job, later pages join
 * it, and the end of the job returns the grant. A cancelled or refused report is still taken to
 * its end with its pages dropped, because the interpreter waits for an answer to each page.
 */
#include "common/print/parsers/pcl/pcl_relay.h"

#include <algorithm>
#include <utility>

#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/pages/job/print_job_api.h"
#include "common/pages/settings/printvar.h"
#include "common/print/manager/print_memory.h"
#include "common/print/parsers/pcl/jux_codes.h"
#include "common/print/parsers/pcl/jux_host.h"
#include "common/print/parsers/pcl/page_output_queue.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/router/message_queue.h"

namespace {

constexpr std::uint32_t queue_length = 20;

// The interpreter's page begins at the corner of its printable area, so many dots from both edges.
constexpr std::uint32_t printable_origin = 100;

// 6600 dots less 100 at either end are 6400 lines.
constexpr std::int32_t letter_lines = 11 * jux_dots_per_inch - 2 * printable_origin;

// The interpreter's other papers are custom sizes here.
constexpr struct {
    jux_paper code;
    media_size_t size;
} papers[] = {
    {jux_letter, media_letter},
    {jux_legal, media_legal},
    {jux_a4, media_a4},
    {jux_executive, media_executive},
    {jux_envelope_10, media_envelope_10},
    {jux_envelope_monarch, media_envelope_monarch},
    {jux_envelope_c5, media_envelope_c5},
    {jux_envelope_dl, media_envelope_dl},
    {jux_jis_b5, media_jis_b5},
    {jux_iso_b5, media_iso_b5},
    {jux_japanese_postcard, media_japanese_postcard},
    {jux_a5, media_a5},
    {jux_a6, media_a6},
    {jux_16k, media_16k},
    {jux_folio, media_folio},
    {jux_envelope_c6, media_envelope_c6},
};

// By jux_media.
constexpr media_type_t media_types[] = {
    media_type_plain,     media_type_heavy, media_type_envelope, media_type_transparency,
    media_type_cardstock, media_type_plain, media_type_labels,
};

// The fields from the grant on are used by relay_thread() alone, so they need no lock. The grant
// has a meaning only while there is a job.
struct {
    tx_thread thread;
    message_queue<queue_length> mailbox;
    tx_semaphore page_is_started;

    job_resources *grant = nullptr;
    print_job_t *job = nullptr;
    bool is_discarding = false;  // the rest of a report that was cancelled or refused

    print_page_t *page = nullptr;
    jux_page description{};
    std::uint32_t rows_left = 0;
} relay;

// --- the job

// The interpreter waits meanwhile, so only the system job manager writes to the mailbox.
void start_job()
{
    // Set first, so that both ways of being refused leave it on and the report's other pages don't
    // ask again.
    relay.is_discarding = true;
    if (sjm_request_job(
            {.job_type = ejob_PCL, .resource = resource_pcl_parser, .requester = PCLPARSERID}) != 0)
        return;
    MESSAGE message;
    do
        message = relay.mailbox.receive();
    while (message.msgType != MSG_ACKRECIPE && message.msgType != MSG_NAKRECIPE);
    if (message.msgType == MSG_NAKRECIPE)
        return;

    relay.is_discarding = false;
    relay.grant = static_cast<job_resources *>(message.param3);
    // Started before the job is created with it; leave_job() stops it after the job is gone.
    mlimiter_start(print_mlimiter());
    relay.job = print_job_create(print_mlimiter(), nullptr);
    print_job_set_doc_type(relay.job, e_REPORTPAGE);
    print_job_start(relay.job, relay.grant->destination);
}

void leave_job(void (*end)(print_job_t *job))
{
    // The page goes before the job it was created from. The grant is returned last, when job and
    // limiter have been let go.
    if (relay.page)
        print_page_free(std::exchange(relay.page, nullptr));
    end(std::exchange(relay.job, nullptr));
    mlimiter_stop(print_mlimiter());
    sjm_return_grant(relay.grant);  // this answers a cancel too
}

void cancel_job()
{
    if (!relay.job)
        return;
    // The flag tells the interpreter, which may still put out pages. These are dropped until
    // MSG_JOBEND, while the job itself is freed at once.
    InfSetCancelFlag();
    relay.is_discarding = true;
    leave_job(print_job_free);
}

void end_job()
{
    // There is no job here after a cancel or a refusal.
    if (relay.job)
        leave_job(print_job_end);
    // The interpreter may have finished before it saw the flag.
    if (std::exchange(relay.is_discarding, false))
        InfClearCancelFlag();
}

// --- pages

void describe(PAGE_DATA &page, const jux_page &from)
{
    page.VIDEO_BPP = static_cast<std::uint16_t>(from.bits_per_pixel);
    // In bits, not pixels: 5120 pixels of 2 bits are 10240.
    page.RASTER_X = static_cast<std::uint32_t>(from.pixels_per_line * from.bits_per_pixel);
    page.RASTER_Y = static_cast<std::uint32_t>(from.lines);
    page.left = page.top = printable_origin;
    if (from.density != 0)  // the lowest level is also what a job has that chooses none
        page.density = static_cast<std::uint8_t>(print_density_min + from.density);
    page.copies = static_cast<std::uint32_t>(from.copies);
    if (from.media_type >= 0 && from.media_type < std::ssize(media_types))
        page.media_type = media_types[from.media_type];

    // Stays custom unless the table below has the paper. The size comes from the raster: 6400
    // lines and 100 dots above and below are 6600 dots, or 11 inches.
    page.media_size = media_custom;
    page.paper = {media_from_dots(static_cast<std::uint32_t>(from.pixels_per_line)),
                  media_from_dots(page.RASTER_Y + 2 * printable_origin)};
    for (const auto &paper : papers) {
        if (paper.code == from.paper_size)
            page.media_size = paper.size;
    }
}

// The engine takes a sheet that is shorter than its page for a jam. Every report leaves the foot of
// an A4 page blank, so a printer that is set to Letter cuts that off.
jux_page fitted_to_paper_setting(jux_page page)
{
    std::uint32_t paper;
    printvar_get_default_media_size(&paper);
    // A4 is about 7016 dots long, which leaves about 6816 lines; 6400 of them stay. The bands
    // aren't shortened here: send_band() drops what lies below the last row.
    if (page.paper_size == jux_a4 && paper == media_letter) {
        page.paper_size = jux_letter;
        page.lines = std::min(page.lines, letter_lines);
    }
    return page;
}

void start_page(const jux_page &description)
{
    if (!relay.job && !relay.is_discarding)
        start_job();
    // The report is being discarded. Without a page, send_band() frees its bands.
    if (!relay.job)
        return;
    relay.description = description;
    relay.rows_left = static_cast<std::uint32_t>(description.lines);
    relay.page = print_page_create(relay.job);
    describe(print_page_data(relay.page), description);
    print_page_start(relay.page);
    print_plane_start(relay.page, COLOR_BLACK);
}

void send_band(BigBuffer *band)
{
    // The band came with the message, so one that isn't sent on must be freed here.
    if (!relay.page || relay.rows_left == 0) {
        big_buffer_free(band);
        return;
    }
    auto width = static_cast<std::uint32_t>(relay.description.pixels_per_line);
    auto bits = static_cast<std::uint32_t>(relay.description.bits_per_pixel);
    // Exact, as a line is a multiple of 32 pixels: 5120 pixels of 2 bits are 1280 bytes, and a
    // band of 163840 bytes holds 128 rows. The width must not be 0, and a band should hold whole
    // rows, as a remainder isn't sent.
    std::uint32_t row_bytes = width * bits / 8;
    std::uint32_t rows =
        std::min(static_cast<std::uint32_t>(band->datalen) / row_bytes, relay.rows_left);
    relay.rows_left -= rows;
    print_plane_send_data(relay.page, COLOR_BLACK,
                          {.bits_per_row = width * bits, .rows = rows, .bits_per_pixel = bits},
                          {.buffer = band,
                           .bytes = rows * row_bytes,
                           .type = PLANAR_K,
                           .is_last = relay.rows_left == 0});
}

// The interpreter renders the next page while this one prints, as long as there is memory.
void end_page()
{
    if (relay.page) {
        print_plane_end(relay.page, COLOR_BLACK);
        print_page_end(relay.page);
        print_page_free(std::exchange(relay.page, nullptr));
    }
    while (print_memory_pause()) {
    }
    // Said for a dropped page as well; otherwise DestroyPageOutputQueueSet() would hold the
    // interpreter for two hours.
    jux_page_taken();
}

void relay_thread(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        MESSAGE message = relay.mailbox.receive();
        switch (message.msgType) {
        case MSG_JOBPAGESTART:
            // The pointer leads to a local variable of the interpreter's thread, which lives on
            // because that thread waits for page_is_started. The semaphore must therefore be put
            // after the last use of the pointer, and for a refused page too.
            start_page(fitted_to_paper_setting(*static_cast<const jux_page *>(message.param3)));
            tx_semaphore_put(relay.page_is_started);
            break;
        case MSG_JOBPLANEDATA:
            send_band(static_cast<BigBuffer *>(message.param3));
            break;
        case MSG_JOBPAGEEND:
            end_page();
            break;
        case MSG_JOBEND:
            end_job();
            break;
        case MSG_CANCELJOB:
            cancel_job();
            break;
        }
    }
}

// --- in the interpreter's thread

void post(const MESSAGE &message)
{
    router_send_msg(PCLPARSERID, &message);
}

constexpr jux_page_receiver receiver = {
    .page_start =
        [](const jux_page &page) {
            jux_page description = page;
            post({.msgType = MSG_JOBPAGESTART, .param3 = &description});
            tx_semaphore_get(relay.page_is_started, TX_WAIT_FOREVER);
        },
    .page_data = [](BigBuffer *band) { post({.msgType = MSG_JOBPLANEDATA, .param3 = band}); },
    .page_end = [] { post({.msgType = MSG_JOBPAGEEND}); },
    .job_end = [] { post({.msgType = MSG_JOBEND}); },
};

}  // namespace

void pcl_relay_init()
{
    // Semaphore and mailbox must exist before the router or the receiver can use them. The thread
    // comes last, and waits for the end of the start-up before it reads a message.
    tx_semaphore_create(relay.page_is_started, "PCLPar", 0);
    relay.mailbox.create("PCLParseQ");
    router_register_queue(PCLPARSERID, &relay.mailbox.queue);
    rm_register_resource(resource_pcl_parser, PCLPARSERID);
    jux_set_page_receiver(&receiver);
    threads_start(relay.thread, "PCLPar", relay_thread);
}
