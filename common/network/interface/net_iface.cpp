// net_iface.cpp: starts the network, keeps the interfaces' records, and drives the stack.
#include "common/network/interface/net_iface.h"

#include <algorithm>

#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "common/network/applications/net_app.h"
#include "common/network/interface/net_iface_ctxt.h"
#include "common/network/interface/net_iface_raw.h"
#include "common/network/link/ethernet/net_eth.h"
#include "common/network/threads/net_thread.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/system/platform/platform.h"
#include "common/system/power/erp_mgr.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::uint32_t init_timeout_ticks = 10 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t timer_period_ticks = 5;
constexpr std::uint32_t stack_tick_ms = 100;
constexpr std::int32_t shortest_sleep_s = 2;
constexpr std::int32_t longest_sleep_s = 12 * 24 * 3600;  // half of the longest IPv4 lease
constexpr std::int32_t longest_sleep_before_try_s = 60;

struct {
    std::span<const net_link_config_row_t> links;
    std::array<net_iface_ctxt, NET_MAX_INTERFACES> ifaces;
    tx_semaphore started;
    tx_thread driver_thread;
    tx_thread timer_thread;
} g_net_ctxt;

// --- the threads that drive the stack

[[noreturn]] void net_iface_recv_interface(std::uintptr_t iface_enum)
{
    tm_interface *treck_interface = g_net_ctxt.ifaces[iface_enum].treck_interface;
    NET_LOG(LOG_DEBUG, "NET: ==>%s treck_interface=%08x\n", __func__, treck_interface);
    for (;;) {
        tfWaitReceiveInterface(treck_interface);
        tfRecvInterface(treck_interface);
    }
}

// The stack's clock includes the time that the core slept: it catches up in a burst afterwards.
[[noreturn]] void net_iface_treck_timer(std::uintptr_t)
{
    constexpr std::uint32_t stack_tick = stack_tick_ms / TX_MSEC_PER_TICK;
    std::uint32_t delivered = asic_pwr_get_system_ticks();
    NET_LOG(LOG_DEBUG, "%s 0 os_ticks=%d\n", __func__, delivered);
    for (;;) {
        std::uint32_t now = asic_pwr_get_system_ticks();
        while (now - delivered >= stack_tick) {
            tfTimerUpdate();
            tfTimerExecute();
            delivered += stack_tick;
        }
        for (const net_iface_ctxt &iface : g_net_ctxt.ifaces) {
            if (iface.treck_interface)
                tfIoctlInterface(iface.treck_interface, NET_LINK_IOCTL_TX_RECLAIM, nullptr, 0);
        }
        net_timer_process();
        tx_thread_sleep(timer_period_ticks);
    }
}

void wake_before_half_of(std::int32_t seconds)
{
    if (seconds != NET_IFACE_INFINITE)
        asic_pwr_wake_within(std::clamp(seconds / 2, shortest_sleep_s, longest_sleep_s) *
                             TX_TICKS_PER_SECOND);
}

// No timer runs while the core sleeps. It wakes in time for a link to be confirmed, and for an
// address to be obtained or renewed.
void limit_sleep(std::uint32_t)
{
    if (net_link_is_changing())
        asic_pwr_wake_within(shortest_sleep_s * TX_TICKS_PER_SECOND);
    for (const net_iface_ctxt &iface : g_net_ctxt.ifaces) {
        bool awaits_answer = iface.ipv4_tries_again && iface.dhcp_started;
        if (iface.ipv4_cfg_state == IPV4_CONFIGURING || awaits_answer)
            asic_pwr_wake_within(shortest_sleep_s * TX_TICKS_PER_SECOND);
        else if (iface.ipv4_tries_again)
            asic_pwr_wake_within(longest_sleep_before_try_s * TX_TICKS_PER_SECOND);
        else if (iface.ipv4_lease_length != 0)
            wake_before_half_of(iface.ipv4_lease_remaining());
        for (const net_iface_ipv6_addr_t &record : iface.addr_map) {
            if (record.is_usable() && record.config_method == NET_IFACE_IPV6_CONFIGURED_DHCPV6)
                wake_before_half_of(record.remaining(record.valid));
        }
    }
}

// --- start-up

bool start_step(const char *call, int treck_rcode)
{
    if (treck_rcode != TM_ENOERROR)
        NET_LOG(LOG_ERR, "NET: %s error (treck_rcode=%d)\n", call, treck_rcode);
    return treck_rcode == TM_ENOERROR;
}

bool start_stack()
{
    std::uint32_t boot_count;
    plat_get_boot_count(&boot_count);
    NET_LOG(LOG_DEBUG, "%s 2, gPowerCycleCnt=%d\n", "net_iface_start", boot_count);
    return start_step("tfInitTreckOptions.0",
                      tfInitTreckOptions(TM_OPTION_TICK_LENGTH, stack_tick_ms)) &&
           start_step("tfInitTreckOptions.1",
                      tfInitTreckOptions(TM_OPTION_RANDOM_SEED, boot_count)) &&
           start_step("tfStartTreck", tfStartTreck());
}

net_iface_ctxt &net_iface_load_link_configuration(net_link_handle_t link_handle)
{
    net_iface_ctxt &iface = g_net_ctxt.ifaces[link_handle];
    iface.iface_enum = static_cast<std::uint8_t>(link_handle);
    iface.link_handle = link_handle;
    int net_iface_rcode = net_iface_instance_get_oem_config(iface.iface_enum, &iface.oem_config);
    DBG_ASSERT_VALUE(net_iface_rcode == NET_IFACE_OK, net_iface_rcode);
    dbg_snprintf(iface.lock_name, sizeof iface.lock_name, "netIface_%s", iface.name());
    net_check_created("NET", iface.lock_name, tx_mutex_create(iface.lock, iface.lock_name, true));
    return iface;
}

void net_iface_bind_treck_interface(net_iface_ctxt &iface, tm_interface *treck_interface)
{
    tcpip_set_interface_word(treck_interface, static_cast<std::uintptr_t>(iface.link_handle));
    iface.treck_idx = tcpip_interface_index(treck_interface);
    iface.treck_interface = treck_interface;
    NET_LOG(LOG_DEBUG, "NET: saving net link_handle %08x in treck iface %08x (treck_idx=%d)\n",
            iface.link_handle, treck_interface, iface.treck_idx);
}

void net_iface_create_recv_thread(net_iface_ctxt &iface)
{
    dbg_snprintf(iface.recv_thread_name, sizeof iface.recv_thread_name, "netRecv_%s", iface.name());
    net_check_created("NET", iface.recv_thread_name,
                      threads_start(iface.recv_thread, iface.recv_thread_name,
                                    net_iface_recv_interface, {.argument = iface.iface_enum}));
}

void net_iface_attach_link(net_iface_ctxt &iface)
{
    NET_LOG(LOG_DEBUG, "NET: ==>%s\n", __func__);
    int treck_rcode = TM_ENOERROR;
    tm_interface *treck_interface =
        tfAddInterface(iface.name(), net_link_get_bindings(iface.link_handle), &treck_rcode);
    if (!treck_interface)
        NET_LOG(LOG_ERR, "NET: %s: tfAddInterface error (treck_rcode=%d)\n", __func__, treck_rcode);
    DBG_ASSERT_VALUE(treck_interface, treck_rcode);
    net_iface_bind_treck_interface(iface, treck_interface);
    net_iface_create_recv_thread(iface);

    iface.state = NET_IFACE_STATE_ACQUIRE_LINK;
    net_link_register_notify(iface.link_handle, net_iface_link_event_func, &iface);
    net_iface_send_msg(NET_IFACE_MSG_LINK_UP_POLL, iface);
    NET_LOG(LOG_DEBUG, "NET: <==%s (net_iface_rcode=%d)\n", __func__, NET_IFACE_OK);
}

// One interface for each logical link. It has its settings before anybody can look it up.
void net_iface_enumerate_interfaces()
{
    for (net_link_handle_t link = net_link_get_next_logical_link(NET_LINK_INVALID_HANDLE);
         link != NET_LINK_INVALID_HANDLE; link = net_link_get_next_logical_link(link)) {
        net_iface_ctxt &iface = net_iface_load_link_configuration(link);
        net_iface_vars_load(iface);
        net_iface_attach_link(iface);
    }
}

void net_iface_start(std::uintptr_t)
{
    net_log_step("NET: starting network\n");
    net_iface_events_init();
    net_iface_state_init();
    net_iface_vars_init();
    if (!start_stack()) {
        NET_LOG(LOG_ERR, "NET: network start failed!\n");
        return;
    }
    NET_LOG(LOG_DEBUG, "NET: %s: starting threads\n", __func__);
    net_check_created("NET", "thread task_net_timer",
                      threads_start(g_net_ctxt.timer_thread, "netTimer", net_iface_treck_timer,
                                    {.priority = 12}));
    net_iface_debug_init();
    net_iface_raw_init();
    net_utils_init();
    net_link_init(g_net_ctxt.links);
    net_iface_enumerate_interfaces();
    asic_pwr_add_low_power_cmd(ASIC_LOW_POWER_TICK_STOPS, limit_sleep);
    erp_mgr_add_port(net_link_is_connected);
    tx_semaphore_put(g_net_ctxt.started);

    SysWaitForInit();
    net_app_init();
    net_iface_state_loop();
}

}  // namespace

int net_iface_init()
{
    return net_iface_init(net_link_config_init());
}

int net_iface_init(std::span<const net_link_config_row_t> links)
{
    g_net_ctxt.links = links;
    net_check_created("NET", "init semaphore",
                      tx_semaphore_create(g_net_ctxt.started, "netInit", 0));
    net_check_created("NET", "thread task_net_drvr",
                      threads_start(g_net_ctxt.driver_thread, "netDrvr", net_iface_start));
    tx_status threadx_rcode = tx_semaphore_get(g_net_ctxt.started, init_timeout_ticks);
    if (threadx_rcode != TX_SUCCESS)
        NET_LOG(LOG_ERR, "NET: network init failed!\n");
    DBG_ASSERT_VALUE(threadx_rcode == TX_SUCCESS, threadx_rcode);
    return NET_IFACE_OK;
}

int net_iface_shutdown()
{
    net_eth_close_all();
    return wifi_intf_shutdown();
}

bool net_iface_check(const net_iface_ctxt &iface, const char *call, int treck_rcode, int also_fine)
{
    if (treck_rcode == TM_ENOERROR || treck_rcode == also_fine)
        return true;
    NET_LOG(LOG_ERR, "NET: %s error on %s (treck_rcode=%d)\n", call, iface.name(), treck_rcode);
    return false;
}

// --- lookups

net_iface_ctxt *net_iface_get_by_enum(unsigned iface_enum)
{
    DBG_ASSERT(iface_enum < NET_MAX_INTERFACES);
    net_iface_ctxt &iface = g_net_ctxt.ifaces[iface_enum];
    return iface.treck_interface ? &iface : nullptr;
}

net_iface_ctxt *net_iface_get_by_index(unsigned index)
{
    auto iface = std::ranges::find(g_net_ctxt.ifaces, index, &net_iface_ctxt::treck_idx);
    return index == 0 || iface == g_net_ctxt.ifaces.end() ? nullptr : &*iface;
}

net_iface_ctxt &net_iface_from_treck_interface(const tm_interface *treck_interface)
{
    net_iface_ctxt *iface = net_iface_get_by_index(tcpip_interface_index(treck_interface));
    DBG_ASSERT(iface);
    return *iface;
}

unsigned net_iface_get_count()
{
    return std::ranges::count_if(g_net_ctxt.ifaces, &net_iface_ctxt::treck_interface);
}

unsigned net_iface_enum_to_index(unsigned iface_enum)
{
    const net_iface_ctxt *iface = net_iface_get_by_enum(iface_enum);
    return iface ? iface->treck_idx : 0;
}

unsigned net_iface_get_enum(unsigned index)
{
    const net_iface_ctxt *iface = net_iface_get_by_index(index);
    return iface ? iface->iface_enum : NET_IFACE_NO_ENUM;
}

unsigned net_iface_get_socket_iface_index(int socket)
{
    const net_iface_ctxt *iface = net_iface_get_by_index(tcpip_socket_interface(socket));
    return iface ? iface->treck_idx : 0;
}

int net_iface_get_socket_info(int socket, net_iface_socket_info *socketInfo)
{
    DBG_ASSERT(NULL != socketInfo);
    *socketInfo = {};
    const net_iface_ctxt *iface = net_iface_get_by_index(tcpip_socket_interface(socket));
    if (!iface) {
        NET_LOG(LOG_INFO, "NET: NO such socket found\n");
        return NET_IFACE_FAIL;
    }
    socketInfo->phys_addr = tcpip_interface_mac(iface->treck_interface);
    str_copy(socketInfo->name, sizeof socketInfo->name, iface->name());
    NET_LOG(LOG_DEBUG, "NET: Got Mac address successful.\n");
    return NET_IFACE_OK;
}
