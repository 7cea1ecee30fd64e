// jpeg_settings.cpp: the numbered settings and limits of a session.
#include <algorithm>

#include "common/devices/jpeg/jpeg_dumps.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/devices/jpeg/session/jpeg_session.h"
#include "kits/board/bus.h"

namespace {

constexpr int first_limit = JPEG_SESS_MIN_SRC_BUFFER_LEN;
constexpr decltype(jpeg_session_t::limits) default_limits{
    64,         // JPEG_SESS_MIN_SRC_BUFFER_LEN
    2048,       // JPEG_SESS_MIN_DST_BUFFER_LEN
    0x3FFFFFF,  // JPEG_SESS_MAX_SRC_BUFFER_LEN
    0x3FFFFFF,  // JPEG_SESS_MAX_DST_BUFFER_LEN
    0x7FFFFF,   // JPEG_SESS_MAX_DMA_BYTES
    8,          // JPEG_SESS_MIN_LINES_PER_STRIP
    13200,      // JPEG_SESS_MAX_LINES_PER_STRIP
};

int *field_of(jpeg_session_t &session, int id)
{
    jpeg_req_t &setup = session.setup;
    const std::pair<int, int *> fields[] = {
        {JPEG_SESS_MODE, &session.mode},
        {JPEG_SESS_MCU_HEIGHT, &setup.mcu_height},
        {JPEG_SESS_MCU_WIDTH, &setup.mcu_width},
        {JPEG_SESS_IMG_WIDTH, &setup.width},
        {JPEG_SESS_IMG_HEIGHT, &setup.height},
        {JPEG_SESS_IMG_LINES, &setup.height},
        {JPEG_SESS_IMG_PLANES, &setup.planes},
        {JPEG_SESS_IMG_QUALITY, &setup.quality},
        {JPEG_SESS_DATA_DENSITY, &setup.density},
        {JPEG_SESS_DATA_PACKING, &setup.packing},
        {JPEG_SESS_DATA_FILL, &setup.fill_color},
        {JPEG_SESS_LINES_CONSUMED, &session.lines_consumed},
        {JPEG_SESS_BYTES_GENERATED, &session.bytes_generated},
        {JPEG_SESS_AUTO_HEADER, &setup.auto_header},
        {JPEG_SESS_NOTIFICATION, &session.notification},
        {JPEG_SESS_VIDEO_LINE_PADDING, &session.video_line_padding},
        {JPEG_SESS_SRC_BYTE_LEN, &session.source().length},
        {JPEG_SESS_DST_BYTE_LEN, &session.destination().length},
    };
    auto found = std::ranges::find(fields, id, &std::pair<int, int *>::first);
    return found != std::end(fields) ? found->second : nullptr;
}

// Calls `use` with the callback of that number. Returns false when there is none.
template <typename Use>
bool with_callback(jpeg_session_t &session, int id, Use use)
{
    switch (id) {
    case JPEG_SESS_NOTIFY_READY:
        use(session.notify_ready);
        return true;
    case JPEG_SESS_NOTIFY_DONE:
        use(session.notify_done);
        return true;
    case JPEG_SESS_NOTIFY_ERROR:
        use(session.notify_error);
        return true;
    case JPEG_SESS_REQ_MORE_SRC:
        use(session.req_more_src);
        return true;
    case JPEG_SESS_REQ_MORE_DST:
        use(session.req_more_dst);
        return true;
    default:
        return false;
    }
}

bool is_geometry(int id)
{
    constexpr int settings[] = {
        JPEG_SESS_MCU_HEIGHT,   JPEG_SESS_MCU_WIDTH,   JPEG_SESS_IMG_WIDTH,
        JPEG_SESS_IMG_HEIGHT,   JPEG_SESS_IMG_LINES,   JPEG_SESS_IMG_PLANES,
        JPEG_SESS_DATA_DENSITY, JPEG_SESS_AUTO_HEADER, JPEG_SESS_VIDEO_LINE_PADDING,
    };
    return std::ranges::count(settings, id) > 0;
}

bool is_buffer(int id)
{
    return id == JPEG_SESS_SRC_BUFFER || id == JPEG_SESS_DST_BUFFER;
}

bool has_direction(const jpeg_session_t &session)
{
    return session.mode & (JPEG_SESS_MODE_ENCODE | JPEG_SESS_MODE_DECODE);
}

std::uint8_t *&buffer_of(jpeg_session_t &session, int id)
{
    return (id == JPEG_SESS_SRC_BUFFER ? session.source() : session.destination()).buffer;
}

void jpeg_update_setting(int *field, int value)
{
    if (*field == value)
        return;
    *field = value;
    JPEG_NOTE("jpeg.dat:   update() setting %#x -> %d\n", field, value);
}

}  // namespace

const char *str_setting(int id)
{
    switch (id) {
#define JPEG_SETTING(name, number)                                                                 \
    case name:                                                                                     \
        return #name;
#include "common/devices/jpeg/session/jpeg_settings.def"
    }
    static char text[64];
    dbg_snprintf(text, sizeof text, "%s() unknown setting %d\n", __func__, id);
    return text;
}

int jpeg_set_session_int(jpeg_session_t *session, int id, int value)
{
    if (!session)
        return 0;
    int *field = field_of(*session, id);
    if (!field)
        return with_callback(*session, id, [&]<typename Callback>(Callback &callback) {
            callback = reinterpret_cast<Callback>(bus_pointer_to(value));
        });
    // Of the header setting, only the low byte is kept.
    jpeg_update_setting(field, id == JPEG_SESS_AUTO_HEADER ? value & 0xFF : value);
    session->setup.update |= is_geometry(id);
    if (session->setup.update)
        JPEG_NOTE("jpeg.dat: %s(%#x) setting %s -> %d (updated)\n", __func__, session,
                  str_setting(id), value);
    return 1;
}

int jpeg_get_session_int(jpeg_session_t *session, int id, int *out)
{
    if (!session || !out)
        return -1;
    auto read_callback = [&](auto callback) { *out = static_cast<int>(bus_address(callback)); };
    if (int *field = field_of(*session, id))
        *out = *field;
    else if (id == JPEG_SESS_NOTIFY_ERROR || !with_callback(*session, id, read_callback))
        return jpeg_err_general;
    JPEG_NOTE("jpeg.dat: %s(%#x) %s = %d\n", __func__, session, str_setting(id), *out);
    return 0;
}

int jpeg_add_session_int(jpeg_session_t *session, int id, int delta)
{
    if (!session)
        return 0;
    if (id != JPEG_SESS_LINES_CONSUMED && id != JPEG_SESS_BYTES_GENERATED)
        return delta;
    return *field_of(*session, id) += delta;
}

int jpeg_set_session_buf(jpeg_session_t *session, int id, void *buffer)
{
    JPEG_NOTE("jpeg.dat: %s(%#x) setting %s value %#x\n", __func__, session, str_setting(id),
              buffer);
    if (!session || !is_buffer(id))
        return 0;
    auto *bytes = static_cast<std::uint8_t *>(buffer);
    if (jpeg_strip_desc_t *strip = session->setup.strip; strip && id == JPEG_SESS_SRC_BUFFER) {
        strip->src.buf = bytes;
        JPEG_NOTE("jpeg.dat: %s(%#x) src buffer %#x\n", __func__, session, buffer);
    } else if (strip) {
        strip->dst.buf = bytes;
        JPEG_NOTE("jpeg.dat: %s(%#x) set dst buffer %#x\n", __func__, session, buffer);
    }
    if (!has_direction(*session)) {
        jpeg_add_session_err(session, jpeg_err_general);
        return 0;
    }
    buffer_of(*session, id) = bytes;
    return 1;
}

std::uint8_t *jpeg_get_session_buf(jpeg_session_t *session, int id)
{
    if (!session || !is_buffer(id) || !has_direction(*session))
        return nullptr;
    JPEG_NOTE("jpeg.dat: %s(%#x) setup %#x \n", __func__, session, &session->setup);
    JPEG_NOTE("jpeg.dat: %s(%#x) %s @ %#x\n", __func__, session, str_setting(id),
              buffer_of(*session, id));
    return buffer_of(*session, id);
}

int jpeg_get_session_limit(jpeg_session_t *session, int id)
{
    if (id >= first_limit && id <= JPEG_SESS_MAX_LINES_PER_STRIP)
        return (session ? session->limits : default_limits)[id - first_limit];
    jpeg_add_session_err(session, jpeg_err_general);
    return -1;
}

int jpeg_set_session_limit(jpeg_session_t *session, int id, int value)
{
    if (!session)
        return 0;
    if (value <= 0) {
        JPEG_NOTE("jpeg.dat: %s() ignored setting %d\n", __func__, value);
        return 0;
    }
    if (id == JPEG_SESS_MIN_SRC_BUFFER_LEN || id == JPEG_SESS_MIN_DST_BUFFER_LEN)
        value = std::max(value, default_limits[id - first_limit]);
    else if (id == JPEG_SESS_MAX_SRC_BUFFER_LEN || id == JPEG_SESS_MAX_DST_BUFFER_LEN)
        value = std::min(value, default_limits[id - first_limit]);
    else if (id != JPEG_SESS_MIN_LINES_PER_STRIP && id != JPEG_SESS_MAX_LINES_PER_STRIP)
        return 0;
    session->limits[id - first_limit] = value;
    return 1;
}

int jpeg_set_image_format(jpeg_session_t *session, int width, int height, int mcu_width,
                          int mcu_height, int density, int packing, int quality)
{
    if (!session)
        return 0;
    const std::pair<int, int> settings[] = {
        {JPEG_SESS_IMG_WIDTH, width},      {JPEG_SESS_IMG_HEIGHT, height},
        {JPEG_SESS_MCU_WIDTH, mcu_width},  {JPEG_SESS_MCU_HEIGHT, mcu_height},
        {JPEG_SESS_IMG_QUALITY, quality},  {JPEG_SESS_DATA_PACKING, packing},
        {JPEG_SESS_DATA_DENSITY, density}, {JPEG_SESS_IMG_PLANES, density},
    };
    for (auto [id, value] : settings)
        jpeg_set_session_int(session, id, value);
    show_jpeg_req(&session->setup);
    return 1;
}

int jpeg_set_src_buffer(jpeg_session_t *session, void *buffer, int length)
{
    jpeg_set_session_buf(session, JPEG_SESS_SRC_BUFFER, buffer);
    return jpeg_set_session_int(session, JPEG_SESS_SRC_BYTE_LEN, length);
}

int jpeg_set_dst_buffer(jpeg_session_t *session, void *buffer, int length)
{
    if (!session)
        return 0;
    jpeg_set_session_buf(session, JPEG_SESS_DST_BUFFER, buffer);
    jpeg_set_session_int(session, JPEG_SESS_DST_BYTE_LEN, length);
    show_jpeg_req(&session->setup);
    return 1;
}

int jpeg_set_notification(jpeg_session_t *session, int value)
{
    return jpeg_set_session_int(session, JPEG_SESS_NOTIFICATION, value);
}
