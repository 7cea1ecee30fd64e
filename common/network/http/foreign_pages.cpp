#include "common/network/http/foreign_pages.h"

#include <string>

#include "common/network/http/context.h"
#include "common/network/http/http_reply.h"
#include "common/network/http/tls/certificate_manager.h"
#include "common/network/sockets/host_identity.h"

namespace {

// Whether nobody else can say where the name leads.
bool is_own_name(std::string name)
{
    if (name.starts_with('[') || str_equal_nocase(name, "localhost") ||
        tfInetAddr(name.c_str()) != TM_INADDR_NONE)
        return true;
    if (name.ends_with('.'))
        name.pop_back();
    if (host_has_link_name(name))
        return true;
    std::string_view domain = name, label = str_take_until(domain, ".");
    if (str_equal_nocase(domain, "local") && net_service_is_enabled(net_service::bonjour))
        return false;  // whoever wants it can announce it
    const host_identity self = current_host_identity();
    const bool only_dns_has_it = domain.empty() ? !net_service_is_enabled(net_service::llmnr) &&
                                                      !net_service_is_enabled(net_service::nbns)
                                                : str_equal_nocase(domain, self.domain);
    return (only_dns_has_it && str_equal_nocase(label, self.name)) || cert_mgr_was_issued_for(name);
}

// Only a browser's GET and HEAD may have no Origin. In Firefox and WebKit, a page's script can
// change their User-Agent, and it can empty Accept and Accept-Language, but not remove them. Qt's
// programs don't send Accept. Node's send Sec-Fetch-Mode without Sec-Fetch-Site; browsers send both
// or neither, and let no script touch them.
bool is_from_browser(const request_head &head)
{
    auto has = [&](const char *name) { return http_find(head.fields, name) != nullptr; };
    return head.field("User-Agent").find("Gecko") != std::string_view::npos || has("Origin") ||
           ((head.method == http_get || head.method == http_head) && has("Accept") &&
            has("Accept-Language") && has("Sec-Fetch-Mode") == has("Sec-Fetch-Site"));
}

}  // namespace

const char *http_refuse_foreign_page(const http_context &request)
{
    const std::string *origin = http_find(request.head.fields, "Origin");
    if (origin && !str_equal_nocase(*origin, http_own_origin(request.handle)))
        return "The request comes from another site's page.";
    std::optional<http_host> host = http_parse_host(request.head.field("Host"));
    if (is_from_browser(request.head) && !(host && is_own_name(host->name)))
        return "This isn't the printer's own name. In a browser, use its IP address.";
    return nullptr;
}
