#include "common/pages/job/print_job_api.h"

#include <algorithm>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/mlimiter.h"
#include "common/pages/job/print_job_info.h"
#include "common/system/pipes/connect_mgr.h"

struct print_job_t {
    mlimiter_t *limiter;
    JOB_DATA settings;  // `info` passes to the destination with MSG_JOBSTART
    MODULE_ID destination = no_module;

    bool is_started() const { return destination != no_module; }
};

struct print_page_t {
    print_job_t *job;
    PAGE_DATA *data;  // until the page is started
};

namespace {

int send(const print_job_t &job, const MESSAGE &message)
{
    DBG_ASSERT(job.is_started());
    int result = router_send_msg(job.destination, &message);
    if (result != 0)
        job_message_discard(message);
    return result;
}

// The print limiters wait for memory, so this fails only with a wrong limiter.
template <typename Record>
Record *allocated(Record *record)
{
    DBG_ASSERT(record != nullptr);
    return record;
}

void end_with(print_job_t *job, AGMSG type)
{
    if (job->is_started())
        send(*job, {.msgType = type});
    print_job_free(job);
}

std::uint32_t valid_copies(std::uint32_t copies)
{
    return std::clamp(copies, 1u, print_max_copies);
}

template <typename Field>
void default_to(Field &field, std::uint32_t value)
{
    if (field == 0)
        field = static_cast<Field>(value);
}

}  // namespace

// --- jobs

print_job_t *print_job_create(mlimiter_t *limiter, IOReg *pipe)
{
    auto *job = new (limiter) print_job_t{.limiter = limiter};
    if (job && pipe)
        job->settings.info = print_job_info_retain(pipe->job_info);
    return job;
}

void print_job_set_doc_type(print_job_t *job, DOCTYPE type)
{
    job->settings.DocType = type;
}

void print_job_set_collate(print_job_t *job, bool collate)
{
    job->settings.collate = collate;
}

void print_job_set_copies(print_job_t *job, std::uint32_t copies)
{
    job->settings.copies = valid_copies(copies);
}

void print_job_set_duplex(print_job_t *job, bool duplex)
{
    job->settings.duplex = duplex;
}

void print_job_start(print_job_t *job, MODULE_ID destination)
{
    JOB_DATA *record = allocated(new (job->limiter) JOB_DATA{job->settings});
    job->settings.info = nullptr;
    job->destination = destination;
    print_job_info_report(record->info, print_job_event::started);
    send(*job, {.msgType = MSG_JOBSTART, .param3 = record});
}

void print_job_pause_for_backs(print_job_t *job)
{
    send(*job, {.msgType = MSG_CONTPRINT});
}

void print_job_end(print_job_t *job)
{
    end_with(job, MSG_JOBEND);
}

void print_job_abort(print_job_t *job)
{
    end_with(job, MSG_JOBABORT);
}

void print_job_free(print_job_t *job)
{
    print_job_info_release(job->settings.info);
    mem_delete(job);
}

// --- pages

print_page_t *print_page_create(print_job_t *job)
{
    PAGE_DATA *data = page_data_create(job->limiter);
    print_page_t *page = data ? new (job->limiter) print_page_t{job, data} : nullptr;
    if (!page) {
        page_data_free(data);
        return nullptr;
    }
    data->copies = job->settings.copies;
    data->duplex = job->settings.duplex;
    data->collate = job->settings.collate;
    data->DocType = job->settings.DocType;
    data->tray = job->settings.tray;
    return page;
}

PAGE_DATA &print_page_data(print_page_t *page)
{
    DBG_ASSERT(IS_PAGE_DATA(page->data));
    return *page->data;
}

void print_page_set_density(print_page_t *page, std::uint8_t density)
{
    print_page_data(page).density = density;
}

void print_page_set_media_size(print_page_t *page, std::uint32_t size)
{
    print_page_data(page).media_size = media_size_t{size};
}

void print_page_set_media_type(print_page_t *page, std::uint16_t type)
{
    print_page_data(page).media_type = media_type_t{type};
}

void print_page_set_print_quality(print_page_t *page, std::uint8_t quality)
{
    print_page_data(page).print_quality = quality;
}

void print_page_set_resolution_x(print_page_t *page, std::uint16_t dpi)
{
    print_page_data(page).RESOLUTION_X = dpi;
}

void print_page_set_resolution_y(print_page_t *page, std::uint16_t dpi)
{
    print_page_data(page).RESOLUTION_Y = dpi;
}

void print_page_set_raster_x(print_page_t *page, std::uint32_t bits)
{
    print_page_data(page).RASTER_X = bits;
}

void print_page_set_raster_y(print_page_t *page, std::uint32_t lines)
{
    print_page_data(page).RASTER_Y = lines;
}

void print_page_set_video_x(print_page_t *page, std::uint32_t pixels)
{
    print_page_data(page).VIDEO_X = pixels;
}

void print_page_set_video_y(print_page_t *page, std::uint32_t lines)
{
    print_page_data(page).VIDEO_Y = lines;
}

void print_page_set_bpp(print_page_t *page, std::uint16_t bits_per_pixel)
{
    print_page_data(page).VIDEO_BPP = bits_per_pixel;
}

void print_page_set_copies(print_page_t *page, std::uint32_t copies)
{
    print_page_data(page).copies = valid_copies(copies);
}

void print_page_set_color_mode(print_page_t *page, color_mode_t mode)
{
    print_page_data(page).page_output_color_mode = mode;
}

void print_page_set_image_width(print_page_t *page, std::uint32_t pixels)
{
    print_page_data(page).image_width = pixels;
}

void print_page_set_nup_info(print_page_t *page, bool down_first, std::uint16_t images,
                             std::uint32_t sheet_width, std::uint32_t sheet_height)
{
    auto &nup = print_page_data(page).nup;
    nup.down_first = down_first;
    nup.images = images;
    nup.sheet_width = sheet_width;
    nup.sheet_height = sheet_height;
}

void print_page_start(print_page_t *page)
{
    PAGE_DATA &data = print_page_data(page);
    default_to(data.RESOLUTION_X, print_dots_per_inch);
    default_to(data.RESOLUTION_Y, print_dots_per_inch);
    default_to(data.VIDEO_BPP, 1);
    default_to(data.VIDEO_X, data.RASTER_X / data.VIDEO_BPP);
    default_to(data.VIDEO_Y, data.RASTER_Y);

    const print_job_t &job = *page->job;
    send(job, {.msgType = MSG_JOBSHEETSTART, .param3 = allocated(new (job.limiter) SHEET_DATA)});
    send(job, {.msgType = MSG_JOBPAGESTART, .param3 = std::exchange(page->data, nullptr)});
}

void print_page_end(print_page_t *page)
{
    send(*page->job, {.msgType = MSG_JOBPAGEEND});
}

void print_page_free(print_page_t *page)
{
    page_data_free(page->data);
    mem_delete(page);
}

// --- planes

void print_plane_start(print_page_t *page, plane_color_t color)
{
    send(*page->job, {.msgType = MSG_JOBPLANESTART, .param1 = color});
}

void print_plane_end(print_page_t *page, plane_color_t color)
{
    send(*page->job, {.msgType = MSG_JOBPLANEEND, .param1 = color});
}

int print_plane_send_data(print_page_t *page, plane_color_t color, const band_geometry &geometry,
                          const band_data &data)
{
    plane_node *node = allocated(plane_node_create(page->job->limiter));
    PLANED &plane = node->plane;
    plane.geometry = geometry;
    plane.sysPlaneColor = color;
    plane.big_buffer = data.buffer;
    plane.DataLength = data.bytes;
    plane.BlockDataType = data.type;
    plane.LastData = data.is_last;
    plane.RESOLUTION_X = plane.RESOLUTION_Y = data.dpi;
    plane.compression_info = data.compression;
    return send(*page->job, {.msgType = MSG_JOBPLANEDATA, .param1 = color, .param3 = node});
}

// --- memory

mlimiter_t *print_mlimiter()
{
    static mlimiter_t *const limiter = mlimiter_by_name("print");
    return limiter;
}

std::int32_t print_mlimiter_get_available()
{
    return mlimiter_available(print_mlimiter());
}

BigBuffer *print_page_buffer(std::uint32_t size)
{
    return big_buffer_malloc(print_mlimiter(), static_cast<std::int32_t>(size));
}

BigBuffer *print_work_buffer(std::uint32_t size)
{
    return big_buffer_malloc_brief(print_mlimiter(), static_cast<std::int32_t>(size));
}
