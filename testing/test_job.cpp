/*
 * Prints made-up pages from one thread that the jobs share, and works out the sheets they should
 * give. The constructor queues a pointer to the job, and run_source() takes these pointers in turn
 * and calls send(), which waits for a grant, sends the pages band by band and returns the grant.
 * The outcome arrives separately, through a listener on the job's pipe. Sent bands and expected
 * sheets both get their dots from row_of(), so the same page description always gives the same
 * picture.
 */
#include "testing/test_job.h"

#include <algorithm>
#include <cstring>
#include <random>

#include "common/base/bytes/byte_reader.h"
#include "common/base/memory/mlimiter.h"
#include "common/pages/job/print_job_api.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "testing/loopback.h"

namespace {

// The product never starts its PNM parser, so that one's place is free.
constexpr MODULE_ID source_id = PNMPARSERID;
constexpr resource_id source_resource = resource_pnm_parser;

struct {
    tx_queue jobs, mailbox;
    test_job *job_storage[16];
    MESSAGE mailbox_storage[8];
} source;

// A piece of one long random text, which begins elsewhere for each row and seed.
std::string_view row_of(const test_page &page, unsigned y)
{
    // A start is at most 65520, so a row of up to 4096 bytes stays inside the noise. Seed 9 and
    // row 0 give 71271, which wraps to 5750; 500 dots of 1 bit take 63 bytes.
    constexpr std::size_t starts = 65521, longest_row = 4096;
    static const std::string noise = [] {
        std::minstd_rand random;
        std::string bytes(starts + longest_row, 0);
        std::ranges::generate(bytes, [&] { return static_cast<char>(random() >> 8); });
        return bytes;
    }();
    return std::string_view{noise}.substr((page.seed * 7919 + y * 13) % starts,
                                          (page.width * page.bits_per_dot + 7) / 8);
}

// Dots of 4 bits are printed with their upper two.
std::string upper_bits_of_nibbles(std::string_view row)
{
    std::string reduced((row.size() + 1) / 2, 0);
    // Two bytes become one. The byte 0xB4 holds the dots 11 and 4, which become 2 and 1 and fill
    // the upper half of the result as 0x90.
    for (std::size_t x = 0; x < row.size() * 2; ++x) {
        unsigned dot = static_cast<std::uint8_t>(row[x / 2]) >> (x % 2 ? 0 : 4) & 0xF;
        reduced[x / 4] |= static_cast<char>(dot / 4 << (6 - x % 4 * 2));
    }
    return reduced;
}

void send_band(print_page_t *sent, const test_page &page, unsigned first_row)
{
    // The last band may be shorter: 250 rows in bands of 100 end with one of 50, which is then
    // marked as the last.
    unsigned rows = std::min(page.band_rows, page.rows - first_row);
    std::string band;
    for (unsigned y = first_row; y < first_row + rows; ++y)
        band += row_of(page, y);
    compression_info_t compression;
    if (page.compress)
        page.compress(band, rows, compression);
    // Allocated after the compression, which may have changed the band's size.
    BigBuffer *buffer = big_buffer_malloc(print_mlimiter(), static_cast<std::int32_t>(band.size()));
    std::memcpy(buffer->data, band.data(), band.size());
    print_plane_send_data(sent, COLOR_BLACK,
                          {.bits_per_row = page.width * page.bits_per_dot,
                           .rows = rows,
                           .bits_per_pixel = page.bits_per_dot},
                          {.buffer = buffer,
                           .bytes = static_cast<std::uint32_t>(band.size()),
                           .type = PLANAR_K,
                           .is_last = first_row + rows == page.rows,
                           .compression = compression});
}

void send_page(print_job_t *job, const test_page &page)
{
    print_page_t *sent = print_page_create(job);
    print_page_set_media_size(sent, page.size);
    print_page_set_media_type(sent, page.type);
    print_page_set_density(sent, page.density);
    print_page_set_bpp(sent, static_cast<std::uint16_t>(page.bits_per_dot));
    print_page_set_raster_x(sent, page.width * page.bits_per_dot);
    print_page_set_raster_y(sent, page.rows);
    PAGE_DATA &data = print_page_data(sent);
    data.paper = page.custom_size;
    data.left = page.left;
    data.top = page.top;
    print_page_start(sent);
    print_plane_start(sent, COLOR_BLACK);
    // The step is band_rows, which must be above 0 for the loop to advance.
    for (unsigned y = 0; y < page.rows; y += page.band_rows)
        send_band(sent, page, y);
    print_plane_end(sent, COLOR_BLACK);
    print_page_end(sent);
    print_page_free(sent);
}

job_resources *wait_for_grant()
{
    sjm_request_job(
        {.job_type = ejob_zjs_host_print, .resource = source_resource, .requester = source_id});
    // Messages other than the grant are dropped, so a cancellation still unread from an earlier
    // job does not stop this one.
    for (MESSAGE message;;) {
        tx_queue_receive(source.mailbox, &message, TX_WAIT_FOREVER);
        if (message.msgType == MSG_ACKRECIPE)
            return static_cast<job_resources *>(message.param3);
    }
}

// Takes at most one message and does not wait. A message of another kind is used up and counts as
// no cancellation.
bool is_cancelled()
{
    MESSAGE message;
    return tx_queue_receive(source.mailbox, &message, TX_NO_WAIT) == TX_SUCCESS &&
           message.msgType == MSG_CANCELJOB;
}

}  // namespace

machine::sheet expected_sheet(const test_page &page)
{
    media_dims paper = page.custom_size;
    media_size_table_get_dims(page.size, &paper.width, &paper.height);
    machine::sheet expected{{media_to_dots(paper.width), media_to_dots(paper.height)},
                            std::min(page.bits_per_dot, 2u)};
    for (unsigned y = 0; y < page.rows; ++y) {
        std::string row{row_of(page, y)};
        if (page.bits_per_dot == 4)
            row = upper_bits_of_nibbles(row);
        expected.print_row(page.left, page.top + y, as_byte_span(row), page.width);
    }
    return expected;
}

test_job::test_job(std::vector<test_page> pages, test_job_options options)
    : pages_{std::move(pages)}, options_{options}
{
    // The queue has no name until it is created, so only the first job does this. The thread
    // starts last because it reads from both queues.
    if (!source.jobs.name) {
        tx_queue_create(source.jobs, "test jobs", sizeof(test_job *) / sizeof(std::uint32_t),
                        source.job_storage, sizeof source.job_storage);
        tx_queue_create(source.mailbox, "test source", message_words, source.mailbox_storage,
                        sizeof source.mailbox_storage);
        router_register_queue(source_id, &source.mailbox);
        rm_register_resource(source_resource, source_id);
        start_test_thread(run_source);
    }
    auto listen = [](print_job_event event, PrintJobInfo_t *, void *job) {
        using enum print_job_event;
        if (event == completed || event == aborted || event == canceled)
            static_cast<test_job *>(job)->outcome_ = event;
    };
    // Listening begins before the job is queued, so that no final event is missed.
    print_job_info_listen(print_job_info_create(&pipe_), listen, this);
    test_job *self = this;
    // The queue holds 16 pointers; when it is full, the constructor blocks until the thread takes
    // one.
    tx_queue_send(source.jobs, &self, TX_WAIT_FOREVER);
}

test_job::~test_job()
{
    // The listener holds a pointer to this object, so the job's info goes before the members do.
    print_job_info_destroy(&pipe_);
}

void test_job::cancel()
{
    print_job_info_cancel(pipe_.job_info);
}

void test_job::run_source()
{
    for (test_job *job;;) {
        tx_queue_receive(source.jobs, &job, TX_WAIT_FOREVER);
        job->send();
    }
}

void test_job::send()
{
    job_resources *grant = wait_for_grant();
    mlimiter_start(print_mlimiter());
    print_job_t *job = print_job_create(print_mlimiter(), &pipe_);
    print_job_set_doc_type(job, options_.type);
    print_job_set_copies(job, options_.copies);
    print_job_set_collate(job, options_.collate);
    print_job_start(job, grant->destination);

    std::size_t sent = 0;
    // Cancellation is noticed only between pages. If it is seen before the third of three pages,
    // sent stays 2 and the job is freed instead of ended; after the last page the mailbox is no
    // longer read.
    for (; sent < pages_.size() && !is_cancelled(); ++sent) {
        if (sent > 0 && sent == options_.first_back)
            print_job_pause_for_backs(job);
        send_page(job, pages_[sent]);
    }
    if (sent == pages_.size())
        print_job_end(job);
    else
        print_job_free(job);
    mlimiter_stop(print_mlimiter());
    sjm_return_grant(grant);
    // Set last: is_over() can now become true and the test may destroy the job, so nothing may use
    // the object after this.
    is_sent_ = true;
}
