// Numbers are big-endian, and a text has its length (16 bits) in front.
//
//   version 1: version, function, length (16), flags, dialect, language (2), charset (16), XID
//
//   version 2: version, function, length (24), flags (16), extension (24), XID, language text
#include "common/services/discovery/slp/slp.h"

#include <algorithm>
#include <vector>

#include "common/base/bytes/byte_writer.h"
#include "common/base/text/str.h"
#include "common/network/interface/net_iface_vars.h"
#include "common/network/log/net_log.h"
#include "common/network/sockets/host_identity.h"
#include "common/network/sockets/udp_service.h"
#include "common/services/discovery/slp/slp_predicate.h"
#include "common/services/raw/raw_io.h"

namespace {

// The function of a reply is that of its request, plus 1.
enum function_id : std::uint8_t { service_request = 1, attribute_request = 6 };

enum error_code : std::uint16_t {
    no_error = 0,
    parse_error = 2,
    scope_not_supported = 4,
    authentication_unknown = 5
};

constexpr std::uint16_t flag_multicast = 0x2000;
constexpr std::uint16_t character_set_ascii = 3;
constexpr std::uint16_t lifetime_s = 65535;
constexpr std::size_t longest_reply = 1400;

struct {
    udp_service service;
    net_slp_oem_config_t config;
    tm_sockaddr groups[3];
} slp;

struct request {
    std::uint8_t version;
    std::uint8_t function;
    std::uint16_t xid;
    std::string_view language;
    bool is_multicast;
    tm_sockaddr from;
    host_identity self;  // on the interface on which it came
    byte_span body;

    std::string_view previous_responders;
    std::string_view target;  // a service type or a URL
    std::string_view scopes;
    std::string_view filter;   // a predicate, or the tags of the attributes that are wanted
    bool filter_holds = true;  // of a service request
    error_code error = no_error;
};

std::string_view read_text(byte_reader &in)
{
    return in.text(in.be16());
}

void write_text(byte_writer &out, std::string_view text)
{
    out.be16(text.size());
    out.text(text);
}

bool list_has(std::string_view list, std::string_view wanted)
{
    while (!list.empty()) {
        if (str_equal_nocase(str_take_until(list, ","), wanted))
            return true;
    }
    return false;
}

// --- requests

// Version 1 has a syntax of its own for predicates, which isn't evaluated: they find nothing.
std::optional<bool> evaluate_predicate(const request &asked)
{
    if (asked.function != service_request || asked.filter.empty())
        return true;
    if (asked.version == 1)
        return false;
    return slp_predicate_holds(asked.filter,
                               net_slp_config_get_attr_list(asked.version, asked.from, asked.self));
}

void read_body(request &asked)
{
    byte_reader in{asked.body};
    asked.previous_responders = read_text(in);
    if (asked.version == 1 && asked.function == service_request) {
        std::string_view predicate = read_text(in);  // "type/scope/where/"
        asked.target = str_take_until(predicate, "/");
        asked.scopes = str_take_until(predicate, "/");
        asked.filter = str_take_until(predicate, "/");
    } else {
        asked.target = read_text(in);
        asked.scopes = read_text(in);
        asked.filter = read_text(in);
    }
    bool wants_authentication = asked.version == 2 && !read_text(in).empty();
    std::optional<bool> filter_holds = evaluate_predicate(asked);
    asked.filter_holds = filter_holds.value_or(false);
    if (in.failed() || !filter_holds.has_value())
        asked.error = parse_error;
    else if (!asked.scopes.empty() && !list_has(asked.scopes, "default"))
        asked.error = scope_not_supported;
    else if (wants_authentication)
        asked.error = authentication_unknown;
}

std::optional<request> read_request(const udp_datagram &received)
{
    byte_reader in{received.data};
    request asked{.version = in.u8(),
                  .function = in.u8(),
                  .is_multicast = !received.info.is_unicast,
                  .from = received.from,
                  .self = host_identity_on(received.info.interface)};
    if (asked.version == 1) {
        in.skip(4);
        asked.language = in.text(2);
        in.skip(2);
        asked.xid = in.be16();
    } else {
        in.skip(3);
        asked.is_multicast |= (in.be16() & flag_multicast) != 0;
        in.skip(3);
        asked.xid = in.be16();
        asked.language = read_text(in);
    }
    if (in.failed() || (asked.version != 1 && asked.version != 2) ||
        (asked.function != service_request && asked.function != attribute_request))
        return std::nullopt;
    asked.body = in.rest();
    read_body(asked);
    return asked;
}

// --- replies

bool type_matches(std::string_view wanted, const std::string &concrete_type)
{
    constexpr std::string_view scheme = "service:";
    if (str_equal_nocase(wanted.substr(0, scheme.size()), scheme))
        wanted.remove_prefix(scheme.size());
    return list_has("printer,printer:" + concrete_type + "," + concrete_type, wanted);
}

std::vector<std::string> matching_urls(const request &asked, const std::string &own_address)
{
    std::vector<std::string> urls;
    if (!asked.filter_holds)
        return urls;
    std::string host = asked.from.family == TM_AF_INET6 ? "[" + own_address + "]" : own_address;
    bool raw_is_on = false;
    net_iface_get_var_raw_io_enabled(net_iface_main_index(), &raw_is_on);
    if (raw_is_on && type_matches(asked.target, "raw-tcp"))
        urls.push_back("service:printer:raw-tcp://" + host + ":" +
                       std::to_string(net_raw_print_port));
    if (net_service_is_enabled(net_service::lpd) && type_matches(asked.target, "lpr"))
        urls.push_back("service:printer:lpr://" + host);
    return urls;
}

bool is_wanted_tag(std::string_view patterns, std::string_view tag)
{
    bool is_wanted = patterns.empty();
    while (!is_wanted && !patterns.empty())
        is_wanted = slp_pattern_matches(str_take_until(patterns, ","), tag);
    return is_wanted;
}

std::string matching_attributes(const request &asked)
{
    if (!net_slp_config_url_match(asked.body, asked.self)) {
        NET_LOG(LOG_DEBUG, "SLP: URL does not match\n");
        return {};
    }
    // A comma within a value is escaped.
    std::string all = net_slp_config_get_attr_list(asked.version, asked.from, asked.self), chosen;
    for (std::string_view rest = all; !rest.empty();) {
        std::string_view attribute = str_take_until(rest, ",");
        bool is_wanted = is_wanted_tag(asked.filter, attribute.substr(1, attribute.find('=') - 1));
        if (is_wanted && chosen.size() + attribute.size() < slp.config.attr_reply_size)
            chosen += (chosen.empty() ? "" : ",") + std::string{attribute};
    }
    return chosen;
}

// Returns whether anything was found.
bool write_findings(byte_writer &out, const request &asked, const std::string &own_address)
{
    // In some places version 2 has a zero byte, and version 1 nothing.
    const std::size_t zero_bytes = asked.version == 2 ? 1 : 0;
    if (asked.function == attribute_request) {
        std::string attributes = asked.error ? "" : matching_attributes(asked);
        write_text(out, attributes);
        out.fill(zero_bytes);  // the number of authentication blocks
        return !attributes.empty();
    }
    auto urls = asked.error ? std::vector<std::string>{} : matching_urls(asked, own_address);
    out.be16(urls.size());
    for (const std::string &url : urls) {
        out.fill(zero_bytes);  // reserved
        out.be16(lifetime_s);
        write_text(out, url);
        out.fill(zero_bytes);  // the number of authentication blocks
    }
    return !urls.empty();
}

// Returns the place for the message's length.
byte_writer write_header(byte_writer &out, const request &asked)
{
    out.u8(asked.version);
    out.u8(asked.function + 1);
    byte_writer length = out.reserve(asked.version == 1 ? 2 : 3);
    if (asked.version == 1) {
        out.fill(2);
        out.text(asked.language);
        out.be16(character_set_ascii);
        out.be16(asked.xid);
    } else {
        out.fill(5);
        out.be16(asked.xid);
        write_text(out, asked.language);
    }
    return length;
}

void answer(const udp_datagram &received)
{
    std::optional<request> asked = read_request(received);
    if (!asked)
        return;
    const host_identity &self = asked->self;
    bool over_ipv6 = received.from.family == TM_AF_INET6 && !self.ipv6.empty();
    std::string own_address =
        over_ipv6 ? inet_addr_to_text(self.ipv6.front()) : inet_addr_to_text(self.ipv4);
    if (list_has(asked->previous_responders, own_address))
        return;

    std::uint8_t buffer[longest_reply];
    byte_writer out{buffer};
    byte_writer length = write_header(out, *asked);
    out.be16(asked->error);
    bool has_findings = write_findings(out, *asked, own_address);
    if (asked->version == 1)
        length.be16(out.size());
    else
        length.be24(out.size());
    if (!out.failed() && (has_findings || !asked->is_multicast))
        slp.service.send(received.from, out.written());
}

}  // namespace

void net_slp_init()
{
    net_slp_get_oem_config(&slp.config);
    slp.groups[0] = {.ipv4 = slp.config.v1_group};
    slp.groups[1] = {.ipv4 = slp.config.v2_group};
    slp.groups[2] = slp.config.ipv6_group;
    slp.service.start({.name = "slp",
                       .is_enabled = [] { return net_service_is_enabled(net_service::slp); },
                       .port = static_cast<std::uint16_t>(slp.config.port),
                       .groups = slp.groups,
                       .serves_guests = true,
                       .hop_limit = slp.config.multicast_ttl,
                       .on_datagram = answer});
}

int net_slp_var_restore_defaults()
{
    return net_service_set_enabled(net_service::slp, true);
}
