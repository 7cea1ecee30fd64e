#include "oem/brivan/mfp_tesmar/web/site.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/network/http/http.h"
#include "common/network/http/http_login.h"
#include "common/network/web/settings_xml.h"
#include "oem/brivan/mfp_tesmar/web/site_request.h"

namespace {

constexpr http_config_t config = {
    .version = "1.0",
    .home_page = "https://www.brivan.example/",
    .document_root = "/data/web",
    .index_page = "index.html",
};

constexpr std::size_t longest_xml = 16 * 1024;

void show(const site_request &request)
{
    site_show(request);
}

void save(const site_request &request)
{
    if (site_save_form(request))
        site_show_done(request, "saved");
}

// --- the XML protocol

void reply_xml(const site_request &request, http_status_t status, const std::string &document)
{
    http_reply(request.handle, status, http_xml, document, {{"Cache-Control", "no-store"}});
}

// All values, or those that the query names.
void send_xml(const site_request &request)
{
    const http_pairs &wanted = request.head.arguments;
    http_pairs values;
    for (const web_value &value : web_value_table()) {
        if (!wanted.empty() && !http_find(wanted, value.name))
            continue;
        if (std::optional<std::string> text = web_read(value))
            values.push_back({value.name, *text});
    }
    reply_xml(request, http_ok, settings_xml_write(values));
}

void save_xml(const site_request &request)
{
    std::optional<std::string> body = http_read_all(request.handle, longest_xml);
    if (!body)
        return;
    std::optional<http_pairs> values = settings_xml_read(*body);
    std::optional<web_fault> fault =
        values ? web_save(*values)
               : web_fault{"", "This is no <settings> document, or it has a DOCTYPE."};
    if (fault)
        reply_xml(request, http_bad_request, settings_xml_error(fault->name, fault->message));
    else
        send_xml(request);
}

// --- paths

using handler = void (*)(const site_request &request);

// Everybody may GET, and only the administrator may POST.
constexpr struct route {
    std::string_view path;
    const char *page;
    handler on_get;
    handler on_post;
} routes[] = {
    {"/", config.index_page, show, save},
    {"/index.html", "index.html", show, save},
    {"/printer_status.html", "printer_status.html", show, nullptr},
    {"/scan.html", "scan.html", show, nullptr},
    {"/addresses.html", "addresses.html", show, nullptr},
    {"/addresses/contact", "addresses.html", nullptr, site_save_contact},
    {"/addresses/group", "addresses.html", nullptr, site_save_group},
    {"/addresses/ftp", "addresses.html", nullptr, site_save_ftp_server},
    {"/email.html", "email.html", show, save},
    // A refused test mail leaves the browser at this address, and the page refreshes itself.
    {"/email/test", "email.html", show, site_send_test_mail},
    {"/settings.html", "settings.html", show, save},
    {"/network.html", "network.html", show, site_save_network},
    {"/network/restore", "network.html", nullptr, site_restore_network},
    {"/wifi.html", "wifi.html", show, save},
    {"/admin.html", "admin.html", show, nullptr},
    {"/admin/password", "admin.html", nullptr, site_change_password},
    {"/admin/certificate", "admin.html", nullptr, site_import_certificate},
    {"/admin/self-signed", "admin.html", nullptr, site_renew_certificate},
    {"/admin/signing-request", "admin.html", nullptr, site_send_signing_request},
    {"/admin/firmware", "admin.html", nullptr, site_upload_firmware},
    {"/certificate.pem", nullptr, site_send_certificate, nullptr},
    {"/settings.xml", nullptr, send_xml, save_xml},
};

// The files that are sent as they are.
constexpr std::pair<std::string_view, http_content_type_t> file_types[] = {
    {".css", http_css},
    {".js", http_javascript},
    {".png", http_png},
    {".svg", http_svg},
};

bool is_get(const request_head &head)
{
    return head.method == http_get || head.method == http_head;
}

const char *allowed_methods(const route &found)
{
    if (!found.on_get)
        return "POST";
    return found.on_post ? "GET, HEAD, POST" : "GET, HEAD";
}

void refuse_method(http_request_t request, const char *allowed)
{
    http_reply_status(request, http_method_not_allowed, {}, {{"Allow", allowed}});
}

void serve_file(http_request_t request, const request_head &head)
{
    for (auto [ending, type] : file_types) {
        if (!head.path.ends_with(ending))
            continue;
        std::optional<std::string> file = web_read_file(config.document_root + head.path);
        if (!file)
            break;
        if (!is_get(head))
            return refuse_method(request, "GET, HEAD");
        return http_reply(request, http_ok, type, *file, {{"Cache-Control", "max-age=600"}});
    }
    http_reply_status(request, http_not_found);
}

void serve(http_request_t handle, http_resource_event_t event, void *)
{
    if (event != http_event_request)
        return;
    request_head head = http_request_head(handle);
    const route *found = std::ranges::find(routes, head.path, &route::path);
    if (found == std::end(routes))
        return serve_file(handle, head);

    handler answer = is_get(head)               ? found->on_get
                     : head.method == http_post ? found->on_post
                                                : nullptr;
    if (!answer)
        refuse_method(handle, allowed_methods(*found));
    else if (is_get(head) || http_admit_administrator(handle))
        answer({handle, std::move(head), found->page});
}

}  // namespace

int http_config_get(http_config_t *copy)
{
    if (!copy)
        return -1;
    *copy = config;
    return 0;
}

void web_site_init()
{
    web_values_init();
    int status = http_resource_register("/*", http_all_ports, nullptr, serve, nullptr);
    DBG_ASSERT_VALUE(status == 0, status);
}
