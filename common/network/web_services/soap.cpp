#include "common/network/web_services/soap.h"

#include <cstdio>

#include "common/network/web/markup.h"
#include "common/system/uuid/uuid.h"

namespace {

constexpr char fault_action[] = "http://schemas.xmlsoap.org/ws/2004/08/addressing/fault";

std::string header_text(const xml_element_t *header, std::string_view name)
{
    return std::string{header ? header->child_text({wsa_namespace, name}) : ""};
}

const char *code_name(const soap_result &failure)
{
    return failure.fault->code == soap_fault::sender ? "soap:Sender" : "soap:Receiver";
}

std::string reason_text(const soap_result &failure)
{
    std::string text = failure.fault->reason;
    if (std::size_t place = text.find("%s"); place != text.npos)
        text.replace(place, 2, failure.value);
    return text;
}

}  // namespace

const soap_fault soap_action_not_supported{soap_fault::sender, "wsa:ActionNotSupported",
                                           "The [action] cannot be processed at the receiver"};

std::optional<soap_message> soap_read(std::string_view document)
{
    soap_message message{.document = parseXmlBuffer(document)};
    if (!message.document || !message.document->is({soap_namespace, "Envelope"}))
        return std::nullopt;
    message.header = message.document->child({soap_namespace, "Header"});
    const xml_element_t *body = message.document->child({soap_namespace, "Body"});
    message.body = body && !body->children.empty() ? body->children.front().get() : nullptr;
    message.action = header_text(message.header, "Action");
    message.id = header_text(message.header, "MessageID");
    message.to = header_text(message.header, "To");
    return message;
}

// The unique part changes with the time alone, so a count takes the place of its last digits.
std::string soap_new_id()
{
    constexpr std::size_t digits = 8;
    static std::uint32_t count = 0;
    char uuid[uuid_text_size];
    uuid_unique_to_string(uuid, sizeof uuid);
    std::snprintf(uuid + uuid_text_size - 1 - digits, digits + 1, "%08x", ++count);
    return std::string{"urn:uuid:"} + uuid;
}

std::string soap_write(const soap_header &header, const soap_content &body)
{
    xml_writer out;
    out.element("soap:Envelope", {{"xmlns:soap", soap_namespace}, {"xmlns:wsa", wsa_namespace}},
                [&] {
                    out.element("soap:Header", [&] {
                        out.element("wsa:To", header.to);
                        out.element("wsa:Action", header.action);
                        out.element("wsa:MessageID", soap_new_id());
                        if (!header.relates_to.empty())
                            out.element("wsa:RelatesTo", header.relates_to);
                        out.add_markup(header.more);
                    });
                    out.element("soap:Body", [&] { body(out); });
                });
    return out.text();
}

std::string soap_copy_markup(const xml_element_t &element)
{
    std::string markup = '<' + element.local;
    auto add = [&](const std::string &name, const std::string &value) {
        markup += ' ' + name + "=\"" + markup_escape(value) + '"';
    };
    add("xmlns", element.name_space);
    for (std::size_t i = 0; i < element.attributes.size(); ++i) {
        const xml_element_t::item &attribute = element.attributes[i];
        std::string name = attribute.local;
        if (attribute.name_space == "http://www.w3.org/XML/1998/namespace") {
            name = "xml:" + name;  // a prefix that may not be declared
        } else if (!attribute.name_space.empty()) {
            std::string prefix = 'a' + std::to_string(i);
            add("xmlns:" + prefix, attribute.name_space);
            name = prefix + ':' + name;
        }
        add(name, attribute.value);
    }
    markup += '>' + markup_escape(element.text);
    for (const auto &child : element.children)
        markup += soap_copy_markup(*child);
    return markup + "</" + element.local + '>';
}

std::string soap_describe_fault(const soap_result &failure)
{
    return std::string{"SOAP 1.2 fault: "} + code_name(failure) + " [" + failure.fault->subcode +
           "]\n\"" + reason_text(failure) +
           "\"\nDetail: " + (failure.detail.empty() ? "[no detail]" : failure.detail) + '\n';
}

std::string soap_write_fault(const std::string &relates_to, const xml_attribute &prefix,
                             const soap_result &failure)
{
    return soap_write({.action = fault_action, .relates_to = relates_to}, [&](xml_writer &out) {
        out.element("soap:Fault", {prefix, {"xmlns:wse", wse_namespace}}, [&] {
            out.element("soap:Code", [&] {
                out.element("soap:Value", code_name(failure));
                out.element("soap:Subcode",
                            [&] { out.element("soap:Value", failure.fault->subcode); });
            });
            out.element("soap:Reason", [&] {
                out.element("soap:Text", {{"xml:lang", "en"}}, reason_text(failure));
            });
            if (!failure.detail.empty())
                out.element("soap:Detail", failure.detail);
        });
    });
}
