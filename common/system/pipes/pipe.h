// pipe.h: the inside of a pipe: bytes come from the port, are inflated if they are compressed, and
// wait here when somebody has looked at them or put them back.
//
// One thread at a time reads: the connection manager's, or that of the parser which has the pipe.
#pragma once

#include <string_view>

#include "common/base/memory/memory.h"
#include "common/system/pipes/connect_mgr.h"

class byte_store {
public:
    byte_store() = default;
    ~byte_store() { mem_free(memory_); }
    byte_store(const byte_store &) = delete;
    byte_store &operator=(const byte_store &) = delete;

    std::string_view view() const { return {memory_ + first_, last_ - first_}; }
    // Return false when memory is short, and change nothing.
    bool put_before(const void *bytes, std::uint32_t count);
    bool put_after(const void *bytes, std::uint32_t count);
    // Both remove bytes from the beginning. The first returns how many it has copied.
    std::uint32_t take(void *buffer, std::uint32_t length);
    void drop(std::size_t count) { first_ += static_cast<std::uint32_t>(count); }
    void clear() { first_ = last_; }
    // Like clear(), and frees the memory if it has grown past the look-ahead.
    void reset();
    // Makes room for so many bytes before and after those it has. Returns false when memory is
    // short.
    bool make_room(std::uint32_t before, std::uint32_t after);

private:
    char *memory_ = nullptr;
    std::uint32_t capacity_ = 0;
    std::uint32_t first_ = 0;
    std::uint32_t last_ = 0;
};

struct gzip_stream;

struct connmgr_pipe : IOReg {
    explicit connmgr_pipe(const connmgr_port_t &port);
    ~connmgr_pipe();

    connmgr_port_t port;
    bool finds_gzip = false;      // as the port wants it
    byte_store held;              // what readers get first, inflated if it was compressed
    gzip_stream *gzip = nullptr;  // while the port's data is compressed
    byte_store early;      // came from the port already, and isn't inflated yet, or needn't be
    bool damaged = false;  // nothing that makes sense will come
    std::uint32_t position = 0;   // how many bytes the parser has read, less what it put back
    std::size_t newest_size = 0;  // of the data that came last
};

constexpr std::uint32_t pipe_look_ahead = 1024;

// Adds what the port has at this moment to what is held, up to the look-ahead. Returns the number
// of bytes, 0 when there are none, or a negative value when none will come.
int pipe_look(connmgr_pipe &pipe);

// Inflates the pipe's data, starting with the bytes held. Returns false when memory is short.
bool pipe_inflate(connmgr_pipe &pipe);

// Stops inflating after damaged data; the rest is passed on unchanged.
void pipe_recover(connmgr_pipe &pipe);
