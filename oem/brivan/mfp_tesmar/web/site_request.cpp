#include "oem/brivan/mfp_tesmar/web/site_request.h"

#include "common/network/http/http.h"
#include "common/network/http/http_login.h"
#include "common/network/interface/net_iface.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wps/wps.h"
#include "common/system/platform/platform.h"
#include "kits/tcpip/address.h"

namespace {

constexpr std::size_t longest_form = 8 * 1024;

// Scripts, styles and images come from the printer's own files only, and no other site may frame
// it.
constexpr char content_policy[] =
    "default-src 'self'; base-uri 'none'; form-action 'self'; frame-ancestors 'none'";

// Why the forms can't be used; empty if they can.
std::string locked_for(http_request_t request)
{
    if (!http_has_password())
        return "password";
    return http_is_private(request) ? "" : "encryption";
}

// The forms show the address of the settings instead.
std::string current_ipv4_address()
{
    std::uint32_t address;
    net_iface_get_ipv4_addr(net_iface_main_index(), &address);
    return inet_addr_to_text(address);
}

void add_common_variables(const site_request &request, const http_config_t &config,
                          http_pairs &variables)
{
    for (const char *name : {"tab", "done"}) {
        if (const std::string *argument = http_find(request.head.arguments, name))
            variables.push_back({name, *argument});
    }
    variables.push_back({"page", request.page});
    variables.push_back({"locked_for", locked_for(request.handle)});
    variables.push_back({"secure_origin", http_secure_origin(request.handle)});
    variables.push_back({"home_page", config.home_page});
    variables.push_back({"ipv4_address", current_ipv4_address()});
    variables.push_back({"has_wifi", plat_wifi_supported() ? "1" : ""});
    variables.push_back({"wps_pin_is_known", wps_get_state() == WPS_STATE_PIN_KNOWN ? "1" : ""});
    variables.push_back({"refused_by_network", wifi_sta_get_bad_passphrase() ? "passphrase"
                                               : wifi_sta_get_bad_wep_key()  ? "WEP key"
                                                                             : ""});
    variables.push_back({"scanner", plat_adf_supported() ? "ADF" : "FB"});
}

void add_page_variables(std::string_view page, page_context &context)
{
    http_pairs variables = page == "admin.html"   ? site_certificate_variables()
                           : page == "email.html" ? site_email_variables()
                                                  : http_pairs{};
    context.variables.insert(context.variables.end(), variables.begin(), variables.end());
    if (page == "addresses.html")
        context.lists = site_address_lists();
}

}  // namespace

void site_show(const site_request &request, page_context context, http_status_t status)
{
    http_config_t config;
    http_config_get(&config);
    add_common_variables(request, config, context.variables);
    add_page_variables(request.page, context);
    std::optional<std::string> page = web_fill_page(config.document_root, request.page, context);
    if (!page)
        return http_reply_status(request.handle, http_internal_error);
    http_reply(request.handle, status, http_html, *page,
               {{"Cache-Control", "no-store"}, {"Content-Security-Policy", content_policy}});
}

void site_show_fault(const site_request &request, const web_fault &fault, const http_pairs &entered)
{
    site_show(
        request,
        {.variables = {{"fault", fault.message}}, .entered = entered, .wrong_name = fault.name},
        http_bad_request);
}

void site_show_done(const site_request &request, std::string_view done)
{
    std::string location = http_own_origin(request.handle) + '/' + request.page + '?';
    if (const std::string *tab = http_find(request.head.arguments, "tab");
        tab && *tab == "airprint")
        location += "tab=airprint&";
    http_reply_status(request.handle, http_see_other, {},
                      {{"Location", location.append("done=").append(done)}});
}

std::optional<http_pairs> site_read_form(const site_request &request)
{
    std::string_view type = http_main_value(request.head.field("Content-Type"));
    if (!str_equal_nocase(type, "application/x-www-form-urlencoded")) {
        http_reply_status(request.handle, http_unsupported_media_type);
        return std::nullopt;
    }
    std::optional<std::string> body = http_read_all(request.handle, longest_form);
    std::optional<http_pairs> form = body ? http_decode_form(*body) : std::nullopt;
    if (body && !form)
        http_reply_status(request.handle, http_bad_request);
    return form;
}

bool site_save_form(const site_request &request)
{
    std::optional<http_pairs> form = site_read_form(request);
    if (!form)
        return false;
    std::optional<web_fault> fault = web_save(*form);
    if (fault)
        site_show_fault(request, *fault, *form);
    return !fault;
}
