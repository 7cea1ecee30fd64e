// record_commands.cpp: private commands that pass bytes to the core and back: traffic streams, the
// EEPROM, frames.
#include <algorithm>

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/frames/ethernet.h"
#include "common/network/wifi/w5j2/commands/operations.h"
#include "common/network/wifi/w5j2/ioctls/command_handlers.h"

namespace {

std::span<std::uint8_t> bytes_of(const wireless_request &request)
{
    return {static_cast<std::uint8_t *>(request.data.pointer), request.data.length};
}

}  // namespace

// Passes on the record that the row's only field describes, and replies with what that has become.
// For a record of the wrong length it does nothing, and replies with nothing. Where the row allows
// shorter ones, the rest of a longer one is ignored, and zeros fill up the reply.
int run_record(dlan_interface &iface, wireless_request &request, const private_command &command)
{
    auto caller = bytes_of(request);
    bool is_fixed = command.values.least == command.values.most;
    if (caller.size() < command.values.least ||
        (is_fixed && caller.size() != command.values.most)) {
        request.data.length = 0;
        return 0;
    }
    dlan_request_rec core_request{command.core_command, DLAN_GET};
    auto record = core_request.bytes(command.fields[0].at, command.fields[0].count);
    std::ranges::copy(caller.first(std::min(caller.size(), record.size())), record.begin());
    if (int result = ask(iface, core_request); result != 0)
        return result;
    std::ranges::copy(record, caller.data());
    std::fill(caller.data() + record.size(), caller.data() + command.values.most, 0);
    request.data.length = command.values.most;
    return 0;
}

// Keeps a filter, in the module's language, that goes to the module with the settings of host
// sleep.
int run_arp_filter(dlan_interface &iface, wireless_request &request)
{
    using namespace dlan_generic_ie;
    constexpr std::size_t longest = 2048;
    auto filter = bytes_of(request);
    if (filter.size() > longest)
        return -EINVAL;
    dlan_request_rec element{WLAN_REQ_GENERIC_IE, DLAN_SET};
    element.set(kind_at, for_host_sleep);
    element.set(length_at, static_cast<std::uint32_t>(filter.size()));
    std::ranges::copy(filter, element.bytes(bytes_at, filter.size()).begin());
    return ask(iface, element);
}

// The caller gives offset and number of bytes, and gets the bytes.
int run_eeprom(dlan_interface &iface, wireless_request &request)
{
    using namespace dlan_eeprom;
    constexpr std::size_t longest = 256;
    auto place = integers_of(request);
    if (place.size() != 2)
        return -EINVAL;
    dlan_request_rec eeprom{WLAN_REQ_EEPROM, DLAN_GET};
    eeprom.set(offset_at, static_cast<std::uint32_t>(place[0]), 2);
    eeprom.set(count_at, static_cast<std::uint32_t>(place[1]), 2);
    if (int result = ask(iface, eeprom); result != 0)
        return result;
    std::size_t count = std::min<std::size_t>(eeprom.get(count_at, 2), longest);
    std::ranges::copy(eeprom.bytes(bytes_at, count),
                      static_cast<std::uint8_t *>(request.data.pointer));
    request.data.length = static_cast<std::uint16_t>(count);
    return 0;
}

// --- traffic streams. The callers' records end with the length of a TSPEC (4), and the TSPEC.

namespace {

constexpr std::size_t longest_tspec = 63;  // what fits the request of either command

// Takes the length too.
byte_span read_tspec(byte_reader &in)
{
    std::size_t length = in.le32();
    if (length > longest_tspec)
        in.fail();
    return in.bytes(length);
}

}  // namespace

// result (4) | time limit in ms (4) | status (4) | length (4) | TSPEC
int run_add_stream(dlan_interface &iface, wireless_request &request)
{
    using namespace dlan_ts_add;
    constexpr std::size_t status_in_record = 8, tspec_in_record = 16;
    auto record = bytes_of(request);
    if (record.empty())
        return 0;
    byte_reader in{record};
    in.skip(4);
    std::uint32_t limit = in.le32();
    in.skip(4);
    byte_span tspec = read_tspec(in);
    if (in.failed())
        return -EINVAL;
    dlan_request_rec stream{WLAN_REQ_TS_ADD, DLAN_GET};
    stream.set(time_limit_at, limit);
    stream.set(length_at, static_cast<std::uint32_t>(tspec.size()), 1);
    std::ranges::copy(tspec, stream.bytes(tspec_at, tspec.size()).begin());
    if (int result = ask(iface, stream); result != 0)
        return result;
    record[0] = static_cast<std::uint8_t>(stream.get(result_at, 1));
    record[status_in_record] = static_cast<std::uint8_t>(stream.get(status_at, 1));
    std::ranges::copy(stream.bytes(tspec_at, tspec.size()), record.begin() + tspec_in_record);
    // Callers expect a byte more than the record has.
    request.data.length = static_cast<std::uint16_t>(tspec_in_record + tspec.size() + 1);
    return 0;
}

// result (1) | reason (1) | 0 (2) | length (4) | TSPEC (64)
int run_delete_stream(dlan_interface &iface, wireless_request &request)
{
    using namespace dlan_ts_delete;
    constexpr std::size_t record_size = 72;
    auto record = bytes_of(request);
    if (record.empty())
        return 0;
    byte_reader in{record};
    in.skip(1);
    std::uint8_t reason = in.u8();
    in.skip(2);
    byte_span tspec = read_tspec(in);
    if (in.failed())
        return -EINVAL;
    dlan_request_rec stream{WLAN_REQ_TS_DELETE, DLAN_GET};
    stream.set(reason_at, reason);
    stream.set(length_at, static_cast<std::uint32_t>(tspec.size()), 1);
    std::ranges::copy(tspec, stream.bytes(tspec_at, tspec.size()).begin());
    if (int result = ask(iface, stream); result != 0)
        return result;
    record[0] = static_cast<std::uint8_t>(stream.get(result_at, 1));
    request.data.length = record_size;
    return 0;
}

// Sends an Ethernet frame, whose type the caller gives in little-endian order.
int run_send_frame(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t type_at = 12;
    auto bytes = bytes_of(request);
    if (bytes.size() < wifi_ethernet_header)
        return -EINVAL;
    dlan_buffer frame = wlan_alloc_buffer(bytes.size(), dlan_tx_headroom, DLAN_DATA);
    frame->if_index = iface.if_index;
    std::ranges::copy(bytes, frame->data().begin());
    std::swap(frame->data()[type_at], frame->data()[type_at + 1]);
    dlan_accept_tx_frame(std::move(frame));
    dlan_run_main_loop();
    return 0;
}
