// ipp_uri.h: the URIs that requests name, and those that responses carry.
//
// A client may have come through a port forward, so URIs for it are made from its own Host field.
#pragma once

#include <optional>
#include <string_view>

#include "common/services/ipp/ipp_request.h"

// The service that printer-uri names, or else job-uri. Any path but that of fax-out means printing.
// `none`: there is no readable URI, or it has "invalid" in place of a path.
ipp_target ipp_get_target(const ipp_attr_grps &reqattr);
// The job that job-id names, or else job-uri.
std::optional<std::uint32_t> ipp_get_job_id(const ipp_attr_grps &reqattr);

enum class ipp_scheme : std::uint8_t { ipp, ipps, http, https };

// The schemes of the request's own connection.
inline ipp_scheme ipp_get_protocol(const ipp_req_ctxt_t &req)
{
    return req.is_secure ? ipp_scheme::ipps : ipp_scheme::ipp;
}
inline ipp_scheme ipp_get_http_scheme(const ipp_req_ctxt_t &req)
{
    return req.is_secure ? ipp_scheme::https : ipp_scheme::http;
}

// "/ipp/print" or "/ipp/faxout".
const char *ipp_printer_path(const ipp_req_ctxt_t &req);

// Add a URI value to the message's last attribute.
void ipp_add_uri(const ipp_req_ctxt_t &req, ipp_scheme scheme, const char *path,
                 ipp_attr_grps &out);
void ipp_add_job_uri(const ipp_req_ctxt_t &req, std::uint32_t job_id, ipp_attr_grps &out);
