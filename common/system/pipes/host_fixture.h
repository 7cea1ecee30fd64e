// host_fixture.h: a host at the far end of a pipe.
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>

#include "common/base/memory/memory.h"
#include "common/system/pipes/connect_mgr.h"
#include "kits/kernel/kernel.h"

inline const std::string exit_language{universal_exit_language};

// A host that has sent some data already, and a port that delivers it in pieces.
struct host {
    explicit host(std::string data, port_id id = port_usb, pipe_type type = e_Print)
        : data{std::move(data)}, id{id}
    {
        connmgr_port_t port{
            .read = read, .write = write, .ioctl = control, .context = this, .type = type};
        pipe = connmgr_create_pipe(&port);
    }

    static int read(void *context, void *buffer, std::uint32_t length, std::uint32_t)
    {
        host &self = *static_cast<host *>(context);
        if (self.is_endless) {
            std::memset(buffer, '\033', length);
            return static_cast<int>(length);
        }
        if (self.data.empty() && self.has_left)
            return -1;
        if (tx_time_get() < self.silent_until)
            return 0;
        self.silent_until = tx_time_get() + self.pause_ticks;
        std::size_t count =
            self.data.copy(static_cast<char *>(buffer), std::min(length, self.piece));
        self.data.erase(0, count);
        return static_cast<int>(count);
    }

    static int write(void *context, void *buffer, std::uint32_t length, std::uint32_t)
    {
        host &self = *static_cast<host *>(context);
        const bool is_taken = self.unsent_bytes <= self.most_unsent_bytes;
        if (is_taken) {
            self.answer.append(static_cast<char *>(buffer), length);
            self.unsent_bytes += length;
        }
        mem_free(buffer);
        return is_taken ? static_cast<int>(length) : -1;
    }

    static int control(void *context, int command, void *argument)
    {
        host &self = *static_cast<host *>(context);
        if (command == pipe_wait_for_writes && self.takes_nothing) {
            tx_thread_sleep(reinterpret_cast<std::uintptr_t>(argument) / TX_MSEC_PER_TICK);
            return 1;
        }
        if (command == pipe_wait_for_writes)
            self.unsent_bytes = 0;
        if (command == pipe_finished) {
            ++self.closed;
            if (self.when_closed)
                self.when_closed();
        }
        return command == pipe_port_id ? self.id : 0;
    }

    std::string data;
    port_id id;
    std::uint32_t piece = 4096;      // the most bytes that a read gives
    std::uint32_t pause_ticks = 0;   // after each piece
    std::uint32_t silent_until = 0;  // in ticks since the start
    bool has_left = true;            // reads behind the data find the end, not just nothing
    bool is_endless = false;         // sends escape characters in place of the data
    bool takes_nothing = false;      // waits for writes end with their time-out
    std::string answer;              // what was written to it
    std::size_t unsent_bytes = 0;    // until somebody waits for writes
    std::size_t most_unsent_bytes = SIZE_MAX;  // with more, writes fail
    int closed = 0;                            // how often the pipe was finished
    std::function<void()> when_closed;
    IOReg *pipe;
};
