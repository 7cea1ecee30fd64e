/*
 * Serves UDP ports in one shared thread by turning whatever happens into event bits. Settings,
 * interfaces, timers and the socket's callback only call post(), which sets bits and sends
 * "netApp" a message with the service's index; handle_events() then takes the bits there and calls
 * the definition's functions. follow_changes() opens and closes the socket in that same thread, so
 * neither can happen in the middle of a callback that is sending.
 */
#include "common/network/sockets/udp_service.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "common/network/interface/net_iface.h"
#include "common/network/log/net_log.h"
#include "common/network/settings/service_settings.h"
#include "kits/kernel/guards.h"

namespace {

constexpr int longest_datagram = 9000;
constexpr int datagrams_in_a_turn = 16;  // then the other services have theirs

// Messages name a service by its position here, so entries are only appended, never moved or
// removed.
std::vector<udp_service *> services;
bool are_stopping = false;

constexpr unsigned most_stop_ticks = 50;
constexpr unsigned frames_leave_ticks = 2;

}  // namespace

void udp_services_stop()
{
    // Static, because the message may still arrive after the wait below has timed out.
    static tx_semaphore stopped{.name = "UDP services"};
    static net_app_handle_t app = nullptr;
    net_app_func_table functions{
        .message = [](std::uint32_t, std::uint32_t, std::uint32_t) { tx_semaphore_put(stopped); }};
    net_app_register("stop", &functions, &app);
    if (!app || services.empty())
        return;
    // Set before the updates, so that follow_changes() finds each service disabled, lets
    // on_change() say goodbye and then closes the port.
    are_stopping = true;
    for (udp_service *each : services)
        each->update();
    net_app_send_msg(app, 0, 0, 0);  // arrives after the others
    if (tx_semaphore_get(stopped, most_stop_ticks) == TX_SUCCESS)
        tx_thread_sleep(frames_leave_ticks);
}

void udp_service::start(const udp_service_definition &definition)
{
    definition_ = definition;
    if (services.empty())
        net_service_settings_watch([] {
            for (udp_service *each : services)
                each->update();
        });
    services.push_back(this);
    net_app_func_table functions{.message = [](std::uint32_t index, std::uint32_t, std::uint32_t) {
        services[index]->handle_events();
    }};
    net_app_register(definition.name, &functions, &app_);
    // Has the port opened in "netApp". Before `app_` is set, post() would drop the event.
    update();
}

void udp_service::send(const tm_sockaddr &to, byte_span data)
{
    if (socket_ >= 0 && to.port != 0)
        tfSendTo(socket_, data.data(), static_cast<int>(data.size()), to);
}

void udp_service::multicast(tm_sockaddr group, const host_identity &self, byte_span data)
{
    bool has_address;
    if (group.family == TM_AF_INET6) {
        group.scope = self.interface;
        has_address = !self.ipv6.empty();
    } else {
        // One socket sends on all interfaces, so the choice is made anew for each IPv4 multicast.
        tfSetSockOpt(socket_, TM_IP_MULTICAST_IF, static_cast<int>(self.interface));
        has_address = self.ipv4 != 0;
    }
    if (has_address)
        send(group, data);
}

void udp_service::set_timer(std::uint32_t milliseconds)
{
    cancel_timer();
    net_timer_restart_ms(
        timer_, milliseconds, [](void *self) { static_cast<udp_service *>(self)->post(timer_due); },
        this);
}

void udp_service::cancel_timer()
{
    // Stopped first: an expiry after the bit was cleared would set it again, and on_timer() would
    // still be called.
    net_timer_cancel(timer_);
    irq_guard masked;
    pending_ &= ~timer_due;
}

void udp_service::post(std::uint32_t events)
{
    if (!app_)
        return;
    {
        irq_guard masked;
        // With `changed` pending, a post of `readable` makes `pending_` 0x5 and sends nothing,
        // since the message under way will fetch both.
        bool is_announced = pending_ != 0;
        pending_ |= events;
        if (is_announced)
            return;
    }
    net_app_send_msg(app_, std::ranges::find(services, this) - services.begin(), 0, 0);
}

void udp_service::handle_events()
{
    std::uint32_t events;
    {
        irq_guard masked;
        events = std::exchange(pending_, 0);
    }
    // First, since the others may set the timer anew.
    if (events & timer_due)
        definition_.on_timer();
    if (events & (changed | link_reset))
        follow_changes(events & link_reset);
    if (events & readable)
        receive();
}

void udp_service::follow_changes(bool link_was_reset)
{
    if (!std::exchange(watches_interface_, true)) {
        auto on_event = [](std::uint32_t events, std::uintptr_t self) {
            reinterpret_cast<udp_service *>(self)->post(events & NET_IFACE_EVENT_RESET ? link_reset
                                                                                       : changed);
        };
        net_iface_register_event_cb(net_iface_main_index(),
                                    NET_IFACE_EVENT_IPV4 | NET_IFACE_EVENT_IPV6_LOCAL |
                                        NET_IFACE_EVENT_IPV6_GLOBAL | NET_IFACE_EVENT_RESET,
                                    on_event, reinterpret_cast<std::uintptr_t>(this));
    }
    bool is_enabled = definition_.is_enabled() && !are_stopping && net_iface_main_index() != 0;
    // Opened before on_change() and closed after it, so that it can send in both cases. If opening
    // fails, on_change() still gets true, send() drops the data, and the next change tries again.
    if (is_enabled && socket_ < 0)
        open();
    if (definition_.on_change)
        definition_.on_change(is_enabled, link_was_reset);
    if (!is_enabled && socket_ >= 0)
        tfClose(std::exchange(socket_, -1));
}

void udp_service::open()
{
    socket_ = tfSocket(TM_AF_INET6, TM_SOCK_DGRAM);
    if (socket_ < 0 || tfBind(socket_, {.family = TM_AF_INET6, .port = definition_.port}) != 0) {
        NET_LOG(LOG_ERR, "%s: can't open port %u: %s\n", definition_.name, definition_.port,
                tcpip_strerror(tfGetSocketError(socket_)));
        tfClose(std::exchange(socket_, -1));
        return;
    }
    tfSetSockOpt(socket_, TM_SO_BROADCAST, 1);
    // A hop limit of 1 gives multicasts 1 and unicasts 64; one of 255 gives both 255.
    tfSetSockOpt(socket_, TM_IP_TTL, std::max(definition_.hop_limit, udp_usual_hop_limit));
    tfSetSockOpt(socket_, TM_IP_MULTICAST_TTL, definition_.hop_limit);
    const unsigned interfaces = definition_.serves_guests ? net_iface_get_count() : 1;
    for (unsigned slot = 0; slot < interfaces; ++slot) {
        for (const tm_sockaddr &group : definition_.groups)
            tfJoinGroup(socket_, group, net_iface_enum_to_index(slot));
    }
    tfRegisterSocketCB(
        socket_, [](int, int, void *self) { static_cast<udp_service *>(self)->post(readable); },
        TM_CB_RECV, this);
}

void udp_service::receive()
{
    std::uint8_t buffer[longest_datagram];
    for (int i = 0; i < datagrams_in_a_turn; ++i) {
        udp_datagram received;
        int length = tfRecvFrom(socket_, buffer, sizeof buffer, &received.from, TM_MSG_DONTWAIT,
                                &received.info);
        if (length < 0)
            return;
        // Points into the buffer that the next datagram overwrites, so it is valid only during the
        // callback.
        received.data = {buffer, static_cast<std::size_t>(length)};
        definition_.on_datagram(received);
    }
    // Reached after 16 datagrams, when more may be waiting. The new message lets those already
    // queued go first; if nothing is left by then, that turn just reads nothing.
    post(readable);
}
