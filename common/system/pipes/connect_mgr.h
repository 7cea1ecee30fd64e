// connect_mgr.h: the connection manager: it finds out what language arrives on a port's pipe, and
// gives the pipe to the parser of that language.
//
// A port creates a pipe once, and connects it whenever data arrives. Parsers take turns on it until
// no data is left; then the port gets pipe_finished. Data that no parser knows is passed over: see
// language_search.h. Pipes that are printed wait for each other: see printer_turns.h. Those with
// commands don't wait, nor do scan pipes, since their parser tells a second host itself that it is
// busy.
#pragma once

#include <cstdint>
#include <string_view>

#include "common/system/pipes/host_patience.h"
#include "common/system/router/router.h"

// Ends a job in every language.
constexpr std::string_view universal_exit_language = "\033%-12345X";

constexpr std::uint32_t PIPE_ID_COOKIE = 0x8915FDF1;

enum pipe_type : std::uint8_t { e_Print = 0, e_Scan = 1 };

enum pipe_command : int {
    pipe_finished = 1,         // the connection manager has finished with the pipe
    pipe_port_id = 6,          // asks for one of port_id
    pipe_wait_for_writes = 8,  // waits `argument` milliseconds at most; 0 when all is sent
    e_ResetWrites = 9,         // forgets what wasn't sent yet
    e_Cancel = 13,             // ends a read that waits
    pipe_send_error = 15,      // 1 when the last write to a network host failed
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

// What a host has set with PJL for its job. It lasts until EOJ, a pause behind the document, or the
// end of the connection.
struct pjl_job {
    // 0 leaves a value to the document.
    std::uint16_t copies = 0;
    std::uint8_t density = 0;
    bool economode = false;
    bool document_is_due = false;  // PJL has announced it, and it hasn't come yet
};

struct registered_parser;

// What a parser says about the pipe. It is empty when the parser gets the pipe, and nobody else
// looks at it before connmgr_end_parse().
struct parse_report {
    const registered_parser *next_parser = nullptr;  // see connmgr_select_language()
    bool passes_over = false;                        // see connmgr_pass_over()
    bool had_document = false;
    bool had_page = false;
    // The host was silent for too long, so the pipe finishes. But behind a whole page it has lost
    // only its turn: its next page becomes a document with `start_of_next` before it.
    bool host_was_silent = false;
    std::string_view start_of_next;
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
    // Passes a pipe_command to the port, and returns the port's answer.
    int (*control)(IOReg *pipe, int command, void *argument) = nullptr;
    // Set by ports that follow their print jobs: see common/pages/job/print_job_info.h.
    PrintJobInfo_t *job_info = nullptr;
    host_wait host;  // how long the printer has waited for the host
    // Other hosts wait until the pipe has finished, and not only for its documents. The port says
    // so before it connects the pipe.
    bool holds_up_others = false;
    pjl_job pjl;
    parse_report report;
    // The job was found in the middle of another one's data, and may be part of a picture. It gets
    // no service access.
    bool may_be_content = false;
};

// Puts bytes back before the data that wasn't read yet.
void agPipeRewind(IOReg *pipe, const void *bytes, std::uint32_t count);

// Like write(), but gives a host that doesn't read host_pause_ticks only.
int pipe_write_briefly(IOReg *pipe, void *buffer, std::uint32_t length);

// Waits until the host has taken all that was written. Returns false when the time is over.
bool pipe_wait_until_sent(IOReg *pipe, std::uint32_t longest_ms);

// A language and its parser. The texts are not copied.
struct connmgr_parser_reg_t {
    MODULE_ID ParserModuleID;   // gets MSG_START_PARSE with the pipe in param3
    const char *CompareString;  // what the data begins with; null: only chosen by its name
    std::uint32_t CmpStringSize;
    const char *ParseString;  // the name of the language
    pipe_type PipeType;
    // Whether data that begins with the signature does so not just by chance. It gets at least 64
    // bytes, or all that the host sent at once. Null: long signatures count, short ones don't.
    bool (*is_document)(std::string_view data) = nullptr;
    // Of a parser for commands: whether all of the next one has come. They need no printer, so they
    // are carried out while others print. Their parser waits for a host only while it reads data
    // that follows a command.
    bool (*has_command)(std::string_view data) = nullptr;
};
// Returns 0, or -1 when memory is short.
int connmgr_register_parser(const connmgr_parser_reg_t *parser);

// The parser has finished with the pipe. Another gets it when data is left. The result is for the
// log: what the parser didn't want, it puts back.
void connmgr_end_parse(IOReg *pipe, int result);

// Selects the parser of that language for the pipe after connmgr_end_parse(). Returns 0, or -1 when
// there is none.
int connmgr_select_language(IOReg *pipe, const char *name);

// The host has ended its job with EOJ. Others print now, unless what follows may belong to it.
void connmgr_end_job(IOReg *pipe);

// Has the data up to the next universal exit language dropped after connmgr_end_parse().
void connmgr_pass_over(IOReg *pipe);

// Whether the pipe comes from a host on the network, by cable or Wi-Fi.
bool connmgr_is_on_network(IOReg *pipe);

// What the pipe's host is to do next when all of its data may have come.
host_stage connmgr_stage_at_end(IOReg *pipe);

// Whether the data begins with the signature of a parser for this pipe.
bool connmgr_knows_signature(const IOReg *pipe, std::string_view data);

// Over USB nothing tells that a program was stopped in the middle of its job. But the next job
// begins with a packet of its own. Returns where such a packet lies in data that begins with one,
// or npos. The first `ignored` packets don't count.
std::size_t connmgr_find_new_job(IOReg *pipe, std::string_view data, unsigned ignored);

// Where the pipe that is being parsed comes from. If there are several, it is the one that prints,
// or else the newest.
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

// The record is copied. Never returns null.
IOReg *connmgr_create_pipe(const connmgr_port_t *port);
// Frees a pipe that isn't in use: returns 1, or 0 when it is, or is unknown. A port may call this
// when it gets pipe_finished.
int connmgr_unregister_pipe(IOReg *pipe);

// There is data in the pipe. With `detect_gzip` it is inflated where it begins like a gzip file.
// Returns 0 when the connection manager was told.
int PipeConnect(IOReg *pipe, bool detect_gzip);

void connect_mgr_init();
