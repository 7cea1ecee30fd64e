// Discovery: the device says Hello when it starts, and Bye when it ends. Clients send a Probe for
// its types, or a Resolve for its UUID, and are answered with the addresses of its services.
#include "common/network/web_services/web_device.h"

#include <algorithm>
#include <optional>

#include "common/base/text/str.h"
#include "common/network/interface/net_iface.h"
#include "common/network/log/net_log.h"
#include "common/network/sockets/udp_service.h"
#include "common/network/web_services/metadata.h"
#include "common/network/web_services/soap.h"

namespace {

constexpr char discovery_namespace[] = "http://schemas.xmlsoap.org/ws/2005/04/discovery";
constexpr char discovery_address[] = "urn:schemas-xmlsoap-org:ws:2005:04:discovery";
constexpr std::string_view udp_scheme = "soap.udp://";

constexpr std::uint16_t discovery_port = 3702;
constexpr tm_sockaddr groups[] = {
    {.ipv4 = tm_ipv4(239, 255, 255, 250), .port = discovery_port},
    {.family = TM_AF_INET6,
     .ipv6 = {0xFF, 0x02, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x0C},
     .port = discovery_port},
};

// An interface gets its addresses one after another, those of IPv6 some seconds after the link.
// Each time the device says Hello, and repeats it, since datagrams get lost.
constexpr std::uint32_t settle_ms = 500, repeat_ms = 250, last_address_ms = 5000;
constexpr int copies_of_hello = 3;

struct {
    udp_service service;
    web_device_owner owner;
    host_identity self;  // empty while the device is off
    std::optional<web_device_description> about;
    int hellos_left = 0;
    std::string hellos[std::size(groups)];
    std::uint32_t message_number = 0;
} device;

// --- messages

std::string urn()
{
    return "urn:uuid:" + device.about->uuid;
}

// With an address of the family that the receiver uses.
std::string own_url(const tm_sockaddr &receiver, const host_identity &self)
{
    bool uses_ipv6 = receiver.family == TM_AF_INET6 && !self.ipv6.empty();
    std::string host =
        uses_ipv6 ? '[' + inet_addr_to_text(self.ipv6.front()) + ']' : inet_addr_to_text(self.ipv4);
    return "http://" + host + ':' + std::to_string(web_services_port) + '/' + device.about->uuid;
}

void write_description(xml_writer &out, const tm_sockaddr &receiver, const host_identity &self)
{
    out.element("wsa:EndpointReference", [&] { out.element("wsa:Address", urn()); });
    out.add_markup(metadata_types_markup("wsd:Types"));
    out.element("wsd:XAddrs", own_url(receiver, self));
    out.element("wsd:MetadataVersion", device.about->metadata_version);
}

std::string write_message(const char *name, soap_header header, const soap_content &content)
{
    xml_writer sequence{xml_writer::fragment};
    sequence.element("wsd:AppSequence",
                     {{"xmlns:wsd", discovery_namespace},
                      {"InstanceId", std::to_string(device.about->instance_id)},
                      {"MessageNumber", std::to_string(++device.message_number)}},
                     "");
    header.action = std::string{discovery_namespace} + '/' + name;
    header.more = sequence.text();
    return soap_write(header, [&](xml_writer &out) {
        out.element(std::string{"wsd:"} + name, {{"xmlns:wsd", discovery_namespace}},
                    [&] { content(out); });
    });
}

void write_hellos()
{
    for (std::size_t i = 0; i < std::size(groups); ++i) {
        device.hellos[i] = write_message("Hello", {.to = discovery_address}, [&](xml_writer &out) {
            write_description(out, groups[i], device.self);
        });
    }
}

// The copies are the same, so that clients know them.
void send_hellos()
{
    for (std::size_t i = 0; i < std::size(groups); ++i)
        device.service.multicast(groups[i], device.self, as_byte_span(device.hellos[i]));
}

void say_bye()
{
    std::string bye = write_message("Bye", {.to = discovery_address}, [](xml_writer &out) {
        out.element("wsa:EndpointReference", [&] { out.element("wsa:Address", urn()); });
    });
    for (const tm_sockaddr &group : groups)
        device.service.multicast(group, device.self, as_byte_span(bye));
}

// --- requests

// "soap.udp://192.168.1.20:3702", or with an IPv6 address in brackets.
bool wsd_is_own_address(std::string_view address, const host_identity &self)
{
    if (!str_equal_nocase(address.substr(0, udp_scheme.size()), udp_scheme))
        return false;
    address.remove_prefix(udp_scheme.size());
    if (address.starts_with('[')) {
        address.remove_prefix(1);
        auto ipv6 = tfInet6Addr(std::string{str_take_until(address, "]")}.c_str());
        return ipv6 && std::ranges::count(self.ipv6, *ipv6) > 0;
    }
    std::uint32_t ipv4 = inet_addr_or_zero(std::string{str_take_until(address, ":")}.c_str());
    return ipv4 != 0 && ipv4 == self.ipv4;
}

bool is_own_type(const xml_name &type)
{
    if (type == xml_name{wsdp_namespace, "Device"})
        return true;
    return std::ranges::any_of(web_services_all(), [&](const web_service *service) {
        return type == xml_name{service->name_space, service->device_type};
    });
}

// The device has no scopes, so it is in none that a client names.
bool matches(const xml_element_t &probe)
{
    if (!probe.child_text({discovery_namespace, "Scopes"}).empty())
        return false;
    const xml_element_t *types = probe.child({discovery_namespace, "Types"});
    if (!types)
        return true;
    return std::ranges::all_of(xml_words(types->text), [&](std::string_view type) {
        return is_own_type(types->resolve(type));
    });
}

bool asks_for_device(const xml_element_t &resolve)
{
    const xml_element_t *reference = resolve.child({wsa_namespace, "EndpointReference"});
    return reference && reference->child_text({wsa_namespace, "Address"}) == urn();
}

constexpr struct {
    std::string_view request;
    bool (*is_meant)(const xml_element_t &request);
    const char *answer, *entry;
} requests[] = {
    {"Probe", matches, "ProbeMatches", "wsd:ProbeMatch"},
    {"Resolve", asks_for_device, "ResolveMatches", "wsd:ResolveMatch"},
};

void describe_device(const host_identity &self)
{
    device.about = device.owner.describe(self);
    device.message_number = 0;
    metadata_set_description(*device.about);
}

void answer(const udp_datagram &received)
{
    // Guests of the printer's own network may come while it has no other. There is no Hello there.
    const host_identity self = host_identity_on(received.info.interface);
    if (!device.about && self.ipv4 != 0 && self.interface != net_iface_main_index())
        describe_device(self);
    if (!device.about)
        return;
    std::optional<soap_message> message = soap_read(as_text(received.data));
    if (!message || !message->body ||
        (message->to != discovery_address && !wsd_is_own_address(message->to, self)))
        return;
    for (const auto &each : requests) {
        if (!message->body->is({discovery_namespace, each.request}) ||
            !each.is_meant(*message->body))
            continue;
        std::string text =
            write_message(each.answer, {.relates_to = message->id}, [&](xml_writer &out) {
                out.element(each.entry, [&] { write_description(out, received.from, self); });
            });
        device.service.send(received.from, as_byte_span(text));
    }
}

// --- start and end

void follow_changes(bool is_enabled, bool link_was_reset)
{
    web_services_set_port_open(is_enabled);
    host_identity self = is_enabled ? current_host_identity() : host_identity{};
    bool has_address = self.ipv4 != 0 || self.ipv6.size() > 1;  // link-local alone isn't enough
    if (!has_address)
        self = {};
    if (self == device.self && !(link_was_reset && has_address))
        return;
    if (!has_address) {
        LOG_LINE(net_log_wsd, LOG_INFO, "WSD: Net is now down\n");
        device.service.cancel_timer();
        if (!is_enabled && device.about)
            say_bye();
        device.about.reset();
        device.self = {};
        return;
    }
    device.self = self;
    device.hellos_left = copies_of_hello;
    device.service.set_timer(settle_ms);
}

// Says Hello, and after the last one looks whether more addresses have come.
void take_next_step()
{
    if (device.hellos_left == 0) {
        if (!device.owner.has_changed(device.self))
            return;
        device.hellos_left = copies_of_hello;
    }
    if (device.hellos_left == copies_of_hello) {
        describe_device(device.self);
        write_hellos();
    }
    send_hellos();
    device.service.set_timer(--device.hellos_left > 0 ? repeat_ms : last_address_ms);
}

}  // namespace

void web_device_init(const web_device_owner &owner)
{
    device.owner = owner;
    device.service.start({.name = "wsd",
                          .is_enabled = owner.is_enabled,
                          .port = discovery_port,
                          .groups = groups,
                          .serves_guests = true,
                          .hop_limit = 1,
                          .on_datagram = answer,
                          .on_change = follow_changes,
                          .on_timer = take_next_step});
}

void web_device_update()
{
    device.service.update();
}
