// connect_mgr.h: the connection manager: it finds out what language arrives on a port's pipe, and
// gives the pipe to the parser of that language.
#pragma once

#include <cstdint>

#include "common/system/router.h"

constexpr std::uint32_t PIPE_ID_COOKIE = 0x8915FDF1;

enum pipe_type : std::uint8_t { e_Print = 0 };

enum pipe_read_mode : int {
    pipe_read_within_timeout = 1,  // waits for data up to the port's time-out
    pipe_read_briefly = 3,         // waits half a second at most
};

// --- for parsers

struct IOReg {
    std::uint32_t idCookie = PIPE_ID_COOKIE;
    // Returns the number of bytes as soon as there are any, or 0 or a negative value when none
    // came.
    int (*read)(IOReg *pipe, void *buffer, std::uint32_t length, int mode) = nullptr;
    // Sends an answer. The buffer comes from mem_malloc() and is the pipe's from now on.
    int (*write)(IOReg *pipe, void *buffer, std::uint32_t length) = nullptr;
};

// Puts bytes back before the data that wasn't read yet.
void agPipeRewind(IOReg *pipe, const void *bytes, std::uint32_t count);

struct connmgr_parser_reg_t {
    MODULE_ID ParserModuleID;   // gets MSG_START_PARSE with the pipe, and answers MSG_END_PARSE
    const char *CompareString;  // what the data begins with
    std::uint32_t CmpStringSize;
    const char *ParseString;  // the name of the language
    pipe_type PipeType;
};
int connmgr_register_parser(const connmgr_parser_reg_t *parser);

// --- for ports

enum pipe_command : int {
    pipe_finished = 1,  // the connection manager has finished with the pipe
    pipe_port_id = 6,   // asks for one of port_id
};

enum port_id : int { port_internal_page = 4, port_file = 5 };

// Each operation gets the context.
struct connmgr_port_t {
    // Returns the number of bytes, 0 when none are there yet, or a negative value at the end.
    int (*read)(void *context, void *buffer, std::uint32_t length, std::uint32_t timeout);
    // Frees the buffer when it is sent. Returns the length.
    int (*write)(void *context, void *buffer, std::uint32_t length);
    int (*ioctl)(void *context, int command, void *argument);
    void *context;
    pipe_type type;
};

IOReg *connmgr_create_pipe(const connmgr_port_t *port);
// There is data in the pipe. Returns 0 when the connection manager was told.
int PipeConnect(IOReg *pipe, bool detect_gzip);
