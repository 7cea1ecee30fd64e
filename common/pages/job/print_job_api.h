// print_job_api.h: how a parser or the copier sends a print job.
//
// The source first gets a job from the system job manager, whose grant names the destination.
// print_records.h shows the messages that these calls send. One thread uses a job and its pages.
//
//     print_job_t *job = print_job_create(limiter, pipe);
//     print_job_start(job, grant->destination);
//     print_page_t *page = print_page_create(job);
//     print_page_set_media_size(page, media_a4); ...
//     print_page_start(page);
//     print_plane_start(page, COLOR_BLACK);
//     print_plane_send_data(page, COLOR_BLACK, buffer, ...); ...
//     print_plane_end(page, COLOR_BLACK);
//     print_page_end(page);
//     print_page_free(page);
//     print_job_end(job);
#pragma once

#include <cstdint>

#include "common/pages/job/print_records.h"
#include "common/system/router/router.h"

struct IOReg;
struct print_job_t;
struct print_page_t;

// --- jobs

// The limiter must be started. The job reports to the pipe's PrintJobInfo_t, if there is a pipe and
// it has one. Null when memory is short.
print_job_t *print_job_create(mlimiter_t *limiter, IOReg *pipe);

// These come before print_job_start(). Copies are limited to 1 to print_max_copies.
void print_job_set_doc_type(print_job_t *job, DOCTYPE type);
void print_job_set_collate(print_job_t *job, bool collate);
void print_job_set_copies(print_job_t *job, std::uint32_t copies);
void print_job_set_duplex(print_job_t *job, bool duplex);

void print_job_start(print_job_t *job, MODULE_ID destination);
// Between pages: the printer stops until the user has put the printed sheets back into the tray.
void print_job_pause_for_backs(print_job_t *job);

// Each of these three frees the handle.
void print_job_end(print_job_t *job);
// The data is damaged. The whole pages that were sent still print.
void print_job_abort(print_job_t *job);
// After MSG_CANCELJOB, which the system job manager passes on itself: sends nothing.
void print_job_free(print_job_t *job);

// --- pages

// Takes the job's copies, duplex, collate, document type and tray. Null when memory is short.
print_page_t *print_page_create(print_job_t *job);
// The page's record, until the page is started.
PAGE_DATA &print_page_data(print_page_t *page);

// Each of these sets a field of the record: see PAGE_DATA. Copies are limited as above.
void print_page_set_density(print_page_t *page, std::uint8_t density);
void print_page_set_media_size(print_page_t *page, std::uint32_t size);
void print_page_set_media_type(print_page_t *page, std::uint16_t type);
void print_page_set_print_quality(print_page_t *page, std::uint8_t quality);
void print_page_set_resolution_x(print_page_t *page, std::uint16_t dpi);
void print_page_set_resolution_y(print_page_t *page, std::uint16_t dpi);
void print_page_set_raster_x(print_page_t *page, std::uint32_t bits);
void print_page_set_raster_y(print_page_t *page, std::uint32_t lines);
void print_page_set_video_x(print_page_t *page, std::uint32_t pixels);
void print_page_set_video_y(print_page_t *page, std::uint32_t lines);
void print_page_set_bpp(print_page_t *page, std::uint16_t bits_per_pixel);
void print_page_set_copies(print_page_t *page, std::uint32_t copies);
void print_page_set_color_mode(print_page_t *page, color_mode_t mode);
void print_page_set_nup_info(print_page_t *page, bool down_first, std::uint16_t images,
                             std::uint32_t sheet_width, std::uint32_t sheet_height);
void print_page_set_image_width(print_page_t *page, std::uint32_t pixels);

// Sends the record, which isn't the caller's from then on. A resolution of 0 becomes 600, a depth
// of 0 becomes 1, and a video size of 0 that of the raster.
void print_page_start(print_page_t *page);
void print_page_end(print_page_t *page);
// Frees the handle, and the record if the page wasn't started. Sends nothing.
void print_page_free(print_page_t *page);

// --- planes

void print_plane_start(print_page_t *page, plane_color_t color);
void print_plane_end(print_page_t *page, plane_color_t color);

struct band_data {
    BigBuffer *buffer;  // passes with the band
    std::uint32_t bytes;
    PLANE_TYPE type;
    bool is_last;  // of its plane
    std::uint32_t dpi = print_dots_per_inch;
    compression_info_t compression{};  // none by default
};

// Sends the next rows. Returns 0, or a negative value when they couldn't be delivered: then the
// buffer is freed.
int print_plane_send_data(print_page_t *page, plane_color_t color, const band_geometry &geometry,
                          const band_data &data);

// --- memory

// The "print" limiter.
mlimiter_t *print_mlimiter();
// The bytes that are still available under it.
std::int32_t print_mlimiter_get_available();
// Buffers from that limiter, for DMA. Both functions wait until there is memory. Pages may wait for
// the engine for hours, so what waits with them is packed densely, and has buffers of exactly its
// size.
BigBuffer *print_page_buffer(std::uint32_t size);
// For what is used up on the way there, such as the rows that a generator gets. These buffers lie
// elsewhere, so that they leave no holes between the pages.
BigBuffer *print_work_buffer(std::uint32_t size);
// For a large buffer, whose allocation under the limiter would wait for ever. Waits while there are
// pages whose memory comes back when they are printed. False: there are none, and it's too little.
// The job manager, which lies above, defines it.
bool print_memory_wait_for(std::uint32_t size);
