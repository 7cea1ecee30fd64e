// wifi_mac_filter.cpp: which stations may join the printer's own network.
#include <algorithm>
#include <optional>
#include <utility>

#include "common/base/text/str.h"
#include "common/network/wifi/frames/headers.h"
#include "common/network/wifi/settings/wifi_store.h"

namespace {

constexpr wifi_address free_entry{};

std::optional<wifi_address> parse_address(const char *text)
{
    std::uint8_t bytes[7] = {};  // with room to see that a text is too long
    wifi_address address{};
    if (std::cmp_not_equal(hex_to_bytes(text, bytes, sizeof bytes), address.size()))
        return std::nullopt;
    std::copy_n(bytes, address.size(), address.begin());
    return address != free_entry ? std::optional{address} : std::nullopt;
}

// The entry with that address, or null.
std::uint8_t *find_entry(wifi_intf_info_t &info, const wifi_address &address)
{
    for (auto &entry : info.mac_filter_list)
        if (std::ranges::equal(entry, address))
            return entry;
    return nullptr;
}

unsigned count_of(const wifi_intf_info_t &info)
{
    return static_cast<unsigned>(std::ranges::count_if(
        info.mac_filter_list, [](auto &entry) { return !std::ranges::equal(entry, free_entry); }));
}

wifi_apply only_if_filtering(std::uint8_t iface)
{
    return wifi_intf_get_info(iface).mac_filter_mode != WIFI_FILTER_OFF ? wifi_apply::yes
                                                                        : wifi_apply::no;
}

}  // namespace

int wifi_intf_add_mac_filter(std::uint8_t iface, const char *text)
{
    std::optional<wifi_address> address = parse_address(text);
    int result = WIFI_VAR_ERROR;
    if (!address)
        return result;
    wifi_intf_change(iface, only_if_filtering(iface), [&](wifi_intf_info_t &info) {
        std::uint8_t *entry = find_entry(info, *address);
        if (!entry)
            entry = find_entry(info, free_entry);
        if (!entry)
            return;
        std::ranges::copy(*address, entry);
        result = 0;
    });
    return result;
}

void wifi_intf_remove_mac_filter(std::uint8_t iface, const char *text)
{
    std::optional<wifi_address> address = parse_address(text);
    if (!address)
        return;
    wifi_intf_change(iface, only_if_filtering(iface), [&](wifi_intf_info_t &info) {
        while (std::uint8_t *entry = find_entry(info, *address))
            std::fill_n(entry, address->size(), 0);
    });
}

void wifi_intf_flush_mac_filter(std::uint8_t iface)
{
    wifi_intf_change(iface, wifi_apply::yes, [](wifi_intf_info_t &info) {
        if (count_of(info) == 0)
            return;
        std::memset(info.mac_filter_list, 0, sizeof info.mac_filter_list);
        info.mac_filter_mode = WIFI_FILTER_OFF;
    });
}

unsigned wifi_intf_get_mac_filter_count(std::uint8_t iface)
{
    return count_of(wifi_intf_get_info(iface));
}

void wifi_intf_set_var_mac_filter_mode(std::uint8_t iface, std::uint8_t mode)
{
    wifi_intf_change(iface, wifi_apply::yes, [=](wifi_intf_info_t &info) {
        if (mode == WIFI_FILTER_OFF || count_of(info) > 0)
            info.mac_filter_mode = mode;
    });
}

bool wifi_intf_mac_filter_admits(const wifi_intf_info_t &info, const std::uint8_t *six_bytes)
{
    bool is_listed = std::ranges::any_of(info.mac_filter_list, [=](auto &entry) {
        return std::equal(std::begin(entry), std::end(entry), six_bytes);
    });
    return info.mac_filter_mode == WIFI_FILTER_OFF ||
           is_listed == (info.mac_filter_mode == WIFI_FILTER_WHITELIST);
}
