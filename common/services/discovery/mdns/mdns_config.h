// mdns_config.h: how the product tells the responder what to announce.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

constexpr int NET_MDNS_NO_SUCH_ITEM = -1;     // also ends a list
constexpr int NET_MDNS_NOT_ADVERTISED = -11;  // this service doesn't run; go on with the next

struct net_mdns_service_t {
    const char *service_type;  // such as "_ipp._tcp"
    const char *domain;        // "local."
    std::uint16_t port;
};

// Each returns 0 or an error, which for get_service() is one of those above. They are called in the
// thread "netApp".
struct net_mdns_oem_callbacks {
    int (*get_service)(unsigned index, net_mdns_service_t *service);
    // The texts of a service's TXT record come in sets, and are numbered from 0 in each.
    int (*get_txt_set_count)(std::string_view service_type, unsigned *count);
    // Gives one "key=value".
    int (*get_txt_string)(std::string_view service_type, unsigned set, unsigned index,
                          std::string *text);
    int (*get_subtype_count)(std::string_view service_type, unsigned *count);
    int (*get_subtype)(std::string_view service_type, unsigned index, const char **name);
    // A whole TXT record as it is sent, for the service types that AirPrint has entries for.
    int (*get_txt_rdata)(std::string_view service_type, std::string *rdata);
};

// Fills in the callbacks. The product defines this.
void net_mdns_config(net_mdns_oem_callbacks *callbacks);

// Appends a string to the data of a TXT record. What is beyond 255 bytes is cut off, between two
// characters of UTF-8.
void mdns_txt_append(std::string &rdata, std::string_view text);
