// wsd_fixture.h: clients of the web services, and computers that receive events.
#pragma once

#include <gmock/gmock.h>

#include "common/network/http/client_fixture.h"
#include "common/network/web_services/soap.h"
#include "common/network/web_services/web_device.h"

// An envelope around the markup of its body and of further headers. The prefix "s" stands for the
// service's namespace, "a" for addressing and "v" for eventing.
inline std::string wsd_message(const std::string &name_space, const std::string &action,
                               const std::string &body, const std::string &header = {})
{
    return "<e:Envelope xmlns:e='" + std::string{soap_namespace} + "' xmlns:a='" + wsa_namespace +
           "' xmlns:v='" + wse_namespace + "' xmlns:s='" + name_space + "'><e:Header><a:Action>" +
           action + "</a:Action><a:MessageID>urn:uuid:1</a:MessageID>" + header +
           "</e:Header><e:Body>" + body + "</e:Body></e:Envelope>";
}

// The request of one of the service's own operations, such as "CancelJob".
inline std::string wsd_request(const std::string &name_space, const std::string &operation,
                               const std::string &content)
{
    return wsd_message(name_space, name_space + '/' + operation,
                       "<s:" + operation + "Request>" + content + "</s:" + operation + "Request>");
}

// Asks for events at that address. `more` is markup of further elements, such as a filter;
// `parameters` that of what each event must have in its header.
inline std::string wsd_subscription(const std::string &name_space, const std::string &address,
                                    const std::string &expires = "PT1H",
                                    const std::string &more = {},
                                    const std::string &parameters = {})
{
    return wsd_message(name_space, std::string{wse_namespace} + "/Subscribe",
                       "<v:Subscribe><v:Delivery><v:NotifyTo><a:Address>" + address +
                           "</a:Address>" + parameters + "</v:NotifyTo></v:Delivery><v:Expires>" +
                           expires + "</v:Expires>" + more + "</v:Subscribe>");
}

// A body of the type multipart/related.
inline std::string wsd_attach(const std::string &message, const std::string &document,
                              const std::string &encoding = "binary")
{
    return "--part\r\nContent-Type: application/xop+xml\r\n\r\n" + message +
           "\r\n--part\r\nContent-Transfer-Encoding: " + encoding + "\r\n\r\n" + document +
           "\r\n--part--\r\n";
}
constexpr char wsd_attached_type[] = "Content-Type: multipart/related; boundary=\"part\"\r\n";
constexpr char wsd_plain_type[] = "Content-Type: application/soap+xml\r\n";

// The text of the first element with that name, in whatever namespace.
inline std::string wsd_text(const xml_element_t *tree, std::string_view name)
{
    if (!tree)
        return {};
    if (tree->local == name)
        return tree->text;
    for (const auto &child : tree->children) {
        if (std::string text = wsd_text(child.get(), name); !text.empty())
            return text;
    }
    return {};
}

// Listens on the printer's loopback.
class event_receiver {
public:
    std::string address() const { return "http://127.0.0.1:" + std::to_string(port) + "/events"; }

    // The next event's message; empty when none comes within a minute.
    std::string take()
    {
        test_socket connection = socket_.accept();
        if (!connection.is_open())
            return {};
        std::string head = connection.read_through("\r\n\r\n");
        constexpr std::string_view field = "Content-Length: ";
        std::string body =
            connection.read(std::stoul(head.substr(head.find(field) + field.size())));
        connection.write("HTTP/1.1 202 Accepted\r\nContent-Length: 0\r\n\r\n");
        return body;
    }
    // The next one of that name. Passes over others.
    std::string take(const std::string &event)
    {
        std::string message;
        do
            message = take();
        while (!message.empty() && message.find('/' + event + "</wsa:Action>") == message.npos);
        return message;
    }

private:
    static constexpr std::uint16_t port = 5357;
    test_socket socket_ = test_socket::listen(port);
};
