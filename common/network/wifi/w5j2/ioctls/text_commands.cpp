// text_commands.cpp: private commands whose arguments are texts.
#include <algorithm>
#include <array>
#include <cstring>
#include <string>

#include "common/base/debug/dbg.h"
#include "common/network/wifi/w5j2/ioctls/command_handlers.h"
#include "common/network/wifi/w5j2/ioctls/text_fields.h"

namespace {

constexpr std::size_t longest_text = 255;

// Up to its zero, if it has one.
std::string_view text_of(const wireless_request &request)
{
    const auto *text = static_cast<const char *>(request.data.pointer);
    return {text, text ? strnlen(text, request.data.length) : 0};
}

void reply(wireless_request &request, std::string_view text)
{
    request.data.length = static_cast<std::uint16_t>(text.size());
    if (request.data.pointer)
        std::ranges::copy(text, static_cast<char *>(request.data.pointer));
}

// The first digit of a text says what to do.
enum text_action : std::uint32_t { to_read, to_set, to_clear };

// --- passphrase: "1;ssid=home;passphrase=secret-words"

using namespace dlan_credential;

int add_ssid(dlan_request_rec &core_request, std::string_view value)
{
    if (value.size() > ssid_size)
        return -EFAULT;
    core_request.set(ssid_length_at, static_cast<std::uint32_t>(value.size()));
    std::ranges::copy(value, core_request.bytes(ssid_at, ssid_size).begin());
    return 0;
}

int add_bssid(dlan_request_rec &core_request, std::string_view value)
{
    parse_mac(value, core_request.bytes(bssid_at, bssid_size));
    return 0;
}

int add_key(dlan_request_rec &core_request, std::string_view value)
{
    if (value.size() != 2 * pmk_size)
        return -EINVAL;
    parse_hex_bytes(value, core_request.bytes(pmk_at, pmk_size));
    core_request.set(kind_at, DLAN_CREDENTIAL_PMK, 2);
    return 0;
}

int add_passphrase(dlan_request_rec &core_request, std::string_view value)
{
    if (value.size() < 8 || value.size() > 63)
        return -EINVAL;
    core_request.set(kind_at, DLAN_CREDENTIAL_PASSPHRASE, 2);
    core_request.set(passphrase_length_at, static_cast<std::uint32_t>(value.size()));
    std::ranges::copy(value, core_request.bytes(passphrase_at, value.size()).begin());
    return 0;
}

constexpr struct passphrase_field {
    std::string_view name;  // may be abbreviated
    bool only_to_set;
    int (*add)(dlan_request_rec &, std::string_view value);
} passphrase_fields[] = {{"ssid", false, add_ssid},
                         {"bssid", false, add_bssid},
                         {"psk", true, add_key},
                         {"passphrase", true, add_passphrase}};

int add_field(dlan_request_rec &core_request, std::uint32_t action, std::string_view text)
{
    auto name = take_field(text, '=');
    auto value = take_field(text, '=');
    if (!name || name->empty() || !value || value->empty())
        return -EINVAL;
    auto field = std::ranges::find_if(passphrase_fields, [&](const passphrase_field &each) {
        return name->size() <= each.name.size() &&
               strncasecmp(name->c_str(), each.name.data(), name->size()) == 0;
    });
    if (field == std::end(passphrase_fields) || (field->only_to_set && action != to_set))
        return -EINVAL;
    return field->add(core_request, *value);
}

// Never the credential itself.
std::string describe_network(dlan_request_rec &core_request)
{
    std::string text;
    std::size_t length = std::min<std::size_t>(core_request.get(ssid_length_at), ssid_size);
    if (length != 0)
        text = "ssid:" + std::string{as_text(core_request.bytes(ssid_at, length))} + " ";
    auto bssid = core_request.bytes(bssid_at, bssid_size);
    if (std::ranges::any_of(bssid, [](std::uint8_t byte) { return byte != 0; })) {
        char address[32];
        dbg_snprintf(address, sizeof address, "bssid:%02x:%02x:%02x:%02x:%02x:%02x ", bssid[0],
                     bssid[1], bssid[2], bssid[3], bssid[4], bssid[5]);
        text += address;
    }
    return text;
}

}  // namespace

int run_passphrase(dlan_interface &iface, wireless_request &request)
{
    if (request.data.length == 0 || request.data.length > longest_text)
        return -EINVAL;
    std::string_view text = text_of(request);
    auto first = take_field(text, ';');
    std::uint32_t action = first ? parse_leading_hex(*first) : 0;
    if (!first || first->size() != 1 || action > to_clear)
        return -EINVAL;
    dlan_request_rec core_request{WLAN_REQ_PASSPHRASE, action == to_read ? DLAN_GET : DLAN_SET};
    while (auto field = take_field(text, ';'))
        if (int result = add_field(core_request, action, *field); result != 0)
            return result;
    if (action == to_clear)
        core_request.set(kind_at, DLAN_CREDENTIAL_NONE, 2);
    int result = ask(iface, core_request);
    if (result == 0 && action == to_read)
        reply(request, describe_network(core_request));
    return result;
}

// --- adhocaes: the key of an ad hoc network. "1 001122..." sets it, "2 " takes it away, and a
// single character reads it.

int run_ad_hoc_key(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t aes_key_size = 16;
    // Flags stand behind the request's dlan_key. The core doesn't read them.
    constexpr std::size_t flags_at = 4 + sizeof(dlan_key);
    constexpr std::uint32_t set_flags = 12, remove_flags = 0x80000000;
    dlan_connection_info info{};
    wosl_req_bss_info(iface, info);
    if (info.net_mode != WLAN_IBSS || info.media_connected)
        return -EOPNOTSUPP;
    if (request.data.length == 0)
        return 0;
    if (request.data.length > longest_text)
        return -EINVAL;

    bool is_get = request.data.length == 1;
    dlan_request_rec core_request{WLAN_REQ_KEY, is_get ? DLAN_GET : DLAN_SET};
    dlan_key key{.index = dlan_pairwise_key, .length = aes_key_size};
    if (!is_get) {
        std::string_view text = text_of(request);
        std::uint32_t action = parse_leading_hex(text);
        if (action != to_set && action != to_clear)
            return -EINVAL;
        if (action == to_set && text.size() > 2)
            parse_hex_bytes(text.substr(2), std::span{key.bytes}.first(aes_key_size));
        core_request.set(flags_at, action == to_set ? set_flags : remove_flags);
        key.peer = wifi_broadcast;
    }
    core_request.write(key);
    int result = ask(iface, core_request);
    if (result == 0) {
        key = core_request.read<dlan_key>();
        reply(request, as_text(key.bytes));
    }
    return result;
}

// --- ipaddr: "3;192.168.0.20": what the module does when somebody asks for the address of the
// sleeping printer (1 it answers, 2 it wakes the printer, 3 both), and that address

int run_ip_address(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t action_at = 4, type_at = 8, count_at = 12, address_at = 16,
                          reply_size = 20;
    constexpr std::size_t longest_address = 17;  // what follows is ignored
    constexpr std::uint32_t ipv4 = 1;
    std::string_view text = text_of(request);
    bool is_get = request.data.length < 2;
    if (!is_get && request.data.length > 2 && (text.size() < 2 || text[1] != ';'))
        return -EINVAL;
    dlan_request_rec address{WLAN_REQ_ADDRESS_OFFLOAD, is_get ? DLAN_GET : DLAN_SET};
    if (!is_get) {
        auto action = parse_number(text.substr(0, 1));
        if (!action)
            return -EINVAL;
        address.set(action_at, *action);
        address.set(type_at, ipv4);
        address.set(count_at, 1);
        if (text.size() > 2)
            parse_ipv4(text.substr(2, longest_address), address.bytes(address_at, 4));
    }
    int result = ask(iface, address);
    if (result == 0 && is_get) {
        auto ip = address.bytes(address_at, 4);
        char answer[reply_size] = {};
        dbg_snprintf(answer, sizeof answer, "%u;%d.%d.%d.%d", address.get(action_at), ip[0], ip[1],
                     ip[2], ip[3]);
        reply(request, {answer, sizeof answer});
    }
    return result;
}
