// admin_page.cpp: the forms for the password, the certificate and the firmware.
#include "common/network/http/tls/certificate_manager.h"
#include "common/network/web/multipart.h"
#include "common/print/parsers/acl/burn_flash.h"
#include "common/settings/nvram/nvram.h"
#include "oem/brivan/mfp_tesmar/web/site_request.h"

namespace {

constexpr std::size_t longest_certificate_form = 64 * 1024;
constexpr char password_name[] = "OID_HTTP_ADMIN_PASSWORD";

const char *explain(cert_result result)
{
    switch (result) {
    case cert_result::no_certificate:
        return "The file holds no certificate. It must be PEM or PKCS#12.";
    case cert_result::damaged_certificate:
        return "A certificate in the file is damaged or incomplete.";
    case cert_result::unreadable_key:
        return "The key can't be read. Is the password right?";
    case cert_result::key_mismatch:
        return "The key doesn't belong to the certificate.";
    case cert_result::too_weak:
        return "The key or a signature is too weak. RSA needs 2048 bits, and SHA-1 isn't accepted.";
    case cert_result::too_large:
        return "The chain of certificates is too long.";
    default:
        return "The certificate could not be stored.";
    }
}

const char *explain(burn_result result)
{
    switch (result) {
    case burn_result::busy:
        return "The printer is busy with another update.";
    case burn_result::not_an_image:
        return "The file is no firmware image for this printer.";
    case burn_result::too_large:
        return "The firmware image is too large.";
    case burn_result::incomplete:
        return "The firmware image is incomplete.";
    case burn_result::damaged:
        return "The firmware image is damaged.";
    default:
        return "The firmware could not be written to the flash.";
    }
}

std::string value_of(const http_pairs &form, std::string_view name)
{
    const std::string *value = http_find(form, name);
    return value ? *value : "";
}

multipart_reader parts_of(const site_request &request)
{
    return {request.head.field("Content-Type"),
            [&](std::span<char> buffer) { return http_read_some(request.handle, buffer); }};
}

void send_download(const site_request &request, const std::string &name, const std::string &pem)
{
    http_reply(request.handle, http_ok, http_pem, pem,
               {{"Content-Disposition", "attachment; filename=\"" + name + '"'},
                {"Cache-Control", "no-store"}});
}

void show_result(const site_request &request, cert_result result)
{
    nvram_flush();  // whoever is told of the new certificate may switch the printer off
    if (result == cert_result::ok)
        site_show_done(request, "certificate");
    else
        site_show_fault(request, {"", explain(result)});
}

}  // namespace

http_pairs site_certificate_variables()
{
    cert_summary summary = cert_mgr_summary();
    return {{"subject", summary.subject},
            {"issuer", summary.is_self_signed ? "The printer itself" : summary.issuer},
            {"valid_until", summary.valid_until},
            {"fingerprint", summary.fingerprint}};
}

void site_change_password(const site_request &request)
{
    std::optional<http_pairs> form = site_read_form(request);
    if (!form)
        return;
    std::string password = value_of(*form, password_name);
    if (password != value_of(*form, "again"))
        return site_show_fault(request, {password_name, "The two passwords differ."});
    if (std::optional<web_fault> fault = web_save({{password_name, password}}))
        site_show_fault(request, *fault);
    else
        site_show_done(request, "password");
}

void site_send_certificate(const site_request &request)
{
    send_download(request, "certificate.pem", cert_mgr_export());
}

void site_send_signing_request(const site_request &request)
{
    std::optional<http_pairs> form = site_read_form(request);
    if (!form)
        return;
    std::optional<std::string> pem =
        cert_mgr_signing_request({value_of(*form, "common_name"), value_of(*form, "organization"),
                                  value_of(*form, "country")});
    if (pem)
        send_download(request, "printer.csr", *pem);
    else
        site_show_fault(request, {"", "A signing request needs a name of at most 64 characters. "
                                      "A country has two letters."});
}

void site_import_certificate(const site_request &request)
{
    std::optional<http_pairs> form = parts_of(request).read_all(longest_certificate_form);
    if (!form)
        return site_show_fault(request, {"", "The upload is malformed or too large."});
    std::string file = value_of(*form, "certificate");
    if (std::string key = value_of(*form, "key"); !key.empty()) {
        // Otherwise it would count as no key at all.
        if (key.find("PRIVATE KEY-----") == key.npos)
            return site_show_fault(request, {"", "The key file holds no PEM key."});
        file += '\n' + key;
    }
    show_result(request, cert_mgr_import(file, value_of(*form, "password")));
}

void site_renew_certificate(const site_request &request)
{
    show_result(request, cert_mgr_renew());
}

void site_upload_firmware(const site_request &request)
{
    multipart_reader parts = parts_of(request);
    burn_result result = burn_result::not_an_image;
    if (parts.next_part() == "firmware")
        result = aclburnflash_download([&](std::span<char> buffer) { return parts.read(buffer); });
    if (result == burn_result::ok)
        return site_show(
            {request.handle, request.head, "wait.html"},
            {.variables = {{"next", http_own_origin(request.handle) + '/'}, {"restarts", "1"}}});
    // Browsers read no answer before they have sent the whole file.
    while (parts.next_part()) {
    }
    site_show_fault(request, {"", explain(result)});
}
