// channel_fixture.h: for tests that count memory and threads.
#pragma once

#include <algorithm>
#include <functional>

#include <gtest/gtest.h>

#include "common/services/channels/net_io.h"
#include "kits/kernel/kernel.h"

inline unsigned thread_count()
{
    unsigned count = 1;
    tx_thread *first = tx_thread_created_ring();
    for (tx_thread *thread = first->created_next; thread != first; thread = thread->created_next)
        ++count;
    return count;
}

// From its first job on, a channel keeps its buffers and its last job's record. That is no leak, so
// each gets a job before memory is counted; idle sessions occupy those before it.
inline void use_every_print_channel(const std::function<void()> &print_one)
{
    static constexpr net_io_func_table idle{nullptr, [](net_io_session_event_t, void *) {}};
    net_io_session *sessions[4];
    for (net_io_session *&session : sessions) {
        print_one();
        ASSERT_EQ(net_io_open(e_Print, &idle, nullptr, &session), NET_IO_OK);
    }
    std::ranges::for_each(sessions, net_io_close);
}
