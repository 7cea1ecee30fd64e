#include "common/scan/pipeline/pipe_tap.h"

#include <utility>

#include "common/base/debug/dbg.h"
#include "common/scan/pipeline/pipe_parts.h"
#include "common/scan/support/scanlog.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::uint16_t first_port = 50210;
constexpr int patience_ms = 30'000;

struct {
    std::uint32_t address = 0;
    pipe_tap selected = PIPETAP_NONE;
    pipe_tap open = PIPETAP_NONE;  // whose rows the running scan sends
    int sockets[pipe_most_channels] = {-1, -1, -1, -1, -1, -1};
} sink;

void report_error(int socket, const char *operation)
{
    scanlog_print1("SCAN: %s failed: %d\n", operation, tfGetSocketError(socket));
}

void close_channel(std::uint8_t channel)
{
    if (const int socket = std::exchange(sink.sockets[channel], -1); socket != -1)
        tfAbort(socket);
}

bool open_channel(std::uint8_t channel)
{
    const auto port = static_cast<std::uint16_t>(first_port + channel);
    scanlog_print2("SCAN: open socket to %#lx:%d for channel %d\n", sink.address, port, channel);
    const int socket = tfSocket(TM_AF_INET, TM_SOCK_STREAM);
    if (socket == -1) {
        report_error(socket, "socket()");
        return false;
    }
    tfSetSockOpt(socket, TM_SO_SNDTIMEO, patience_ms);
    if (tfConnect(socket, {.ipv4 = sink.address, .port = port}) != 0) {
        report_error(socket, "connect()");
        tfClose(socket);
        return false;
    }
    scanlog_print2("SCAN: debug net socket %d opened\n", socket);
    sink.sockets[channel] = socket;
    return true;
}

void send(std::uint8_t channel, const void *data, std::uint32_t length)
{
    const int socket = sink.sockets[channel];
    if (socket == -1 || length == 0)
        return;
    if (tfSend(socket, data, static_cast<int>(length)) == static_cast<int>(length))
        return;
    report_error(socket, "send()");
    close_channel(channel);
}

void send_header(std::uint8_t channel, const pipe_tap_rows &rows)
{
    const scan_data_type type = rows.type == SCAN_DATA_TYPE_PLANAR
                                    ? static_cast<scan_data_type>(SCAN_DATA_TYPE_RED + channel % 3)
                                    : rows.type;
    char text[256];
    const int length = dbg_snprintf(text, sizeof text,
                                    "pipetap/2.0\r\n"
                                    "pixels_per_row: %d\r\n"
                                    "pixels_per_row_padded: %d\r\n"
                                    "total_rows: %d\r\n"
                                    "bits_per_pixel: %d\r\n"
                                    "data_type: %s\r\n\r\n",
                                    rows.pixels, rows.padded_pixels, rows.rows, rows.bits_per_pixel,
                                    scan_data_type_name(type));
    send(channel, text, static_cast<std::uint32_t>(length));
}

}  // namespace

pipe_tap pipe_set_pipetap(pipe_tap tap)
{
    return std::exchange(sink.selected, tap);
}

void pipe_tap_set_address(std::uint32_t address)
{
    if (sink.address != 0)
        scanlog_print1("warning: resetting scan IP address!\n");
    sink.address = address;
}

void pipe_tap_open(pipe_tap tap, std::span<const std::uint8_t> channels, const pipe_tap_rows &rows)
{
    if (tap != sink.selected || sink.address == 0)
        return;
    for (std::uint8_t channel : channels) {
        if (!open_channel(channel)) {
            pipe_tap_close();
            return;
        }
    }
    for (std::uint8_t channel : channels)
        send_header(channel, rows);
    sink.open = tap;
}

void pipe_tap_send(pipe_tap tap, const icebuf &buffer)
{
    if (tap != sink.open || tap == PIPETAP_NONE)
        return;
    const std::uint32_t length = buffer.num_rows * buffer.bytes_per_row;
    ice_dma_invalidate(buffer.data, length);
    send(buffer.channel, buffer.data, length);
}

// What was sent still arrives.
void pipe_tap_close()
{
    for (int &socket : sink.sockets) {
        if (const int open = std::exchange(socket, -1); open != -1)
            tfClose(open);
    }
    if (std::exchange(sink.open, PIPETAP_NONE) != PIPETAP_NONE)
        scanlog_print2("SCAN: debug net socket closed\n");
}
