#include "common/network/http/foreign_pages.h"

#include <algorithm>
#include <string>

#include "common/network/http/context.h"
#include "common/network/http/http_reply.h"
#include "common/network/http/tls/certificate_manager.h"
#include "common/network/sockets/host_identity.h"

namespace {

// After a conflict, the name that mDNS announces ends in a number: "printer-2".
bool is_numbered(std::string_view label, std::string_view name)
{
    std::string_view number = label.substr(std::min(label.size(), name.size()));
    return str_equal_nocase(label.substr(0, name.size()), name) && number.size() > 1 &&
           number[0] == '-' && number.find_first_not_of("0123456789", 1) == number.npos;
}

// Whether nobody else can say where the name leads.
bool is_own_name(const std::string &name)
{
    if (name.starts_with('[') || str_equal_nocase(name, "localhost") ||
        tfInetAddr(name.c_str()) != TM_INADDR_NONE || cert_mgr_has_name(name))
        return true;
    std::string_view host = name;
    const host_identity self = current_host_identity();
    if (host.ends_with('.'))
        host.remove_suffix(1);
    std::string_view label = str_take_until(host, "."), domain = host;
    if (str_equal_nocase(domain, "local") && is_numbered(label, self.name))
        return true;
    return str_equal_nocase(label, self.name) &&
           (domain.empty() || str_equal_nocase(domain, "local") ||
            str_equal_nocase(domain, self.domain));
}

}  // namespace

const char *http_refuse_foreign_page(const http_context &request)
{
    const std::string *origin = http_find(request.head.fields, "Origin");
    if (origin && !str_equal_nocase(*origin, http_own_origin(request.handle)))
        return "The request comes from another site's page.";
    // A page's GET to its own site has no Origin, but all browsers call themselves Mozilla.
    bool is_browser = origin || request.head.field("User-Agent").starts_with("Mozilla/");
    std::optional<http_host> host = http_parse_host(request.head.field("Host"));
    if (is_browser && !(host && is_own_name(host->name)))
        return "This isn't the printer's own name. In a browser, use its IP address.";
    return nullptr;
}
