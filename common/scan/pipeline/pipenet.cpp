#include "common/scan/pipeline/pipenet.h"

#include <algorithm>
#include <utility>

#include "common/base/threads/posix_ostools.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/enhancement/piemux.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/support/scanlog.h"
#include "kits/kernel/guards.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::uint32_t SMSG_PIERNET_DATA = 300;  // param3: the icebuf
constexpr std::uint32_t SMSG_PIERNET_SHORT =
    301;  // the stream ended early; param3: an icebuf to free

constexpr std::uint16_t first_port = 50420;
constexpr int buffers_per_channel = 6;
constexpr int poll_ms = 20;
constexpr int priority = 15;

struct net_channel {
    int listener = -1, socket = -1;
    std::uint32_t rows_left = 0;
    ATLISTENTRY empties{};
    icebuf *filling = nullptr;
    std::uint32_t filled_bytes = 0;
};

struct {
    tx_mutex lock{.name = "pipenet"};  // of the lists, which the scan task fills
    net_channel channels[PIE_RDMA_NUM_CHANNELS];
    std::size_t count = 0;  // of open channels, which are always the first ones
    px_thread *thread = nullptr;
    volatile bool stop = false;  // tells the thread to end
} net;

std::span<net_channel> open_channels()
{
    return std::span{net.channels}.first(net.count);
}

void post(std::uint32_t type, icebuf *buffer)
{
    scantask_msg_send({.msgType = type, .param3 = buffer}, scos_wait_forever);
}

// --- the thread

// Takes an empty buffer when the channel has none to fill. Does nothing after the last row.
void provide_buffer(net_channel &ch)
{
    if (ch.filling || ch.rows_left == 0)
        return;
    mutex_guard guard{net.lock};
    ch.filling = icebuf_pop(ch.empties);
    ch.filled_bytes = 0;
    if (ch.filling)
        ch.filling->num_rows = std::min(ch.filling->max_rows, ch.rows_left);
}

void finish_buffer(net_channel &ch)
{
    icebuf *buffer = std::exchange(ch.filling, nullptr);
    cpu_dcache_clean_range(buffer->data, buffer->datalen);
    ch.rows_left -= buffer->num_rows;
    post(SMSG_PIERNET_DATA, buffer);
}

void receive(net_channel &ch)
{
    const std::uint32_t wanted = ch.filling->num_rows * ch.filling->bytes_per_row;
    const int received = tfRecv(ch.socket, ch.filling->data + ch.filled_bytes,
                                static_cast<int>(wanted - ch.filled_bytes), TM_MSG_DONTWAIT);
    if (received > 0) {
        ch.filled_bytes += static_cast<std::uint32_t>(received);
        if (ch.filled_bytes == wanted)
            finish_buffer(ch);
    } else if (received == 0 || tfGetSocketError(ch.socket) != TM_EWOULDBLOCK) {
        scanlog_print1("early close of piernet! channel=%d socket=%d pending_rows=%d\n",
                       ch.filling->channel, ch.socket, ch.rows_left);
        ch.rows_left = 0;
        post(SMSG_PIERNET_SHORT, std::exchange(ch.filling, nullptr));
    }
}

void *pienet_task(void *)
{
    const auto is_busy = [](const net_channel &ch) { return ch.rows_left > 0; };
    while (!net.stop && std::ranges::any_of(open_channels(), is_busy)) {
        tm_fd_set readable;
        for (net_channel &ch : open_channels()) {
            if (ch.socket == -1) {
                readable.set(static_cast<std::size_t>(ch.listener));
                continue;
            }
            provide_buffer(ch);
            if (ch.filling)
                readable.set(static_cast<std::size_t>(ch.socket));
        }
        if (readable.none()) {
            tx_thread_sleep(1);
            continue;
        }
        if (tfSelect(&readable, nullptr, poll_ms) <= 0)
            continue;
        for (net_channel &ch : open_channels()) {
            if (ch.socket == -1 && readable.test(static_cast<std::size_t>(ch.listener)))
                ch.socket = tfAccept(ch.listener);
            else if (ch.socket != -1 && ch.filling &&
                     readable.test(static_cast<std::size_t>(ch.socket)))
                receive(ch);
        }
    }
    scanlog_print2("%s all sockets done\n", __func__);
    return nullptr;
}

// --- the scan task

bool listen(std::uint8_t channel)
{
    const int socket = tfSocket(TM_AF_INET, TM_SOCK_STREAM);
    net.channels[channel].listener = socket;
    if (socket != -1 &&
        tfBind(socket, {.port = static_cast<std::uint16_t>(first_port + channel)}) == 0 &&
        tfListen(socket, 1) == 0)
        return true;
    scanlog_print1("PIE: failed to open network for reading. Cannot run test.\n");
    return false;
}

bool add_buffers(std::uint8_t channel, std::uint32_t rows_per_buffer, std::uint32_t bytes_per_row)
{
    for (int i = 0; i < buffers_per_channel; ++i) {
        icebuf *buffer = icebuf_new_with_data(rows_per_buffer, bytes_per_row, ICEBUF_NETWORK);
        if (!buffer) {
            scanlog_print1("pipenet channel %d out of memory at %d of %d\n", channel, i,
                           buffers_per_channel);
            return i > 0;
        }
        icebuf_map(*buffer);
        buffer->channel = channel;
        icebuf_append(net.channels[channel].empties, buffer);
    }
    return true;
}

void close(int &socket)
{
    if (socket != -1)
        tfClose(std::exchange(socket, -1));
}

}  // namespace

SCANERR pipenet_open(std::span<const std::uint8_t> channels, std::uint32_t rows,
                     std::uint32_t rows_per_buffer, std::uint32_t bytes_per_row)
{
    scanlog_print2("pipenet_multichannel_open rows_in=%d bpr=%d rpb=%d bpc=%d\n", rows,
                   bytes_per_row, rows_per_buffer, buffers_per_channel);
    net.count = channels.size();
    net.stop = false;
    for (net_channel &ch : open_channels()) {
        ch = {.rows_left = rows};
        ATInitList(&ch.empties);
    }
    for (std::uint8_t channel : channels) {
        if (!listen(channel))
            return SCANERR_NO_ENTRY;
        if (!add_buffers(channel, rows_per_buffer, bytes_per_row))
            return SCANERR_OUT_OF_MEMORY;
    }
    posix_create_thread(&net.thread, pienet_task, nullptr, "PIENET Task", posix_usual_stack_size,
                        priority);
    return SCANERR_NONE;
}

void pipenet_stop()
{
    net.stop = true;
    if (net.thread)
        px_thread_join(std::exchange(net.thread, nullptr), nullptr);
}

void pipenet_close()
{
    pipenet_stop();
    for (net_channel &ch : open_channels()) {
        close(ch.socket);
        close(ch.listener);
        if (ch.filling)
            icebuf_free(ch.filling);
        icebuf_free_all(ch.empties);
    }
    net.count = 0;
}

bool pipenet_handle(const scan_msg_t &message)
{
    if (message.msgType == SMSG_PIERNET_DATA) {
        auto *buffer = static_cast<icebuf *>(message.param3);
        scanlog_print3("pie rnet buf=%p channel=%d data=%p num_rows=%ld max_rows=%ld\n", buffer,
                       buffer->channel, buffer->data, buffer->num_rows, buffer->max_rows);
        piemux_add_ready(buffer->channel, buffer);
        return true;
    }
    if (message.msgType != SMSG_PIERNET_SHORT)
        return false;
    pipenet_discard(message);
    scanlib_cancel_self();
    return true;
}

bool pipenet_discard(const scan_msg_t &message)
{
    if (message.msgType != SMSG_PIERNET_DATA && message.msgType != SMSG_PIERNET_SHORT)
        return false;
    auto *buffer = static_cast<icebuf *>(message.param3);
    icebuf_free(buffer);
    return true;
}

void pipenet_return(icebuf *&buffer)
{
    mutex_guard guard{net.lock};
    buffer->num_rows = 0;
    ATLISTENTRY &empties = net.channels[buffer->channel].empties;
    icebuf_append(empties, std::exchange(buffer, nullptr));
}
