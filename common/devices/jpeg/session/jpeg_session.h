// jpeg_session.h: a session is one compression or decompression: its settings, buffers, callbacks,
// counters and errors. Clients fill it, and the driver works on it. One thread uses it at a time.
//
// Source and destination are roles: an encoder's source is the raw side, a decoder's the JPEG side.
// Functions that take a pointer to the session fail for a null one.
#pragma once

#include <cstdint>
#include <functional>

#include "common/base/memory/memory.h"
#include "common/devices/jpeg/session/jpeg_info.h"
#include "kits/kernel/kernel.h"

struct jpeg_dev_desc_t;
struct jpeg_io_t;
struct jpeg_link_t;
struct jpeg_session_t;

// The directions of a session's mode.
constexpr std::uint32_t JPEG_SESS_MODE_ENCODE = 1;
constexpr std::uint32_t JPEG_SESS_MODE_DECODE = 2;

// The numbers of settings, limits and callbacks, for the functions below that take an `id`.
enum jpeg_setting : int {
#define JPEG_SETTING(name, id) name = id,
#include "common/devices/jpeg/session/jpeg_settings.def"

    JPEG_SESS_NOTIFY_READY = 50,
    JPEG_SESS_NOTIFY_DONE = 51,
    JPEG_SESS_REQ_MORE_SRC = 52,
    JPEG_SESS_REQ_MORE_DST = 53,
    JPEG_SESS_NOTIFY_ERROR = 54,
};

// The bits of a session's error word. "jpeg" is the side of the coded data, "pogo" that of the
// pixels.
enum jpeg_error : std::uint32_t {
    jpeg_err_no_output = 0x2,
    jpeg_err_short_input = 0x4,
    jpeg_err_missing = 0x8,  // a strip or a DMA chain
    jpeg_err_bad_strip = 0x10,
    jpeg_err_bad_mcu = 0x20,
    jpeg_err_encode = 0x40,
    jpeg_err_decode = 0x80,
    jpeg_err_setup = 0x100,  // no memory for a padded copy of the image
    jpeg_err_timeout = 0x200,
    jpeg_err_io = 0x400,
    jpeg_err_jpeg_in = 0x800,
    jpeg_err_jpeg_out = 0x1000,  // never recorded
    jpeg_err_jpeg_range = 0x2000,
    jpeg_err_jpeg_length = 0x4000,
    jpeg_err_pogo = 0x8000,  // never recorded
    jpeg_err_pogo_in = 0x10000,
    jpeg_err_pogo_out = 0x20000,
    jpeg_err_pogo_range = 0x40000,
    jpeg_err_pogo_length = 0x80000,
    jpeg_err_general = 0x100000,  // also a setting or mode that doesn't exist
    jpeg_err_busy = 0x1000000,
};

// --- strips: the rows that the codec works on in one go

struct jpeg_strip_buf_t {
    jpeg_link_t *dma_desc;
    std::uint8_t *buf;
    int length;
    int chains_done;  // DMA chains that are finished
    int total;        // bytes that an encoder has read or written
};

struct jpeg_strip_desc_t {
    int lines;
    int density;                    // bytes a pixel
    int row_width;                  // in pixels
    int input_links, output_links;  // in the DMA chains that were made last
    jpeg_strip_buf_t src, dst;
    struct {
        std::uint8_t *buf;
        int row_width, lines, length;
    } adj;  // the driver's copy of the source, padded to whole MCUs
    int bytes_in, bytes_out;
    bool last;  // the output that is being handed over ends the image
};

// Returns an empty strip, or null when memory is short.
jpeg_strip_desc_t *jpeg_alloc_strip();
// Null, too, unless at least one side has a buffer and a length. The buffers stay the caller's.
jpeg_strip_desc_t *jpeg_create_strip(int row_width, int density, int lines, void *src_buffer,
                                     int src_length, void *dst_buffer, int dst_length);
// The session frees its former strip, owns this one from now on, and takes its height and buffers.
// Returns 1, or 0 for a null pointer.
int jpeg_set_session_strip(jpeg_session_t *session, jpeg_strip_desc_t *strip);
// Frees a strip, and returns how many bytes that were.
int jpeg_cleanup_strip(jpeg_strip_desc_t *strip);

// --- callbacks

struct jpeg_area_t {
    std::uint8_t *buffer;
    int row_pixels;
    int lines;
    int bytes;
};

// Takes the output in the area. Returns it filled with the next buffer, its size and its lines, or
// null to stop.
using jpeg_ready_callback = jpeg_area_t *(*)(jpeg_session_t *, jpeg_area_t *area);
// A buffer has been used up. More input goes into the area if there is one (the software decoder),
// else to jpeg_add_incoming_data(). `last`: the DMA chain has ended, too. Of the results, only
// jpeg_no_more_input means something, and only to the software decoder.
using jpeg_more_callback = int (*)(jpeg_session_t *session, jpeg_area_t *area, bool last);
constexpr int jpeg_no_more_input = -3;
// The result counts only for is_cancelled, where other numbers than 0 mean yes, and for a decoder's
// producer, where they mean that it has started more input.
using jpeg_callback = int (*)(jpeg_session_t *session);
// The data is valid until the hook returns.
using jpeg_data_hook = std::function<void(const void *data, std::uint32_t length)>;

// Callbacks that only log. They return 0 or null.
int jpeg_err_default_cb(jpeg_session_t *session);
int jpeg_need_more_cb(jpeg_session_t *session, jpeg_area_t *area, bool last);
jpeg_area_t *jpeg_buf_ready_cb(jpeg_session_t *session, jpeg_area_t *area);
int jpeg_op_done_cb(jpeg_session_t *session);

// --- the records

struct jpeg_req_t {
    struct side {
        std::uint8_t *buffer;
        int length;
    };

    jpeg_callback producer, consumer;  // see jpeg_io.h
    jpeg_strip_desc_t *strip;
    int width, height;
    side jpeg, raw;                // the coded file and the pixels
    int density, planes, quality;  // density: bytes a pixel
    int packing;                   // kept for clients
    int mcu_height, mcu_width;
    int fill_color;  // kept for clients: the codec pads with white
    bool is_encode;
    int auto_header;  // the codec writes or reads the header itself
    bool update;      // the geometry was set
};

// Bytes of the last DMA chain, and of all. Output is counted only for whole images that are
// encoded.
struct jpeg_progress_t {
    int last_in, total_in;
    int expected_out, last_out, total_out;  // expected: the room that there was
};

struct jpeg_session_t {
    jpeg_req_t setup;
    jpeg_io_t *io;
    jpeg_dev_desc_t *dev;  // while the session holds the codec
    jpeg_info_t info;
    tx_mutex io_lock, settings_lock, progress_lock;
    // By number, from JPEG_SESS_MIN_SRC_BUFFER_LEN on.
    std::array<int, JPEG_SESS_MAX_LINES_PER_STRIP - JPEG_SESS_MIN_SRC_BUFFER_LEN + 1> limits;
    jpeg_progress_t progress;
    int mode;  // its direction, and jpeg_open_wait (jpeg_dev.h) once it had the encoder
    std::uint32_t error;
    int lines_consumed, bytes_generated;
    mlimiter_t *limiter;
    int video_line_padding;  // pixels that are added to each decoded row
    int notification;        // kept for clients

    jpeg_ready_callback notify_ready;
    jpeg_callback notify_error;
    jpeg_more_callback req_more_src, req_more_dst;
    jpeg_callback notify_done;
    jpeg_callback is_cancelled;     // asked while the software decoder has no rows to deliver
    jpeg_data_hook data_out, done;  // of the strip compressor

    bool use_software;  // the library works, not the codec
    void *client;       // the client's own record

    jpeg_req_t::side &source() { return mode & JPEG_SESS_MODE_ENCODE ? setup.raw : setup.jpeg; }
    jpeg_req_t::side &destination()
    {
        return mode & JPEG_SESS_MODE_ENCODE ? setup.jpeg : setup.raw;
    }
};

// --- life cycle

// Creates the semaphores and starts the driver. Once, before any session.
void jpegdrvr_init();
int jpeg_init_hw();  // returns 0

// `mode` is a direction. Null when memory is short. The limiter may be null; it is started until
// the session ends.
jpeg_session_t *jpeg_create_session(mlimiter_t *limiter, std::uint32_t mode);
// Gives a new session its locks, limits and request. jpeg_create_session() calls it.
jpeg_session_t *jpeg_init_session(jpeg_session_t *session);
// Fills in a request's defaults, and the geometry of `info`, if given.
void jpeg_init_req(jpeg_req_t *setup, const jpeg_info_t *info);
// The thread that ran the session calls these, since they give the codec back. They return null, 0
// and 1. The last one keeps the session.
jpeg_session_t *jpeg_destroy_session(jpeg_session_t *session);
int jpeg_close_session(jpeg_session_t *session);
int jpeg_detach_session(jpeg_session_t *session);

struct jpeg_session_deleter {
    void operator()(jpeg_session_t *session) const { jpeg_destroy_session(session); }
};
using jpeg_session_owner = std::unique_ptr<jpeg_session_t, jpeg_session_deleter>;

// A hardware operation holds the semaphore of the session's direction, and the settings lock. The
// last two return 1, or 0 when they fail.
void jpeg_acquire_codec(jpeg_session_t *session);
void jpeg_release_codec(jpeg_session_t *session);
int jpeg_lock_session(jpeg_session_t *session);
int jpeg_unlock_session(jpeg_session_t *session);

// --- settings. Setters return 1 when they have stored the value, else 0.

// Callbacks may be set by number too, as their bus address.
int jpeg_set_session_int(jpeg_session_t *session, int id, int value);
// Returns 0, -1 for a null argument, or jpeg_err_general for a setting that can't be read, such as
// JPEG_SESS_NOTIFY_ERROR.
int jpeg_get_session_int(jpeg_session_t *session, int id, int *out);
// For JPEG_SESS_LINES_CONSUMED and JPEG_SESS_BYTES_GENERATED. Returns the new value, and for other
// settings `delta`.
int jpeg_add_session_int(jpeg_session_t *session, int id, int delta);
// For JPEG_SESS_SRC_BUFFER and JPEG_SESS_DST_BUFFER. Both fail for a session without a direction.
// The setter also changes the buffer of the session's strip.
int jpeg_set_session_buf(jpeg_session_t *session, int id, void *buffer);
std::uint8_t *jpeg_get_session_buf(jpeg_session_t *session, int id);

// Buffer lengths can only be narrowed, and JPEG_SESS_MAX_DMA_BYTES can't be set. A null session
// reads the default; an unknown limit gives -1.
int jpeg_set_session_limit(jpeg_session_t *session, int id, int value);
int jpeg_get_session_limit(jpeg_session_t *session, int id);

// These return 0 only for a null session. `density` is in bytes a pixel. `packing` is only kept for
// clients.
int jpeg_set_image_format(jpeg_session_t *session, int width, int height, int mcu_width,
                          int mcu_height, int density, int packing, int quality);
int jpeg_set_src_buffer(jpeg_session_t *session, void *buffer, int length);
int jpeg_set_dst_buffer(jpeg_session_t *session, void *buffer, int length);
int jpeg_set_notification(jpeg_session_t *session, int value);

// The text may last only until the next call.
const char *str_setting(int id);

// --- errors and progress. These return the error word, which collects bits until it is reset, or
// -1 for a null session.

int jpeg_get_session_error(jpeg_session_t *session);
int jpeg_add_session_err(jpeg_session_t *session, std::uint32_t bits);
int jpeg_reset_session_err(jpeg_session_t *session);
// Each bit in hexadecimal, without blanks between them. The text lasts until the next call.
const char *jpeg_error_text(std::uint32_t bits);

// Logs the session's state, and returns its error word; also in `out_error`, if given.
int jpeg_get_session_status(jpeg_session_t *session, int *out_error);
// Copies the progress to `out`, and returns that. Null for a null argument.
jpeg_progress_t *jpeg_get_session_progress(jpeg_session_t *session, jpeg_progress_t *out);

// --- zeroed memory, for mem_free(). Null when there is none.

void *jpeg_calloc(mlimiter_t *limiter, std::uint32_t size);
// On a cache line, as buffers for the codec must be.
std::uint8_t *jpeg_calloc_aligned(mlimiter_t *limiter, std::uint32_t size);
// For DMA links.
void *jpeg_calloc_uncached(std::uint32_t size);
