#include "common/network/services/llmnr/llmnr.h"

#include "common/network/services/dns/dns_message.h"
#include "common/network/services/support/host_identity.h"
#include "common/network/services/support/udp_service.h"

namespace {

constexpr std::uint16_t llmnr_port = 5355;
constexpr std::uint16_t flag_conflict = 0x0400;
constexpr std::uint32_t ttl_seconds = 30;

constexpr tm_sockaddr groups[] = {
    {.ipv4 = tm_ipv4(224, 0, 0, 252)},
    {.family = TM_AF_INET6, .ipv6 = {0xFF, 0x02, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 3}},
};

udp_service service;

bool is_plain_query(const dns_message &message)
{
    return (message.flags & (dns_flag_response | dns_opcode_mask | flag_conflict)) == 0 &&
           message.questions.size() == 1 && message.answers.empty() &&
           message.authorities.empty() && message.questions[0].dns_class == dns_class_internet;
}

// A type that the printer has no record of gets an answer without records.
void answer(const udp_datagram &received)
{
    std::optional<dns_message> query = dns_read_message(received.data);
    if (!query || !is_plain_query(*query) || received.info.is_unicast)
        return;
    const dns_question &question = query->questions[0];
    host_identity self = current_host_identity();
    if (question.name != dns_name{self.name, {}})
        return;

    dns_message response{query->id, dns_flag_response, {question}};
    auto add = [&](dns_type type, const auto &address) {
        if (question.type == type || question.type == dns_any)
            response.answers.push_back(
                {question.name, type, dns_class_internet, ttl_seconds, dns_address_data(address)});
    };
    if (self.ipv4 != 0)
        add(dns_a, self.ipv4);
    for (const tm_in6_addr &address : self.ipv6)
        add(dns_aaaa, address);
    service.send(received.from, dns_write_message(response));
}

}  // namespace

void net_llmnr_init()
{
    service.start({.name = "llmnr",
                   .enabled_by = net_service::llmnr,
                   .port = llmnr_port,
                   .groups = groups,
                   .hop_limit = 255,
                   .on_datagram = answer});
}
