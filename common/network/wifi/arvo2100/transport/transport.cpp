#include "common/network/wifi/arvo2100/transport/transport.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <string>

#include "common/base/threads/threads.h"
#include "common/devices/usb_host/usb_wlan.h"
#include "common/network/wifi/arvo2100/control/control.h"
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/indications.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/guards.h"

namespace {

constexpr unsigned data_in = 1, data_out = 2;  // pipes
constexpr unsigned max_pending = 6;
constexpr std::size_t rx_size = 2048, tx_size = 1680;
constexpr std::size_t least_transfer = 1538, packet_size = 512;
constexpr std::uint32_t check_ticks = 10;
constexpr std::uint32_t awake_ms = 2000;  // a scan takes one second

struct vendor_request {
    std::uint8_t type, number;
};
constexpr vendor_request vendor_read = {0xC0, 0}, vendor_write = {0x40, 1};
constexpr unsigned control_attempts = 3;

constexpr std::size_t usb_header = 8, message_header = 4;
constexpr std::size_t all_headers = usb_header + message_header;  // submit() writes them
constexpr std::uint16_t sequence_shift = 13, sequence_mask = 7;
constexpr std::uint16_t id_mask = 0xFFF;  // bits 0 to 11 name the message and its interface

struct rx_slot {
    alignas(64) std::uint8_t buffer[rx_size];
    std::uint32_t length;
    bool is_busy = false;
};
struct tx_slot {
    alignas(64) std::uint8_t buffer[tx_size];
    bool is_busy = false;
};

struct {
    rx_slot rx[max_pending];
    tx_slot tx[max_pending];
    std::deque<rx_slot *> received;  // in order
    bool is_running = false, is_working = false, is_suspended = false;
    std::uint8_t transfer_count = 0;
    std::uint16_t tx_sequence = 0, rx_sequence = 0;
    tx_event_flags bh_wq;
    tx_thread thread;
} bh;

// Starts a read. complete() is called when the module has sent a message.
void arvo_usb_receive_data(rx_slot &slot)
{
    slot.is_busy = true;
    if (wlan_start_transfer(data_in, slot.buffer, rx_size, &slot) != 0)
        slot.is_busy = false;
}

// --- receiving

void dump_exception(byte_span content)
{
    constexpr const char *registers[] = {"R0",  "R1", "R2", "R3", "R4",   "R5",
                                         "R6",  "R7", "R8", "R9", "R10",  "R11",
                                         "R12", "SP", "LR", "PC", "CPSR", "SPSR"};
    constexpr std::size_t text_size = 32;
    byte_reader in{content};
    in.skip(4);  // unused
    WIFI_LOG(LOG_ERR, "Firmware exception start\n");
    for (const char *name : registers) {
        std::uint32_t value = in.le32();
        if (!in.failed())
            WIFI_LOG(LOG_ERR, "%s: 0x%.8X\n", name, value);
    }
    std::string text{in.text(std::min(in.left(), text_size))};
    WIFI_LOG(LOG_ERR, "Firmware assert at %s\nFirmware exception....End \n", text.c_str());
}

void arvo_rx_bh_cb(byte_span transfer)
{
    byte_reader in{transfer};
    std::size_t length = in.le16();
    std::uint16_t id = in.le16();
    if (length < message_header || length > transfer.size()) {
        WIFI_LOG(LOG_ERR, "[BH] message of %d bytes in %d\n", length, transfer.size());
        return;
    }
    std::uint16_t sequence = id >> sequence_shift;
    if (sequence != bh.rx_sequence)
        WIFI_LOG(LOG_WARNING, "rx wsm_seq error %d %d \n", sequence, bh.rx_sequence);
    bh.rx_sequence = (sequence + 1) & sequence_mask;
    byte_span message = transfer.first(length);
    if ((id & id_mask) == WSM_EXCEPTION) {
        dump_exception(message.subspan(message_header));
        wsm_recovery();
    } else if (int error = wsm_handle_rx(message); error != 0) {
        WIFI_LOG(LOG_ERR, "%s %d \n", __func__, error);
        wsm_recovery();
    }
}

void arvo_usb_bh_rx()
{
    while (bh.is_running && !bh.received.empty()) {
        rx_slot *slot;
        {
            irq_guard masked;
            slot = bh.received.front();
            bh.received.pop_front();
        }
        arvo_rx_bh_cb({slot->buffer, slot->length});
        slot->is_busy = false;
        if (bh.is_running)
            arvo_usb_receive_data(*slot);
    }
    // Start those reads again that have failed.
    for (rx_slot &slot : bh.rx) {
        if (bh.is_running && !bh.is_suspended && !slot.is_busy)
            arvo_usb_receive_data(slot);
    }
}

// --- sending

// The length of the transfer for a message: at least `least_transfer`, a multiple of four, but not
// of the packet size.
std::size_t transfer_length(std::size_t length)
{
    length = (std::max(length, least_transfer) + 3) / 4 * 4;
    return length % packet_size == 0 ? length + 4 : length;
}

bool submit(tx_slot &slot, std::uint16_t id, std::size_t length)
{
    std::size_t whole = transfer_length(length);
    byte_writer out{slot.buffer};
    out.u8(0x40 | (bh.transfer_count & 0x1F));
    out.u8(0);
    out.be16(0x69E5);
    out.le16(static_cast<std::uint16_t>(whole));
    out.le16(0);
    out.le16(static_cast<std::uint16_t>(length));
    out.le16(static_cast<std::uint16_t>(id | bh.tx_sequence << sequence_shift));
    slot.is_busy = true;
    if (wlan_start_transfer(data_out, slot.buffer, static_cast<std::uint32_t>(whole), &slot) != 0) {
        slot.is_busy = false;
        return false;
    }
    ++bh.transfer_count;
    bh.tx_sequence = (bh.tx_sequence + 1) & sequence_mask;
    return true;
}

std::size_t write_command(tx_slot &slot, const wsm_command &command)
{
    byte_writer out{slot.buffer};
    out.fill(all_headers);
    out.bytes(command.payload);
    return out.written().size();
}

// The module has queues of its own: 0 best effort, 1 background, 2 video, 3 voice.
std::uint8_t wsm_queue_of(std::uint8_t tid)
{
    constexpr std::uint8_t queues[] = {0, 1, 1, 0, 2, 2, 3, 3};
    return queues[tid & 7];
}

//     packet id (4) | rate | queue (2 bits), link id | 0 (10) | flags (4) | frame
std::size_t write_frame(tx_slot &slot, const arvo_tx_frame &frame)
{
    byte_writer out{slot.buffer};
    out.fill(all_headers);
    out.le32(frame.packet_id);
    out.u8(frame.rate);
    out.u8(static_cast<std::uint8_t>(wsm_queue_of(frame.tid) | frame.link_id << 2));
    out.fill(10);
    out.le32(frame.flags);
    out.bytes(frame.mpdu);
    return out.written().size();
}

bool arvo_usb_xmit_data(tx_slot &slot)
{
    if (const wsm_command *command = wsm_get_command()) {
        if (!submit(slot, command->id, write_command(slot, *command)))
            return false;
        wsm_command_sent();
        return true;
    }
    const arvo_tx_frame *frame = arvo_tx_next();
    if (!frame)
        return false;
    std::uint16_t id = static_cast<std::uint16_t>(WSM_TRANSMIT | frame->if_id << wsm_if_id_shift);
    if (!submit(slot, id, write_frame(slot, *frame)))
        return false;
    arvo_tx_taken();
    return true;
}

// The port is suspended while the printer saves power. Whatever is to be sent wakes it: the search
// for a network that has gone, or the renewal of an address.
void wake_to_send()
{
    if (wsm_get_command() || arvo_tx_next())
        pwr_mgr_request_state(pwr_mgr_io_wake(awake_ms));
}

void arvo_usb_bh_tx()
{
    if (bh.is_suspended) {
        wake_to_send();
        return;
    }
    for (tx_slot &slot : bh.tx) {
        if (!bh.is_running || bh.is_suspended)
            return;
        if (!slot.is_busy && !arvo_usb_xmit_data(slot))
            return;
    }
}

[[noreturn]] void arvo_usb_bh(std::uintptr_t)
{
    for (;;) {
        std::uint32_t flags;
        tx_event_flags_get(bh.bh_wq, 1, TX_OR_CLEAR, &flags,
                           bh.is_running ? check_ticks : TX_WAIT_FOREVER);
        bh.is_working = true;
        if (bh.is_running) {
            arvo_usb_bh_rx();
            arvo_usb_bh_tx();
            arvo_tx_expire();
        }
        bh.is_working = false;
    }
}

// --- the class driver's transport

// In its completion thread. A read that has failed is started again by the bottom half, some time
// later, so that a broken module doesn't keep the core busy.
void complete(const rtu_message &message, unsigned pipe, void *context)
{
    if (pipe == data_out) {
        if (message.ErrorCode != 0)
            WIFI_LOG(LOG_WARNING, "WARNING> status %d\n", message.ErrorCode);
        static_cast<tx_slot *>(context)->is_busy = false;
        arvo_bh_wakeup();
        return;
    }
    auto *slot = static_cast<rx_slot *>(context);
    if (message.ErrorCode != 0 || message.Length < message_header) {
        WIFI_LOG(LOG_INFO, "%s error code %d\n", __func__, message.ErrorCode);
        slot->is_busy = false;
        if (message.ErrorCode == 0 || wlan_pipe_was_suspended(pipe))
            arvo_bh_wakeup();
        return;
    }
    slot->length = message.Length;
    {
        irq_guard masked;
        bh.received.push_back(slot);
    }
    arvo_bh_wakeup();
}

constexpr wlan_pipe_plan pipes[] = {
    {.endpoint = 1, .direction = RTU_IN, .max_pending = max_pending},
    {.endpoint = 2, .direction = RTU_OUT, .max_pending = max_pending},
};
constexpr wlan_transport transport{
    .chip = WIFI_CHIP_ARVO2100,
    .thread_name = "arvo_wlan_complete",
    .pipes = pipes,
    .start = [](wlan_card_type) { return Arvowifi_halEntry(); },
    .complete = complete,
    .stop = Arvowifi_halExit,
    .removed = [] {},
    .suspend =
        [] {
            bh.is_suspended = true;
            return 0;
        },
    .resume =
        [] {
            bh.is_suspended = false;
            arvo_bh_wakeup();
        },
};

int arvo_usbctrl_vendorreq_sync(const vendor_request &request, std::uint32_t address, void *data,
                                std::size_t length)
{
    int result = -1;
    for (unsigned attempt = 0; attempt < control_attempts; ++attempt) {
        result = wlan_control_msg(request.type, request.number, static_cast<std::uint16_t>(address),
                                  static_cast<std::uint16_t>(address >> 16), data,
                                  static_cast<std::uint16_t>(length));
        if (result == static_cast<int>(length))
            return result;
        WIFI_LOG(LOG_WARNING, "%s:err(%d)addr[%x] len[%d]\n", __func__, result, address, length);
        if (result == RTU_ERROR_DISCONNECTED)
            break;
    }
    return result < 0 ? result : -1;
}

}  // namespace

void arvo_transport_register()
{
    wlan_register_transport(transport);
}

void arvo_bh_wakeup()
{
    tx_event_flags_set(bh.bh_wq, 1, TX_OR);
}

int arvo_direct_read_reg_32(std::uint32_t address, std::uint32_t *value)
{
    return arvo_usbctrl_vendorreq_sync(vendor_read, address, value, sizeof *value);
}

int arvo_fw_write(std::uint32_t address, const void *data, std::size_t length)
{
    std::uint8_t copy[arvo_max_write];
    if (length > sizeof copy)
        return -1;
    std::memcpy(copy, data, length);
    return arvo_usbctrl_vendorreq_sync(vendor_write, address, copy, length);
}

void arvo_bh_start()
{
    if (!tx_thread_is_created(bh.thread)) {
        tx_event_flags_create(bh.bh_wq, "bh_wq");
        threads_start(bh.thread, "arvo_bh", arvo_usb_bh,
                      {.stack_size = 20480, .priority = 14, .time_slice = 1});
    }
    for (rx_slot &slot : bh.rx)
        slot.is_busy = false;
    for (tx_slot &slot : bh.tx)
        slot.is_busy = false;
    bh.received.clear();
    bh.transfer_count = 0;
    bh.tx_sequence = bh.rx_sequence = 0;
    bh.is_suspended = false;
    bh.is_running = true;
    arvo_bh_wakeup();
}

void arvo_bh_stop()
{
    bh.is_running = false;
    arvo_bh_wakeup();
    while (bh.is_working)
        tx_thread_sleep(1);
}
