#include "common/network/dhcp_server/dhcp_server.h"

#include <utility>

#include "common/base/threads/threads.h"
#include "common/network/dhcp_server/dhcp_cmd.h"
#include "common/network/dhcp_server/dhcp_log.h"
#include "common/network/dhcp_server/dhcp_settings.h"
#include "common/network/dhcp_server/leases.h"
#include "common/network/dhcp_server/requests.h"
#include "common/network/threads/net_thread.h"
#include "kits/kernel/guards.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::uint16_t server_port = 67, client_port = 68;
constexpr int wait_ms = 2000;  // for a request; then the thread checks that it is still wanted
constexpr std::uint32_t end_poll_ticks = 10;

struct {
    tx_mutex control;  // held while the thread is created or ended
    tx_thread thread;
    bool has_thread = false;
    bool is_wanted = false;
    bool is_running = false;
    int socket = -1;

    tx_mutex lock;  // for the leases
    dhcpd_leases leases;
} server;

// Logs a socket call that has failed.
bool check_call(int result, const char *what)
{
    if (result >= 0)
        return true;
    int error = tfGetSocketError(server.socket);
    NET_LOG(LOG_ERR, "DHCPS: Failed to %s, errno is %d/%s\n", what, error, tcpip_strerror(error));
    return false;
}

bool setupSockets(const char *interface_name)
{
    server.socket = tfSocket(TM_AF_INET, TM_SOCK_DGRAM, TM_IP_PROTOUDP);
    return check_call(server.socket, "allocate socket") &&
           (!interface_name[0] || check_call(tfBindToDevice(server.socket, interface_name),
                                             "restrict DHCP server to interface")) &&
           check_call(tfSetSockOpt(server.socket, TM_SO_BROADCAST, 1), "set broadcast option") &&
           check_call(tfSetSockOpt(server.socket, TM_SO_REUSEADDR, 1),
                      "set 'reuse address' option") &&
           check_call(tfBind(server.socket, {.port = server_port}), "bind socket");
}

// A client without an address can only be reached by broadcast.
void send_reply(byte_span reply, tm_sockaddr client)
{
    bool is_broadcast = client.ipv4 == TM_INADDR_ANY;
    if (is_broadcast)
        client = {.ipv4 = TM_INADDR_BROADCAST, .port = client_port};
    DHCPD_TRACE(is_broadcast ? "DHCPS: --- Broadcasting packet\n"
                             : "DHCPS: --- Unicasting packet\n");
    check_call(tfSendTo(server.socket, reply.data(), static_cast<int>(reply.size()), client),
               is_broadcast ? "broadcast response" : "unicast response");
}

void serve_request()
{
    std::uint8_t packet[dhcpd_message_size], reply[dhcpd_message_size];
    tm_sockaddr client;
    int length = tfRecvFrom(server.socket, packet, sizeof packet, &client, TM_MSG_DONTWAIT);
    if (!check_call(length, "read from socket"))
        return;
    DHCPD_TRACE("DHCPS: Received packet from %s:%d (%d bytes)\n",
                inet_addr_to_text(client.ipv4).c_str(), client.port, length);
    mutex_guard guard{server.lock};
    std::size_t size = dhcpd_process_request(
        server.leases, {packet, static_cast<std::size_t>(length)}, reply, client.ipv4);
    if (size != 0)
        send_reply({reply, size}, client);
    else
        DHCPD_TRACE("DHCPS: --- No response\n");
}

bool load_database(const dhcpd_info_t &settings)
{
    mutex_guard guard{server.lock};
    if (!server.leases.dhcpd_initDatabase(settings)) {
        NET_LOG(LOG_ERR, "Couldn't initialize DB from hardcoded data (%d/%s)\n", TM_EINVAL,
                tcpip_strerror(TM_EINVAL));
        return false;
    }
    server.leases.load_reservations(settings.ip_table);
    return true;
}

void close_socket()
{
    if (int socket = std::exchange(server.socket, -1); socket >= 0)
        tfClose(socket);
}

void dhcpServerMain(std::uintptr_t)
{
    server.is_running = true;
    DHCPD_TRACE("\n*****\n*****\n** Starting DHCP server execution\n*****\n*****\n");
    dhcpd_info_t settings = dhcpd_var_get();
    if (load_database(settings) && setupSockets(settings.iface)) {
        while (server.is_wanted) {
            tm_fd_set readable;
            readable.set(static_cast<std::size_t>(server.socket));
            if (tfSelect(&readable, nullptr, wait_ms) > 0 && server.is_wanted)
                serve_request();
        }
    }
    close_socket();
    server.is_running = false;
}

}  // namespace

void DHCPD_Server_Init()
{
    tx_mutex_create(server.control, "dhcpd", true);
    tx_mutex_create(server.lock, "dhcpd_leases", true);
    dhcpd_var_init();
    dhcpd_oids_init();
    dhcpd_cmd_register();
}

void DHCPD_Server_Start()
{
    mutex_guard guard{server.control};
    bool was_enabled = dhcpd_var_get().enable;
    DHCPD_TRACE("%s dhcps enable=%d \n", __func__, was_enabled);
    if (!was_enabled) {
        dhcpd_var_change([](dhcpd_info_t &info) { info.enable = true; });
        return;
    }
    dhcpd_server_stop();  // one that has ended by itself still has its thread
    server.is_wanted = server.has_thread = true;
    net_check_created("DHCPS", "thread",
                      threads_start(server.thread, "Orvanta DHCP Mini Server", dhcpServerMain));
}

void dhcpd_server_stop()
{
    mutex_guard guard{server.control};
    if (!std::exchange(server.has_thread, false))
        return;
    server.is_wanted = false;
    close_socket();  // ends the thread's wait
    while (threads_delete(server.thread) != TX_SUCCESS)
        tx_thread_sleep(end_poll_ticks);
}

bool dhcpd_server_is_running()
{
    return server.is_running;
}

void dhcpd_load_reservations()
{
    mutex_guard guard{server.lock};
    server.leases.load_reservations(dhcpd_var_get().ip_table);
}

void dhcpd_for_each_lease(const std::function<void(const dhcpd_lease &)> &visit)
{
    mutex_guard guard{server.lock};
    server.leases.for_each_lease(visit);
}
