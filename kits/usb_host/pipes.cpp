// pipes.cpp: pipes and their transfers.
//
// A transfer ends as an event of the port, which fills the buffer, as the controller would by DMA.
// The controller's interrupt then sends the message.
#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "kits/kernel/start.h"
#include "kits/usb_host/usb_host_parts.h"
#include "machine/core/core.h"

namespace {

constexpr std::uint32_t setup_time_limit = 5 * TX_TICKS_PER_SECOND;
constexpr std::uint16_t most_setup_data = 4096;
constexpr unsigned own_queue_depth = 20;
constexpr std::uint32_t wait_slice_ms = 1000;  // RTUIOWait() has no limit, and waits again

machine::usb_host_port &port()
{
    return *machine::usb_host_port::installed();
}

}  // namespace

struct rtu_pipe {
    struct transfer {
        machine::usb_host_port::transfer_id id;
        void *buffer;
    };

    machine::usb_endpoint endpoint;
    unsigned max_pending;
    rtu_device *device;
    rtu_queue *queue;      // where completions go: `own_queue`, or the one that was set
    rtu_queue *own_queue;  // for RTUIOWait()
    // Holds the transfers that still owe a message, in the order they were started. Whoever takes
    // an entry out decides what its owner hears: end_transfer() sends the result, rtu_cancel_io()
    // sends RTU_ERROR_CANCELED, and rtu_close_pipe() sends nothing.
    std::vector<transfer> pending;
    bool is_open = true;

    bool is_pending(machine::usb_host_port::transfer_id id) const
    {
        return std::ranges::find(pending, id, &transfer::id) != pending.end();
    }
};

namespace {

// A transfer may end after its pipe was closed, so pipes stay, and are used again.
std::vector<std::unique_ptr<rtu_pipe>> pipes;

// Sends to `queue`, which may differ from `own_queue`. The message is allocated here and belongs
// to the receiver: RTUIOWaitTimed() deletes it itself, other receivers call rtu_free_message().
void complete(rtu_pipe &pipe, void *buffer, int error, std::uint32_t length)
{
    rtu_queue_send(pipe.queue,
                   reinterpret_cast<std::uintptr_t>(new rtu_message{&pipe, error, buffer, length}));
}

void end_transfer(rtu_pipe &pipe, machine::usb_host_port::transfer_id id, int error,
                  std::uint32_t length)
{
    auto ended = std::ranges::find(pipe.pending, id, &rtu_pipe::transfer::id);
    if (ended == pipe.pending.end())
        return;  // cancelled meanwhile
    // The buffer is read before erase(), which invalidates `ended`.
    void *buffer = ended->buffer;
    pipe.pending.erase(ended);
    complete(pipe, buffer, error, length);
}

}  // namespace

void usb_host_interrupt(std::function<void()> service)
{
    // The enter and leave calls tell the kernel that `service` runs in an interrupt.
    // rtu_queue_send() depends on that: it asks tx_in_interrupt() whether it may wait for room.
    machine::interrupt([service = std::move(service)] {
        tx_irq_enter();
        service();
        tx_irq_leave();
    });
}

int usb_host_error(machine::usb_status status)
{
    switch (status) {
    case machine::usb_status::done:
        return 0;
    case machine::usb_status::stalled:
        return RTU_ERROR_STALLED;
    case machine::usb_status::overflow:
        return RTU_ERROR_OVERFLOW;
    case machine::usb_status::disconnected:
        return RTU_ERROR_DISCONNECTED;
    // Any other status, such as no_answer, counts as a timeout.
    default:
        return RTU_ERROR_TIMEOUT;
    }
}

// --- control transfers

int usb_host_control(std::uint8_t bmRequestType, std::uint8_t bRequest, std::uint16_t wValue,
                     std::uint16_t wIndex, std::uint16_t wLength, void *data)
{
    auto low = [](std::uint16_t word) { return static_cast<std::uint8_t>(word); };
    auto high = [](std::uint16_t word) { return static_cast<std::uint8_t>(word >> 8); };
    // USB sends the words of a setup packet low byte first: a wValue of 0x1234 goes out as 0x34,
    // 0x12.
    const machine::usb_setup_packet setup{bmRequestType, bRequest,     low(wValue),  high(wValue),
                                          low(wIndex),   high(wIndex), low(wLength), high(wLength)};
    const bool is_in = bmRequestType & usb_host_from_device;
    tx_semaphore ended;
    tx_semaphore_create(ended, "usb_setup", 0);
    // This value stands when the time limit passes and the transfer is cancelled before it ends.
    int outcome = RTU_ERROR_TIMEOUT;

    machine::usb_transfer transfer{.endpoint = {0, is_in}, .setup = setup, .wanted = wLength};
    if (!is_in && wLength > 0)
        transfer.data.assign(static_cast<std::uint8_t *>(data),
                             static_cast<std::uint8_t *>(data) + wLength);
    // The callback refers to locals of this function, so the function must not return while the
    // callback or its interrupt can still run.
    transfer.done = [&](const machine::usb_result &result) {
        outcome = usb_host_error(result.status);
        // A device may answer with less than wLength, so a read reports the bytes that came; a
        // write reports wLength.
        if (outcome == 0)
            outcome = static_cast<int>(is_in ? result.data.size() : wLength);
        std::ranges::copy(result.data, static_cast<std::uint8_t *>(data));
        usb_host_interrupt([&] { tx_semaphore_put(ended); });
    };
    auto id = port().submit(std::move(transfer));
    // After a timeout, a successful cancel() means that the callback won't come. When cancel()
    // fails, the transfer has already ended and its interrupt will still put the semaphore, so a
    // second wait is needed before `ended` and `outcome` go out of scope.
    if (tx_semaphore_get(ended, setup_time_limit) != TX_SUCCESS && !port().cancel(id))
        tx_semaphore_get(ended, TX_WAIT_FOREVER);  // it has just ended
    tx_semaphore_delete(ended);
    return outcome;
}

// The pipe serves only for the checks. The transfer itself goes to endpoint 0, whatever endpoint
// the pipe was opened for.
int RTUSendSetup(rtu_pipe *pipe, std::uint8_t bmRequestType, std::uint8_t bRequest,
                 std::uint16_t wValue, std::uint16_t wIndex, std::uint16_t wLength, void *data)
{
    if (!pipe || !pipe->is_open || wLength > most_setup_data)
        return RTU_ERROR_INVALID_PIPE;
    if (!pipe->device->is_there)
        return RTU_ERROR_DISCONNECTED;
    return usb_host_control(bmRequestType, bRequest, wValue, wIndex, wLength, data);
}

// --- pipes

rtu_pipe *rtu_open_pipe(rtu_device *device, const rtu_endpoint_descriptor *endpoint,
                        unsigned max_pending)
{
    // A closed pipe can be taken again because rtu_close_pipe() emptied its list. Its `own_queue`
    // is kept, so a kernel queue is created only when the vector has to grow.
    auto closed = std::ranges::find_if(
        pipes, [](const auto &pipe) { return !pipe->is_open && pipe->pending.empty(); });
    if (closed == pipes.end()) {
        // The vector holds pointers, so its growth doesn't move the pipes themselves. Callers and
        // the callbacks of running transfers keep plain pointers to them.
        pipes.push_back(std::make_unique<rtu_pipe>());
        closed = pipes.end() - 1;
        (*closed)->own_queue = rtu_queue_create("usb_pipe", own_queue_depth);
    }
    rtu_pipe &pipe = **closed;
    // Clears what the last user of the pipe left, and stays so for a null `endpoint`. Otherwise
    // the low four bits of the address are the number: 0x81 gives endpoint 1.
    pipe.endpoint = {};
    if (endpoint)
        pipe.endpoint = {endpoint->bEndpointAddress & 0xFu,
                         rtu_endpoint_direction(endpoint) == RTU_IN};
    pipe.max_pending = max_pending;
    pipe.device = device;
    pipe.queue = pipe.own_queue;
    pipe.is_open = true;
    return &pipe;
}

void rtu_close_pipe(rtu_pipe *pipe)
{
    if (!pipe || !pipe->is_open)
        return;
    // The list is emptied before the first cancel(). If a transfer has ended but its interrupt is
    // still to come, end_transfer() no longer finds the id and sends no message.
    for (const rtu_pipe::transfer &transfer : std::exchange(pipe->pending, {}))
        port().cancel(transfer.id);
    void *buffer;
    // Takes and frees the completions left in `own_queue`, so that the next user of this pipe
    // doesn't receive them. It must run before `is_open` is cleared and the pipe can be handed out
    // again.
    while (RTUIOWaitTimed(pipe, &buffer, 0) != RTU_ERROR_TIMEOUT) {
    }
    pipe->is_open = false;
}

void rtu_set_pipe_notification(rtu_pipe *pipe, rtu_queue *queue)
{
    // RTUIOWait() goes on reading `own_queue`, so it doesn't see completions that are sent to
    // another queue.
    pipe->queue = queue;
}

void rtu_free_message(rtu_message *message)
{
    delete message;
}

int RTUStartIO(rtu_pipe *pipe, void *buffer, std::uint32_t length, void *)
{
    if (!pipe || !pipe->is_open)
        return RTU_ERROR_INVALID_PIPE;
    if (!pipe->device->is_there)
        return RTU_ERROR_DISCONNECTED;
    // With a `max_pending` of 2, a third transfer is refused until one of the first two has ended
    // or was cancelled.
    if (pipe->pending.size() >= pipe->max_pending)
        return RTU_ERROR_SYSTEM;

    auto *bytes = static_cast<std::uint8_t *>(buffer);
    machine::usb_transfer transfer{.endpoint = pipe->endpoint, .wanted = length};
    // Outgoing bytes are copied into the transfer now; incoming ones are written to `buffer` by
    // the callback.
    if (!pipe->endpoint.is_in)
        transfer.data.assign(bytes, bytes + length);
    // The callback needs the id, but submit() returns it only after it has taken the callback.
    // Both share this object, which is filled in afterwards.
    auto id = std::make_shared<machine::usb_host_port::transfer_id>();
    transfer.done = [=](const machine::usb_result &result) {
        // The buffer of a cancelled transfer is its owner's again.
        if (pipe->is_pending(*id))
            std::ranges::copy(result.data, bytes);
        int error = usb_host_error(result.status);
        auto moved = static_cast<std::uint32_t>(result.length);
        // The list is searched again in the interrupt, since the transfer may be cancelled between
        // its end and this call.
        usb_host_interrupt([=] { end_transfer(*pipe, *id, error, moved); });
    };
    *id = port().submit(std::move(transfer));
    pipe->pending.push_back({*id, buffer});
    return 0;
}

int RTUIOWait(rtu_pipe *pipe, void **data)
{
    for (;;) {
        int result = RTUIOWaitTimed(pipe, data, wait_slice_ms);
        if (result != RTU_ERROR_TIMEOUT)
            return result;
    }
}

int RTUIOWaitTimed(rtu_pipe *pipe, void **data, std::uint32_t time_limit_ms)
{
    // The pointer owns the message and frees it on return. A received word of 0 means that none
    // came in time; `*data` is then left as it was.
    std::unique_ptr<rtu_message> message{
        reinterpret_cast<rtu_message *>(rtu_queue_receive_timed(pipe->own_queue, time_limit_ms))};
    if (!message)
        return RTU_ERROR_TIMEOUT;
    *data = message->Data;
    // One result carries both cases: errors are negative, lengths are not. Five bytes return 5, a
    // stall returns RTU_ERROR_STALLED.
    return message->ErrorCode != 0 ? message->ErrorCode : static_cast<int>(message->Length);
}

void rtu_cancel_io(rtu_pipe *pipe)
{
    if (!pipe)
        return;
    // As in rtu_close_pipe(), emptying the list first keeps a late interrupt from reporting a
    // transfer again. Here each one still gets its message, so a thread in RTUIOWait() wakes up.
    for (const rtu_pipe::transfer &transfer : std::exchange(pipe->pending, {})) {
        port().cancel(transfer.id);
        complete(*pipe, transfer.buffer, RTU_ERROR_CANCELED, 0);
    }
}
