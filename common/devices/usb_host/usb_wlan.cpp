#include "common/devices/usb_host/usb_wlan.h"

#include <algorithm>
#include <array>
#include <utility>

#include "common/base/threads/threads.h"
#include "common/devices/config/usb_config.h"
#include "common/devices/config/wifi_config.h"
#include "common/devices/usb_host/urb_contexts.h"
#include "common/devices/usb_host/usb_host_log.h"
#include "common/devices/usb_host/usb_host_parts.h"
#include "kits/kernel/guards.h"

namespace {

// --- the modules that the printer knows

struct known_module {
    std::uint16_t vendor, product;
    wifi_chip_type_t chip;
    wlan_card_type card_type;
};
constexpr known_module known_modules[] = {
    {0x6666, 0x2001, WIFI_CHIP_W5J2, WLAN_CARD_W5J6},
    {0x6666, 0x2002, WIFI_CHIP_W5J2, WLAN_CARD_W5J2},
    {0x6666, 0x2003, WIFI_CHIP_W5J2, WLAN_CARD_OTHER},
    {0x007A, 0x8888, WIFI_CHIP_ARVO2100, WLAN_CARD_ARVO2100},
};

// By wifi_chip_type_t.
constexpr const char *chip_messages[] = {
    "Not support wifi chip VID 0x%X PID 0x%X\n",
    "Orvanta wifi chip support\n",
    "ARVO2100 wifi chip support\n",
};

// --- the module that is there

// Words of the completion queue that are no messages.
constexpr std::uintptr_t remote_wakeup = 3, stop_thread = 0xDEAD;

constexpr unsigned queue_depth = 20;
constexpr std::uint32_t check_period_ms = 1000;
constexpr unsigned max_pipes = 5;
// The request that lets the module wake the host.
constexpr std::uint8_t to_device = 0, set_feature = 3;
constexpr std::uint16_t feature_remote_wakeup = 1;

// The module, whatever its chip.
struct RTUWlanW5J6Data {
    rtu_device *device = nullptr;  // null: no module that a transport works with
    std::array<rtu_pipe *, max_pipes> pipes{};
    rtu_queue *completions = nullptr;
    rtu_queue *sync_completions = nullptr;
    tx_semaphore ended;  // the completion thread's last act
    tx_mutex wlan_bulk_sync_mutex;
    tx_mutex wlan_suspend_resume_mutex;
    tx_thread thread;
    std::uint32_t packet_size = 0;
    const wlan_transport *transport = nullptr;
    urb_contexts contexts;
    std::array<bool, max_pipes> after_suspend{};  // for wlan_pipe_was_suspended()
    void (*woken)() = nullptr;                    // what wlan_usb_suspend() was given
};

struct {
    wifi_chip_type_t chip_type = WIFI_CHIP_NONE;
    std::array<const wlan_transport *, WIFI_CHIP_ARVO2100 + 1> transports{};
    unsigned host = 0;  // the index of the controller that the module is on
    RTUWlanW5J6Data card;
} wlan;

// The context of the transfers that wlan_bulk_msg() waits for.
void *const synchronous = &wlan;

// Notes the module's chip. Returns null for an unknown module.
const known_module *wifi_usb_pick_chip(std::uint16_t vendor, std::uint16_t product)
{
    auto module = std::ranges::find_if(
        known_modules, [=](auto &m) { return m.vendor == vendor && m.product == product; });
    bool is_known = module != std::end(known_modules);
    wlan.chip_type = is_known ? module->chip : WIFI_CHIP_NONE;
    USB_HOST_LOG(LOG_NOTICE, chip_messages[wlan.chip_type], vendor, product);
    return is_known ? module : nullptr;
}

bool is_module_powered()
{
    std::uint8_t power;
    wifi_module_power_state(&power);
    return power != 0;
}

// --- the completion thread

unsigned number_of(rtu_pipe *pipe)
{
    const auto &pipes = wlan.card.pipes;
    return static_cast<unsigned>(std::ranges::find(pipes, pipe) - pipes.begin());
}

bool goes_out(rtu_pipe *pipe)
{
    unsigned number = number_of(pipe);
    return number > 0 && number < max_pipes &&
           wlan.card.transport->pipes[number - 1].direction == RTU_OUT;
}

void wake_up()
{
    USB_HOST_LOG(LOG_INFO, "%s remote wakeup \n", wlan.card.transport->thread_name);
    if (wlan.card.woken)
        wlan.card.woken();
    else
        wlan_usb_resume();
}

// Gives the message of a transfer that has ended to wlan_bulk_msg(), or else to the transport.
void dispatch(RTUWlanW5J6Data &card, rtu_message *message)
{
    void *context;
    if (!card.contexts.take(message->Pipe, message->Data, &context)) {
        dbg_printf("\n\n%s: UNKNOWN MESSAGE context errorcode 0x%X length 0x%X!!!!!\n\n",
                   card.transport->thread_name, message->ErrorCode, message->Length);
        card.contexts.dump();
    } else if (context == synchronous) {
        rtu_queue_send(card.sync_completions, reinterpret_cast<std::uintptr_t>(message));
        return;
    } else {
        card.transport->complete(*message, number_of(message->Pipe), context);
    }
    rtu_free_message(message);
}

void run_completions(std::uintptr_t)
{
    RTUWlanW5J6Data &card = wlan.card;
    for (;;) {
        std::uintptr_t word = rtu_queue_receive_timed(card.completions, check_period_ms);
        card.contexts.check_stuck(goes_out);
        if (word == stop_thread)
            break;
        if (word == remote_wakeup)
            wake_up();
        else if (word != 0)
            dispatch(card, reinterpret_cast<rtu_message *>(word));
    }
    USB_HOST_LOG(LOG_INFO, "%s exit thread \n", card.transport->thread_name);
    tx_semaphore_put(card.ended);
}

// --- arrival

void create_card()
{
    RTUWlanW5J6Data &card = wlan.card;
    if (card.completions)
        return;
    card.completions = rtu_queue_create("WlanTransferComplete", queue_depth);
    card.sync_completions = rtu_queue_create("WlanSyncTransferComplete", queue_depth);
    tx_semaphore_create(card.ended, "USB Wlan", 0);
    tx_mutex_create(card.wlan_bulk_sync_mutex, "wlan_bulk_sync_mutex", true);
    card.contexts.open();
}

const rtu_endpoint_descriptor *RTUFindEndpointByEPAddr(const rtu_interface_descriptor *interface,
                                                       std::uint8_t type, rtu_direction direction,
                                                       std::uint8_t address)
{
    USB_HOST_LOG(LOG_DEBUG, "%s Type=0x%x, Direction=0x%x, EPAddress=0x%x \n\n", __func__, type,
                 direction, address);
    for (int i = 0; auto *endpoint = rtu_get_endpoint_descriptor(interface, i); ++i) {
        USB_HOST_LOG(LOG_DEBUG, "%s [%d] E->bEndPointAddress=0x%x \n", __func__, i,
                     endpoint->bEndpointAddress);
        if ((endpoint->bEndpointAddress & 0xF) == address &&
            rtu_endpoint_direction(endpoint) == direction && rtu_endpoint_type(endpoint) == type) {
            USB_HOST_LOG(LOG_DEBUG, "%s EP found!!!! \n\n", __func__);
            return endpoint;
        }
    }
    USB_HOST_LOG(LOG_ERR, "\n\n %s EP not found!!!! \n\n", __func__);
    return nullptr;
}

bool open_pipes(RTUWlanW5J6Data &card, rtu_device *device,
                const rtu_interface_descriptor *interface)
{
    card.pipes[0] = rtu_open_pipe(device, nullptr, 1);
    unsigned number = 1;
    for (const wlan_pipe_plan &plan : card.transport->pipes) {
        auto *endpoint =
            RTUFindEndpointByEPAddr(interface, RTU_TYPE_BULK, plan.direction, plan.endpoint);
        if (!endpoint)
            return false;
        card.pipes[number] = rtu_open_pipe(device, endpoint, plan.max_pending);
        rtu_set_pipe_notification(card.pipes[number], card.completions);
        if (number == card.transport->packet_size_pipe)
            card.packet_size = endpoint->wMaxPacketSize;
        ++number;
    }
    return true;
}

void close_pipes(RTUWlanW5J6Data &card)
{
    std::ranges::for_each(card.pipes, rtu_close_pipe);
    card.pipes = {};
    card.contexts.clear();
}

void open_module(rtu_device *device, const rtu_interface_descriptor *interface,
                 wlan_card_type card_type)
{
    create_card();
    RTUWlanW5J6Data &card = wlan.card;
    card.transport = wlan.transports[wlan.chip_type];
    card.after_suspend = {};
    if (!open_pipes(card, device, interface)) {
        close_pipes(card);
        return;
    }
    card.device = device;
    threads_start(card.thread, card.transport->thread_name, run_completions, {.time_slice = 1});
    card.transport->start(card_type);
    RTUSendSetup(card.pipes[0], to_device, set_feature, feature_remote_wakeup, 0, 0, nullptr);
    USB_HOST_LOG(LOG_INFO, "USBWlanInitDevice done\n");
}

void attach(rtu_device *device)
{
    const rtu_device_descriptor *descriptor = rtu_get_device_descriptor(device);
    if (!descriptor) {
        USB_HOST_LOG(LOG_ERR, "Get Device handle failed.\n");
        return;
    }
    usb_dump_device(*descriptor);
    const known_module *module = wifi_usb_pick_chip(descriptor->idVendor, descriptor->idProduct);
    if (!module) {
        USB_HOST_LOG(LOG_ERR, "USB Host No match VID 0x%X PID 0x%X\n", descriptor->idVendor,
                     descriptor->idProduct);
        return;
    }
    USB_HOST_LOG(LOG_NOTICE, "USB WLAN Device Connected\n");
    const rtu_config_descriptor *config = rtu_get_config_descriptor(device, 0);
    if (!config) {
        USB_HOST_LOG(LOG_ERR, "Get first config failed.\n");
        return;
    }
    usb_dump_configuration(*config);
    const rtu_interface_descriptor *interface = rtu_get_interface_descriptor(config, 0);
    if (!interface)
        USB_HOST_LOG(LOG_ERR, "Get first interface failed.\n");
    else if (rtu_claim_interface(device, config, interface, nullptr) < 0)
        USB_HOST_LOG(LOG_ERR, "Claim interface failed.\n");
    else if (!wlan.transports[wlan.chip_type])
        USB_HOST_LOG(LOG_ERR, "Not support wifi chip type\n");
    else
        open_module(device, interface, module->card_type);
}

// --- removal

// All transfers end, and their completions reach the transport, before the thread does. A module
// may go before the thread has run at all.
void detach(rtu_device *device)
{
    USB_HOST_LOG(LOG_NOTICE, "USB WLAN Device Disconnected\n");
    RTUWlanW5J6Data &card = wlan.card;
    if (!device || device != card.device)
        return;
    card.transport->stop();
    card.device = nullptr;
    std::ranges::for_each(card.pipes, rtu_cancel_io);
    rtu_queue_send(card.completions, stop_thread);
    tx_semaphore_get(card.ended, TX_WAIT_FOREVER);
    close_pipes(card);
    tx_thread_terminate(card.thread);
    tx_thread_delete(card.thread);
    card.transport->removed();
}

void flush_pipe(rtu_pipe *pipe)
{
    dbg_printf("\n\nFlushWlanPipe!!!!\n\n");
    rtu_cancel_io(pipe);
}

}  // namespace

void usb_wlan_device_callback(rtu_device *device, std::uint8_t event)
{
    if (event == RTU_DEVICE_ATTACHED)
        attach(device);
    else
        detach(device);
}

wifi_chip_type_t wifi_usb_get_chip_type()
{
    return wlan.chip_type;
}

void wlan_register_transport(const wlan_transport &transport)
{
    if (!wlan.transports[transport.chip])
        wlan.transports[transport.chip] = &transport;
}

// Called by the board's configuration, before the host starts.
void usb_wifi_host_select(unsigned host)
{
    wlan.host = host;
    tx_mutex_create(wlan.card.wlan_suspend_resume_mutex, "wlan_suspend_resume_mutex", false);
}

// --- transfers

int wlan_start_transfer(unsigned pipe, void *buffer, std::uint32_t length, void *context)
{
    RTUWlanW5J6Data &card = wlan.card;
    if (!card.device)
        return -1;
    card.contexts.add(card.pipes[pipe], buffer, context);
    int error = RTUStartIO(card.pipes[pipe], buffer, length);
    if (error >= 0)
        return 0;
    if (is_module_powered())
        dbg_printf("\n\n%s: RTUStartIO error %d - %s!!!\n\n", __func__, error, RTUErrorText(error));
    void *unused;
    card.contexts.take(card.pipes[pipe], buffer, &unused);
    return -1;
}

int wlan_bulk_msg(unsigned pipe, void *buffer, std::uint32_t length, std::uint32_t *actual,
                  std::uint32_t time_limit_ms)
{
    RTUWlanW5J6Data &card = wlan.card;
    *actual = 0;
    if (!card.device)
        return -1;
    mutex_guard guard{card.wlan_bulk_sync_mutex};
    if (wlan_start_transfer(pipe, buffer, length, synchronous) != 0)
        return -1;
    std::uintptr_t word = rtu_queue_receive_timed(card.sync_completions, time_limit_ms);
    if (word == 0) {
        flush_pipe(card.pipes[pipe]);
        word = rtu_queue_receive(card.sync_completions);
    }
    auto *message = reinterpret_cast<rtu_message *>(word);
    int error = message->ErrorCode;
    if (error == 0)
        *actual = message->Length;
    else
        dbg_printf("\n\n%s: USB transfer error 0x%X!!!!!\n\n", __func__, error);
    rtu_free_message(message);
    return error == 0 ? 0 : -1;
}

int wlan_control_msg(std::uint8_t request_type, std::uint8_t request, std::uint16_t value,
                     std::uint16_t index, void *data, std::uint16_t length)
{
    return wlan.card.device
               ? RTUSendSetup(wlan.card.pipes[0], request_type, request, value, index, length, data)
               : -1;
}

std::uint32_t wlan_transfer_length(std::uint32_t length)
{
    return wlan.card.packet_size != 0 && length % wlan.card.packet_size == 0 ? length + 1 : length;
}

bool wlan_pipe_was_suspended(unsigned pipe)
{
    return std::exchange(wlan.card.after_suspend[pipe], false);
}

// --- power

int wlan_usb_suspend(void (*woken)())
{
    RTUWlanW5J6Data &card = wlan.card;
    mutex_guard guard{card.wlan_suspend_resume_mutex};
    USB_HOST_LOG(LOG_DEBUG, "wlan_usb_suspend: enter\n");
    if (card.device) {
        USB_HOST_LOG(LOG_DEBUG, "wlan_usb_suspend: to suspend\n");
        if (card.transport->suspend && card.transport->suspend() != 0)
            return -1;
        card.woken = woken;
        rtu_set_remote_wakeup_callback(card.device, [] {
            USB_HOST_LOG(LOG_DEBUG, "wlan_usb_remote_wakeup: enter\n");
            rtu_queue_send(wlan.card.completions, remote_wakeup);
        });
    }
    rtu_host_suspend(wlan.host);
    card.after_suspend.fill(true);
    USB_HOST_LOG(LOG_DEBUG, "wlan_usb_suspend: exit\n");
    return 0;
}

void wlan_usb_resume()
{
    RTUWlanW5J6Data &card = wlan.card;
    mutex_guard guard{card.wlan_suspend_resume_mutex};
    USB_HOST_LOG(LOG_DEBUG, "wlan_usb_resume: enter\n");
    rtu_host_resume(wlan.host);
    if (card.device && card.transport->resume) {
        USB_HOST_LOG(LOG_DEBUG, "wlan_usb_resume: from suspend\n");
        card.transport->resume();
    }
    USB_HOST_LOG(LOG_DEBUG, "wlan_usb_resume: exit\n");
}
