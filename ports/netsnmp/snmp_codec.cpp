/*
 * Translates between snmp_message and bytes by way of Net-SNMP's own PDU structure. snmp_decode()
 * reads the version and the community first, then the PDU behind them, and copies the names of the
 * bindings. snmp_encode() fills a PDU, adds the bindings one by one and has the library build the
 * message in a buffer of `limit` bytes. pdu_owner frees the PDU on every way out, also after an
 * error.
 */
#include "ports/netsnmp/snmp_codec.h"

#include <memory>

// clang-format off
#include <net-snmp/net-snmp-config.h>
#include <net-snmp/net-snmp-includes.h>
// clang-format on

namespace {

using pdu_owner =
    std::unique_ptr<netsnmp_pdu, decltype([](netsnmp_pdu *pdu) { snmp_free_pdu(pdu); })>;

// Without a handler of its own the library reports bad messages on the error output.
void silence_library()
{
    // Being static, it registers the handler in the first call only.
    [[maybe_unused]] static auto *handler =
        netsnmp_register_loghandler(NETSNMP_LOGHANDLER_NONE, LOG_DEBUG);
}

void add_binding(netsnmp_pdu *pdu, const snmp_binding &binding)
{
    const snmp_value &value = binding.value;
    // The library's oid may be wider than 32 bits, so the numbers are converted one by one.
    std::vector<oid> name(binding.name.begin(), binding.name.end());
    std::vector<oid> object_id(value.object_id.begin(), value.object_id.end());
    // The library reads a number as a long, and the size passed below must match that.
    long number = value.number;
    auto add = [&](const void *data, std::size_t size) {
        snmp_pdu_add_variable(pdu, name.data(), name.size(), static_cast<u_char>(value.type), data,
                              size);
    };
    switch (value.type) {
    case snmp_type::integer:
    case snmp_type::counter:
    case snmp_type::gauge:
    case snmp_type::time_ticks:
        return add(&number, sizeof number);
    case snmp_type::octets:
    case snmp_type::ip_address:
        return add(value.octets.data(), value.octets.size());
    case snmp_type::object_id:
        return add(object_id.data(), object_id.size() * sizeof(oid));
    // Null and the three exceptions, such as end_of_mib, consist of the tag alone.
    default:
        return add(nullptr, 0);
    }
}

}  // namespace

std::optional<snmp_message> snmp_decode(byte_span data)
{
    silence_library();
    std::vector<u_char> bytes(data.begin(), data.end());
    u_char community[COMMUNITY_MAX_LEN];
    // Both go in as the size at hand. `length` comes back as what is left for snmp_pdu_parse(),
    // community_length as the size of the community found.
    std::size_t length = bytes.size(), community_length = sizeof community;
    long version;
    u_char *rest = bytes.empty() ? nullptr
                                 : snmp_comstr_parse(bytes.data(), &length, community,
                                                     &community_length, &version);
    // The library's constants for these two are 0 and 1, like the enumerators of snmp_version, so
    // the cast below holds.
    if (!rest || (version != SNMP_VERSION_1 && version != SNMP_VERSION_2c))
        return std::nullopt;
    pdu_owner pdu{snmp_pdu_create(0)};
    if (!pdu || snmp_pdu_parse(pdu.get(), rest, &length) != 0)
        return std::nullopt;

    snmp_message message{.version = static_cast<snmp_version>(version),
                         .community = {community, community + community_length},
                         .operation = static_cast<snmp_operation>(pdu->command),
                         .request_id = static_cast<std::int32_t>(pdu->reqid),
                         .error_status = static_cast<std::int32_t>(pdu->errstat),
                         .error_index = static_cast<std::int32_t>(pdu->errindex)};
    for (netsnmp_variable_list *each = pdu->variables; each; each = each->next_variable)
        message.bindings.push_back({.name = {each->name, each->name + each->name_length}});
    return message;
}

std::vector<std::uint8_t> snmp_encode(const snmp_message &message, std::size_t limit)
{
    silence_library();
    pdu_owner pdu{snmp_pdu_create(static_cast<int>(message.operation))};
    if (!pdu)
        return {};
    pdu->version = static_cast<long>(message.version);
    // snmp_free_pdu() frees the community, so the PDU needs a copy of its own.
    pdu->community =
        static_cast<u_char *>(netsnmp_memdup(message.community.data(), message.community.size()));
    pdu->community_len = message.community.size();
    pdu->reqid = message.request_id;
    pdu->errstat = message.error_status;
    pdu->errindex = message.error_index;
    pdu->flags |= UCD_MSG_FLAG_FORWARD_ENCODE;  // into a buffer of a fixed size
    for (const snmp_binding &binding : message.bindings)
        add_binding(pdu.get(), binding);

    netsnmp_session session{};
    session.version = pdu->version;

    std::vector<std::uint8_t> bytes(limit);
    u_char *buffer = bytes.data();
    // `length` goes in as the room and comes out as the message's size, to which the vector then
    // shrinks.
    std::size_t length = limit, offset = 0;
    bool fits = snmp_build(&buffer, &length, &offset, &session, pdu.get()) == 0;
    bytes.resize(fits ? length : 0);
    return bytes;
}
