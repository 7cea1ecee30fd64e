/*
 * Works out from a request's attributes which service and which job are meant, and writes the URIs
 * that go into responses. Both directions share the path constants and the job-id mark, so a job
 * URI handed out by ipp_add_job_uri() can be read back by ipp_get_job_id(). A written URI is put
 * together from a scheme, the host as the client sees it and a path.
 */
#include "common/services/ipp/ipp_uri.h"

#include <string>

#include "common/base/text/str.h"
#include "common/network/interface/net_iface.h"
#include "common/services/ipp/ipp.h"
#include "common/services/ipp/message/ipp_validate_request.h"
#include "kits/tcpip/address.h"

namespace {

constexpr std::size_t longest_uri = 1023;
constexpr char print_path[] = "/ipp/print";
constexpr char faxout_path[] = "/ipp/faxout";
constexpr std::string_view job_id_mark = "job-id:";

struct scheme {
    const char *name;
    std::uint16_t port;
    bool is_secure;
};
// Indexed by ipp_scheme.
constexpr scheme schemes[] = {
    {"ipp", http_ipp_port, false},
    {"ipps", https_port, true},
    {"http", http_port, false},
    {"https", https_port, true},
};

// The host and the port for a URI. Each of the web server's ports serves the site too, so the
// request's own port will do for every scheme with its kind of security. Over USB there is no port,
// unless the Host field has one.
std::string ipp_get_uri_host(const ipp_req_ctxt_t &req, const scheme &wanted)
{
    // Starts out zeroed, and a port of 0 means that the URI gets none.
    http_authority seen{};
    http_resource_get_authority(req.http, &seen);
    std::uint16_t port =
        wanted.is_secure == req.is_secure ? seen.port : seen.forwarded(wanted.port);
    return port != 0 ? seen.host + (':' + std::to_string(port)) : seen.host;
}

bool contains(std::string_view text, std::string_view part)
{
    return text.find(part) != text.npos;
}

}  // namespace

ipp_target ipp_get_target(const ipp_attr_grps &reqattr)
{
    std::string_view uri;
    int result = ipp_get_string_value(reqattr, "printer-uri", &uri, longest_uri);
    // Only a missing printer-uri makes job-uri count. One that is present but unreadable, for
    // example longer than the limit, gives `none` at once.
    if (result == IPP_ATTR_NOT_FOUND)
        result = ipp_get_string_value(reqattr, "job-uri", &uri, longest_uri);
    if (result != IPP_OK)
        return ipp_target::none;
    if (contains(uri, print_path))
        return ipp_target::print;
    if (contains(uri, faxout_path))
        return ipp_target::faxout;
    return contains(uri, "invalid") ? ipp_target::none : ipp_target::print;
}

std::optional<std::uint32_t> ipp_get_job_id(const ipp_attr_grps &reqattr)
{
    std::uint32_t job_id;
    // A readable job-id wins, even if job-uri names another job.
    if (ipp_get_int_value(reqattr, "job-id", &job_id) == IPP_OK)
        return job_id;
    std::string_view uri;
    ipp_get_string_value(reqattr, "job-uri", &uri, longest_uri);
    // Without a usable job-uri the view is still empty, so no mark is found and there is no job
    // id.
    std::size_t mark = uri.rfind(job_id_mark);
    if (mark == uri.npos)
        return std::nullopt;
    uri.remove_prefix(mark + job_id_mark.size());
    // The number is hexadecimal, as ipp_add_job_uri() writes it: "job-id:0000002a" is job 42.
    return str_to_number<std::uint32_t>(uri, 16);
}

const char *ipp_printer_path(const ipp_req_ctxt_t &req)
{
    return is_ipp_fax(req) ? faxout_path : print_path;
}

void ipp_add_uri(const ipp_req_ctxt_t &req, ipp_scheme which, const char *path, ipp_attr_grps &out)
{
    // The entries of the table must stay in the order of the enumeration, or a URI would get
    // another scheme's name and port.
    const scheme &wanted = schemes[static_cast<int>(which)];
    char uri[longest_uri + 1];
    dbg_snprintf(uri, sizeof uri, "%s://%s%s", wanted.name, ipp_get_uri_host(req, wanted).c_str(),
                 path);
    out.add_text(ipp_tag::URI, uri);
}

void ipp_add_job_uri(const ipp_req_ctxt_t &req, std::uint32_t job_id, ipp_attr_grps &out)
{
    // The longest path sets the size: 11 characters for the fax-out path, 1 for the slash, 7 for
    // the mark and 8 digits, plus the terminating null, make 28. An id of 32 bits never needs more
    // than 8 hexadecimal digits.
    char path[sizeof "/ipp/faxout/job-id:12345678"];
    // The mark can be passed as a C string because it views a whole literal, which ends in a null.
    dbg_snprintf(path, sizeof path, "%s/%s%8.8x", ipp_printer_path(req), job_id_mark.data(),
                 job_id);
    ipp_add_uri(req, ipp_get_protocol(req), path, out);
}

int ipp_get_local_address(http_request_t request, char (&text)[ipp_address_text_size])
{
    tm_sockaddr address;
    int result = http_resource_get_local_address(request, &address);
    // A connection that isn't from the network, such as USB, has no address of its own, so the
    // main interface's IPv4 address stands in for it.
    if (result == http_error_not_network)
        result = net_iface_get_ipv4_addr(net_iface_main_index(), &address.ipv4);
    dbg_snprintf(text, sizeof text, "%s", inet_addr_to_text(address).c_str());
    return result == 0 ? 0 : -1;
}
