// ipp_request.h: one IPP request while it is being served, and its HTTP body.
//
// The record lives on the stack of the connection's thread. Only while that thread waits for the
// request's job do others use it: to read the document, and to wake it.
#pragma once

#include <cstdint>
#include <optional>

#include "common/network/http/http_resource.h"
#include "common/services/ipp/ipp_log.h"
#include "common/services/ipp/message/ipp_wire.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "kits/kernel/kernel.h"

// The service that the request's URI names.
enum class ipp_target : std::uint8_t { none, print, faxout };

enum class ipp_body : std::uint8_t { open, ended, failed };

struct ipp_req_ctxt_t {
    explicit ipp_req_ctxt_t(http_request_t handle);

    // The connection
    const http_request_t http;
    bool is_network = false;
    bool is_secure = false;
    std::uint32_t timeout_ms;  // for a client that sends nothing

    // The request
    ipp_header header;
    ipp_attr_grps reqattr;
    ipp_target target = ipp_target::none;

    // What follows the attributes. After a failure the connection is reset instead of answered.
    ipp_body body = ipp_body::open;
    std::uint8_t tmp_buf[100];  // the first bytes of the document
    byte_span read_ahead;       // those of them that the job hasn't taken yet

    // For the response
    ipp_status status = ipp_status::OK;
    std::uint32_t job_id = 0;
    const ipp_attr *unsupported = nullptr;  // one of the request's, refused or substituted

    tx_semaphore job_finished{.name = "ipp_req"};
    std::optional<sjm_host_to_tell> host;  // has a shutdown wait until a document is answered

    ipp_operation operation() const { return ipp_operation{header.code}; }
};

inline bool is_ipp_print(const ipp_req_ctxt_t &req)
{
    return req.target == ipp_target::print;
}

inline bool is_ipp_fax(const ipp_req_ctxt_t &req)
{
    return req.target == ipp_target::faxout;
}

// The client's end of the connection. All that comes over USB has the same.
tm_sockaddr ipp_client_of(const ipp_req_ctxt_t &req);
// Whether it is CUPS, or a program that uses its library.
bool ipp_is_cups(const ipp_req_ctxt_t &req);

// Reads the header and the attributes, and finds the target.
ipp_read_result ipp_read_request(ipp_req_ctxt_t &req);

// Waits for the first bytes of the document, by which the parsers know its language. False when
// there are none, the client pauses among them for too long, or the printer is being switched off.
bool ipp_read_ahead(ipp_req_ctxt_t &req);
// The smjob_recv_func_t of the request's document. `user` is the request.
int ipp_smjob_reader(void *buffer, std::uint32_t length, std::uint32_t *timeout_ms, void *user);
// Reads and drops what is left, and returns whether there was any. The body has ended or failed
// then, or the printer is being switched off.
bool ipp_discard_body(ipp_req_ctxt_t &req);
