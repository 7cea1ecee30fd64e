/*
 * Posts messages to several targets at once from one thread. delivery_find_target() turns a URL
 * into an address, host and path; delivery_send() gives each delivery an exchange, and waits in
 * tfSelect() for all their sockets together. An exchange first sends its whole request, then reads
 * until the status is known, and closes. is_done is written only when an exchange reads, so a
 * target that can't be reached leaves it as the caller set it.
 */
#include "common/network/web_services/delivery.h"

#include <algorithm>
#include <list>
#include <utility>

#include "common/network/dns/dns.h"
#include "common/network/http/http_resource.h"
#include "common/network/http/syntax.h"
#include "common/network/http/timing.h"
#include "common/network/interface/net_iface.h"
#include "kits/tcpip/interface.h"
#include "kits/tcpip/sockets.h"

namespace {

// In "HTTP/1.1 204" this is the 2, which alone tells success.
constexpr std::size_t status_place = 9;  // behind "HTTP/1.1 "

// One connection, which never blocks.
class exchange {
public:
    explicit exchange(delivery &work) : work_{work}, unsent_{make_request(work)}
    {
        int does_not_block = 1;
        socket_ = tfSocket(work.target.address.family, TM_SOCK_STREAM);
        if (socket_ < 0)
            return;
        if (unsigned interface = work.target.interface)
            tfBindToDevice(socket_, tfIfIndexToName(interface));
        // Before connecting, as one slow target would otherwise hold up the others.
        tfIoctl(socket_, TM_FIONBIO, &does_not_block);
        // In progress is no failure here: the socket becomes writable once it is connected.
        if (tfConnect(socket_, work.target.address) != 0 &&
            tfGetSocketError(socket_) != TM_EINPROGRESS)
            close();
    }
    ~exchange() { close(); }
    exchange(const exchange &) = delete;
    exchange &operator=(const exchange &) = delete;

    bool is_open() const { return socket_ >= 0; }

    void add_to(tm_fd_set &readable, tm_fd_set &writable) const
    {
        // An exchange waits for one direction at a time: to write while some of the request is
        // left, then to read.
        if (is_open())
            (unsent_.empty() ? readable : writable).set(static_cast<std::size_t>(socket_));
    }

    void go_on(const tm_fd_set &readable, const tm_fd_set &writable)
    {
        if (is_open() && writable.test(static_cast<std::size_t>(socket_)))
            send();
        else if (is_open() && readable.test(static_cast<std::size_t>(socket_)))
            receive();
    }

private:
    static std::string make_request(const delivery &work)
    {
        return "POST " + work.target.path + " HTTP/1.1\r\nHost: " + work.target.host +
               "\r\nContent-Type: application/soap+xml; charset=utf-8\r\nConnection: close\r\n"
               "Content-Length: " +
               std::to_string(work.message.size()) + "\r\n\r\n" + work.message;
    }

    void send()
    {
        int sent = tfSend(socket_, unsent_.data(), static_cast<int>(unsent_.size()));
        // The socket may take only a part; the rest goes out when it is writable again.
        if (sent > 0)
            unsent_.erase(0, static_cast<std::size_t>(sent));
        else if (tfGetSocketError(socket_) != TM_EWOULDBLOCK)
            close();
    }

    void receive()
    {
        char piece[64];
        int length = tfRecv(socket_, piece, sizeof piece);
        if (length > 0)
            answer_.append(piece, static_cast<std::size_t>(length));
        // The status may come in pieces, so this waits for 10 bytes. An end or error before that
        // leaves is_done false.
        bool has_status = answer_.size() > status_place;
        work_.is_done =
            has_status && answer_.starts_with("HTTP/1.") && answer_[status_place] == '2';
        if (length <= 0 || has_status)
            close();
    }

    void close()
    {
        // The -1 makes a second close, such as the destructor's, do nothing.
        if (is_open())
            tfClose(std::exchange(socket_, -1));
    }

    delivery &work_;
    std::string unsent_;
    std::string answer_;
    int socket_ = -1;
};

std::optional<tm_sockaddr> find_address(const http_host &host, unsigned interface)
{
    std::uint16_t port = host.port.value_or(http_port);
    if (!host.name.starts_with('[')) {
        tm_sockaddr found{.port = port};
        bool is_known = dns_resolve_hostname(host.name.c_str(), &found.ipv4) == 0;
        return is_known ? std::optional{found} : std::nullopt;
    }
    auto ipv6 = tfInet6Addr(host.name.substr(1, host.name.size() - 2).c_str());
    if (!ipv6)
        return std::nullopt;
    // A link-local address means nothing without an interface, so the main one stands in. The
    // target itself keeps 0, and its socket isn't bound.
    if (interface == 0)
        interface = net_iface_main_index();
    return tm_sockaddr{.family = TM_AF_INET6,
                       .ipv6 = *ipv6,
                       .port = port,
                       .scope = tm_is_link_local(*ipv6) ? interface : 0};
}

}  // namespace

std::optional<http_target> delivery_find_target(std::string_view url, unsigned interface)
{
    constexpr std::string_view scheme = "http://";
    if (!str_equal_nocase(url.substr(0, scheme.size()), scheme))
        return std::nullopt;
    url.remove_prefix(scheme.size());
    // For printer:8080/x this is 12. Without a slash it is the whole length, and the path becomes
    // a single slash.
    std::size_t path = std::min(url.find('/'), url.size());
    std::string_view authority = url.substr(0, path);
    // Host and path go into the request as they are, where a blank or a line end would split its
    // lines.
    bool is_safe = std::ranges::all_of(url, [](char ch) { return ch > ' ' && ch < 0x7F; });
    std::optional<http_host> host = http_parse_host(authority);
    std::optional<tm_sockaddr> address =
        host && is_safe ? find_address(*host, interface) : std::nullopt;
    if (!address)
        return std::nullopt;
    return http_target{*address, std::string{authority},
                       path < url.size() ? std::string{url.substr(path)} : "/", interface};
}

void delivery_send(std::span<delivery> deliveries, std::uint32_t timeout_ms)
{
    // A list, because an exchange can be neither copied nor moved.
    std::list<exchange> exchanges;
    for (delivery &each : deliveries)
        exchanges.emplace_back(each);
    // One deadline for all; what is still open then is closed by the destructors.
    http_deadline deadline{timeout_ms / TX_MSEC_PER_TICK};
    while (std::ranges::any_of(exchanges, &exchange::is_open) && !deadline.has_passed()) {
        tm_fd_set readable, writable;
        for (const exchange &each : exchanges)
            each.add_to(readable, writable);
        tfSelect(&readable, &writable, static_cast<int>(deadline.left() * TX_MSEC_PER_TICK));
        for (exchange &each : exchanges)
            each.go_on(readable, writable);
    }
}
