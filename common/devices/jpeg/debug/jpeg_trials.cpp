#include "common/devices/jpeg/debug/jpeg_trials.h"

#include <cstring>
#include <numeric>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/jpeg/debug/jpeg_cmd.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/files/syscalls/gloss.h"
#include "common/files/whole_files/files.h"

namespace {

constexpr int grey_type = 5, color_type = 6;  // P5 and P6 of the PNM formats
constexpr int white = 255;
constexpr int smallest_square = 16;

bool write_file_append(const char *path, const void *buffer, int count)
{
    const int result = file_write_all(path, buffer, count);
    if (result == file_not_opened)
        JPEG_ERROR("jpeg.pnm: %s() err 'failed to open %s'\n", __func__, path);
    return result == 0;
}

}  // namespace

int decoder_done_cb(jpeg_session_t *session)
{
    if (!jpeg_save_images)
        return 0;
    const jpeg_info_t &info = session->info;
    const int width = info.line_width + session->video_line_padding;
    const int bytes = width * info.planes * info.image_height;
    if (bytes > session->destination().length || bytes > session->bytes_generated)
        return -1;
    char path[40], header[96];
    dbg_snprintf(path, sizeof path, "%s/dec.2nd.pnm", jpeg_image_folder);
    dbg_snprintf(header, sizeof header, "P%d\n#Orvanta generated %d-byte pixel img\n%d %d\n%d\n",
                 info.planes == 1 ? grey_type : color_type, bytes, width, info.image_height, white);
    gloss_unlink(path);
    const bool is_saved = write_file_append(path, header, static_cast<int>(std::strlen(header))) &&
                          write_file_append(path, session->destination().buffer, bytes);
    return is_saved ? 0 : -1;
}

std::uint8_t *generate_square_img(int size, int *bytes)
{
    std::uint8_t *image =
        size >= smallest_square ? jpeg_calloc_aligned(nullptr, size * size) : nullptr;
    if (!image)
        return nullptr;
    *bytes = size * size;
    std::iota(image, image + *bytes, std::uint8_t{0});
    cpu_dcache_clean_range(image, *bytes);
    return image;
}

jpeg_session_t *jpeg_clone_session(const jpeg_session_t *session)
{
    jpeg_session_t *offspring = jpeg_create_session(session->limiter, session->mode);
    DBG_ASSERT(offspring);
    offspring->limits = session->limits;
    offspring->video_line_padding = session->video_line_padding;
    offspring->notification = session->notification;
    offspring->notify_ready = session->notify_ready;
    offspring->notify_error = session->notify_error;
    offspring->req_more_src = session->req_more_src;
    offspring->req_more_dst = session->req_more_dst;
    offspring->notify_done = session->notify_done;
    offspring->is_cancelled = session->is_cancelled;
    offspring->data_out = session->data_out;
    offspring->done = session->done;
    offspring->use_software = session->use_software;
    offspring->client = session->client;
    return offspring;
}
