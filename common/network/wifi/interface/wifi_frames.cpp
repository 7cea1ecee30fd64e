// wifi_frames.cpp: frames between the TCP/IP stack, the raw sockets and the module.
//
// The stack's threads queue what is to be sent, and one thread gives it to the module, as long as
// that takes more. What the module receives is queued until the stack takes it.
#include <algorithm>

#include "common/base/threads/threads.h"
#include "common/network/interface/net_iface_raw.h"
#include "common/network/raw_socket/raw_socket.h"
#include "common/network/threads/net_thread.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/interface/wifi_intf_parts.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wifi/wifi_log.h"
#include "kits/kernel/guards.h"
#include "kits/tcpip/interface.h"

namespace {

constexpr unsigned vifs = 2;  // the station, and the printer's own network
constexpr std::uint32_t retry_ticks = 100;
constexpr int rx_headroom = 2;  // so that the IP header is aligned

// Who sends a frame. The context of a frame to send points to one of these.
struct frame_sender {
    std::uint8_t vif;
    bool is_raw_socket;  // otherwise the TCP/IP stack
};
frame_sender stack_senders[vifs] = {{WIFI_INTF_STA, false}, {WIFI_INTF_UAP, false}};
frame_sender raw_socket_senders[vifs] = {{WIFI_INTF_STA, true}, {WIFI_INTF_UAP, true}};

struct vif_frames {
    tm_interface *interface = nullptr;  // while the link is open
    raw_frame_queue to_send, received;
};

struct {
    tx_mutex lock;  // for the queues, and never held while the module is called
    std::array<vif_frames, vifs> frames;
    int uap_registration = -1;
    tx_event_flags xmit_flags;  // a bit for each interface
    tx_thread xmit_thread;
} wifi;

const frame_sender &sender_of(const void *context)
{
    return *static_cast<const frame_sender *>(context);
}

// The sender may use the memory again, and may send more.
void wifi_intf_tx_release(std::uint8_t *frame, const void *context)
{
    const frame_sender &sender = sender_of(context);
    if (sender.is_raw_socket) {
        mem_free(frame);
        return;
    }
    tm_interface *interface = wifi.frames[sender.vif].interface;
    tcpip_send_complete(interface);
    tcpip_notify_sent_isr(interface);
}

// --- sending

int queue_frame(std::uint8_t vif, std::uint8_t *frame, int length, void *context)
{
    {
        wifi_chip_use chip;
        if (!chip->can_send || !chip->can_send(vif))
            return -1;
    }
    mutex_guard guard{wifi.lock};
    bool has_room = wifi.frames[vif].to_send.put({frame, length, context});
    tx_event_flags_set(wifi.xmit_flags, 1u << vif, TX_OR);
    return has_room ? 0 : -1;
}

// Returns whether frames are left that can't go yet.
bool send_frames(std::uint8_t vif)
{
    wifi_chip_use chip;
    for (;;) {
        if (!chip->send)
            return false;
        if (chip->is_busy && chip->is_busy(vif)) {
            if (chip->run)
                chip->run();
            return true;
        }
        std::optional<raw_frame> next;
        {
            mutex_guard guard{wifi.lock};
            next = wifi.frames[vif].to_send.pop();
        }
        if (!next)
            return false;
        if (chip->send(vif, next->data, next->length, next->context) != 0) {
            WIFI_LOG(LOG_WARNING, "wifi_intf_start_xmit wlan layer busy.  Dropping pkt\n");
            wifi_intf_tx_release(next->data, next->context);
        }
    }
}

[[noreturn]] void wifi_intf_xmit_thread(std::uintptr_t)
{
    constexpr std::uint32_t all = (1u << vifs) - 1;
    std::uint32_t wait = TX_WAIT_FOREVER;
    for (;;) {
        std::uint32_t flags;  // not read: the other interface may have frames left, too
        tx_event_flags_get(wifi.xmit_flags, all, TX_OR_CLEAR, &flags, wait);
        bool some_are_left = false;
        for (std::uint8_t vif = 0; vif < vifs; ++vif)
            some_are_left |= send_frames(vif);
        wait = some_are_left ? retry_ticks : TX_WAIT_FOREVER;
    }
}

// Returns 0, or -1 when the frame is lost.
int queue_raw_frame(std::uint8_t vif, mem_owner<std::uint8_t> frame, int length)
{
    if (queue_frame(vif, frame.get(), length, &raw_socket_senders[vif]) != 0)
        return -1;
    static_cast<void>(frame.release());  // wifi_intf_tx_release() gets it
    return 0;
}

// Returns `length`, also when the frame is lost.
int uap_send_raw(int, mem_owner<std::uint8_t> frame, int length)
{
    queue_raw_frame(WIFI_INTF_UAP, std::move(frame), length);
    return length;
}

// --- receiving

void free_buffer(std::uint8_t *, int, void *buffer)
{
    wifi_intf_free_rx_buffer(buffer);
}

bool is_open(std::uint8_t vif)
{
    wifi_chip_use chip;
    return wifi.frames[vif].interface &&
           (vif != WIFI_INTF_STA || (chip->is_connected && chip->is_connected(vif)));
}

}  // namespace

void wifi_frames_init()
{
    tx_mutex_create(wifi.lock, "gTxQueueMutex", true);
    tx_event_flags_create(wifi.xmit_flags, "WirelessDrvrXmitFlags");
    raw_socket_init();
    wifi.uap_registration = raw_socket_register_protocol("uap0", uap_send_raw);
    net_check_created(
        "WLAN", "xmit thread",
        threads_start(wifi.xmit_thread, "wifi_intf_xmit_thread", wifi_intf_xmit_thread));
}

void wifi_intf_open(std::uint8_t vif, tm_interface *interface)
{
    wifi.frames[vif].interface = interface;
}

// The stack forgets the frames that it was told of, so none may stay: each later one would bring an
// old one first.
void wifi_intf_close(std::uint8_t vif)
{
    vif_frames &frames = wifi.frames[vif];
    mutex_guard guard{wifi.lock};
    while (std::optional<raw_frame> frame = frames.to_send.pop())
        wifi_intf_tx_release(frame->data, frame->context);
    frames.interface = nullptr;
    while (std::optional<raw_frame> frame = frames.received.pop())
        frame->release();
}

int wifi_intf_send(std::uint8_t vif, std::uint8_t *frame, int length)
{
    return queue_frame(vif, frame, length, &stack_senders[vif]);
}

int wifi_intf_sendRaw(int, mem_owner<std::uint8_t> frame, int length)
{
    if (queue_raw_frame(WIFI_INTF_STA, std::move(frame), length) != 0)
        WIFI_LOG(LOG_WARNING,
                 "wifi_intf_sendRaw: TX Queue FULL, failed to send packet; pkt freed\n");
    return length;
}

void wifi_intf_tx_done(std::uint8_t *frame, int, void *context)
{
    wifi_intf_tx_release(frame, context);
    tx_event_flags_set(wifi.xmit_flags, 1u << sender_of(context).vif, TX_OR);
}

void wifi_intf_tx_ready(std::uint8_t vif)
{
    tx_event_flags_set(wifi.xmit_flags, 1u << vif, TX_OR);
}

void wifi_intf_get_rx_buffer(std::uint8_t **buffer, int *size, void **context)
{
    tm_driver_buffer *handle = nullptr;
    std::uint8_t *data = tcpip_get_driver_buffer(&handle, TM_DRIVER_BUFFER_SIZE);
    *buffer = data ? data + rx_headroom : nullptr;
    *size = data ? TM_DRIVER_BUFFER_SIZE - rx_headroom : 0;
    *context = handle;
}

void wifi_intf_free_rx_buffer(void *context)
{
    tcpip_free_driver_buffer(static_cast<tm_driver_buffer *>(context));
}

void wifi_intf_rx(std::uint8_t vif, std::uint8_t *data, int length, void *context)
{
    raw_frame frame{data, length, context, free_buffer};
    int registration = vif == WIFI_INTF_UAP ? wifi.uap_registration : net_iface_raw_registration();
    if (raw_socket_wants_frame(registration, {data, static_cast<std::size_t>(length)})) {
        if (raw_socket_deliver(registration, frame) != 0)
            frame.release();
        return;
    }
    if (is_open(vif)) {
        mutex_guard guard{wifi.lock};
        vif_frames &frames = wifi.frames[vif];
        if (frames.interface && frames.received.put(frame)) {
            tcpip_notify_recv_isr(frames.interface, 1);
            return;
        }
    }
    WIFI_LOG(LOG_DEBUG,
             "Wireless dumping packet because interface isn't open (or isn't connected)\n");
    frame.release();
}

int wifi_intf_recv(std::uint8_t vif, std::uint8_t **frame, int *length, void **context)
{
    mutex_guard guard{wifi.lock};
    std::optional<raw_frame> oldest = wifi.frames[vif].received.pop();
    if (!oldest)
        return -1;
    *frame = oldest->data;
    *length = oldest->length;
    *context = oldest->context;
    return 0;
}
