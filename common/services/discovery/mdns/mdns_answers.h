// mdns_answers.h: chooses the records that answer a query, and packs records into messages.
#pragma once

#include "common/services/discovery/mdns/mdns_zone.h"

// In a question's class: the asker would take the answer by unicast.
constexpr std::uint16_t mdns_unicast_wanted = 0x8000;

bool mdns_contains(const std::vector<dns_record> &records, const dns_record &wanted);

// Whether the query lists the record as known, with at least half of its time to live.
bool mdns_is_known(const dns_message &query, const dns_record &record);

// The answers that the asker doesn't know yet, each once. When a unique name has no record of
// the wanted type, a negative record says so.
std::vector<dns_record> mdns_find_answers(const mdns_zone &zone, const dns_message &query);

// Responses that each fit a frame. A pointer to a service comes with the service's own records.
// Addresses, which the asker would need next, are added as far as there is room. With an empty zone
// the responses have the answers alone.
std::vector<dns_message> mdns_pack_responses(const mdns_zone &zone,
                                             const std::vector<dns_record> &answers);

// The response for an ordinary resolver, which isn't on port 5353.
dns_message mdns_legacy_response(const mdns_zone &zone, const dns_message &query,
                                 const std::vector<dns_record> &answers);
