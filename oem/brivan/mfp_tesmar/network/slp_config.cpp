// slp_config.cpp: what the SLP agent says about this printer.
#include <algorithm>
#include <cstdio>
#include <vector>

#include "common/base/text/str.h"
#include "common/network/log/net_log.h"
#include "common/network/sockets/host_identity.h"
#include "common/services/discovery/slp/slp.h"
#include "common/services/raw/raw_io.h"
#include "common/system/platform/platform.h"

namespace {

std::string hex_text(std::uint8_t byte)
{
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02X", byte);
    return digits;
}

std::string net_slp_config_escape_1284_id()
{
    constexpr std::string_view reserved = "(),\\!<=>~";
    const char *ieee_1284_string;
    plat_get_1284_device_id(&ieee_1284_string);
    std::string escaped;
    for (char ch : std::string_view{ieee_1284_string + 2})  // behind its length
        escaped += reserved.find(ch) == reserved.npos ? std::string{ch} : "\\" + hex_text(ch);
    return escaped;
}

std::string link_local_text(const host_identity &self)
{
    return inet_addr_to_text(self.ipv6.empty() ? tm_in6_addr{} : self.ipv6.front());
}

std::vector<std::string> own_urls(const host_identity &self)
{
    std::vector<std::string> urls{"service:", "service:printer", "service:printer:raw-tcp",
                                  "service:printer:lpr"};
    for (const std::string &host :
         {self.name, self.name + "." + self.domain, inet_addr_to_text(self.ipv4),
          link_local_text(self), "[" + link_local_text(self) + "]"}) {
        urls.push_back("service:printer:raw-tcp://" + host + ":" +
                       std::to_string(net_raw_print_port));
        urls.push_back("service:printer:lpr://" + host);
    }
    return urls;
}

}  // namespace

void net_slp_get_oem_config(net_slp_oem_config_t *config)
{
    *config = {.multicast_ttl = 4,
               .v1_group = tfInetAddr("224.0.1.22"),
               .v2_group = tfInetAddr("239.255.255.253"),
               .ipv6_group = {.family = TM_AF_INET6, .ipv6 = *tfInet6Addr("FF02::116")},
               .port = 427,
               .attr_reply_size = 1024,
               .announce_enabled = false};
}

std::string net_slp_config_get_attr_list(int version, const tm_sockaddr &from,
                                         const host_identity &self)
{
    std::string mac;
    for (std::uint8_t byte : self.mac)
        mac += hex_text(byte);
    bool over_ipv6 = version == 2 && from.family == TM_AF_INET6;
    return "(printer-name=" + self.name +
           "),(ieee-1284-device-id=" + net_slp_config_escape_1284_id() + "),(x-mac-addr=" + mac +
           "),(x-ip-addr=" + (over_ipv6 ? link_local_text(self) : inet_addr_to_text(self.ipv4)) +
           ")";
}

bool net_slp_config_url_match(byte_span request, const host_identity &self)
{
    byte_reader in{request};
    int length = in.be16();
    in.skip(length);
    if (in.failed()) {
        NET_LOG(LOG_DEBUG, "exclusion: length(%d) > pktlen(%d) - Bad packet\n ", length,
                static_cast<int>(request.size()));
        return false;
    }
    length = in.be16();
    std::string_view url = in.text(length);
    if (in.failed()) {
        NET_LOG(LOG_DEBUG, "URL: length(%d) > pktlen(%d) - Bad packet\n ", length,
                static_cast<int>(request.size()));
        return false;
    }
    return std::ranges::any_of(own_urls(self),
                               [&](const std::string &own) { return str_equal_nocase(own, url); });
}
