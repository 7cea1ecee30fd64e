/*
 * Serves web requests over USB channels, each in a thread of its own. http_usb_serve() stores the
 * channel in its table entry and starts run_server(), which hands one short-lived transport after
 * another to the common connection code. The transport reads and writes through the channel's two
 * functions.
 */
#include "common/network/http/http_usb.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/network/http/connection.h"

namespace {

constexpr std::size_t transfer_size = 4096;
// A host that has been silent for so long has sent all of a request.
constexpr std::uint32_t silence_ticks = 20;
constexpr std::uint32_t retry_ticks = 20;  // without a host, reads may fail at once

class usb_transport final : public transport {
public:
    explicit usb_transport(const http_usb_channel &channel) : channel_{channel} {}

    int receive(std::span<char> buffer, std::uint32_t timeout_ticks) override
    {
        if (was_cancelled_)
            return ended;
        auto size = static_cast<std::uint32_t>(std::min(buffer.size(), transfer_size));
        host_.begin();
        int length = channel_.read(channel_.handle, buffer.data(), size, timeout_ticks);
        host_.end();
        // A negative result counts as 0 bytes; cast as it is, it would become a huge size.
        host_.count_came(static_cast<std::size_t>(std::max(length, 0)));
        // A result of 0 is only a time-out and leaves the transport usable. After a negative one,
        // further calls return at once without touching the channel.
        was_cancelled_ = length < 0;
        return was_cancelled_ ? ended : length;
    }

    bool send(std::string_view data) override
    {
        auto size = static_cast<std::uint32_t>(data.size());
        // write() takes over its buffer, even when it fails. So the caller's data is copied, and
        // the copy isn't freed here.
        auto *copy = static_cast<char *>(mem_malloc_for_dma(mem_system, size));
        if (!copy)
            return false;
        data.copy(copy, size);
        return channel_.write(channel_.handle, copy, size) >= 0;
    }

    void finish() override
    {
        char ignored[transfer_size];
        while (receive(ignored, silence_ticks) > 0) {
        }
    }

    host_wait &host() override { return host_; }
    socket_transport *socket() override { return nullptr; }
    bool was_cancelled() const { return was_cancelled_; }

private:
    const http_usb_channel &channel_;
    host_wait host_{host_stage::after_answer};
    bool was_cancelled_ = false;  // what follows belongs to a new request
};

struct usb_server {
    usb_interface_id interface;
    const char *thread_name;
    http_usb_channel channel;
    tx_thread thread;
};

usb_server servers[] = {
    {usb_id_http, "HTTP USBD Parser"},
    {usb_id_ipp_a, "IPP USBD Parser A"},
    {usb_id_ipp_b, "IPP USBD Parser B"},
    {usb_id_ipp_d, "IPP USBD Parser D"},
};

void run_server(std::uintptr_t argument)
{
    const auto &server = *reinterpret_cast<const usb_server *>(argument);
    SysWaitForInit();
    for (;;) {
        // A new transport for each round drops the mark of a cancelled read, which would otherwise
        // end all later requests too.
        usb_transport line{server.channel};
        http_serve_connection(line);
        if (line.was_cancelled())
            tx_thread_sleep(retry_ticks);
    }
}

}  // namespace

void http_usb_serve(const http_usb_channel &channel)
{
    usb_server *server = std::ranges::find(servers, channel.interface, &usb_server::interface);
    DBG_ASSERT(server != std::end(servers));
    // Must come before the start of the thread, which uses this copy for as long as it runs; the
    // caller's channel may be a temporary.
    server->channel = channel;
    tx_status status = threads_start(server->thread, server->thread_name, run_server,
                                     {.argument = reinterpret_cast<std::uintptr_t>(server)});
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
}
