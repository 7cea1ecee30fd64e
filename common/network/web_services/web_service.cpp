#include "common/network/web_services/web_service.h"

#include <algorithm>

#include "common/base/memory/memory.h"
#include "common/network/http/http_reply.h"
#include "common/network/log/net_log.h"
#include "common/network/web_services/attachment.h"
#include "common/network/web_services/metadata.h"
#include "common/network/web_services/subscriptions.h"
#include "common/network/web_services/web_device.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::size_t longest_message = 64 * 1024;
constexpr char attachment_boundary[] = "--=_next_part_of_the_answer";

struct {
    std::vector<const web_service *> all;                    // complete after start-up
    tx_mutex lock{.name = "web services", .inherit = true};  // for `running`
    std::vector<const class listed_request *> running;
} services;

// While it exists, web_services_requests() lists the request that this thread serves.
class listed_request {
public:
    explicit listed_request(std::string operation) : operation_{std::move(operation)}
    {
        mutex_guard guard{services.lock};
        services.running.push_back(this);
    }
    ~listed_request()
    {
        mutex_guard guard{services.lock};
        std::erase(services.running, this);
    }
    listed_request(const listed_request &) = delete;
    listed_request &operator=(const listed_request &) = delete;

    served_request describe() const { return {operation_, thread_->state}; }

private:
    std::string operation_;
    const tx_thread *thread_ = tx_thread_identify();
};

// --- finding the operation

struct operation {
    std::string answer_action;
    std::string answer_element = {};  // none: `serve` writes it
    std::function<soap_result(service_call &call)> serve;
};

// What every service offers beside its own operations. `service` is null when the request was sent
// to the device itself.
constexpr struct {
    std::string_view action;
    const char *answer_action;
    soap_result (*serve)(const web_service *service, service_call &call);
} common_operations[] = {
    {"http://schemas.xmlsoap.org/ws/2004/09/transfer/Get",
     "http://schemas.xmlsoap.org/ws/2004/09/transfer/GetResponse", metadata_get},
    {"http://schemas.xmlsoap.org/ws/2004/09/mex/GetMetadata/Request",
     "http://schemas.xmlsoap.org/ws/2004/09/mex/GetMetadata/Response", metadata_get},
    {"http://schemas.xmlsoap.org/ws/2004/08/eventing/Subscribe",
     "http://schemas.xmlsoap.org/ws/2004/08/eventing/SubscribeResponse", subscriptions_subscribe},
    {"http://schemas.xmlsoap.org/ws/2004/08/eventing/Renew",
     "http://schemas.xmlsoap.org/ws/2004/08/eventing/RenewResponse", subscriptions_renew},
    {"http://schemas.xmlsoap.org/ws/2004/08/eventing/GetStatus",
     "http://schemas.xmlsoap.org/ws/2004/08/eventing/GetStatusResponse", subscriptions_get_status},
    {"http://schemas.xmlsoap.org/ws/2004/08/eventing/Unsubscribe",
     "http://schemas.xmlsoap.org/ws/2004/08/eventing/UnsubscribeResponse",
     subscriptions_unsubscribe},
};

std::optional<operation> find_operation(const web_service *service, const soap_message &message)
{
    for (const auto &common : common_operations) {
        if (common.action == message.action)
            return operation{common.answer_action, {}, [&common, service](service_call &call) {
                                 return common.serve(service, call);
                             }};
    }
    if (!service || !message.body)
        return std::nullopt;
    for (const service_operation &own : service->operations) {
        std::string name = own.name;
        if (message.body->is({service->name_space, name + "Request"}))
            return operation{std::string{service->name_space} + '/' + name + "Response",
                             std::string{service->prefix} + ':' + name + "Response", own.serve};
    }
    return std::nullopt;
}

// --- answering

void reply_fault(http_request_t http, const web_service *service, const std::string &message_id,
                 const soap_result &failure)
{
    LOG_LINE(net_log_wsd, LOG_DEBUG, "WSD: %s - Msg: %s\n", __func__,
             soap_describe_fault(failure).c_str());
    bool is_senders = failure.fault->code == soap_fault::sender;
    http_reply(http, is_senders ? http_bad_request : http_internal_error, http_soap,
               soap_write_fault(message_id, namespace_declaration{service}, failure));
}

bool send(http_request_t http, std::string_view text)
{
    char *copy = static_cast<char *>(mem_malloc(static_cast<std::uint32_t>(text.size())));
    if (!copy)
        return false;
    text.copy(copy, text.size());
    if (http_resource_send_data(http, copy, static_cast<std::uint32_t>(text.size())) == 0)
        return true;
    mem_free(copy);
    return false;
}

// As multipart/related: the message, and then the attachment.
void reply_with_attachment(http_request_t http, const std::string &message,
                           const service_attachment &attachment)
{
    const std::string delimiter = std::string{"\r\n--"} + attachment_boundary;
    std::string type = std::string{"multipart/related; type=\"application/xop+xml\"; "
                                   "start=\"<message>\"; start-info=\"application/soap+xml\"; "
                                   "boundary=\""} +
                       attachment_boundary + '"';
    constexpr std::string_view name = "Content-Type";
    http_resource_set_status(http, http_ok);
    http_resource_add_header_field(http, name.data(), name.size(), type.data(),
                                   static_cast<std::uint32_t>(type.size()));
    http_resource_send_header(http);
    // The first delimiter has no line break before it.
    bool is_whole = send(http, delimiter.substr(2) +
                                   "\r\nContent-Type: application/xop+xml; charset=utf-8; "
                                   "type=\"application/soap+xml\"\r\n"
                                   "Content-Transfer-Encoding: binary\r\n"
                                   "Content-ID: <message>\r\n\r\n" +
                                   message + delimiter + "\r\nContent-Type: " + attachment.type +
                                   "\r\nContent-Transfer-Encoding: binary\r\n"
                                   "Content-ID: <attachment>\r\n\r\n") &&
                    attachment.send(http) && send(http, delimiter + "--\r\n");
    if (is_whole)
        http_resource_send_done(http);
    else
        http_resource_reset(http);  // tells the client that the attachment isn't whole
}

void serve(http_request_t http, const web_service *service, const soap_message &message,
           attached_document *document)
{
    std::optional<operation> wanted = find_operation(service, message);
    if (!wanted)
        return reply_fault(http, service, message.id, {&soap_action_not_supported, message.action});
    listed_request listed{message.body ? message.body->local : "Get"};
    soap_result result;
    service_attachment attachment;
    auto write_body = [&](xml_writer &out) {
        // The request "Get" has an empty body.
        service_call call{http, message, message.body ? *message.body : *message.document, document,
                          out};
        result = wanted->serve(call);
        attachment = std::move(call.attachment);
    };
    std::string answer = soap_write(
        {.action = wanted->answer_action, .relates_to = message.id}, [&](xml_writer &out) {
            if (wanted->answer_element.empty())
                write_body(out);
            else
                out.element(wanted->answer_element, {namespace_declaration{service}},
                            [&] { write_body(out); });
        });
    if (result.fault)
        reply_fault(http, service, message.id, result);
    else if (attachment.type.empty())
        http_reply(http, http_ok, http_soap, answer);
    else
        reply_with_attachment(http, answer, attachment);
}

// --- requests

const web_service *find_service(std::string_view path)
{
    auto found = std::ranges::find_if(services.all,
                                      [=](const web_service *each) { return path == each->path; });
    return found == services.all.end() ? nullptr : *found;
}

// The types are checked because a browser sends neither of them for a web page of another site.
void on_request(http_request_t http, http_resource_event_t event, void *)
{
    if (event == http_event_aborted)
        return;
    request_head head = http_request_head(http);
    if (head.method != http_post)
        return http_reply_status(http, http_method_not_allowed);
    std::string_view type = head.field("Content-Type");
    bool has_parts = str_equal_nocase(http_main_value(type), "multipart/related");
    if (!has_parts && !str_equal_nocase(http_main_value(type), "application/soap+xml"))
        return http_reply_status(http, http_unsupported_media_type);

    std::optional<attached_document> document;
    if (has_parts)
        document.emplace(http, type);
    std::optional<std::string> text =
        document ? document->read_message(longest_message) : http_read_all(http, longest_message);
    if (!text)  // has no effect when the request has been answered already
        return http_reply_status(http, http_bad_request);
    std::optional<soap_message> message = soap_read(*text);
    if (!message)
        return http_reply_status(http, http_bad_request);
    serve(http, find_service(head.path), *message, document ? &*document : nullptr);
}

// A resource with a port of its own also gets requests from USB.
bool is_from_network(http_request_t http)
{
    bool is_network = false;
    http_resource_is_network(http, &is_network);
    return is_network;
}

}  // namespace

const char service_attachment_link[] =
    "<xop:Include xmlns:xop=\"http://www.w3.org/2004/08/xop/include\" href=\"cid:attachment\"/>";

void web_service_register(const web_service &service)
{
    services.all.push_back(&service);
}

const std::vector<const web_service *> &web_services_all()
{
    return services.all;
}

void web_services_set_port_open(bool is_open)
{
    if (is_open)
        http_resource_register("/*", web_services_port, is_from_network, on_request, nullptr);
    else
        http_resource_deregister("/*", web_services_port);
}

std::vector<served_request> web_services_requests()
{
    mutex_guard guard{services.lock};
    std::vector<served_request> running;
    for (const listed_request *each : services.running)
        running.push_back(each->describe());
    return running;
}
