// transport.cpp: the W5J2 on the USB host port. Endpoint 1 carries commands, answers and events,
// and endpoint 2 frames.
#include "common/base/debug/dbg.h"
#include "common/devices/config/wifi_config.h"
#include "common/devices/usb_host/usb_wlan.h"
#include "common/network/wifi/w5j2/card/card_parts.h"
#include "common/network/wifi/w5j2/card/wosl_card.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"

namespace {

enum pipe_number : unsigned { COMMAND_OUT = 1, COMMAND_IN, DATA_OUT, DATA_IN };

// Transfers that may be on their way in each direction.
constexpr std::uint8_t command_transfers = 2, data_transfers = 6;
constexpr std::size_t command_read_size = 2048, data_read_size = 4096;

unsigned data_writes = 0;  // on their way

constexpr bool is_read(unsigned pipe)
{
    return pipe == COMMAND_IN || pipe == DATA_IN;
}
constexpr dlan_port port_of(unsigned pipe)
{
    return pipe == COMMAND_OUT || pipe == COMMAND_IN ? DLAN_COMMAND_PORT : DLAN_DATA_PORT;
}

void wlan_usb_submit_rx_urb(unsigned pipe)
{
    std::size_t size = pipe == COMMAND_IN ? command_read_size : data_read_size;
    dlan_buffer buffer = wlan_alloc_buffer(size, 0, pipe == COMMAND_IN ? DLAN_COMMAND : DLAN_DATA);
    dlan_buffer_rec *context = buffer.release();
    if (wlan_start_transfer(pipe, context->memory.data(), static_cast<std::uint32_t>(size),
                            context) != 0)
        delete context;
}

bool is_module_powered()
{
    std::uint8_t power;
    wifi_module_power_state(&power);
    return power != 0;
}

// After a suspend, the first failure is expected. After any other one the pipe stays silent, so
// that a broken module doesn't keep the processor busy.
void handle_read_error(const rtu_message &message, unsigned pipe)
{
    if (message.ErrorCode == RTU_ERROR_DISCONNECTED)
        return wosl_card_lost();
    if (wlan_pipe_was_suspended(pipe))
        return wlan_usb_submit_rx_urb(pipe);
    if (message.ErrorCode != RTU_ERROR_CANCELED && is_module_powered())
        dbg_printf("ErrorCode = %s\nNot resubmitted\n", RTUErrorText(message.ErrorCode));
}

void end_read(dlan_buffer buffer, const rtu_message &message, unsigned pipe)
{
    if (message.ErrorCode != 0)
        return handle_read_error(message, pipe);
    wlan_usb_submit_rx_urb(pipe);
    if (message.Length == 0)
        return;
    buffer->length = message.Length;
    dlan_usb_read_done(std::move(buffer), port_of(pipe));
}

void end_write(dlan_buffer buffer, const rtu_message &message, unsigned pipe)
{
    if (pipe == DATA_OUT)
        --data_writes;
    dlan_usb_write_done(std::move(buffer), port_of(pipe), message.ErrorCode == 0 ? 0 : -1);
}

void wlan_usb_complete(const rtu_message &message, unsigned pipe, void *context)
{
    dlan_buffer buffer{static_cast<dlan_buffer_rec *>(context)};
    if (is_read(pipe))
        end_read(std::move(buffer), message, pipe);
    else
        end_write(std::move(buffer), message, pipe);
    dlan_run_main_loop();
}

// In the order of pipe_number.
constexpr wlan_pipe_plan pipes[] = {{DLAN_COMMAND_PORT, RTU_OUT, command_transfers},
                                    {DLAN_COMMAND_PORT, RTU_IN, command_transfers},
                                    {DLAN_DATA_PORT, RTU_OUT, data_transfers},
                                    {DLAN_DATA_PORT, RTU_IN, data_transfers}};
constexpr wlan_transport transport{
    .chip = WIFI_CHIP_W5J2,
    .thread_name = "wlan_complete",
    .pipes = pipes,
    .packet_size_pipe = DATA_IN,
    .start = wosl_add_card,
    .complete = wlan_usb_complete,
    .stop = wosl_remove_card,
    .removed = [] {},
    .suspend = wosl_suspend,
    .resume = wosl_resume,
};

}  // namespace

void w5j2_card_register()
{
    wlan_register_transport(transport);
}

void wlan_usb_rx_init()
{
    data_writes = 0;
    wlan_usb_submit_rx_urb(COMMAND_IN);
    for (unsigned i = 0; i < data_transfers; ++i)
        wlan_usb_submit_rx_urb(DATA_IN);
}

dlan_write wlan_write_data_async(dlan_buffer &buffer, dlan_port port)
{
    unsigned pipe = port == DLAN_COMMAND_PORT ? COMMAND_OUT : DATA_OUT;
    if (dlan_adapter.removed)
        return dlan_write::failed;
    if (pipe == DATA_OUT && data_writes >= data_transfers)
        return dlan_write::busy;
    // The transfer may be a byte longer than the data.
    std::uint32_t length = wlan_transfer_length(static_cast<std::uint32_t>(buffer->length));
    if (buffer->offset + length > buffer->memory.size())
        buffer->memory.resize(buffer->offset + length);
    std::uint8_t *data = buffer->data().data();
    // The transfer may end, and its buffer go, before the call returns.
    if (pipe == DATA_OUT)
        ++data_writes;
    dlan_buffer_rec *context = buffer.release();
    if (wlan_start_transfer(pipe, data, length, context) == 0)
        return dlan_write::started;
    buffer.reset(context);
    if (pipe == DATA_OUT)
        --data_writes;
    return dlan_write::failed;
}

int wlan_write_data_sync(std::span<std::uint8_t> data, std::uint32_t time_limit_ms)
{
    std::uint32_t length = static_cast<std::uint32_t>(data.size()), sent;
    std::vector<std::uint8_t> transfer(data.begin(), data.end());
    transfer.resize(wlan_transfer_length(length));
    int result = wlan_bulk_msg(COMMAND_OUT, transfer.data(),
                               static_cast<std::uint32_t>(transfer.size()), &sent, time_limit_ms);
    return result == 0 ? static_cast<int>(sent) : -1;
}

int wlan_read_data_sync(std::span<std::uint8_t> data, std::uint32_t time_limit_ms)
{
    std::uint32_t received;
    int result = wlan_bulk_msg(COMMAND_IN, data.data(), static_cast<std::uint32_t>(data.size()),
                               &received, time_limit_ms);
    return result == 0 ? static_cast<int>(received) : -1;
}
