// A request is served from beginning to end in its connection's thread, so a client that waits for
// its page, or reads it slowly, holds up nobody else.
#include "common/services/escl/escl.h"

#include <charconv>

#include "common/base/debug/assert.h"
#include "common/network/http/http_reply.h"
#include "common/services/escl/escl_documents.h"
#include "common/services/escl/escl_jobs.h"
#include "common/services/escl/escl_log.h"

namespace {

constexpr std::size_t longest_document = 64 * 1024;

// --- resources

void get_ScannerCapabilities(http_request_t request, const request_head &head)
{
    if (head.method != http_get)
        return escl_reply_status(request, http_method_not_allowed);
    http_reply(request, http_ok, http_xml, eSCL_BuildScannerCapabilities(http_own_origin(request)));
}

void get_ScannerStatus(http_request_t request, const request_head &head)
{
    if (head.method != http_get)
        return escl_reply_status(request, http_method_not_allowed);
    http_reply(request, http_ok, http_xml, eSCL_BuildScannerStatus());
}

// The scanner has no buffer whose size would depend on the settings in the body.
void put_ScanBufferInfo(http_request_t request, const request_head &)
{
    if (http_read_all(request, longest_document))
        http_reply(request, http_ok, http_xml, {});
}

void post_job(http_request_t request)
{
    std::optional<std::string> body = http_read_all(request, longest_document);
    if (!body)
        return;
    std::uint32_t job_id;
    http_status_t status = eSCL_ScanJob_Create(eSCL_GetScanJobInfo(*body), job_id);
    if (status != http_created) {
        ESCL_LOG(LOG_INFO,
                 status == http_conflict ? "eSCLScan: %s:HTTP_409_CONFLICT\n"
                                         : "eSCLScan: %s:HTTP_503_SERVICE_UNAVAILABLE\n",
                 __func__);
        return escl_reply_status(request, status);
    }
    std::string location =
        http_own_origin(request) + std::string{escl_jobs_path} + '/' + std::to_string(job_id);
    http_reply(request, status, http_plain_text, {}, {{"Location", location}});
}

// "/eSCL/ScanJobs/ID" and what follows. Without a number the id is 0, which no job has.
struct job_address {
    std::uint32_t job_id = 0;
    std::string_view operation;
};

job_address eSCL_GetJobIdFromUri(std::string_view path)
{
    job_address address;
    path.remove_prefix(escl_jobs_path.size());
    if (!path.starts_with('/'))
        return address;
    auto [end, error] = std::from_chars(path.data() + 1, path.data() + path.size(), address.job_id);
    address.operation = path.substr(static_cast<std::size_t>(end - path.data()));
    return address;
}

void handle_ScanJobs(http_request_t request, const request_head &head)
{
    if (head.method == http_post)
        return post_job(request);
    auto [job_id, operation] = eSCL_GetJobIdFromUri(head.path);
    if (head.method == http_get && operation == "/NextDocument")
        return eSCL_NextDocument(request, job_id);
    bool is_cancelled = head.method == http_delete && eSCL_ScanJobs_Cancel(job_id);
    escl_reply_status(request, is_cancelled ? http_ok : http_not_found);
}

constexpr struct {
    std::string_view path;  // and what begins with it
    void (*serve)(http_request_t request, const request_head &head);
} resources[] = {
    {"/eSCL/ScannerCapabilities", get_ScannerCapabilities},
    {"/eSCL/ScannerStatus", get_ScannerStatus},
    {escl_jobs_path, handle_ScanJobs},
    {"/eSCL/ScanBufferInfo", put_ScanBufferInfo},
};

void escl_scan_process_request(http_request_t request, http_resource_event_t event, void *)
{
    if (event == http_event_aborted)
        return;
    request_head head = http_request_head(request);
    for (const auto &resource : resources) {
        if (head.path.starts_with(resource.path))
            return resource.serve(request, head);
    }
    escl_reply_status(request, http_not_found);
}

}  // namespace

void escl_scan_init()
{
    ESCL_LOG(LOG_INFO, "[%s]-- begin to scan init", __func__);
    escl_scan_init_scan_capabilities();
    int result = http_resource_register("/eSCL/*", http_all_ports, nullptr,
                                        escl_scan_process_request, nullptr);
    DBG_ASSERT_VALUE(result == 0, result);
}
