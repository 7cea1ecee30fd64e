#include "common/devices/usb/usb_endpoints.h"

#include <algorithm>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/devices/usb/usb_device_private.h"
#include "common/devices/usb/usb_interfaces.h"
#include "common/devices/usb/usb_log.h"
#include "common/devices/usb/usb_registers.h"
#include "common/devices/usb/usb_writes.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t largest_packet = usb_high_speed_packet_size;
constexpr std::uint32_t longest_direct_read = dtd_longest;
constexpr std::uint32_t awake_after_read_ms = 50;

// What a pipe of this port understands beside pipe_command.
enum usb_ioctl : int {
    halt_bulk_in = 3,
    halt_bulk_out = 4,
    halt_interrupt_in = 5,
    restart_bus = 14
};

// --- OUT endpoints

enum class receive_into { nothing, own_buffer, readers_buffer };

struct out_endpoint {
    alignas(usb_dc_alignment) std::uint8_t bulk_out_buffer[largest_packet];
    std::uint32_t received = 0;
    std::uint32_t consumed = 0;
    std::uint32_t packet_size = 0;  // 0: the endpoint isn't enabled
    receive_into primed = receive_into::nothing;
    std::uint32_t received_directly = 0;  // bytes that went into the reader's buffer
    bool last_packet_was_full = false;

    IOReg *pipe = nullptr;
    bool is_connected = false;  // the connection manager has the pipe
    // The stream has ended. The reader must learn that before it gets the next stream's data.
    bool is_cancelled = false;
    bool ends_after_unread = false;  // the host has gone, and the buffer holds its last packet
    bool is_interrupted = false;     // e_Cancel ends the read that is under way

    std::uint32_t unread() const { return received - consumed; }
} EPOutStorage[usb_dc_endpoints];

tx_event_flags io_flags{.name = "USBIoFlags"};  // a bit for each OUT endpoint wakes its reader

void wake_reader(unsigned number)
{
    tx_event_flags_set(io_flags, 1u << number, TX_OR);
}

// Releases the lock meanwhile. Returns false when the time ran out.
bool wait_for_event(unsigned number, std::uint32_t ticks)
{
    std::uint32_t bit = 1u << number, got;
    tx_event_flags_set(io_flags, ~bit, TX_AND);
    tx_mutex_put(usb_lock());
    bool was_woken = tx_event_flags_get(io_flags, bit, TX_OR_CLEAR, &got, ticks) == TX_SUCCESS;
    tx_mutex_get(usb_lock(), TX_WAIT_FOREVER);
    return was_woken;
}

bool may_prime(const out_endpoint &out)
{
    return out.packet_size != 0 && out.primed == receive_into::nothing && out.unread() == 0;
}

void prime_own_buffer(unsigned number)
{
    out_endpoint &out = EPOutStorage[number];
    if (may_prime(out) && usb_dc_recv(number, out.bulk_out_buffer, out.packet_size) == usb_dc_ok)
        out.primed = receive_into::own_buffer;
}

void connect_pipe(out_endpoint &out)
{
    if (!out.pipe || out.unread() == 0 || out.is_connected)
        return;
    out.is_connected = true;
    out.is_cancelled = false;
    PipeConnect(out.pipe, true);
}

void take_received(unsigned number, std::uint32_t length)
{
    out_endpoint &out = EPOutStorage[number];
    receive_into target = std::exchange(out.primed, receive_into::nothing);
    if (target == receive_into::readers_buffer) {
        out.received_directly = length;
    } else if (target == receive_into::own_buffer) {
        out.received = length;
        out.consumed = 0;
        out.last_packet_was_full = length == out.packet_size;
        connect_pipe(out);
    }
    wake_reader(number);
}

void stop_receiving(unsigned number)
{
    take_received(number, usb_dc_cancel_transfer(number, usb_out));
}

// The host takes an acknowledged packet to be delivered, so the reader still gets it.
void end_stream(unsigned number)
{
    out_endpoint &out = EPOutStorage[number];
    stop_receiving(number);
    if (out.unread() > 0)
        out.ends_after_unread = true;
    else
        out.is_cancelled = true;
}

// Ends the stream at once, and drops what hasn't been read.
void cancel_stream(unsigned number)
{
    out_endpoint &out = EPOutStorage[number];
    std::uint32_t moved = usb_dc_cancel_transfer(number, usb_out);
    if (std::exchange(out.primed, receive_into::nothing) == receive_into::readers_buffer)
        out.received_directly = moved;
    out.received = out.consumed = 0;
    out.ends_after_unread = false;
    out.is_cancelled = true;
    wake_reader(number);
    prime_own_buffer(number);
}

// One call of usb2read(). Runs under the lock.
class reader {
public:
    reader(unsigned number, std::span<std::uint8_t> buffer, std::uint32_t timeout)
        : number_{number}, out_{EPOutStorage[number]}, buffer_{buffer}, timeout_{timeout}
    {
    }

    std::uint32_t read()
    {
        out_.is_interrupted = false;
        while (!out_.is_cancelled && !out_.is_interrupted) {
            take_own_buffer();
            bool ended_short = out_.packet_size != 0 && total_ % out_.packet_size != 0;
            if (total_ == buffer_.size() || ended_short || out_.is_cancelled)
                break;
            prime();
            bool was_woken = wait_for_event(number_, ticks_to_wait());
            total_ += std::exchange(out_.received_directly, 0);
            if (!was_woken && out_.unread() == 0)
                break;
        }
        if (out_.primed == receive_into::readers_buffer) {
            stop_receiving(number_);
            USB_LOG(LOG_DEBUG, "USB_usbdevice: usb2Read: Got data after cancel %d\n",
                    out_.received_directly);
        }
        total_ += std::exchange(out_.received_directly, 0);
        prime_own_buffer(number_);
        return total_;
    }

private:
    void take_own_buffer()
    {
        std::uint32_t count = std::min<std::uint32_t>(out_.unread(), buffer_.size() - total_);
        std::copy_n(out_.bulk_out_buffer + out_.consumed, count, buffer_.begin() + total_);
        out_.consumed += count;
        total_ += count;
        if (out_.unread() == 0 && std::exchange(out_.ends_after_unread, false))
            out_.is_cancelled = true;
    }

    // Long reads go straight into the caller's buffer, unless they wait only briefly.
    void prime()
    {
        std::span<std::uint8_t> room = buffer_.subspan(total_);
        if (may_prime(out_) && room.size() > largest_packet && usb_dc_is_aligned(room.data()) &&
            timeout_ >= host_pause_ticks) {
            std::uint32_t size = std::min<std::uint32_t>(
                room.size() / largest_packet * largest_packet, longest_direct_read);
            if (usb_dc_recv(number_, room.data(), size) == usb_dc_ok)
                out_.primed = receive_into::readers_buffer;
        }
        prime_own_buffer(number_);
    }

    // After a full packet another is likely to follow at once. A poll waits a tick for that one, or
    // it would get a single packet with each call.
    std::uint32_t ticks_to_wait()
    {
        bool another_is_likely = std::exchange(out_.last_packet_was_full, false);
        return timeout_ == 0 && another_is_likely ? 1 : timeout_;
    }

    unsigned number_;
    out_endpoint &out_;
    std::span<std::uint8_t> buffer_;
    std::uint32_t timeout_;
    std::uint32_t total_ = 0;
};

int usb2read(void *buffer, std::uint32_t size, std::uint32_t timeout, unsigned number)
{
    mutex_guard guard{usb_lock()};
    out_endpoint &out = EPOutStorage[number];
    std::uint32_t total =
        reader{number, {static_cast<std::uint8_t *>(buffer), size}, timeout}.read();
    if (total > 0) {
        if (out.is_cancelled)
            USB_LOG(LOG_DEBUG, "USB_usbdevice: <==usb2read Disconnect %d 0x%X\n", total, buffer);
        pwr_mgr_request_state(pwr_mgr_io_wake(awake_after_read_ms));
        return static_cast<int>(total);
    }
    if (!out.is_cancelled && !out.is_interrupted)
        return timeout == 0 ? 0 : usb_timed_out;
    USB_LOG(LOG_DEBUG, "USB_usbdevice: <==usb2read CONIO_CONERR %d 0x%X %d\n", number, buffer,
            size);
    // A pipe's stream stays ended until the connection manager has finished with it.
    if (!out.pipe)
        out.is_cancelled = false;
    return CONIO_CONERR;
}

int usb_dev_intf_ioctl(void *context, int command, void *argument)
{
    USB_LOG(LOG_DEBUG, "USB_usbdevice: usb_dev_intf_ioctl cmd=0x%X\n", command);
    const auto &interface = *static_cast<usb_handle>(context);
    if (command == pipe_wait_for_writes) {  // takes the lock itself
        auto milliseconds = reinterpret_cast<std::uintptr_t>(argument);
        bool was_sent = usb_dev_wait_until_sent(interface.InNum, milliseconds / TX_MSEC_PER_TICK);
        return was_sent ? 0 : 1;
    }
    mutex_guard guard{usb_lock()};
    out_endpoint &out = EPOutStorage[interface.OutNum];
    switch (command & 0xFF) {  // the other bits don't count
    case pipe_finished:
        out.is_connected = false;
        connect_pipe(out);
        break;
    case halt_bulk_in:
        usb_dc_stall_ep(interface.InNum, usb_in);
        break;
    case halt_bulk_out:
        usb_dc_stall_ep(interface.OutNum, usb_out);
        break;
    case halt_interrupt_in:
        if (interface.IntNum != 0)
            usb_dc_stall_ep(interface.IntNum, usb_in);
        break;
    case pipe_port_id:
        return port_usb;
    case e_ResetWrites:
        usb_dev_flush_in(interface.InNum);
        break;
    case e_Cancel:
        dbg_printf("USB IOCTL:get cmd e_Cancel then send CANCEL EVENT to read\n");
        out.is_interrupted = true;
        wake_reader(interface.OutNum);
        break;
    case restart_bus:
        usb_dev_request_bus_restart();
        break;
    }
    return 0;
}

template <int (*operation)(usb_handle, void *, std::uint32_t, std::uint32_t)>
int for_pipe(void *context, void *buffer, std::uint32_t size, std::uint32_t timeout)
{
    return operation(static_cast<usb_handle>(context), buffer, size, timeout);
}

}  // namespace

int usb_dev_intf_read(usb_handle handle, void *pBuffer, std::uint32_t size, std::uint32_t timeout)
{
    DBG_ASSERT(handle);
    DBG_ASSERT(pBuffer != NULL);
    return usb2read(pBuffer, size, timeout, handle->OutNum);
}

int usb_dev_intf_write(usb_handle handle, void *buffer, std::uint32_t size, std::uint32_t timeout)
{
    DBG_ASSERT(handle);
    if (!buffer && size == 0)
        return usb_dev_intf_ioctl(handle, halt_bulk_in, nullptr);
    return usb2write(mem_owner<std::uint8_t>{static_cast<std::uint8_t *>(buffer)}, size, timeout,
                     handle->InNum);
}

int usb_dev_intf_answer(usb_handle handle, void *buffer, std::uint32_t size, std::uint32_t timeout)
{
    mem_owner<std::uint8_t> piece{static_cast<std::uint8_t *>(buffer)};
    bool was_taken = usb_dev_wait_until_sent(handle->InNum, timeout);
    mutex_guard guard{usb_lock()};
    // The reader hasn't learnt yet that its host has gone.
    if (EPOutStorage[handle->OutNum].is_cancelled)
        return CONIO_CONERR;
    if (was_taken)
        return usb2write(std::move(piece), size, 0, handle->InNum);
    usb_dev_flush_in(handle->InNum);
    return usb_timed_out;
}

int usb_dev_intf_write_status(usb_handle handle, void *buffer, std::uint32_t size,
                              std::uint32_t timeout)
{
    DBG_ASSERT(handle);
    return usb2write(mem_owner<std::uint8_t>{static_cast<std::uint8_t *>(buffer)}, size, timeout,
                     handle->IntNum);
}

IOReg *usb_dev_create_pipe(usb_handle handle, pipe_type type)
{
    static_assert(usb_timed_out == port_timed_out);
    DBG_ASSERT(handle);
    connmgr_port_t port{.read = for_pipe<usb_dev_intf_read>,
                        .write = for_pipe<usb_dev_intf_write>,
                        .write_status =
                            handle->IntNum ? for_pipe<usb_dev_intf_write_status> : nullptr,
                        .ioctl = usb_dev_intf_ioctl,
                        .context = handle,
                        .type = type};
    return EPOutStorage[handle->OutNum].pipe = connmgr_create_pipe(&port);
}

void usb_dev_bulk_service(const usb_dc_event &event)
{
    unsigned EPNum = event.type;
    if (event.direction == usb_in)
        return usb_dev_chunk_was_sent(EPNum);
    if (event.errors) {
        USB_LOG(LOG_WARNING, "USB_usbdevice: end of xfer %d endpoint %d current val %d error %x\n",
                event.length, EPNum, EPOutStorage[EPNum].consumed, event.errors);
        return cancel_stream(EPNum);
    }
    // After a transfer into the reader's buffer, the reader chooses where the next one goes.
    bool was_direct = EPOutStorage[EPNum].primed == receive_into::readers_buffer;
    take_received(EPNum, event.length);
    if (!was_direct)
        prime_own_buffer(EPNum);  // after an empty packet
}

void usb_dev_init_intf_endpoints(usb_intf_details_t &setting, std::uint16_t bulk_max_packet)
{
    setting.is_selected = true;
    usb_dc_init_ep(setting.OutNum, bulk_max_packet, usb_out, usb_bulk, true);
    EPOutStorage[setting.OutNum].packet_size = bulk_max_packet;
    prime_own_buffer(setting.OutNum);

    bool no_zero_length = setting.config.no_zero_length;
    usb_dev_enable_in(setting.InNum, bulk_max_packet, usb_bulk, no_zero_length);
    if (setting.IntNum != 0)
        usb_dev_enable_in(setting.IntNum, usb_interrupt_packet_size, usb_interrupt, no_zero_length);
}

void usb_dev_deinit_intf_endpoints(usb_intf_details_t &setting)
{
    setting.is_selected = false;
    out_endpoint &out = EPOutStorage[setting.OutNum];
    out.packet_size = 0;
    if (out.pipe)
        stop_receiving(setting.OutNum);
    else
        cancel_stream(setting.OutNum);
    usb_dc_deinit_ep(setting.OutNum, usb_out);
    usb_dev_disable_in(setting.InNum);
    if (setting.IntNum != 0)
        usb_dev_disable_in(setting.IntNum);
}

void usb_dev_drop_web_request(usb_intf_details_t &setting)
{
    if (!EPOutStorage[setting.OutNum].pipe)
        usb_dev_reset_intf(setting);
}

void usb_dev_end_stream(const usb_intf_details_t &setting)
{
    if (!EPOutStorage[setting.OutNum].pipe)
        return;
    end_stream(setting.OutNum);
    prime_own_buffer(setting.OutNum);
}

void usb_dev_reset_intf(usb_intf_details_t &setting)
{
    cancel_stream(setting.OutNum);
    usb_dev_flush_in(setting.InNum);
    if (setting.IntNum != 0)
        usb_dev_flush_in(setting.IntNum);
}

void usb_dev_cancel_all()
{
    for (usb_intf_details_t &setting : usb_dev_interfaces()) {
        usb_dev_deinit_intf_endpoints(setting);
        end_stream(setting.OutNum);
    }
}
