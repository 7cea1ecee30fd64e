// A request is served from beginning to end in its connection's thread: read the attributes, run
// the operation, drop the rest of the body, answer. So a client that is slow, or waits for its job,
// holds up nobody else. Requests share nothing but the jobs and the OIDs, which have their locks.
#include "common/services/ipp/ipp.h"

#include "common/base/debug/assert.h"
#include "common/base/text/str.h"
#include "common/network/http/http_reply.h"
#include "common/network/http/syntax.h"
#include "common/network/link/net_link.h"
#include "common/services/ipp/attributes/ipp_attr_def.h"
#include "common/services/ipp/attributes/ipp_printer_attrs.h"
#include "common/services/ipp/ipp_operations.h"
#include "common/services/ipp/ipp_response.h"
#include "common/services/ipp/ipp_vars.h"
#include "common/services/jobs/smjob.h"
#include "kits/tcpip/address.h"

namespace {

constexpr const char *resource_paths[] = {"/ipp/*", "/"};

// Everything else on these paths belongs to the printer's site.
bool is_ipp_request(http_request_t request)
{
    http_method_t method;
    char type[128];
    return http_resource_get_method(request, &method) == 0 && method == http_post &&
           http_resource_get_header_value(request, "Content-Type", type, sizeof type) == 0 &&
           str_equal_nocase(http_main_value(type), "application/ipp");
}

// Over USB, IPP is always on.
bool is_switched_on(const ipp_req_ctxt_t &req)
{
    return !req.is_network ||
           ipp_vars_get_enabled(req.is_secure ? ipp_protocol_ipps : ipp_protocol_ipp);
}

void send_response(const ipp_req_ctxt_t &req)
{
    ipp_response response = ipp_build_response(req);
    if (!response.data) {
        IPP_REQ_LOG(LOG_ERR, req, "no response data\n");
        return http_reply_status(req.http, http_service_unavailable);
    }
    IPP_REQ_LOG(LOG_DEBUG, req, "sending %d bytes of response data\n", response.length);
    http_resource_set_status(req.http, http_ok);
    http_resource_set_content_length(req.http, response.length);
    http_resource_set_content_type(req.http, http_ipp);
    http_resource_send_header(req.http);
    if (http_resource_send_data(req.http, response.data.get(), response.length) == 0)
        static_cast<void>(response.data.release());  // the web server's from now on
    else
        IPP_REQ_LOG(LOG_INFO, req, "response http_resource_write failed\n");
    http_resource_send_done(req.http);
}

void serve(ipp_req_ctxt_t &req)
{
    if (!is_switched_on(req))
        return http_reply_status(req.http, http_forbidden);
    switch (ipp_read_request(req)) {
    case ipp_read_result::ok:
        http_resource_send_continue(req.http);
        req.status = ipp_request(req);
        break;
    case ipp_read_result::cut_short:
    case ipp_read_result::malformed:
        req.status = ipp_status::CLI_BAD_REQUEST;
        break;
    case ipp_read_result::too_large:
        req.status = ipp_status::CLI_REQUEST_ENTITY_TOO_LARGE;
        break;
    case ipp_read_result::no_memory:
        return http_reply_status(req.http, http_service_unavailable);
    }

    ipp_discard_body(req);
    bool job_http_error = req.body == ipp_body::failed;
    IPP_REQ_LOG(LOG_DEBUG, req, " sending http reponse  job_http_error=%d \n", job_http_error);
    if (!job_http_error)
        return send_response(req);
    IPP_REQ_LOG(LOG_INFO, req, "HTTP error, reset connection\n");
    smjob_set_host_lost(req.job_id, ipp_client_of(req));
    http_resource_reset(req.http);
}

void ipp_http_event(http_request_t request, http_resource_event_t event, void *)
{
    IPP_LOG(LOG_DEBUG, "IPP: req %d: ipp_http_event - %d\n", request, event);
    if (event == http_event_aborted) {
        IPP_LOG(LOG_INFO, "IPP: http_test: CONNECTION ABORTED\n");
        return;
    }
    ipp_req_ctxt_t req{request};
    serve(req);
}

void ipp_open(std::uint16_t port)
{
    for (const char *path : resource_paths) {
        int ipp_rcode = http_resource_register(path, port, is_ipp_request, ipp_http_event, nullptr);
        if (ipp_rcode != 0)
            IPP_LOG(LOG_ERR, "IPP: http error!\n");
        DBG_ASSERT_TEXT("ipp_rcode == IPP_OK", ipp_rcode == 0);
    }
}

bool has_network()
{
    bool has_wlan = false, has_ethernet = false;
    net_link_config_get_wlan_enabled(&has_wlan);
    net_link_config_get_eth_enabled(&has_ethernet);
    return has_wlan || has_ethernet;
}

}  // namespace

void ipp_init()
{
    ipp_printer_attrs_register();
    ipp_insert_registered_lists();
    ipp_var_init();
    if (!has_network())
        return;
    ipp_open(http_ipp_port);
    ipp_open(https_port);
}
