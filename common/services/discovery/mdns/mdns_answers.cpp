#include "common/services/discovery/mdns/mdns_answers.h"

#include <algorithm>

namespace {

constexpr std::size_t longest_message = 1440;
constexpr std::uint32_t legacy_ttl_s = 10;
constexpr std::uint16_t response_flags = dns_flag_response | dns_flag_authoritative;

bool fits(const dns_message &message)
{
    return dns_write_message(message).size() <= longest_message;
}

void add_once(std::vector<dns_record> &records, const dns_record &record)
{
    if (!mdns_contains(records, record))
        records.push_back(record);
}

bool is_address(const dns_record &record)
{
    return record.type == dns_a || record.type == dns_aaaa;
}

// A pointer leads to a service, a service to its host, and one address to the others.
bool leads_to(const dns_record &from, const dns_record &to)
{
    if (from.type == dns_ptr)
        return (to.type == dns_srv || to.type == dns_txt) && from.data == to.name.wire();
    return (from.type == dns_srv || is_address(from)) && is_address(to);
}

// Whether the records fit together with what their pointers lead to. A client that browses for
// several services often asks no further.
bool fits_with_services(const mdns_zone &zone, dns_message response)
{
    for (const dns_record &record : zone) {
        if (!mdns_contains(response.answers, record) &&
            std::ranges::any_of(response.answers, [&](const dns_record &answer) {
                return answer.type == dns_ptr && leads_to(answer, record);
            }))
            response.additionals.push_back(record);
    }
    return fits(response);
}

void add_additionals(const mdns_zone &zone, dns_message &response)
{
    std::vector<dns_record> sent = response.answers;
    for (std::size_t i = 0; i < sent.size(); ++i) {
        for (const dns_record &record : zone) {
            if (!leads_to(sent[i], record) || mdns_contains(sent, record))
                continue;
            response.additionals.push_back(record);
            if (fits(response))
                sent.push_back(record);
            else
                response.additionals.pop_back();
        }
    }
}

}  // namespace

bool mdns_contains(const std::vector<dns_record> &records, const dns_record &wanted)
{
    return std::ranges::any_of(
        records, [&](const dns_record &each) { return mdns_same_record(each, wanted); });
}

bool mdns_is_known(const dns_message &query, const dns_record &record)
{
    return std::ranges::any_of(query.answers, [&](const dns_record &known) {
        return mdns_same_record(known, record) && known.ttl >= record.ttl / 2;
    });
}

std::vector<dns_record> mdns_find_answers(const mdns_zone &zone, const dns_message &query)
{
    std::vector<dns_record> answers;
    for (const dns_question &question : query.questions) {
        auto asked_class = question.dns_class & ~mdns_unicast_wanted;
        if (asked_class != dns_class_internet && asked_class != dns_class_any)
            continue;
        bool owns_name = false, has_type = false;
        for (const dns_record &record : zone) {
            if (record.name != question.name)
                continue;
            owns_name |= mdns_is_unique(record);
            if (question.type == record.type || question.type == dns_any) {
                has_type = true;
                add_once(answers, record);
            }
        }
        if (owns_name && !has_type)
            add_once(answers, mdns_negative_record(zone, question.name));
    }
    std::erase_if(answers, [&](const dns_record &record) { return mdns_is_known(query, record); });
    return answers;
}

std::vector<dns_message> mdns_pack_responses(const mdns_zone &zone,
                                             const std::vector<dns_record> &answers)
{
    std::vector<dns_message> responses;
    for (const dns_record &record : answers) {
        if (!responses.empty()) {
            responses.back().answers.push_back(record);
            if (fits_with_services(zone, responses.back()))
                continue;
            responses.back().answers.pop_back();
        }
        responses.push_back({.flags = response_flags, .answers = {record}});
    }
    for (dns_message &response : responses)
        add_additionals(zone, response);
    return responses;
}

dns_message mdns_legacy_response(const mdns_zone &zone, const dns_message &query,
                                 const std::vector<dns_record> &answers)
{
    dns_message response{query.id, response_flags, query.questions, answers};
    while (!fits(response) && !response.answers.empty()) {
        response.answers.pop_back();
        response.flags |= dns_flag_truncated;
    }
    add_additionals(zone, response);
    for (auto *section : {&response.answers, &response.additionals}) {
        for (dns_record &record : *section) {
            record.dns_class &= ~mdns_cache_flush;
            record.ttl = std::min(record.ttl, legacy_ttl_s);
        }
    }
    return response;
}
