// The messages of USB/IP. All numbers are big-endian. Before an import, a message begins with
// version, code (16 bits each) and status. After it, each has a header of 48 bytes: command,
// sequence number, device, direction, endpoint, and then
//
//     submit        flags, length, start frame, packets, interval, setup packet; OUT data follows
//     its answer    status, length, start frame, packets, errors, 8 zeros; IN data follows
//     unlink        the sequence number of the transfer
//     its answer    status
#include "machine/usb/usbip_session.h"

#include <cerrno>

#include "common/base/bytes/byte_writer.h"

namespace machine {

namespace {

constexpr std::uint16_t version = 0x0111;
constexpr std::uint16_t request_import = 0x8003, request_list = 0x8005, reply_import = 0x0003,
                        reply_list = 0x0005;
constexpr std::uint32_t import_done = 0, import_busy = 2, import_no_device = 4;
constexpr std::uint32_t command_submit = 1, command_unlink = 2, answer_submit = 3,
                        answer_unlink = 4;
constexpr std::uint32_t flag_zero_packet = 0x40;
constexpr std::size_t path_size = 256, bus_id_size = 32, header_size = 48;
constexpr std::int32_t status_unlinked = -ECONNRESET;

constexpr std::size_t longest_transfer = 16 << 20;
constexpr std::size_t most_waiting_bytes = 64 << 20;
constexpr std::size_t most_transfers = 1024;

constexpr std::uint8_t device_descriptor = 1, configuration_descriptor = 2,
                       interface_descriptor = 4;
constexpr std::uint8_t get_descriptor = 6;
constexpr std::size_t device_descriptor_size = 18;

// Clients expect Linux's error numbers.
std::int32_t status_number(usb_status status)
{
    // In the order of usb_status.
    constexpr std::int32_t numbers[] = {0, -EPIPE, -EPROTO, -EOVERFLOW, -ESHUTDOWN};
    return numbers[static_cast<int>(status)];
}

template <typename Write>
std::vector<std::uint8_t> message(std::size_t room, Write write)
{
    std::vector<std::uint8_t> bytes(room);
    byte_writer out{bytes};
    write(out);
    bytes.resize(out.size());
    return bytes;
}

void write_padded(byte_writer &out, std::string_view text, std::size_t size)
{
    out.text(text);
    out.fill(size - text.size());
}

// Class, subclass, protocol and a zero for each interface.
std::vector<std::uint8_t> interfaces_of(const usbip_description &described)
{
    std::vector<std::uint8_t> interfaces;
    for (byte_reader in{described.configuration}; in.left() > 0;) {
        byte_reader one = in.nested(in.u8() - 1);
        std::uint8_t type = one.u8();
        one.skip(1);  // the interface's number
        std::uint8_t alternate_setting = one.u8();
        one.skip(1);  // the count of endpoints
        std::uint8_t class_code = one.u8(), subclass = one.u8(), protocol = one.u8();
        if (!one.failed() && type == interface_descriptor && alternate_setting == 0)
            interfaces.insert(interfaces.end(), {class_code, subclass, protocol, 0});
    }
    return interfaces;
}

void write_device(byte_writer &out, const usbip_description &described)
{
    constexpr std::uint32_t bus = 1, address = 2, full_speed = 2, high_speed = 3;
    write_padded(out, "/printer/usb", path_size);
    write_padded(out, usbip_bus_id, bus_id_size);
    out.be32(bus);
    out.be32(address);
    out.be32(described.is_high_speed ? high_speed : full_speed);
    byte_reader in{described.device};
    in.skip(4);  // length, type, USB version
    byte_span device_class = in.bytes(3);
    in.skip(1);  // packet size
    // Vendor, product, release.
    for (int ids = 0; ids < 3; ++ids)
        out.be16(in.le16());
    out.bytes(device_class);
    out.u8(0);                        // not configured
    out.u8(described.device.back());  // the count of configurations
    out.u8(interfaces_of(described).size() / 4);
}

}  // namespace

void usbip_session::receive(byte_span data)
{
    if (state_ == state::answering)
        close();  // a client must wait for its answer
    if (state_ == state::closed)
        return;
    unread_.insert(unread_.end(), data.begin(), data.end());
    byte_reader in{unread_};
    auto take_message = [&] {
        if (state_ == state::greeting)
            return take_request(in);
        return state_ == state::imported && take_command(in);
    };
    // Carries out the whole messages. The bytes of one that is incomplete stay for the next call.
    std::size_t taken = 0;
    while (take_message())
        taken = in.position();
    unread_.erase(unread_.begin(), unread_.begin() + taken);
}

// --- list and import

bool usbip_session::take_request(byte_reader &in)
{
    std::uint16_t its_version = in.be16(), code = in.be16();
    in.skip(4);  // status
    std::string_view bus_id = in.text(code == request_import ? bus_id_size : 0);
    if (in.failed())
        return false;
    state_ = state::answering;
    if (its_version != version || (code != request_list && code != request_import))
        close();
    else if (code == request_list && device_.user)
        answer_list();
    else if (code == request_list)
        read_descriptors([this] { answer_list(); });
    else if (bus_id.substr(0, bus_id.find('\0')) != usbip_bus_id)
        answer_import(import_no_device);
    else if (device_.user)
        answer_import(import_busy);
    else
        read_descriptors([this] { answer_import(import_done); });
    return true;
}

// Plugs the cable in, reads the descriptors, and calls `then`.
void usbip_session::read_descriptors(std::function<void()> then)
{
    auto ask = [this](std::uint8_t type, std::vector<std::uint8_t> &descriptor,
                      std::function<void()> next) {
        device_.cable.submit({.endpoint = {0, true},
                              .setup = {0x80, get_descriptor, 0, type, 0, 0, 0, 4},
                              .wanted = 0x400,  // as the setup packet says
                              .done = [&descriptor, next](usb_result result) {
                                  if (result.status != usb_status::done)
                                      return;
                                  descriptor = std::move(result.data);
                                  next();
                              }});
    };
    device_.user = this;
    device_.cable.plug({.attached =
                            [=, this](bool is_high_speed) {
                                device_.description.is_high_speed = is_high_speed;
                                ask(configuration_descriptor, device_.description.configuration,
                                    [] {});
                                ask(device_descriptor, device_.description.device, then);
                            },
                        .detached = [this] { close(); }});
}

void usbip_session::answer_list()
{
    const usbip_description &described = device_.description;
    bool is_known = described.device.size() == device_descriptor_size;
    client_.send(message(1024, [&](byte_writer &out) {
        out.be16(version);
        out.be16(reply_list);
        out.be32(0);
        out.be32(is_known);
        if (is_known) {
            write_device(out, described);
            out.bytes(interfaces_of(described));
        }
    }));
    close();
}

void usbip_session::answer_import(std::uint32_t status)
{
    client_.send(message(1024, [&](byte_writer &out) {
        out.be16(version);
        out.be16(reply_import);
        out.be32(status);
        if (status == import_done)
            write_device(out, device_.description);
    }));
    if (status == import_done)
        state_ = state::imported;
    else
        close();
}

// --- transfers

bool usbip_session::take_command(byte_reader &in)
{
    if (in.left() < header_size)
        return false;
    std::uint32_t command = in.be32(), sequence = in.be32();
    in.skip(4);  // device
    usb_endpoint endpoint;
    endpoint.is_in = in.be32() != 0;
    endpoint.number = in.be32();
    if (command == command_submit)
        return take_submit(in, sequence, endpoint);
    if (command != command_unlink) {
        close();
        return true;
    }
    auto unlinked = transfers_.extract(in.be32());
    in.skip(24);  // the rest of the header
    bool was_waiting = unlinked && device_.cable.cancel(unlinked.mapped().id);
    answer_command(answer_unlink, sequence, was_waiting ? status_unlinked : 0);
    return true;
}

bool usbip_session::take_submit(byte_reader &in, std::uint32_t sequence, usb_endpoint endpoint)
{
    std::uint32_t flags = in.be32(), size = in.be32();
    in.skip(4);  // start frame
    auto packets = static_cast<std::int32_t>(in.be32());
    in.skip(4);  // interval
    usb_transfer transfer{.endpoint = endpoint,
                          .wanted = size,
                          .ends_with_zero_length =
                              flags & flag_zero_packet && !endpoint.is_in && endpoint.number != 0};
    std::ranges::copy(in.bytes(transfer.setup.size()), transfer.setup.begin());

    std::size_t waiting_bytes = size;
    for (const auto &[number, waiting] : transfers_)
        waiting_bytes += waiting.size;
    if (size > longest_transfer || packets > 0 || waiting_bytes > most_waiting_bytes ||
        transfers_.size() == most_transfers || transfers_.contains(sequence)) {
        close();
        return true;
    }
    byte_span data = in.bytes(endpoint.is_in ? 0 : size);
    if (in.failed())
        return false;
    transfer.data.assign(data.begin(), data.end());
    transfer.done = [this, sequence](const usb_result &result) {
        if (transfers_.erase(sequence))
            answer_command(answer_submit, sequence, status_number(result.status), result);
    };
    // A transfer that fails at once has no id, and `done` has removed it from the map already.
    transfers_[sequence].size = size;
    if (usb_cable::transfer_id id = device_.cable.submit(std::move(transfer)))
        transfers_[sequence].id = id;
    return true;
}

void usbip_session::answer_command(std::uint32_t command, std::uint32_t sequence,
                                   std::int32_t status, const usb_result &result)
{
    client_.send(message(header_size + result.data.size(), [&](byte_writer &out) {
        out.be32(command);
        out.be32(sequence);
        out.fill(12);  // device, direction, endpoint
        out.be32(status);
        out.be32(result.length);
        out.fill(20);  // start frame, packets, errors, 8 zeros
        out.bytes(result.data);
    }));
}

// --- the end

void usbip_session::release_cable()
{
    transfers_.clear();
    if (device_.user == this) {
        device_.user = nullptr;
        device_.cable.unplug();
    }
}

void usbip_session::close()
{
    state_ = state::closed;
    release_cable();
    client_.close();
}

}  // namespace machine
