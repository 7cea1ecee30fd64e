#include "common/network/raw_socket/raw_socket.h"

#include <algorithm>
#include <array>
#include <utility>

#include "common/devices/ethernet/eth_frame.h"
#include "common/network/log/net_log.h"
#include "kits/kernel/guards.h"

namespace {

constexpr int most_interfaces = 3;
constexpr std::size_t longest_name = 10;
constexpr int unbound = -1;
constexpr std::uint32_t rescan_ticks = 10;

enum raw_event : std::uint32_t { frame_queued = 1 << 0, wake_up = 1 << 2 };

struct raw_socket_slot {
    bool in_use = false;
    std::uint16_t ethertype = 0;
    int interface = unbound;
    raw_frame_queue frames;
};

struct raw_interface {
    char name[longest_name + 1] = {};
    raw_socket_send_func send = nullptr;
};

struct {
    bool initialized = false;
    tx_mutex lock;
    tx_event_flags events;
    std::array<raw_socket_slot, MAX_RAWSOCKETS> sockets;
    std::array<raw_interface, most_interfaces> interfaces;
    int interface_count = 0;
} raw;

raw_socket_slot *find_open(int socket)
{
    bool is_open = socket >= 0 && socket < MAX_RAWSOCKETS && raw.sockets[socket].in_use;
    return is_open ? &raw.sockets[socket] : nullptr;
}

raw_socket_slot *find_receiver(int registration, byte_span frame)
{
    byte_reader in{frame};
    std::uint16_t ethertype = eth_read_type(in);
    if (in.failed() || registration < 0 || registration >= most_interfaces)
        return nullptr;
    auto slot = std::ranges::find_if(raw.sockets, [&](const raw_socket_slot &s) {
        return s.in_use && s.ethertype == ethertype &&
               (s.interface == registration || s.interface == unbound);
    });
    return slot == raw.sockets.end() ? nullptr : &*slot;
}

// Returns the registration, or -1.
int choose_sending_interface(int socket)
{
    mutex_guard guard{raw.lock};
    const raw_socket_slot *slot = find_open(socket);
    if (!slot)
        return -1;
    if (slot->interface != unbound)
        return slot->interface;
    // Of two interfaces, the first is meant: the printer's own network, not its access point. Among
    // three, nothing tells which.
    bool is_first_meant = raw.interface_count == 1 || raw.interface_count == 2;
    if (is_first_meant)
        return 0;
    NET_LOG(LOG_ERR, "  >>RAWSOCK: Can't tell which interface to send on - packet not sent(%d)\n",
            raw.interface_count);
    return -1;
}

// Another waiter may take the event that was meant for this one, so the wait is short.
std::uint32_t wait_for_event()
{
    std::uint32_t events;
    tx_status status =
        tx_event_flags_get(raw.events, frame_queued | wake_up, TX_OR_CLEAR, &events, rescan_ticks);
    return status == TX_SUCCESS ? events : 0;
}

bool must_wait(int socket)
{
    mutex_guard guard{raw.lock};
    const raw_socket_slot *slot = find_open(socket);
    return slot && slot->frames.is_empty();
}

struct ready_sockets {
    raw_socket_set readable, writable;
    int count() const { return static_cast<int>(readable.count() + writable.count()); }
};

ready_sockets scan(const raw_socket_set *readable, const raw_socket_set *writable)
{
    mutex_guard guard{raw.lock};
    ready_sockets ready;
    for (int socket = 0; socket < MAX_RAWSOCKETS; ++socket) {
        const raw_socket_slot *slot = find_open(socket);
        ready.readable[socket] =
            slot && readable && (*readable)[socket] && !slot->frames.is_empty();
        ready.writable[socket] = slot && writable && (*writable)[socket];
    }
    return ready;
}

}  // namespace

void raw_socket_init()
{
    irq_guard masked;
    if (std::exchange(raw.initialized, true))
        return;
    tx_mutex_create(raw.lock, "RawSockMutex", true);
    tx_event_flags_create(raw.events, "RawSockEvent");
}

int raw_socket_open(std::uint16_t ethertype)
{
    mutex_guard guard{raw.lock};
    auto slot = std::ranges::find(raw.sockets, false, &raw_socket_slot::in_use);
    if (slot == raw.sockets.end())
        return -1;
    *slot = {.in_use = true, .ethertype = ethertype};
    int socket = static_cast<int>(slot - raw.sockets.begin());
    NET_LOG(LOG_DEBUG, "RAWSOCK: Got socket %d, protocol %#x\n", socket, ethertype);
    return socket;
}

int raw_socket_close(int socket)
{
    NET_LOG(LOG_DEBUG, "RAWSOCK: close socket %d\n", socket);
    mutex_guard guard{raw.lock};
    if (raw_socket_slot *slot = find_open(socket)) {
        while (auto frame = slot->frames.pop())
            frame->release();
        slot->in_use = false;
    }
    return 0;
}

int raw_socket_setsockopt(int socket, std::string_view interface_name)
{
    mutex_guard guard{raw.lock};
    raw_socket_slot *slot = find_open(socket);
    if (!slot)
        return -1;
    for (int i = 0; i < raw.interface_count; ++i) {
        if (interface_name.substr(0, longest_name) == raw.interfaces[i].name)
            slot->interface = i;
    }
    return slot->interface == unbound ? -1 : 0;
}

int raw_socket_send(int socket, byte_span frame)
{
    NET_LOG(LOG_DEBUG, "RAWSOCK: send pkt\n");
    int interface = choose_sending_interface(socket);
    if (interface < 0)
        return -1;
    mem_owner<std::uint8_t> copy{new (mem_system) std::uint8_t[frame.size()]};
    if (!copy)
        return -1;
    std::ranges::copy(frame, copy.get());
    auto length = static_cast<int>(frame.size());
    return raw.interfaces[interface].send(interface, std::move(copy), length) < 0 ? -1 : length;
}

int raw_socket_recv(int socket, std::span<std::uint8_t> buffer)
{
    NET_LOG(LOG_DEBUG, "RAWSOCK: read socket\n");
    bool woken = false;
    while (!woken && must_wait(socket))
        woken = wait_for_event() & wake_up;

    mutex_guard guard{raw.lock};
    raw_socket_slot *slot = find_open(socket);
    std::optional<raw_frame> frame = slot ? slot->frames.pop() : std::nullopt;
    if (!frame)
        return -1;
    bool fits = std::cmp_less_equal(frame->length, buffer.size());
    if (fits)
        std::copy_n(frame->data, frame->length, buffer.begin());
    frame->release();
    return fits ? frame->length : -1;
}

int raw_socket_select(raw_socket_set *readable, raw_socket_set *writable, std::uint32_t timeout_ms)
{
    std::uint32_t start = tx_time_get();
    bool woken = false;
    while (!woken && scan(readable, writable).count() == 0 &&
           tx_time_get() - start <= timeout_ms / TX_MSEC_PER_TICK)
        woken = wait_for_event() & wake_up;

    ready_sockets ready = scan(readable, writable);
    if (readable)
        *readable = ready.readable;
    if (writable)
        *writable = ready.writable;
    return ready.count();
}

void raw_socket_select_wakeup()
{
    tx_event_flags_set(raw.events, wake_up, TX_OR);
}

int raw_socket_register_protocol(const char *interface_name, raw_socket_send_func send)
{
    mutex_guard guard{raw.lock};
    if (raw.interface_count == most_interfaces)
        return -1;
    raw_interface &interface = raw.interfaces[raw.interface_count];
    std::string_view{interface_name}.copy(interface.name, longest_name);
    interface.send = send;
    return raw.interface_count++;
}

bool raw_socket_is_registered(int registration)
{
    return registration >= 0 && registration < raw.interface_count;
}

bool raw_socket_wants_frame(int registration, byte_span frame)
{
    mutex_guard guard{raw.lock};
    return find_receiver(registration, frame);
}

int raw_socket_deliver(int registration, const raw_frame &frame)
{
    if (!frame.data || frame.length < 0)
        return -1;
    mutex_guard guard{raw.lock};
    raw_socket_slot *slot = find_receiver(registration, {frame.data, frame.data + frame.length});
    if (!slot || !slot->frames.put(frame))
        return -1;
    tx_event_flags_set(raw.events, frame_queued, TX_OR);
    return 0;
}
