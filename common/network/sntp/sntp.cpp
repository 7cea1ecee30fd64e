/*
 * Runs the SNTP client as an application of "netApp": timers, the socket's callback and the calls
 * of other threads post messages, and handle_message() acts on them. Registered clocks wait in one
 * queue, and a single request is under way at a time, for the clock at its head. A reply updates
 * that clock, drops it from the queue and starts the next request. Without a reply, the response
 * timer has the request repeated. The lock guards the state that "netApp", the callers' threads
 * and the look-up thread share. Until start_application() has created it, locked() turns calls
 * away.
 */
#include "common/network/sntp/sntp.h"

#include <algorithm>
#include <utility>

#include "common/base/bytes/byte_order.h"
#include "common/base/debug/assert.h"
#include "common/base/threads/posix_ostools.h"
#include "common/network/applications/net_app.h"
#include "common/network/dns/dns.h"
#include "common/network/interface/net_iface.h"
#include "common/network/log/net_log.h"
#include "common/network/sntp/sntp_clock.h"
#include "kits/kernel/guards.h"
#include "kits/tcpip/sockets.h"

#define SNTP_LOG(...) NET_LOG(LOG_DEBUG, __VA_ARGS__)

namespace {

constexpr const char *default_server = "pool.ntp.org";
constexpr std::uint32_t fallback_address = tm_ipv4(129, 6, 15, 28);  // a server of NIST
constexpr std::uint16_t ntp_port = 123;
constexpr std::size_t longest_server_name = 16;
// Room enough, since sntp_take_reply() reads no further than byte 48, the end of the transmit
// time.
constexpr std::size_t longest_reply = 64;

constexpr std::uint32_t default_poll_ticks = 3600 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t shortest_poll_s = 15;
constexpr std::uint32_t response_ticks = 2 * TX_TICKS_PER_SECOND;

constexpr int look_up_priority = 12;

enum sntp_msg_t : std::uint32_t {
    SNTP_MSG_IPV4_UP,
    SNTP_MSG_IPV4_DOWN,
    SNTP_MSG_POLL,
    SNTP_MSG_DATA,
    SNTP_MSG_UNUSED,
    SNTP_MSG_SEND,  // sends or repeats the request for the first clock in the queue
    SNTP_NUM_MSGS,
};

// The poll timer starts with the first reply, or when the network is back for the first time. From
// then on it runs while there is a network. Setting the interval starts it, too, and leaves this
// state alone.
enum class run_state { never_started, stopped, running };

// The clocks that wait for an update. The request that is under way is for the first.
class update_queue {
public:
    bool empty() const { return current_ == next_; }
    std::uint8_t head() const { return slots_[current_]; }
    void drop_head() { current_ = after(current_); }

    // A handle that already waits isn't added again. So at most MAX_CLOCKS entries are in use, and
    // the ring can't overflow into its head.
    void add(std::uint8_t handle)
    {
        for (unsigned slot = current_; slot != next_; slot = after(slot)) {
            if (slots_[slot] == handle)
                return;
        }
        // The exchange yields the old index and moves `next_` on: with nine slots and `next_` at
        // 8, the handle goes into slot 8 and `next_` becomes 0.
        slots_[std::exchange(next_, after(next_))] = handle;
    }

private:
    unsigned after(unsigned slot) const { return (slot + 1) % slots_.size(); }

    // One more than there are clocks, since a ring without a free slot would look empty.
    std::array<std::uint8_t, MAX_CLOCKS + 1> slots_{};
    unsigned current_ = 0;
    unsigned next_ = 0;
};

struct {
    net_app_handle_t app = nullptr;
    bool is_initialised = false;
    tx_timer poll_timer, response_timer;

    tx_mutex lock;  // for all that follows
    bool has_ipv4 = false;
    int socket = -1;  // open while the interface is up
    run_state state = run_state::never_started;
    bool awaits_reply = false;
    std::uint32_t patience_ticks = response_ticks;  // for the next reply
    bool is_looking_up_server = false;

    std::string server_name = default_server;
    bool server_was_chosen = false;
    tm_sockaddr server{.ipv4 = fallback_address, .port = ntp_port};

    std::array<sntp_clock, MAX_CLOCKS> clock_table;
    std::uint8_t clock_count = 0;
    update_queue queue;
} sntp;

// Takes one integer because both timers use it as their expiry function, with the message as its
// argument. It takes no lock, so it can be called with or without it.
void post(std::uintptr_t message)
{
    net_app_send_msg(sntp.app, static_cast<std::uint32_t>(message), 0, 0);
}

void log_socket_error(const char *format)
{
    int error = tfGetSocketError(sntp.socket);
    SNTP_LOG(format, error, tcpip_strerror(error));
}

// --- under the lock

void start_next_request()
{
    // Callers needn't check anything first: without a socket or a waiting clock, or with a request
    // under way, this does nothing. The clock stays queued until a later call.
    if (sntp.socket < 0 || sntp.queue.empty() || sntp.awaits_reply)
        return;
    // Set before the message is handled, so that a second caller can't start another request in
    // the meantime. The patience starts afresh, or a new request would inherit the long wait of an
    // earlier one.
    sntp.awaits_reply = true;
    sntp.patience_ticks = response_ticks;
    post(SNTP_MSG_SEND);
}

void start_polling()
{
    tx_timer_activate(sntp.poll_timer);
    sntp.state = run_state::running;
}

// --- in "netApp"

void open_socket()
{
    mutex_guard guard{sntp.lock};
    if (sntp.socket < 0)
        sntp.socket = tfSocket(TM_AF_INET, TM_SOCK_DGRAM, TM_IP_PROTOUDP);
    if (sntp.socket < 0)
        return log_socket_error("SNTP: socket failed:  %d %s\n");
    // The callback only posts, which leaves the reading to receive_packets() in "netApp".
    tfRegisterSocketCB(sntp.socket, [](int, int, void *) { post(SNTP_MSG_DATA); }, TM_CB_RECV);
    // The first time, this asks for the clocks registered so far. Later it polls at once only if a
    // clock still waits, such as one whose request was cut off by the loss of the network.
    // Otherwise the poll timer decides.
    if (sntp.state == run_state::never_started || !sntp.queue.empty())
        post(SNTP_MSG_POLL);
    if (sntp.state != run_state::never_started)
        start_polling();
}

void close_socket()
{
    mutex_guard guard{sntp.lock};
    tx_timer_deactivate(sntp.poll_timer);
    tx_timer_deactivate(sntp.response_timer);
    // A negative socket keeps start_next_request() from starting anything while the network is
    // away.
    tfClose(std::exchange(sntp.socket, -1));
    // Makes send_request() ignore a repeat or a look-up that is still on its way, and lets a new
    // request start after the socket is reopened. The clock stays at the head of the queue,
    // because only a reply drops it.
    sntp.awaits_reply = false;
    // This also ends `never_started`, so the next open_socket() starts the poll timer even if no
    // reply has ever come.
    sntp.state = run_state::stopped;
}

void poll()
{
    mutex_guard guard{sntp.lock};
    for (std::uint8_t handle = 0; handle < sntp.clock_count; ++handle)
        sntp.queue.add(handle);
    start_next_request();
}

void send_request()
{
    mutex_guard guard{sntp.lock};
    // The message or the look-up may arrive late, when the socket has been closed or the reply has
    // been taken.
    if (!sntp.awaits_reply)
        return;
    // ThreadX wants a timer deactivated before a change, and a one-shot timer that has expired
    // needs the change before it can run again. The timer is armed before sending, so a failed
    // sendto is also tried again.
    tx_timer_deactivate(sntp.response_timer);
    tx_timer_change(sntp.response_timer, sntp.patience_ticks, 0);
    tx_timer_activate(sntp.response_timer);
    // Successive waits are 2, 4, 8 and so on up to 2048 seconds; the next would be 4096, and is
    // cut to 3600.
    sntp.patience_ticks = std::min(2 * sntp.patience_ticks, default_poll_ticks);
    // Writing the request also stores its transmit time in the clock. For a synced clock, a late
    // reply to an earlier attempt then no longer matches.
    auto request = sntp_write_request(sntp.clock_table[sntp.queue.head()]);
    if (tfSendTo(sntp.socket, request.data(), request.size(), sntp.server) < 0)
        log_socket_error("SNTP: sendto failed: %d %s\n");
}

// The pool's name resolves to changing servers. Without an answer the look-up takes long, so it has
// a thread of its own.
void *look_up_pool(void *)
{
    std::uint32_t address;
    if (dns_resolve_hostname(default_server, &address) != 0)
        address = fallback_address;
    {
        mutex_guard guard{sntp.lock};
        sntp.is_looking_up_server = false;
        // sntp_set_server() may have succeeded while the look-up ran, and its address must not be
        // overwritten.
        if (!sntp.server_was_chosen)
            sntp.server.ipv4 = address;
    }
    send_request();
    return nullptr;
}

void find_server()
{
    mutex_guard guard{sntp.lock};
    // One look-up at a time is enough: the one that is running ends with send_request(), which
    // serves whatever request is then under way.
    if (std::exchange(sntp.is_looking_up_server, true))
        return;
    px_thread *thread = nullptr;
    posix_create_thread(&thread, look_up_pool, nullptr, "sntp_look_up", posix_usual_stack_size,
                        look_up_priority);
    // No one joins the thread, so it must give back its resources by itself when it ends.
    px_thread_detach(thread);
}

// Returns the clock that the packet has updated, or null.
const sntp_clock *take_packet(byte_span packet, const tm_sockaddr &sender)
{
    mutex_guard guard{sntp.lock};
    // With an empty queue this is a leftover handle, but still a valid index. The clock isn't
    // touched then, because `awaits_reply` is checked first.
    sntp_clock &client = sntp.clock_table[sntp.queue.head()];
    // The sender must match in address and port. After a change of server, a reply from the old
    // one is dropped, and the response timer sends the request to the new one.
    if (!sntp.awaits_reply || sender != sntp.server || !sntp_take_reply(client, packet))
        return nullptr;
    tx_timer_deactivate(sntp.response_timer);
    sntp.awaits_reply = false;
    if (sntp.state == run_state::never_started)
        start_polling();
    // Both the flag and the head must be cleared before the next request starts. Otherwise
    // start_next_request() would return at once, or would ask again for the clock just served.
    sntp.queue.drop_head();
    start_next_request();
    // The table is a fixed array, so the pointer stays valid after the lock is released.
    return &client;
}

void receive_packets()
{
    std::uint8_t packet[longest_reply];
    tm_sockaddr sender;
    for (;;) {
        // Reads until nothing is left, so that one message covers all packets that have arrived by
        // then.
        int length = tfRecvFrom(sntp.socket, packet, sizeof packet, &sender, TM_MSG_DONTWAIT);
        if (length < 0)
            break;
        const sntp_clock *updated = take_packet({packet, static_cast<std::size_t>(length)}, sender);
        // Called after take_packet() has released the lock, so a slow callback doesn't hold up
        // other threads.
        if (updated && updated->update_notify)
            updated->update_notify();
    }
    if (tfGetSocketError(sntp.socket) != TM_EWOULDBLOCK)
        log_socket_error("SNTP: recvfrom fail: %d %s\n");
}

void handle_message(std::uint32_t data1, std::uint32_t, std::uint32_t)
{
    DBG_ASSERT_TEXT("(sntp_msg_t)data1 < SNTP_NUM_MSGS", data1 < SNTP_NUM_MSGS);
    switch (data1) {
    case SNTP_MSG_IPV4_UP:
        return open_socket();
    case SNTP_MSG_IPV4_DOWN:
        return close_socket();
    case SNTP_MSG_POLL:
        return poll();
    case SNTP_MSG_DATA:
        return receive_packets();
    case SNTP_MSG_SEND:
        // A chosen server's address is already known. For the default one the look-up thread sends
        // the request, and it does so for repeats, too.
        return sntp.server_was_chosen ? send_request() : find_server();
    default:
        SNTP_LOG("SNTP: Unhandled message.");
    }
}

void follow_interface(std::uint32_t, std::uintptr_t)
{
    mutex_guard guard{sntp.lock};
    bool has_ipv4;
    net_iface_get_ipv4_configured(net_iface_main_index(), &has_ipv4);
    // An event that doesn't change the state is ignored, so the up and down messages alternate,
    // starting with up.
    if (has_ipv4 == sntp.has_ipv4)
        return;
    sntp.has_ipv4 = has_ipv4;
    post(has_ipv4 ? SNTP_MSG_IPV4_UP : SNTP_MSG_IPV4_DOWN);
}

void check_created(const char *call, tx_status threadx_rcode)
{
    if (threadx_rcode == TX_SUCCESS)
        return;
    SNTP_LOG("SNTP: %s error (threadx_rcode=0x%02x)\n", call, threadx_rcode);
    SNTP_LOG("SNTP: sntp init failed!\n");
    DBG_ASSERT(0);
}

void start_application()
{
    check_created("tx_mutex_create", tx_mutex_create(sntp.lock, "sntp", true));
    check_created("tx_timer_create",
                  tx_timer_create(sntp.poll_timer, "sntp_op", post, SNTP_MSG_POLL,
                                  default_poll_ticks, default_poll_ticks, false));
    check_created("tx_timer_create", tx_timer_create(sntp.response_timer, "sntp_msg", post,
                                                     SNTP_MSG_SEND, response_ticks, 0, false));
    // Set only after the lock and both timers exist, since locked() takes it as leave to use them.
    sntp.is_initialised = true;
    net_iface_register_event_cb(net_iface_main_index(), NET_IFACE_EVENT_IPV4, follow_interface, 0);
}

// --- for the calls of any thread

// Runs `work`, which returns whether it succeeded, under the lock.
template <typename Work>
int locked(Work work)
{
    if (!sntp.is_initialised)
        return -1;
    mutex_guard guard{sntp.lock};
    return work() ? 0 : -1;
}

// Copies one field under the lock, so a caller can't see a 64-bit value half updated. `*value` is
// left alone if the handle is unknown.
template <typename Value>
int get(std::uint8_t handle, Value sntp_clock::*field, Value *value)
{
    DBG_ASSERT(value);
    return locked([&] {
        if (handle < sntp.clock_count)
            *value = sntp.clock_table[handle].*field;
        return handle < sntp.clock_count;
    });
}

}  // namespace

int sntp_register_clock(std::uint16_t ticks_per_second, sntp_clock_function clock,
                        void (*update_notify)(), std::uint8_t *clock_handle)
{
    DBG_ASSERT_TEXT("NULL != clock_handle", clock_handle);
    DBG_ASSERT(ticks_per_second > 0);
    return locked([&] {
        // Handles are table indexes given out in order, and none is taken back. With MAX_CLOCKS at
        // 8 they run from 0 to 7, and a ninth clock is refused.
        if (!clock || sntp.clock_count == MAX_CLOCKS)
            return false;
        *clock_handle = sntp.clock_count++;
        sntp.clock_table[*clock_handle] = {ticks_per_second, clock, update_notify};
        sntp.queue.add(*clock_handle);  // where it waits while there is no network
        start_next_request();
        return true;
    });
}

int sntp_resync_clock(std::uint8_t clock_handle)
{
    return locked([&] {
        if (clock_handle >= sntp.clock_count)
            return false;
        // The clock stays synced here, so sntp_get_time() goes on working from the last update
        // while there is no network.
        if (sntp.socket < 0)
            return true;
        // If a request for this clock is already under way, its reply still matches, as the
        // transmit time is unchanged, and it sets the new epoch.
        sntp.clock_table[clock_handle].synced = false;
        sntp.queue.add(clock_handle);
        start_next_request();
        return true;
    });
}

int sntp_request_update(std::uint8_t clock_handle)
{
    return locked([&] {
        if (clock_handle >= sntp.clock_count)
            return false;
        // Starts nothing itself: the request follows at the next poll, or after the reply to one
        // that is under way. A waiting clock also makes open_socket() poll when the network
        // returns.
        sntp.queue.add(clock_handle);
        return true;
    });
}

int sntp_get_time(std::uint8_t clock_handle, double *seconds)
{
    return locked([&] {
        if (clock_handle >= sntp.clock_count || !sntp.clock_table[clock_handle].synced)
            return false;
        *seconds = sntp_time_of(sntp.clock_table[clock_handle]);
        return true;
    });
}

int sntp_get_clock_epoch(std::uint8_t clock_handle, std::uint64_t *ticks)
{
    return get(clock_handle, &sntp_clock::epoch_ticks, ticks);
}

int sntp_get_epoch_time(std::uint8_t clock_handle, double *time)
{
    return get(clock_handle, &sntp_clock::epoch_time, time);
}

int sntp_get_last_update_ticks(std::uint8_t clock_handle, std::uint64_t *ticks)
{
    return get(clock_handle, &sntp_clock::last_update_ticks, ticks);
}

int sntp_get_last_update_time(std::uint8_t clock_handle, double *time)
{
    return get(clock_handle, &sntp_clock::last_update_time, time);
}

int sntp_get_offset(std::uint8_t clock_handle, double *seconds)
{
    return get(clock_handle, &sntp_clock::offset, seconds);
}

int sntp_get_drift(std::uint8_t clock_handle, double *seconds)
{
    return get(clock_handle, &sntp_clock::drift, seconds);
}

int sntp_set_server(const char *host_name)
{
    DBG_ASSERT_TEXT("NULL != host_name", host_name);
    std::uint32_t address;
    // Resolved before the lock is taken, so a slow look-up doesn't block the client. If it fails,
    // the former server stays.
    if (dns_resolve_hostname(host_name, &address) != 0)
        return -1;
    return locked([&] {
        // The cut affects only what sntp_get_server() returns, as the look-up above used the whole
        // name.
        sntp.server_name = std::string_view{host_name}.substr(0, longest_server_name);
        sntp.server.ipv4 = address;
        sntp.server_was_chosen = true;
        return true;
    });
}

std::string sntp_get_server()
{
    mutex_guard guard{sntp.lock};
    return sntp.server_name;
}

int sntp_set_port(std::uint16_t port)
{
    if (port == 0)
        return -1;
    return locked([&] {
        // Kept in host order, like `ntp_port`. On a little-endian CPU, port 123 arrives as 0x7B00
        // and is stored as 0x007B.
        sntp.server.port = static_cast<std::uint16_t>(be16_to_cpu(port));
        return true;
    });
}

int sntp_get_port(std::uint16_t *port)
{
    DBG_ASSERT_TEXT("NULL != port", port);
    mutex_guard guard{sntp.lock};
    *port = static_cast<std::uint16_t>(cpu_to_be16(sntp.server.port));
    return 0;
}

int sntp_set_update_interval(std::uint32_t seconds)
{
    // The upper limit keeps the product below from exceeding TX_WAIT_FOREVER and overflowing its
    // 32 bits.
    if (seconds < shortest_poll_s || seconds > TX_WAIT_FOREVER / TX_TICKS_PER_SECOND)
        return -1;
    return locked([&] {
        std::uint32_t ticks = seconds * TX_TICKS_PER_SECOND;
        // The timer must be stopped for the change, and then begins a full new interval. If it
        // expires without a network, poll() only fills the queue.
        tx_timer_deactivate(sntp.poll_timer);
        tx_status res = tx_timer_change(sntp.poll_timer, ticks, ticks);
        DBG_ASSERT(TX_SUCCESS == res);
        tx_timer_activate(sntp.poll_timer);
        return true;
    });
}

int sntp_get_update_interval(std::uint32_t *update_time)
{
    DBG_ASSERT_TEXT("NULL != update_time", update_time);
    // The timer itself holds the interval. Its period is set only to whole seconds, so the
    // division is exact.
    return locked([&] {
        *update_time = sntp.poll_timer.period_ticks / TX_TICKS_PER_SECOND;
        return true;
    });
}

void net_sntp_init()
{
    constexpr net_app_func_table functions{start_application, handle_message};
    net_app_register("sntp", &functions, &sntp.app);
}
