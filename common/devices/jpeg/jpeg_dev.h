// jpeg_dev.h: the codec as two devices, encoder and decoder, of which one can be open at a time.
// The thread that opens a device closes it.
#pragma once

#include <span>

#include "common/devices/jpeg/session/jpeg_session.h"

// Must be added to the direction in a mode for jpeg_open(), which opens no device without it:
//     jpeg_open(JPEG_SESS_MODE_DECODE | jpeg_open_wait)
// Only bit 3 counts. What bit 2 was for isn't known.
constexpr std::uint32_t jpeg_open_wait = 0xC;

// Bits of a device's `events`, by which the interrupt handler wakes the thread that runs the codec.
// "jpeg" is the side of the coded data, "pogo" that of the pixels. The handler never sets the four
// errors of the JPEG side, from jpeg_ev_jpeg_in_error to jpeg_ev_jpeg_length.
enum jpeg_event : std::uint32_t {
    jpeg_ev_decoded = 0x2,
    jpeg_ev_encoded = 0x4,
    jpeg_ev_jpeg_in = 0x8,  // these four: a DMA chain is finished
    jpeg_ev_jpeg_out = 0x10,
    jpeg_ev_pogo_in = 0x20,
    jpeg_ev_pogo_out = 0x40,
    jpeg_ev_non_eoi = 0x80,  // the core has stopped before the end of the image
    jpeg_ev_eoi = 0x100,     // the image has ended
    jpeg_ev_core_error = 0x400,
    jpeg_ev_jpeg_in_error = 0x800,
    jpeg_ev_jpeg_out_error = 0x1000,
    jpeg_ev_jpeg_range = 0x2000,
    jpeg_ev_jpeg_length = 0x4000,
    jpeg_ev_pogo_not_owned = 0x8000,  // the engine met a link that wasn't armed
    jpeg_ev_pogo_in_error = 0x10000,
    jpeg_ev_pogo_out_error = 0x20000,
    jpeg_ev_pogo_range = 0x40000,  // a link, or its buffer, is out of the engine's range
    jpeg_ev_pogo_length = 0x80000,
};

struct jpeg_dev_desc_t {
    struct {
        std::uint32_t _idma, _odma;  // the UDMA engines of input and output
        std::uint32_t _icor, _ocor;  // and their DMA cores
        std::uint32_t _pogo;         // the formatter
    } reg;                           // the addresses of its registers
    std::uint32_t capability;        // JPEG_SESS_MODE_ENCODE or JPEG_SESS_MODE_DECODE
    const char *name;
    const char *events_name;
    // For a finished input and output chain. They return whether another was started.
    bool (*in_cb)(jpeg_session_t &session);
    bool (*out_cb)(jpeg_session_t &session);

    int status;         // always 0: only log lines name it
    std::uint32_t err;  // the error word of its last run
    bool driver_open;
    tx_mutex lock;  // held by the thread that has the device open
    char lock_name[32];
    tx_event_flags events;  // bits of jpeg_event
};

// Returns 0. Later calls do nothing.
int jpeg_hw_init();

// Waits until the codec is free. Null for a wrong mode, and when the calling thread itself has a
// device open.
jpeg_dev_desc_t *jpeg_open(std::uint32_t mode);
// Stops the codec. Does nothing to a closed device. Returns 0, or -1 for null.
int jpeg_hw_close(jpeg_dev_desc_t *dev);
// Only logs. Returns 0.
int jpeg_dev_close(jpeg_dev_desc_t *dev);
// By the two direction bits of a mode; null unless just one is set.
jpeg_dev_desc_t *jpeg_get_dev_desc(std::uint32_t which);
jpeg_dev_desc_t *jpeg_get_decoder_desc();
const char *jpeg_dev_name(const jpeg_dev_desc_t *dev);

// Gives the session an open device. Returns the one that it had before, if any.
jpeg_dev_desc_t *jpeg_attach_dev(jpeg_session_t *session, jpeg_dev_desc_t *dev);
// Close the session's device, if it has one. The first always returns 0, and the second -1.
int jpeg_detach_dev(jpeg_session_t *session);
int jpeg_hw_idle(jpeg_session_t *session);
// Only logs, and gives -1 as the status. Returns 0, or -1 without a session.
int jpeg_get_dev_status(jpeg_session_t *session, int *status);

// --- for encoder and decoder

// Events that end a run, and what they add to the session's error word.
struct jpeg_failure {
    std::uint32_t events;
    std::uint32_t errors;
    const char *log;  // a format, which gets the events
};
// Logs and records those that are among the events. Returns whether there is one.
bool jpeg_record_failures(jpeg_session_t &session, std::span<const jpeg_failure> failures,
                          std::uint32_t events);

// Resets the core. Does nothing for null.
void jpeg_reset_hw(jpeg_dev_desc_t *dev);
// Has the core write or read the file's header itself. That takes a reset of its own.
void jpeg_select_auto_header(jpeg_dev_desc_t &dev);
// Drops the chain of a busy engine.
void jpeg_reset_hw_dma(std::uint32_t udma);
// Stops core and engines, and masks their interrupts.
void jpeg_stop_hw(jpeg_dev_desc_t &dev);
// For the command "jpeg reset". They have no effect, since they name no device to jpeg_reset_hw().
void jpeg_hw_reset_hard();
void jpeg_hw_reset_soft();

// The bytes of coded data that the encoder's output chain has written.
std::uint32_t jpeg_dev_output_count(const jpeg_dev_desc_t &dev);

// Programs the image's planes, size and sampling.
void jpeg_load_frame(const jpeg_info_t &info, int width, int height);
// Programs the Huffman and quantisation tables of `info`, which component uses which, and the
// restart interval.
void jpeg_load_tables(const jpeg_info_t &info);
// Gives `info` the standard tables for the quality of its request, and loads them. Returns 1.
int jpeg_setup_huffman_hw(jpeg_info_t &info);
