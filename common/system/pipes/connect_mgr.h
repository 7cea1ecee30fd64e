// connect_mgr.h: the connection manager: it finds out what language arrives on a port's pipe, and
// gives the pipe to the parser of that language.
//
// A port creates a pipe once, and connects it whenever data arrives. Parsers take turns on it until
// no data is left; then the port gets pipe_finished. Data that no parser knows is passed over up to
// the next universal exit language. Pipes that are printed wait for each other; scan pipes don't,
// since their parser tells a second host itself that it is busy.
#pragma once

#include <cstdint>
#include <string_view>

#include "common/system/router/router.h"

// Ends a job in every language.
constexpr std::string_view universal_exit_language = "\033%-12345X";

constexpr std::uint32_t PIPE_ID_COOKIE = 0x8915FDF1;

enum pipe_type : std::uint8_t { e_Print = 0, e_Scan = 1 };

enum pipe_command : int {
    pipe_finished = 1,         // the connection manager has finished with the pipe
    pipe_port_id = 6,          // asks for one of port_id
    pipe_wait_for_writes = 8,  // at most the argument's milliseconds; not 0: some haven't been sent
    e_ResetWrites = 9,         // forgets what wasn't sent yet
    e_Cancel = 13,             // ends a read that waits
    pipe_send_error = 15,      // asks whether the last write failed
    // The port may end the connection if others wait for its place:
    pipe_brings_no_job = 16,      // it has been sending what no parser knows
    pipe_has_sent_commands = 17,  // but no document, this time
};

enum port_id : std::uint8_t {
    port_parallel = 1,
    port_usb = 2,
    port_network = 3,
    port_internal_page = 4,
    port_file = 5,
    port_wifi = 6,
    port_none = 8,
};

// --- for parsers

enum pipe_read_mode : int {
    pipe_read_all = 0,             // waits for the whole length, up to the I/O time-out
    pipe_read_within_timeout = 1,  // waits for any data, up to the I/O time-out
    pipe_read_at_once = 2,
    pipe_read_briefly = 3,  // waits for any data, at most host_pause_ticks
};

struct PrintJobInfo_t;

// What a host has set with PJL. It holds until the end of its job or of the connection. 0 leaves a
// value to the document.
struct pjl_settings {
    std::uint16_t copies = 0;
    std::uint8_t density = 0;
    bool economode = false;
};

struct IOReg {
    std::uint32_t idCookie = PIPE_ID_COOKIE;
    pipe_type type = e_Print;
    // Returns the number of bytes, 0 when none came, or a negative value when none will come.
    int (*read)(IOReg *pipe, void *buffer, std::uint32_t length, int mode) = nullptr;
    // Send an answer, or a notice beside the answers where the port has a way for it. The buffer
    // comes from mem_malloc(), and is the pipe's from now on. Return the length, or a negative
    // value.
    int (*write)(IOReg *pipe, void *buffer, std::uint32_t length) = nullptr;
    int (*write_status)(IOReg *pipe, void *buffer, std::uint32_t length) = nullptr;
    // Passes a pipe_command to the port.
    int (*control)(IOReg *pipe, int command, void *argument) = nullptr;
    // Of a port that follows its print jobs: see common/pages/job/print_job_info.h.
    PrintJobInfo_t *job_info = nullptr;
    pjl_settings pjl;
    bool had_document = false;  // since a parser got the pipe
    // The job was found in the middle of another one's data, and may be part of a picture. It gets
    // no service access.
    bool may_be_content = false;
};

// Puts bytes back before the data that wasn't read yet.
void agPipeRewind(IOReg *pipe, const void *bytes, std::uint32_t count);

// Like write(), but gives a host that doesn't read host_pause_ticks only.
int pipe_write_briefly(IOReg *pipe, void *buffer, std::uint32_t length);

// --- how long a host may be silent. Whoever waits for a host's data asks here.

// What counts as a pause. A host that just answers or goes on is quicker.
constexpr std::uint32_t host_pause_ticks = 50;
// Stands for the I/O time-out, which is a setting: 15 s by default.
constexpr std::uint32_t host_io_timeout = 0;
constexpr std::uint32_t host_never = 0xFFFFFFFF;

enum class host_stage : std::uint8_t {
    before_document,   // its job or its request is still without one
    unknown_language,  // too few bytes have come to tell
    in_document,       // more has to come
    may_go_on,         // what has come may be all
    after_document,    // it was all, but another may follow at once
    scanning,          // it mostly listens, and its parser gives it up earlier
    // Here the time runs while the host sends, from the first of these data on:
    sending_commands,  // without a document
    sending_nonsense,  // which no parser knows
};

struct host_patience {
    std::uint32_t alone;   // ticks, while nobody else wants the printer
    std::uint32_t wanted;  // when somebody does
};

constexpr host_patience host_patience_table[] = {
    /* before_document  */ {30'000, 1000},
    /* unknown_language */ {host_io_timeout, host_io_timeout},
    /* in_document      */ {30'000, host_io_timeout},
    /* may_go_on        */ {host_io_timeout, host_io_timeout},
    /* after_document   */ {host_pause_ticks, host_pause_ticks},
    /* scanning         */ {13'000, 13'000},
    /* sending_commands */ {host_never, host_io_timeout},
    /* sending_nonsense */ {host_never, 200},
};

// The table's line, with the I/O time-out as it is set.
host_patience connmgr_patience(host_stage stage);
// Whether a host that has sent nothing since that tick is to be given up.
bool connmgr_gives_up_host(host_stage stage, std::uint32_t silent_since);
std::uint32_t pipe_io_timeout_ticks();

// The texts are not copied.
struct connmgr_parser_reg_t {
    MODULE_ID ParserModuleID;   // gets MSG_START_PARSE with the pipe in param3
    const char *CompareString;  // what the data begins with; null: only chosen by its name
    std::uint32_t CmpStringSize;
    const char *ParseString;  // the name of the language
    pipe_type PipeType;
    // Whether data that begins with the signature does so not just by chance. It gets at least 64
    // bytes, or all that the host sent at once. Null: long signatures count, short ones don't.
    bool (*is_document)(std::string_view data) = nullptr;
};
int connmgr_register_parser(const connmgr_parser_reg_t *parser);

// The parser has finished with the pipe. Another gets it when data is left. The result is for the
// log: what the parser didn't want, it puts back.
void connmgr_end_parse(IOReg *pipe, int result);

// Selects the parser of that language for the pipe after connmgr_end_parse(). Returns 0, or -1 when
// there is none.
int connmgr_select_language(IOReg *pipe, const char *name);

// Has the data up to the next universal exit language dropped after connmgr_end_parse().
void connmgr_pass_over(IOReg *pipe);

// Whether the data begins with the signature of a parser for this pipe.
bool connmgr_knows_signature(const IOReg *pipe, std::string_view data);

// Over USB nothing tells that a program was stopped in the middle of its job. But the next job
// begins with a packet of its own. Returns where such a packet lies in data that begins with one,
// or npos. The first `ignored` packets don't count.
std::size_t connmgr_find_new_job(IOReg *pipe, std::string_view data, unsigned ignored);

// Where the pipe that is being parsed comes from: the newest one, if there are several.
port_id connmgr_get_current_port();

// --- for ports

// What a port's read() may answer when no data came in time, beside 0.
constexpr int port_timed_out = -3;

// Each operation gets the context. One that a port doesn't have is null.
struct connmgr_port_t {
    // Waits at most `timeout` ticks. Returns the number of bytes, 0 when none are there yet, or a
    // negative value at the end.
    int (*read)(void *context, void *buffer, std::uint32_t length, std::uint32_t timeout);
    // Free the buffer when it is sent, or can't be within `timeout` ticks. Return the length, or a
    // negative value.
    int (*write)(void *context, void *buffer, std::uint32_t length, std::uint32_t timeout);
    int (*write_status)(void *context, void *buffer, std::uint32_t length, std::uint32_t timeout);
    int (*ioctl)(void *context, int command, void *argument);
    void *context;
    pipe_type type;
};

IOReg *connmgr_create_pipe(const connmgr_port_t *port);
// Frees a pipe that isn't in use: returns 1, or 0 when it is, or is unknown. A port may call this
// when it gets pipe_finished.
int connmgr_unregister_pipe(IOReg *pipe);

// There is data in the pipe. Returns 0 when the connection manager was told.
int PipeConnect(IOReg *pipe, bool detect_gzip);

// --- for others who want the printer. They and the pipes that wait make it `wanted`.

// `has_waiting_jobs` is asked while a host pauses. It must not wait, and needs no lock to look at
// memory, since nothing preempts it meanwhile.
void connmgr_register_queue(bool (*has_waiting_jobs)());
// Somebody has asked for the printer in vain, and may come again.
void connmgr_want_printer();

void connect_mgr_init();
