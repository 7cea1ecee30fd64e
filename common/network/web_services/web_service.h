// web_service.h: a service of the device, such as printing or scanning: its table of operations,
// and its events.
//
// A request is served from beginning to end in its connection's thread, several at the same time.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "common/network/http/http_resource.h"
#include "common/network/web_services/soap.h"

class attached_document;

// What follows the answer as an attachment, and is sent while it is being made.
struct service_attachment {
    std::string type = {};  // such as "image/bmp"; empty for none
    // Gives the data to http_resource_send_data(). False: they aren't whole, and the connection is
    // dropped, so that the client notices.
    std::function<bool(http_request_t http)> send = {};
};
// Markup that stands for the attachment within the answer.
extern const char service_attachment_link[];

struct service_call {
    http_request_t http;
    const soap_message &message;
    const xml_element_t &request;  // the element "…Request"
    attached_document *document;   // what the client has attached, or null
    xml_writer &answer;            // within the element "…Response"; dropped after a fault
    service_attachment attachment = {};
};

struct service_operation {
    const char *name;  // "CancelJob", for CancelJobRequest and CancelJobResponse
    soap_result (*serve)(service_call &call);
};

struct event_subscription {
    std::string id;
    std::string address;  // where the events go: a URI
};

struct web_service {
    const char *path;  // "/printer"
    const char *name_space;
    const char *prefix;       // of its namespace, in all that the service writes
    const char *type;         // "PrinterServiceType"
    const char *device_type;  // "PrintDeviceType"
    const char *id;           // a URI
    std::span<const service_operation> operations;
    const char *wsdl = nullptr;  // the name of its WSDL file below the namespace

    // Both may be null, and run in any thread.
    // `request` is the element "Subscribe"; `answer` is within "SubscribeResponse". Must not wait.
    void (*on_subscribe)(const event_subscription &subscription, const xml_element_t &request,
                         xml_writer &answer) = nullptr;
    // The subscription has ended, for whatever reason.
    void (*on_unsubscribe)(const event_subscription &subscription) = nullptr;
};

// During start-up. The service isn't copied.
void web_service_register(const web_service &service);

// Sends an event, such as "JobStatusEvent", to all who have subscribed to it, or only to one
// address. `write` writes the content of the event's element.
//
// Returns when all of them have answered, after 5 s at most, so it is for the service's event
// thread alone. An address that doesn't accept the event loses its subscriptions to the service.
void web_service_notify(const web_service &service, const char *event, const soap_content &write,
                        std::string_view only_address = {});

// The services were switched off at `ended_at` (in ticks): ends the subscriptions that are older,
// tells those subscribers that want to know, and waits for them as long as the above.
void web_services_end_subscriptions(std::uint32_t ended_at);

// --- all services

const std::vector<const web_service *> &web_services_all();

// Opens or closes their port. Requests that have begun are served to their end.
void web_services_set_port_open(bool is_open);

struct served_request {
    std::string operation;
    unsigned thread_state;  // a tx_state
};
// The requests that are being served now.
std::vector<served_request> web_services_requests();
