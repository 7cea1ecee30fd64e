#include "common/services/ipp/ipp_request.h"

#include <algorithm>

#include "common/network/http/timing.h"
#include "common/services/ipp/ipp_uri.h"
#include "common/services/ipp/message/ipp_validate_request.h"
#include "common/system/pipes/host_patience.h"
#include "kits/tcpip/address.h"

namespace {

// Returns what http_resource_read() does. A time-out leaves the body open.
int http_resource_read_friendly(ipp_req_ctxt_t &req, void *buffer, std::uint32_t length,
                                std::uint32_t *timeout_ms)
{
    if (req.body == ipp_body::ended)
        return 0;
    auto left_ms = static_cast<int>(*timeout_ms);
    int got = http_resource_read(req.http, buffer, length, &left_ms);
    *timeout_ms = static_cast<std::uint32_t>(left_ms);
    if (got == 0) {
        IPP_LOG(LOG_DEBUG, "IPP: zero bytes read, not a timeout (EOF)\n");
        req.body = ipp_body::ended;
    } else if (got < 0 && left_ms != 0) {
        IPP_LOG(LOG_INFO, "IPP: %s - %x: http resource read error! (timeout=%d)\n", __func__,
                req.http, left_ms);
        req.body = ipp_body::failed;
    } else if (got < 0) {
        IPP_LOG(LOG_DEBUG_H, "IPP: timed out, just continue\n");
    }
    return got;
}

// For the header and the attributes, where a time-out fails the body.
int ipp_http_reader(void *context, void *buffer, std::uint32_t length)
{
    auto &req = *static_cast<ipp_req_ctxt_t *>(context);
    std::uint32_t timeout_ms = req.timeout_ms;
    int got = http_resource_read_friendly(req, buffer, length, &timeout_ms);
    if (got < 0)
        req.body = ipp_body::failed;
    return got;
}

// Who asks which printers there are can't name one.
ipp_target find_target(const ipp_req_ctxt_t &req)
{
    std::string_view uri;
    if (req.operation() == ipp_operation::CUPS_GET_PRINTERS &&
        ipp_get_string_value(req.reqattr, "printer-uri", &uri) == IPP_ATTR_NOT_FOUND)
        return ipp_target::print;
    return ipp_get_target(req.reqattr);
}

}  // namespace

ipp_req_ctxt_t::ipp_req_ctxt_t(http_request_t handle)
    : http{handle}, timeout_ms{http_stall_ticks() * TX_MSEC_PER_TICK}
{
    http_resource_is_network(http, &is_network);
    http_resource_is_secure(http, &is_secure);
}

tm_sockaddr ipp_client_of(const ipp_req_ctxt_t &req)
{
    tm_sockaddr client;
    http_resource_get_client_address(req.http, &client);
    return client;
}

bool ipp_is_cups(const ipp_req_ctxt_t &req)
{
    char agent[256] = "";
    http_resource_get_header_value(req.http, "User-Agent", agent, sizeof agent);
    return std::string_view{agent}.starts_with("CUPS");
}

ipp_read_result ipp_read_request(ipp_req_ctxt_t &req)
{
    ipp_reader reader{ipp_http_reader, &req};
    if (!ipp_read_header(reader, &req.header)) {
        IPP_LOG(LOG_INFO, "IPP: [%s] reader fail\n", __func__);
        return ipp_read_result::cut_short;
    }
    IPP_REQ_LOG(LOG_DEBUG, req, "got reqop %d\n", req.header.code);
    ipp_read_result result = ipp_read_attr_section(reader, &req.reqattr);
    if (result == ipp_read_result::ok)
        req.target = find_target(req);
    return result;
}

bool ipp_read_ahead(ipp_req_ctxt_t &req)
{
    IPP_REQ_LOG(LOG_DEBUG, req, "print job waiting for initial data...\n");
    http_resource_set_stage(req.http, host_stage::before_document);
    const std::uint32_t patience = host_patience_in(host_stage::before_document).alone;
    http_deadline deadline{patience};
    std::size_t count = 0;
    while (count < sizeof req.tmp_buf && req.body == ipp_body::open) {
        std::uint32_t left_ms = std::min(deadline.left(), host_pause_ticks) * TX_MSEC_PER_TICK;
        int got = http_resource_read_friendly(req, req.tmp_buf + count, sizeof req.tmp_buf - count,
                                              &left_ms);
        if (got > 0)
            count += static_cast<std::size_t>(got);
        else if (sys_job_mgr_is_shutting_down())
            return false;
        else if (deadline.has_passed())
            req.body = ipp_body::failed;
    }
    http_resource_set_stage(req.http, host_stage::in_document);
    req.read_ahead = byte_span{req.tmp_buf}.first(count);
    if (count > 0 && req.body != ipp_body::failed)
        return true;
    IPP_REQ_LOG(LOG_INFO, req, "print job timeout! (ms=%d)\n",
                (patience - deadline.left()) * TX_MSEC_PER_TICK);
    return false;
}

int ipp_smjob_reader(void *buffer, std::uint32_t length, std::uint32_t *timeout_ms, void *user)
{
    auto &req = *static_cast<ipp_req_ctxt_t *>(user);
    auto got = static_cast<int>(as_text(req.read_ahead).copy(static_cast<char *>(buffer), length));
    req.read_ahead = req.read_ahead.subspan(got);
    if (got == 0)
        got = http_resource_read_friendly(req, buffer, length, timeout_ms);
    IPP_LOG(LOG_DEBUG_H, "IPP: %x: job reader num_bytes=%d, timeout=%d\n", req.http, got,
            *timeout_ms);
    return got;
}

bool ipp_discard_body(ipp_req_ctxt_t &req)
{
    IPP_REQ_LOG(LOG_DEBUG, req, "checking for any remaining http data to dump...\n");
    // A client that was given up while it paused is to learn of it.
    const std::uint32_t patience = req.status == ipp_status::SRV_SERVICE_UNAVAILABLE
                                       ? host_patience_in(host_stage::in_document).alone
                                       : req.timeout_ms / TX_MSEC_PER_TICK;
    bool had_any = false;
    http_deadline deadline{patience};
    while (req.body == ipp_body::open) {
        char dropped[4096];
        std::uint32_t left_ms = host_pause_ticks * TX_MSEC_PER_TICK;
        int got = http_resource_read_friendly(req, dropped, sizeof dropped, &left_ms);
        had_any |= got > 0;
        // On a shutdown the answer needn't wait for the rest: the client looks for it while it
        // sends, and when it goes on after a pause.
        if (req.body == ipp_body::open && sys_job_mgr_is_shutting_down())
            break;
        if (got >= 0) {
            IPP_REQ_LOG(LOG_DEBUG_H, req, "drained %d bytes from pipe, time left %d\n", got,
                        left_ms);
            deadline = http_deadline{patience};
            continue;
        }
        if (left_ms == 0 && !deadline.has_passed())
            continue;
        if (left_ms == 0)
            IPP_REQ_LOG(LOG_INFO, req, "timed out waiting to drain pipe, indicate HTTP error\n");
        else
            IPP_REQ_LOG(LOG_INFO, req, "HTTP error reading pipe\n");
        req.body = ipp_body::failed;
    }
    return had_any;
}
