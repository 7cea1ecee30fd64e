// soap.h: SOAP 1.2 messages with WS-Addressing headers, as the Devices Profile for Web Services
// exchanges them over HTTP and UDP.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "common/network/xml/xml.h"

constexpr char soap_namespace[] = "http://www.w3.org/2003/05/soap-envelope";
constexpr char wsa_namespace[] = "http://schemas.xmlsoap.org/ws/2004/08/addressing";
constexpr char wse_namespace[] = "http://schemas.xmlsoap.org/ws/2004/08/eventing";
constexpr char wsa_anonymous[] = "http://schemas.xmlsoap.org/ws/2004/08/addressing/role/anonymous";

// --- reading

struct soap_message {
    xml_tree document;
    const xml_element_t *header;  // may be null, like all elements here
    const xml_element_t *body;    // the first element within the "Body"
    std::string action, id, to;   // empty if missing
};

// Nothing for what is no SOAP 1.2 envelope.
std::optional<soap_message> soap_read(std::string_view document);

// --- writing

struct soap_header {
    std::string action;
    std::string to = wsa_anonymous;
    std::string relates_to = {};  // the id of the request
    std::string more = {};        // markup of further elements
};

using soap_content = std::function<void(xml_writer &out)>;

// An envelope with a new message id. The prefixes "soap" and "wsa" are declared; what `body` writes
// must declare all others.
std::string soap_write(const soap_header &header, const soap_content &body);

// "urn:uuid:" and a new UUID.
std::string soap_new_id();

// Markup of an element that others have sent, to be sent back.
std::string soap_copy_markup(const xml_element_t &element);

// --- faults

struct soap_fault {
    enum blame : std::uint8_t { sender, receiver } code;
    const char *subcode;  // with its prefix: "wprt:InvalidArgs"
    const char *reason;   // "%s" stands for a value
};

extern const soap_fault soap_action_not_supported;

// How an operation has ended: `return {};` after success, `return {&fault, "a detail"};` otherwise.
struct soap_result {
    const soap_fault *fault = nullptr;
    std::string detail = {};
    std::string value = {};  // in place of "%s" in the reason
};

// The fault as text for the log.
std::string soap_describe_fault(const soap_result &failure);

// `prefix` is the attribute that declares the subcode's prefix: {"xmlns:wprt",
// wsd_print_namespace}. "wsa" and "wse" are declared in any case.
std::string soap_write_fault(const std::string &relates_to, const xml_attribute &prefix,
                             const soap_result &failure);
